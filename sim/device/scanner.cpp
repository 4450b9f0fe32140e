// Takes the driver's commands, finds the handler of each in one table and returns a status word,
// with reports appended to a string. Do holds m_lock for the whole of Handle, so handlers run one
// at a time and must not lock it again; the actions they schedule through m_callbacks take it
// themselves. Handle asks the script first, then the table, then the custom colours. interfaceopen
// has to come first, because it reads the script, chooses between scanner and flatbed and loads
// the settings that later commands are checked against.
#define OS_UNIT "scanner"
// Which command is whose, and the commands of the opening.

#include "sim/device/scanner.h"

#include <algorithm>
#include <thread>

#include "os/core/os_habits.h"

// InterfaceOpen adds these to the values of the ecdo setting and GetEcdo lists them, so that both
// name the same colours.
static constexpr const char* kDropoutColors[] = {"Red", "Green", "Blue"};

// Every task that a driver of the family sends.
const Scanner::Command Scanner::kCommands[] = {
    {"interfaceopen", &Scanner::InterfaceOpen, true},
    {"interfaceclose", &Scanner::Accept, true},
    {"sessionbegin", &Scanner::Accept, false},
    {"sessionbounce", &Scanner::Accept, false},
    {"sessionend", &Scanner::Accept, true},
    {"getversionuser", &Scanner::GetVersionUser, false},
    {"querysupport", &Scanner::QuerySupport, false},
    {"registercallback", &Scanner::RegisterCallback, true},
    {"notifydevicestatus", &Scanner::Accept, true},
    {"messagerelay", &Scanner::Accept, false},
    {"passthroughdevicemanager", &Scanner::PassThrough, false},
    {"resourcebegin", &Scanner::Accept, false},
    {"resourceend", &Scanner::Accept, true},
    {"resourcelock", &Scanner::Accept, false},
    {"resourceunlock", &Scanner::Accept, true},

    {"setupbegin", &Scanner::SetupBegin, false},
    {"setconfig", &Scanner::SetConfig, false},
    {"stampconfig", &Scanner::SetConfig, false},
    {"createcamera", &Scanner::CreateCamera, false},
    {"windowadd", &Scanner::WindowAdd, false},
    {"setwindoworder", &Scanner::SetWindowOrder, false},
    {"sortbarcodeconfig", &Scanner::SortConfig, false},
    {"sortmultifeedconfig", &Scanner::SortConfig, false},
    {"sortpatchconfig", &Scanner::SortConfig, false},
    {"sortsizeconfig", &Scanner::SortConfig, false},
    {"sortappconfig", &Scanner::Accept, false},
    {"setupend", &Scanner::SetupEnd, false},
    {"scanbegin", &Scanner::ScanBegin, false},
    {"scanrequeststop", &Scanner::ScanRequestStop, true},
    {"getoutput", &Scanner::GetOutput, true},
    {"imageend", &Scanner::ImageEnd, true},
    {"scanend", &Scanner::ScanEnd, true},
    {"useraction", &Scanner::Accept, false},
    {"appinput", &Scanner::Accept, false},

    {"getconfig", &Scanner::GetConfig, false},
    {"getmeter", &Scanner::GetMeter, false},
    {"setmeter", &Scanner::SetConfig, false},
    {"getserialnumber", &Scanner::GetSerialNumber, false},
    {"setserialnumber", &Scanner::SetConfig, false},
    {"getconsumablemeters", &Scanner::GetConsumableMeters, false},
    {"setconsumablemeter", &Scanner::Accept, false},
    {"resetconsumablemeter", &Scanner::Accept, false},
    {"getcartridgedetected", &Scanner::GetCartridgeDetected, false},
    {"setocpbuttons", &Scanner::Accept, false},
    {"getocpbutton", &Scanner::GetOcpButton, false},
    {"getecdo", &Scanner::GetEcdo, false},
    {"calibratebegin", &Scanner::CalibrateBegin, false},
    {"calibraterun", &Scanner::ServiceRun, false},
    {"calibratereset", &Scanner::Accept, false},
    {"calibrateend", &Scanner::ServiceEnd, false},
    {"diagnosticbegin", &Scanner::ServiceBegin, false},
    {"diagnosticrun", &Scanner::DiagnosticRun, false},
    {"diagnosticend", &Scanner::ServiceEnd, false},
    {"downloadbegin", &Scanner::DownloadBegin, false},
    {"downloadrun", &Scanner::ServiceRun, false},
    {"downloadend", &Scanner::ServiceEnd, false},
    {"getlog", &Scanner::GetLog, false},
    {"getdebuglog", &Scanner::GetLog, false},
    {"clearlog", &Scanner::ClearLog, false},
    {"eolreset", &Scanner::EolReset, false},
};

std::string Scanner::Do(const Element& command, std::string& reports)
{
    // The driver's functions may ask the module in turn: wait for them without the lock.
    if (command.name == "sessionend" || command.name == "interfaceclose")
        m_callbacks.Stop();
    std::unique_lock lock(m_lock);
    // The script is read before Handle, so that an answer it has for interfaceopen itself already
    // counts.
    if (command.name == "interfaceopen")
        m_script = Script::Read();
    const std::string status = Handle(command, reports);
    // Others may ask the module meanwhile.
    const auto duration = m_script.durations.find(ScriptName(command));
    // Looked up while the lock still guards m_script, but slept after the lock is released. A
    // duration of 200 for flatbed.scanbegin delays only the accessory's reply, by 200 ms; a
    // command without an entry sleeps 0 ms.
    const int milliseconds = duration == m_script.durations.end() ? 0 : duration->second;
    lock.unlock();
    std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
    return status;
}

// Also sets m_flatbed, which only interfaceopen changes. Handle calls this before it calls
// InterfaceOpen, which therefore already knows the device it opens. After a devicetype of flatbed,
// getmeter is called flatbed.getmeter until the interface is opened for another device.
std::string Scanner::ScriptName(const Element& command)
{
    if (command.name == "interfaceopen")
        m_flatbed = command.Get("devicetype") == "flatbed";
    return (m_flatbed ? "flatbed." : "") + command.name;
}

// Reads the same table as Handle. A name that isn't in it counts as a command that needs the
// scanner.
bool Scanner::WorksOffline(const std::string& command)
{
    return std::ranges::any_of(kCommands, [&](const Command& known) { return known.offline && command == known.name; });
}

// Needs m_lock to be held. A non-empty answer from the script takes the handler's place, so none
// of the command's work is done. It comes even before the check of the connection, so a script can
// answer for a scanner that is offline.
std::string Scanner::Handle(const Element& command, std::string& reports)
{
    const std::string refusal = m_script.TakeAnswer(ScriptName(command));
    if (refusal == "exception")
        throw std::runtime_error("as the script says");
    if (!refusal.empty())
        return refusal;
    for (const Command& known : kCommands) {
        if (command.name != known.name)
            continue;
        if (!IsOnline() && !known.offline)
            return "disconnected";
        return (this->*known.handler)(command, reports);
    }
    // The table's offline flag doesn't cover these commands, so the connection is checked here.
    if (CustomColors::Knows(command.name))
        return IsOnline() ? m_colors.Do(command, reports) : "disconnected";
    OsLogError("unknown command...<%s>", command.name.c_str());
    return "fail";
}

// The first child is treated as a command of its own, with its own script answer and offline
// check. Handle is called and not Do, because Do would lock m_lock a second time in the same
// thread. The delay is that of the outer command.
std::string Scanner::PassThrough(const Element& command, std::string& reports)
{
    return command.children.empty() ? "fail" : Handle(command.children.front(), reports);
}

// ---- Opening ----

std::string Scanner::InterfaceOpen(const Element&, std::string& reports)
{
    // A new opening ends an earlier disconnection. For the accessory IsOnline still asks its
    // switch, so one that is switched off can't be opened.
    m_online = true;
    if (!IsOnline())
        return "disconnected";
    if (!m_settings.Load(m_flatbed ? "flatbed" : m_script.inquiry)) {
        OsLogError("no such inquiry...<%s>", m_script.inquiry.c_str());
        return "fail";
    }
    m_settings.RemoveSorting(m_script.lacks);
    m_settings.Add("ecdo", {"(none)"});
    m_settings.Add("ecdo", {std::begin(kDropoutColors), std::end(kDropoutColors)});
    reports +=
        Tag("reportconfig", Tag("model", m_flatbed ? "Demo 1001" : m_script.model) + Tag("wire", std::string("usb")) +
                                (m_script.lacks == "serialnumber" ? "" : Tag("serialnumber", ValueOf("serialnumber"))));
    if (!m_flatbed && !m_script.accessory.empty())
        reports += Tag("reportresource", Tag("flatbed", m_script.accessory) +
                                             Tag("resource", Tag("devicetype", std::string("flatbedaccessory")) +
                                                                 Tag("devicefilename", std::string("simulated"))));
    reports += Tag("reportinterfaceopen", Tag("simulate", Tag("simulation", std::string("true"))));
    reports += Tag("reportinquiry", Tag("enum", Tag("id", std::string("language")) + Tag("value", std::string("en_usa"))));
    return "success";
}

std::string Scanner::GetVersionUser(const Element&, std::string& reports)
{
    const std::string device = m_flatbed ? "2.0" : "1.0";
    reports += Tag("reportversionuser", Tag("versiondevicemanager", device) +
                                            Tag("versionfirmware", std::string(m_flatbed ? "4.5.6" : "1.2.3")) +
                                            Tag("versiondevice", device));
    return "success";
}

std::string Scanner::QuerySupport(const Element&, std::string& reports)
{
    reports += Tag("reportversion", Tag("versionnumber", std::string(m_flatbed ? "4050600" : "1020300")) +
                                        Tag("versiontext", std::string("simulated")));
    std::string inquiry = m_settings.Inquiry();
    const std::string feature = "<id>" + m_script.lacks + "</id>";
    // Only the first mention of the id is taken out, and only from this copy for the report.
    if (const size_t at = inquiry.find(feature); at != inquiry.npos)
        inquiry.erase(at, feature.size());
    reports += Tag("reportinquiry", inquiry);
    return "success";
}

// The script's events start when the driver registers for them, not when the interface opens:
// button events with buttonevent, the others with connectionchange.
std::string Scanner::RegisterCallback(const Element& command, std::string&)
{
    if (!m_callbacks.Register(command))
        return "fail";
    const std::string& name = command.Get("callbackname");
    for (const ScriptEvent& event : m_script.events) {
        if (m_flatbed)
            break;  // these are the feeder scanner's
        // The action has its own copy of the value, because m_script may be read anew before the
        // delay is over. m_button changes in the action, so getocpbutton gives the old button
        // until then.
        if (event.name == "button" && name == "buttonevent")
            m_callbacks.Call(name, Tag("button", event.value), event.milliseconds, [this, button = event.value] {
                const std::lock_guard lock(m_lock);
                m_button = button;
            });
        else if (event.name != "button" && name == "connectionchange")
            Connect(event.name == "connected", event.milliseconds);
    }
    if (m_flatbed && name == "connectionchange")
        WatchSwitch(/*on=*/true);
    return "success";
}

// The accessory's own power switch. Its answers follow at once, what it tells a little later.
void Scanner::WatchSwitch(bool on)
{
    // Each look schedules the next one with the state it saw, so a change is told once. When on is
    // true and the switch is off, Connect(false, 0) is called, and the next look starts from off
    // and stays silent.
    constexpr int kLookMs = 10;
    m_callbacks.Call("", "", kLookMs, [this, on] {
        const bool now = !ScriptIsFlatbedOff();
        if (now != on)
            Connect(now, 0);
        WatchSwitch(now);
    });
}

// m_online changes in the delayed action and not here, so commands still find the old state until
// then. The action locks m_lock, so it must not run in the handler's own thread while Do holds
// that lock.
void Scanner::Connect(bool online, int milliseconds)
{
    m_callbacks.Call("connectionchange",
                     Tag("deviceonline", std::string(online ? "true" : "false")) + Tag("wire", std::string("usb")),
                     milliseconds, [this, online] {
                         const std::lock_guard lock(m_lock);
                         m_online = online;
                     });
}

std::string Scanner::GetEcdo(const Element&, std::string& reports)
{
    std::string colors;
    for (const char* const color : kDropoutColors)
        colors +=
            Tag("ecdo", std::string(color)) + Tag("text", std::string(color)) + Tag("algorithm", std::string("normal"));
    reports += Tag("reportecdo", colors + m_colors.Entries());
    return "success";
}
