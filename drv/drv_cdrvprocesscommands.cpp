// Turns the XML task of a front end into a call of one handler and an XML reply. While the task is
// parsed, the dispatch methods only collect its command and arguments; Process then checks them
// against kCommands, the session's state and the scanner's lock before it calls the handler.
// Handlers write their reply into the database's XML task, between BeginReply and EndReply. The
// state climbs from closed over open and session to held and scanning, and the end commands lead
// it back. m_scanholds and m_uiholds remember whether the scan or the settings window took the
// lasting lock, so that its end gives it back.
#define OS_UNIT "drv_cdrvprocesscommands"

#include "drv/drv_cdrvprocesscommands.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <utility>

#include "db/core/database/db_cdatabase.h"
#include "db/core/db_simulate.h"
#include "db/core/model/db_cdbversion.h"
#include "dev/dev_cdev.h"
#include "drv/drv_scopes.h"
#include "drv/drv_text.h"
#include "drv/gui/drv_cdrvguiimpl.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/xml/os_cosresource.h"
#include "os/xml/os_cosxmltask.h"

namespace {

// One bit for each state, so that a row of the table can join several with a bar. The test shifts
// the row's bits right by the present state and looks at the lowest one. kScanning has two bits,
// because an image that is out doesn't end the scan.
constexpr unsigned kClosed = 1U << DRV_STATE_CLOSED;
constexpr unsigned kOpen = 1U << DRV_STATE_OPEN;
constexpr unsigned kSession = 1U << DRV_STATE_SESSION;
constexpr unsigned kHeld = 1U << DRV_STATE_HELD;
constexpr unsigned kScanning = 1U << DRV_STATE_SCANNING | 1U << DRV_STATE_IMAGEOUT;

// These run beside the settings program's requests, or wait for its threads.
constexpr std::string_view kWithoutInterfaceLock[] = {"getoutput", "imageend", "uibegin", "uiend", "sessionend"};

}  // namespace

// get and setmany take the scanner themselves: some of them are answered without it.
const CDrvProcessCommands::Command CDrvProcessCommands::kCommands[] = {
    {"interfaceopen", kClosed, &CDrvProcessCommands::InterfaceOpen},
    {"sessionbegin", kOpen, &CDrvProcessCommands::SessionBegin},
    {"sessionend", kSession | kHeld | kScanning, &CDrvProcessCommands::SessionEnd},
    {"get", kSession | kHeld | kScanning, &CDrvProcessCommands::Get},
    {"set", kSession | kHeld, &CDrvProcessCommands::Set, kTakesScanner},
    {"setmany", kSession | kHeld, &CDrvProcessCommands::Setmany},
    {"reset", kSession | kHeld, &CDrvProcessCommands::Reset, kTakesScanner},
    {"resourcebegin", kSession, &CDrvProcessCommands::ResourceBegin},
    {"resourceend", kHeld, &CDrvProcessCommands::ResourceEnd},
    {"uibegin", kSession | kHeld, &CDrvProcessCommands::UiBegin},
    {"uiend", kHeld | kScanning, &CDrvProcessCommands::UiEnd},
    {"scanbegin", kSession | kHeld, &CDrvProcessCommands::ScanBegin},
    {"getoutput", kScanning, &CDrvProcessCommands::GetOutput},
    {"imageend", kScanning, &CDrvProcessCommands::ImageEnd},
    {"scanend", kScanning, &CDrvProcessCommands::ScanEnd},
    {"create", kSession | kHeld, &CDrvProcessCommands::Keep, kTakesScanner},
    {"rename", kSession | kHeld, &CDrvProcessCommands::Keep, kTakesScanner},
    {"destroy", kSession | kHeld, &CDrvProcessCommands::Keep, kTakesScanner},
    {"import", kSession | kHeld, &CDrvProcessCommands::Keep, kTakesScanner},
    {"export", kSession | kHeld, &CDrvProcessCommands::Keep, kTakesScanner},
    {"stampgraphicadd", kSession | kHeld, &CDrvProcessCommands::StampGraphic, kTakesScanner},
    {"stampgraphicdelete", kSession | kHeld, &CDrvProcessCommands::StampGraphic, kTakesScanner},
    {"sortmgrsend", kSession | kHeld, &CDrvProcessCommands::SortmgrSend, kTakesScanner},
    {"calibratebegin", kSession | kHeld, &CDrvProcessCommands::Serve, kTakesScanner},
    {"calibraterun", kSession | kHeld, &CDrvProcessCommands::Serve, kTakesIdleScanner},
    {"calibrateend", kSession | kHeld, &CDrvProcessCommands::Serve, kTakesScanner},
    {"calibratereset", kSession | kHeld, &CDrvProcessCommands::Serve, kTakesIdleScanner},
    {"diagnosticbegin", kSession | kHeld, &CDrvProcessCommands::Serve, kTakesIdleScanner},
    {"diagnosticrun", kSession | kHeld, &CDrvProcessCommands::Serve, kTakesIdleScanner},
    {"diagnosticend", kSession | kHeld, &CDrvProcessCommands::Serve, kTakesIdleScanner},
    {"downloadbegin", kSession | kHeld, &CDrvProcessCommands::Serve, kTakesIdleScanner},
    {"downloadrun", kSession | kHeld, &CDrvProcessCommands::Serve, kTakesIdleScanner},
    {"downloadend", kSession | kHeld, &CDrvProcessCommands::Serve, kTakesIdleScanner},
    {"clearlog", kSession | kHeld, &CDrvProcessCommands::Serve, kTakesIdleScanner},
    {"resetscanner", kSession | kHeld, &CDrvProcessCommands::Serve, kTakesIdleScanner},
    {"getcartridgedetected", kSession | kHeld, &CDrvProcessCommands::Serve, kTakesIdleScanner},
    {"setconsumablemeter", kSession | kHeld, &CDrvProcessCommands::Serve, kTakesIdleScanner},
    {"resetconsumablemeter", kSession | kHeld, &CDrvProcessCommands::Serve, kTakesIdleScanner},
    {"setocpbuttons", kSession | kHeld, &CDrvProcessCommands::Serve, kTakesIdleScanner},
    {"sortappconfig", kSession | kHeld, &CDrvProcessCommands::Serve, kTakesIdleScanner},
    {"appinput", kSession | kHeld, &CDrvProcessCommands::Serve, kTakesIdleScanner},
    {"getconsumablemeters", kSession | kHeld, &CDrvProcessCommands::GetConsumableMeters, kTakesIdleScanner},
    {"passthroughdevicemanager", kSession | kHeld, &CDrvProcessCommands::PassThroughDeviceManager, kTakesIdleScanner},
    {"passthroughziriv", kSession | kHeld, &CDrvProcessCommands::PassThroughZiriv, kTakesIdleScanner},
    {"userinput", kScanning, &CDrvProcessCommands::UserInput},
    {"scanrequeststop", kScanning, nullptr},  // CDriver::ScanRequestStop, which runs beside the others
};

const CDrvProcessCommands::Command* CDrvProcessCommands::FindCommand(std::string_view name)
{
    // Names are compared exactly, and an unknown one gives null.
    for (const Command& command : kCommands)
        if (name == command.name)
            return &command;
    return nullptr;
}

bool CDrvProcessCommands::IsAllowed(std::string_view name, EDRVSTATE state)
{
    // Also used by CDriver::ScanRequestStop, whose row has no handler. An unknown name is allowed
    // in no state.
    const Command* const command = FindCommand(name);
    return command && (command->states >> state & 1);
}

// Reading a task

CDrvProcessCommands::CDrvProcessCommands(CDriver* driver) : m_driver(driver)
{
    // The dispatch map is made from kCommands, so a new row there is enough to have its command
    // recognised. Each command's element calls EnterCommand, and whatever stands inside it goes to
    // EnterArgument; other elements directly in the task go to UnknownCommand.
    std::string text = "<task unknown='drvprocesscommands.UnknownCommand'>";
    for (const Command& command : kCommands) {
        text += std::string("<") + command.name +
                " enter='drvprocesscommands.EnterCommand' unknown='drvprocesscommands.EnterArgument'";
        // Only setmany needs a call at its end, when its arguments are complete and can be
        // grouped.
        if (strcmp(command.name, "setmany") == 0)
            text += " exit='drvprocesscommands.ExitSetmany'";
        text += "/>";
    }
    text += "</task>";
    // This name is the prefix of the handler names in the text above.
    m_xml.DispatchAddObject("drvprocesscommands", "CDrvProcessCommands", this);
    if (m_xml.DispatchLoad(text.c_str()) != OS_STS_SUCCESS)
        OsLogSerious("DispatchLoad failed...");
}

// The handlers only collect: a second command can still refuse the task before anything was done.
EOSSTS CDrvProcessCommands::EnterCommand(OsXmlCallback* element)
{
    // The later command replaces the first here, but that doesn't matter: Process looks at
    // m_refusal before it uses m_command.
    if (m_command)
        m_refusal = "fail";
    m_command = FindCommand(element->szTag);
    m_content = element->szContent;
    return OS_STS_SUCCESS;
}

EOSSTS CDrvProcessCommands::UnknownCommand(OsXmlCallback*)
{
    // An unknown element after a known command gives fail, since the task then holds two. Alone or
    // before a known command it gives badcmd, and that word stays even if a known one follows.
    m_refusal = m_command ? "fail" : "badcmd";
    return OS_STS_SUCCESS;
}

EOSSTS CDrvProcessCommands::EnterArgument(OsXmlCallback* element)
{
    // Repeated names are kept in their order: several values belong to one setting, and setmany
    // depends on the sequence.
    m_arguments.push_back({element->szTag, element->szContent});
    return OS_STS_SUCCESS;
}

// A sequence of settings; each ends with its value, or values.
EOSSTS CDrvProcessCommands::ExitSetmany(OsXmlCallback*)
{
    // The flag another tells whether the next value opens a new entry. The arguments id A, value
    // 1, value 2, id B, windowtag W, value 3 give two settings: A with 1 and 2, and B in window W
    // with 3. A windowtag after a value opens a new entry for the same id, while a new id clears
    // the windowtag. The last branch may use back(), because the argument before it was a value
    // and has made an entry.
    Setting setting;
    bool another = true;
    for (const Argument& argument : m_arguments) {
        if (argument.name == "id")
            setting = {argument.value, "", {}};
        else if (argument.name == "windowtag")
            setting.windowtag = argument.value;
        else if (argument.name == "value" && another)
            m_settings.push_back({setting.id, setting.windowtag, {argument.value}});
        else if (argument.name == "value")
            m_settings.back().values.push_back(argument.value);
        another = argument.name != "value";
    }
    if (!m_arguments.empty() && m_arguments.back().name != "value")
        m_refusal = "fail";  // a setting without its value
    return OS_STS_SUCCESS;
}

const CDrvProcessCommands::Argument* CDrvProcessCommands::Find(std::string_view name) const
{
    // The first of several wins. The pointer leads into m_arguments and is good until the next
    // task clears them.
    for (const Argument& argument : m_arguments)
        if (argument.name == name)
            return &argument;
    return nullptr;
}

std::string CDrvProcessCommands::Text(std::string_view name) const
{
    // A missing argument and an empty one look the same here; where the difference matters,
    // callers use Find.
    const Argument* const argument = Find(name);
    return argument ? argument->value : "";
}

CDrvProcessCommands::Setting CDrvProcessCommands::ReadSetting() const
{
    // One id and one windowtag, the first of each, but all the values in their order.
    Setting setting = {Text("id"), Text("windowtag"), {}};
    for (const Argument& argument : m_arguments)
        if (argument.name == "value")
            setting.values.push_back(argument.value);
    return setting;
}

const char* CDrvProcessCommands::Process(const char* task)
{
    // Only the pointer is kept, so the task's text has to last for the whole call. The rest is
    // emptied, lest arguments or a refusal of the previous task slip into this one.
    m_task = task;
    m_command = nullptr;
    m_refusal = nullptr;
    m_arguments.clear();
    m_settings.clear();
    // Outlives the block below, so the interface lock is held until the reply is ready. The
    // command's name is read from the raw text, because the lock comes before the parsing.
    std::optional<DrvInterfaceScope> interface;
    if (std::ranges::count(kWithoutInterfaceLock, DrvCommandOf(task)) == 0)
        interface.emplace(m_driver->m_gui, "Process");
    CDatabase* const database = m_driver->GetDatabase();
    // Before the parsing, so that the reply to a task that can't be read carries its ids as well.
    database->SetTaskId(++m_driver->m_nextid);
    database->SetReplyId(COsXmlTask::GetTaskId(task));

    if (m_xml.DocumentLoadAndDispatch(task, nullptr) != OS_STS_SUCCESS)
        return Answer("fail");
    // A command without a handler, such as scanrequeststop, is answered like an unknown one.
    if (m_refusal || !m_command || !m_command->handler)
        return Answer(m_refusal ? m_refusal : "badcmd");
    // Checked only now, so that a malformed task is called so in whatever state it comes.
    if (!(m_command->states >> m_driver->GetState() & 1))
        return Answer(HearsOfCancel() ? "cancel" : "invalidstate");
    if (m_command->scanner == kLeavesScanner)
        return (this->*m_command->handler)();
    // Refused before the lock is asked for: a calibration that is running must not be disturbed by
    // these commands.
    if (m_command->scanner == kTakesIdleScanner && m_driver->GetDev()->IsCalibrating())
        return Answer(DEV_STS_BUSY);
    // The scope lasts until the handler has returned, so its whole work is done under the lock. If
    // the lock fails, the handler isn't called.
    const DevResourceScope scanner(m_driver->GetDev());
    return scanner.status != DEV_STS_SUCCESS ? Answer(scanner.status) : (this->*m_command->handler)();
}

// Replies

COsXmlTask* CDrvProcessCommands::BeginReply(const char* word)
{
    // Leaves the reply open, so that the handler can add its own elements. EndReply has to follow,
    // else the text isn't finished.
    m_driver->GetDatabase()->CreateTaskReportStatus(word, /*task=*/nullptr, /*finalize=*/false, /*detail=*/nullptr);
    return m_driver->GetDatabase()->GetXmlTask();
}

const char* CDrvProcessCommands::EndReply()
{
    COsXmlTask* const reply = m_driver->GetDatabase()->GetXmlTask();
    reply->FinalizeTask(false, false);
    // A reply that has outgrown its buffer would be cut off in the middle, so a ready-made failure
    // goes out in its place. Otherwise the text returned is the database's own buffer, which the
    // next reply overwrites.
    if (reply->IsError(true)) {
        OsLogError("The reply doesn't fit...");
        return COsXmlTask::ReportStatusFail();
    }
    return reply->GetTaskBuffer();
}

const char* CDrvProcessCommands::Answer(const char* word)
{
    BeginReply(word);
    return EndReply();
}

const char* CDrvProcessCommands::Answer(EDEVSTS status)
{
    return Answer(m_driver->GetDev()->GetLexiconStatus(status));
}

// Opening

void CDrvProcessCommands::ReadSimulation()
{
    CDatabase* const database = m_driver->GetDatabase();
    DbDebug* const debug = database->GetDebug();
    // The argument holds elements of its own, which are taken apart here. Unknown ones are
    // ignored, and each copy is given the size of its target.
    for (const DrvElement& option : DrvElements(Text("debug"))) {
        if (option.name == "logging")
            COsString::SStrCpy(debug->logging, sizeof debug->logging, option.content.c_str());
        else if (option.name == "logginglevel")
            debug->logginglevel = atoi(option.content.c_str());
        else if (option.name == "imagesfromscanner")
            COsString::SStrCpy(debug->imagesfromscanner, sizeof debug->imagesfromscanner, option.content.c_str());
        else if (option.name == "imagestoapp")
            COsString::SStrCpy(debug->imagestoapp, sizeof debug->imagestoapp, option.content.c_str());
    }

    DbSimulate* const simulate = database->GetSimulate(false);
    // Each repeated element fills the next slot of its array. The count is compared with the
    // array's size before it serves as an index, so elements beyond the last slot match no branch
    // and are dropped.
    size_t models = 0;
    size_t flatbeds = 0;
    size_t flags = 0;
    for (const DrvElement& option : DrvElements(Text("simulate"))) {
        if (option.name == "simulation") {
            COsString::SStrCpy(simulate->simulation, sizeof simulate->simulation, option.content.c_str());
        } else if (option.name == "simmodel" && models < std::size(simulate->model)) {
            COsString::SStrCpy(simulate->model[models], sizeof simulate->model[models], option.content.c_str());
            ++models;
        } else if (option.name == "simflatbed" && flatbeds < std::size(simulate->flatbed)) {
            COsString::SStrCpy(simulate->flatbed[flatbeds], sizeof simulate->flatbed[flatbeds], option.content.c_str());
            ++flatbeds;
        } else if (option.name == "simflag" && flags < std::size(simulate->flag)) {
            // The slot is used up before its parts are read, so a flag that lacks a part still
            // takes one.
            DbSimulateFlag& flag = simulate->flag[flags++];
            for (const DrvElement& part : DrvElements(option.content)) {
                if (part.name == "id")
                    COsString::SStrCpy(flag.id, sizeof flag.id, part.content.c_str());
                else if (part.name == "value")
                    COsString::SStrCpy(flag.value, sizeof flag.value, part.content.c_str());
                else if (part.name == "text")
                    COsString::SStrCpy(flag.text, sizeof flag.text, part.content.c_str());
            }
        }
    }
}

const char* CDrvProcessCommands::InterfaceOpen()
{
    // The database is loaded first, since all that follows is stored in it. The simulation is read
    // before the device opens its interface. The state becomes open only at the end, so after a
    // failure it is still closed and the front end may send interfaceopen again.
    CDatabase* const database = m_driver->GetDatabase();
    CDev* const dev = m_driver->GetDev();
    if (database->Load(DB_API_DRIVER, DB_LOADMETHOD_RESOURCE, OS_RESOURCE_LOCAL, m_task, false) != OS_STS_SUCCESS)
        return Answer("fail");
    // Only arguments that were given are stored, so a missing one doesn't overwrite a value with
    // an empty text.
    for (const char* const name : {"callername", "devicefilename", "cfgmgrdata"})
        if (const Argument* const argument = Find(name))
            database->ConfigSetString(name, argument->value.c_str(), DB_CONFIGTARGET_MODEL);
    database->GetDbVersion()->SetVersionCaller(Text("versioncallername").c_str());
    char version[33] = "";
    if (COsResource::GetVersion(OS_RESOURCE_LOCAL, version, sizeof version) == OS_STS_SUCCESS)
        database->GetDbVersion()->SetVersionDriver(version);
    ReadSimulation();

    const std::string caller = Text("callername");
    // Any other name, and a missing one, counts as an application.
    const EDEVDRIVER kind = caller == "wia" ? DEV_DRIVER_WIA : caller == "sti" ? DEV_DRIVER_STI : DEV_DRIVER_APPLICATION;
    dev->RegisterPnpchangeProc(CDriver::PnpChange, m_driver);
    const EDEVSTS status = dev->InterfaceOpen(kind);
    if (status != DEV_STS_SUCCESS)
        return Answer(status);
    m_driver->SetState(DRV_STATE_OPEN);

    COsXmlTask* const reply = BeginReply("success");
    reply->StartCommand("reporteventname", 1);
    reply->AddArgument("eventname", dev->GetDriverEventName());
    reply->FinalizeCommand("reporteventname");
    return EndReply();
}

// What the application wants its users to see: only these values of a setting, or all but these.
void CDrvProcessCommands::RestrictValues(ChangeList change)
{
    // An enum with the id x, the values a and b and the action c changes the entry app_x by a and
    // by b, and the entry app_x_action by c. SessionBegin calls this with the method that adds
    // and, if the begin fails, with the one that deletes. Both work from the same m_setsupport,
    // which therefore mustn't change in between.
    CDatabase* const database = m_driver->GetDatabase();
    for (const std::string& setsupport : m_setsupport)
        for (const DrvElement& one : DrvElements(setsupport)) {
            if (one.name != "enum")
                continue;
            const std::vector<DrvElement> parts = DrvElements(one.content);
            std::string id;
            // A pass of its own, so that the id may stand behind the values. Of several ids the
            // last one counts.
            for (const DrvElement& part : parts)
                if (part.name == "id")
                    id = "app_" + part.content;
            for (const DrvElement& part : parts) {
                if (part.name == "value")
                    (database->*change)(id.c_str(), part.content.c_str(), DB_CONFIGTARGET_MODEL);
                else if (part.name == "action")
                    (database->*change)((id + "_action").c_str(), part.content.c_str(), DB_CONFIGTARGET_MODEL);
            }
        }
}

std::vector<std::string> CDrvProcessCommands::SetSupport() const
{
    // The texts are kept as they came, in their order. SessionBeginAgain compares them literally,
    // so the same wishes in another order count as different.
    std::vector<std::string> all;
    for (const Argument& argument : m_arguments)
        if (argument.name == "setsupport")
            all.push_back(argument.value);
    return all;
}

const char* CDrvProcessCommands::SessionBegin()
{
    // Stays true after sessionend. A later sessionbegin doesn't begin the device's session anew,
    // but only checks the device and chooses the profile.
    if (m_sessionopened)
        return SessionBeginAgain();
    CDatabase* const database = m_driver->GetDatabase();
    CDev* const dev = m_driver->GetDev();
    // The session's begin works out the defaults, so the wishes come first.
    m_setsupport = SetSupport();
    RestrictValues(&CDatabase::ConfigEnumAdd);
    if (const Argument* const profile = Find("profileitem"))
        database->ConfigSetString("profileitem", profile->value.c_str(), DB_CONFIGTARGET_MODEL);

    EDEVSTS status = dev->SessionBegin(CDriver::Message);
    // A begin can succeed although not everything is online; the front end is then told that the
    // scanner is disconnected, and the failure branch undoes the begin's effects.
    if (status == DEV_STS_SUCCESS && dev->GetDeviceStatus() != kDevAllOnline)
        status = DEV_STS_DISCONNECTED;
    if (status != DEV_STS_SUCCESS) {
        dev->ResourceUnlock();                         // a failed begin leaves the scanner locked
        RestrictValues(&CDatabase::ConfigEnumDelete);  // the next one may wish others
        return Answer(status);
    }
    m_sessionopened = true;
    // As after every change; the first time it also names the values in the user's language.
    database->FixCurrentAll(nullptr);
    // Not set on failure, so the state stays open and sessionbegin is allowed again.
    m_driver->SetState(DRV_STATE_SESSION);
    BeginReply("success")->AddPassThrough(dev->GetReportInquiry());
    return EndReply();
}

const char* CDrvProcessCommands::SessionBeginAgain()
{
    // A task without any setsupport is accepted, and the earlier wishes go on applying.
    if (Find("setsupport") && SetSupport() != m_setsupport)
        return Answer("fail");  // they are worked in until the interface closes
    if (m_driver->GetDev()->GetDeviceStatus() != kDevAllOnline)
        return Answer(DEV_STS_DISCONNECTED);
    const std::string profile = Text("profileitem");
    CDatabase* const database = m_driver->GetDatabase();
    // Without a name the first profile is chosen, so that the new session doesn't go on with the
    // one the last session had left.
    if ((profile.empty() ? database->ProfileSetFirst() : database->ProfileSetCurrent(profile.c_str())) != OS_STS_SUCCESS)
        return Answer("fail");
    m_driver->SetState(DRV_STATE_SESSION);
    BeginReply("success")->AddPassThrough(m_driver->GetDev()->GetReportInquiry());
    return EndReply();
}

// The modules' sessions stay begun until the interface is closed.
const char* CDrvProcessCommands::SessionEnd()
{
    // The window goes first, then the scan, then maintenance, and the lock last, because the
    // others may still need the scanner.
    StopUi();
    EndScan();
    m_driver->GetDev()->EndMaintenance();
    m_driver->FreeScanner();
    // The lock is gone whoever took it. A flag left standing would make a later end command give
    // back a lock that isn't its own.
    m_scanholds = m_uiholds = false;
    m_driver->SetState(DRV_STATE_OPEN);
    return Answer("success");
}

const char* CDrvProcessCommands::ResourceBegin()
{
    // On failure the state stays at session, so the command can be repeated.
    const EDEVSTS status = m_driver->HoldScanner();
    if (status == DEV_STS_SUCCESS)
        m_driver->SetState(DRV_STATE_HELD);
    return Answer(status);
}

const char* CDrvProcessCommands::ResourceEnd()
{
    // The settings window and a calibration both still need the scanner; in either case lock and
    // state stay as they are.
    if (m_uibegun)
        return Answer("invalidstate");
    if (m_driver->GetDev()->IsCalibrating())
        return Answer(DEV_STS_BUSY);
    m_driver->FreeScanner();
    m_driver->SetState(DRV_STATE_SESSION);
    return Answer("success");
}

// The settings window

const char* CDrvProcessCommands::UiBegin()
{
    if (m_uibegun)
        return Answer("invalidstate");
    const std::string mode = Text("mode");
    if (mode != "scan" && mode != "setup")
        return Answer("badvalue");
    // Read before the state changes below. From the session state this command takes the lock, and
    // uiend has to give it back; from the held state it belongs to an earlier resourcebegin and
    // outlasts the window.
    m_uiholds = m_driver->GetState() == DRV_STATE_SESSION;
    if (const EDEVSTS status = m_driver->HoldScanner())
        return Answer(status);
    m_driver->GetDatabase()->ConfigSetString("state-uimode", mode.c_str(), DB_CONFIGTARGET_MODEL);
    m_driver->SetState(DRV_STATE_HELD);
    // Set before the program is started, because UiEnd, which undoes a failed start, refuses while
    // it is false.
    m_uibegun = true;
    const int started = m_driver->m_gui->Action(DRV_GUIACTION_START, nullptr);
    if (started == DRV_GUISTART_SUCCESS)
        return Answer("success");
    // Called for its effects only: the Answer below overwrites its reply.
    UiEnd();
    return Answer(started == DRV_GUISTART_NOPROGRAM ? "notavailable" : "fail");
}

void CDrvProcessCommands::StopUi()
{
    // Also called at the session's end when no window may be open; the mode is deleted only if
    // uibegin had set it.
    m_driver->m_gui->Action(DRV_GUIACTION_STOP, nullptr);
    if (std::exchange(m_uibegun, false))
        m_driver->GetDatabase()->ConfigDelete("state-uimode", DB_CONFIGTARGET_MODEL);
}

const char* CDrvProcessCommands::UiEnd()
{
    if (!m_uibegun)
        return Answer("invalidstate");
    StopUi();
    if (!std::exchange(m_uiholds, false))
        return Answer("success");
    // A scan begun from the window goes on without it and inherits the lock. For example, uibegin
    // in the session state sets m_uiholds, a scan begins, and uiend moves the duty to m_scanholds;
    // scanend then frees the scanner and returns to the session state.
    m_scanholds = m_driver->GetState() >= DRV_STATE_SCANNING;
    if (!m_scanholds) {
        m_driver->FreeScanner();
        m_driver->SetState(DRV_STATE_SESSION);
    }
    return Answer("success");
}

// Scanning

const char* CDrvProcessCommands::ScanBegin()
{
    CDatabase* const database = m_driver->GetDatabase();
    // Without an earlier resourcebegin or uibegin the scan takes the lasting lock itself, and must
    // give it back when it ends.
    const bool hold = m_driver->GetState() == DRV_STATE_SESSION;
    if (hold) {
        // First, because a scanner may have to wake up: its user can stop the scan meanwhile.
        m_driver->GetDev()->ScanForgetStop();
        m_driver->SetState(DRV_STATE_SCANNING);
        const EDEVSTS status = m_driver->HoldScanner();
        if (status != DEV_STS_SUCCESS) {
            m_driver->SetState(DRV_STATE_SESSION);
            return Answer(status);
        }
    }
    // Remains of the last scan: its final word would be the answer to the first getoutput of this
    // one.
    m_finalword.clear();
    m_cancelledby = {};
    database->ConfigSetNumber("useendofsheet", 1, DB_CONFIGTARGET_MODEL);
    const EDEVSTS status = m_driver->ScanBegin(DRV_SCANTYPE_NORMAL, false);
    // False if the scanner was held before, so scanend then leaves the lock to its holder.
    m_scanholds = hold && status == DEV_STS_SUCCESS;
    if (status == DEV_STS_SUCCESS)
        return Answer("success");

    // CDriver::ScanBegin restores the state it found, which is scanning here because it was set
    // above. So the way back to the session state has to be made here.
    if (hold) {
        m_driver->FreeScanner();
        m_driver->SetState(DRV_STATE_SESSION);
    }
    BeginReply(m_driver->GetDev()->GetLexiconStatus(status));
    if (database->ConfigExists("zirivstatusinfo", DB_CONFIGTARGET_MODEL)) {
        if (const char* const info = database->ConfigGetString("zirivstatusinfo", DB_CONFIGTARGET_MODEL))
            database->GetXmlTask()->AddArgumentCheck("statusinfo", info);
        // Deleted once it is told, so that a later failure isn't explained by it.
        database->ConfigDelete("zirivstatusinfo", DB_CONFIGTARGET_MODEL);
    }
    return EndReply();
}

const char* CDrvProcessCommands::GetOutput()
{
    // The end of a scan is repeated to whoever asks until scanend. CDriver::GetOutput returns a
    // failure of m_scanfailure only once, so a second question would otherwise go to the device.
    if (!m_finalword.empty())
        return Answer(m_finalword.c_str());
    m_report.resize(g_posmem->ReportimageSize());
    int images = 0;
    int pages = 0;
    int pageimages = 0;
    const auto next = [&] {
        return m_driver->GetOutput(m_report.data(), static_cast<int>(m_report.size()), &images, &pages, &pageimages);
    };
    EDEVSTS status = next();
    // If an image arrives just after the first look, FirstImage still finds m_imageannounced set
    // and sends nothing. Without the second look, made after the flag is cleared, the front end
    // would wait for an event that doesn't come.
    if (status == DEV_STS_NOIMAGEAVAILABLE) {
        // An image that came since the look is announced again, or taken now.
        m_driver->m_imageannounced = false;
        status = next();
    }

    switch (status) {
    case DEV_STS_SUCCESS: {
        m_driver->SetState(DRV_STATE_IMAGEOUT);
        COsXmlTask* const reply = BeginReply("success");
        reply->StartCommand("reportimage", 1);
        reply->AddPassThrough(m_report.data());
        reply->FinalizeCommand("reportimage");
        return EndReply();
    }
    case DEV_STS_USERINPUT: BeginReply("useraction")->AddPassThrough(m_report.data()); return EndReply();
    // The scan goes on after these, so they aren't kept as the final word.
    case DEV_STS_NOIMAGEAVAILABLE:
    case DEV_STS_USERACTION:
    case DEV_STS_ENDOFSHEET: return Answer(status);
    // The end of the job and failures alike: nothing more will come from this scan.
    default: m_finalword = m_driver->GetDev()->GetLexiconStatus(status); return Answer(m_finalword.c_str());
    }
}

const char* CDrvProcessCommands::ImageEnd()
{
    const std::string image = Text("imagefilename");
    if (image.empty())
        return Answer("fail");  // the scan would wait for ever for the image that was meant
    const EDEVSTS status = m_driver->GetDev()->ImageEnd(image.c_str());
    // Only a released image leads back to scanning; after a failure the image still counts as out.
    if (status == DEV_STS_SUCCESS)
        m_driver->SetState(DRV_STATE_SCANNING);
    return Answer(status);
}

void CDrvProcessCommands::EndScan()
{
    // Must be read before ScanEnd lowers the state. If the front end has already been given the
    // final word, it knows that the scan is over, and nobody needs to hear of a cancel.
    if (m_driver->GetState() >= DRV_STATE_SCANNING && m_finalword.empty())
        m_cancelledby = std::this_thread::get_id();
    m_driver->ScanEnd(false, false);
    m_finalword.clear();
}

// The thread that was taking the images of a scan hears so once when another one has ended it.
bool CDrvProcessCommands::HearsOfCancel()
{
    // An empty thread id means that no scan was cancelled, and the thread that ended the scan
    // itself needs no news of it. Other threads get the word cancel in place of invalidstate, but
    // only for getoutput and imageend.
    const bool asksforimages = m_command->handler == &CDrvProcessCommands::GetOutput;
    if ((!asksforimages && m_command->handler != &CDrvProcessCommands::ImageEnd) || m_cancelledby == std::thread::id() ||
        m_cancelledby == std::this_thread::get_id())
        return false;
    // imageend leaves the mark. So a thread whose image was out when another one sent scanend gets
    // cancel for its imageend and again for its next getoutput; after that it gets invalidstate.
    if (asksforimages)
        m_cancelledby = {};
    return true;
}

const char* CDrvProcessCommands::ScanEnd()
{
    EndScan();
    // CDriver::ScanEnd has lowered the state to held. That is right if resourcebegin or the
    // settings window has the lock; if the scan had taken it, the session state is restored here.
    if (m_scanholds) {
        m_driver->FreeScanner();
        m_driver->SetState(DRV_STATE_SESSION);
        m_scanholds = false;
    }
    return Answer("success");
}
