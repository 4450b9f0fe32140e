#define OS_UNIT "dev_cdevziriv"
// The commands of image processing.

#include <strings.h>
#include <cstdlib>
#include <cstring>

#include "db/core/database/db_cdatabase.h"
#include "db/core/db_cfg.h"
#include "db/core/db_lookup2.h"
#include "db/core/model/db_cdbversion.h"
#include "dev/dev_configtext.h"
#include "dev/module/replies/dp_reports.h"
#include "dev/processing/dev_cdevziriv_pod.h"
#include "dev/processing/dev_cpassthroughquarn.h"
#include "dev/processing/dev_creportimage.h"
#include "os/config/os_coscfg.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/xml/os_cosxml.h"
#include "os/xml/os_cosxmltask.h"

namespace {

constexpr EDBCONFIGTARGET kCommandModel = DB_CONFIGTARGET_MODEL;

// A command in a task of its own, so that threads needn't share one. Room: bytes of ready-made text that will be added.
class ZirivCommand {
public:
    explicit ZirivCommand(const char* name, size_t room = 0)
        : m_task(nullptr, static_cast<uint32_t>(kDevTaskBytes + room)), m_name(name)
    {
        m_task.StartTask(0, 0, nullptr, nullptr);
        if (m_name)
            m_task.StartCommand(m_name, 1);
    }

    COsXmlTask* operator->() { return &m_task; }

    // The reply; null also when something didn't fit, because half a command must not be sent.
    const char* Send(CDevZiriv* host, bool forwardall = false)
    {
        if (m_name)
            m_task.FinalizeCommand(m_name);
        m_task.FinalizeTask();
        if (!m_task.IsError(true))
            return host->ZuvOrare(&m_task, nullptr, forwardall, true);
        OsLogError("<%s> doesn't fit its task...", m_name ? m_name : "");
        return nullptr;
    }

private:
    COsXmlTask m_task;
    const char* m_name;
};

const char* CommandBool(bool value)
{
    return value ? "true" : "false";
}

const char* CommandFirstValue(CDatabase* database, const char* key, EDBCONFIGTARGET target, const char* none)
{
    const char* const value = database->ConfigEnumGetFirst(key, target);
    return value && value[0] ? value : none;
}

std::string CommandStatus(const char* reply)
{
    char word[64] = "";
    if (reply)
        COsXml::GetContent(reply, "<status>", "</status>", word, sizeof word, false);
    return word;
}

// What a report says about its image; empty when it says nothing.
std::string CommandImage(const char* report)
{
    constexpr std::string_view kStart = "<reportimage>";
    const char* const begin = strstr(report, kStart.data());
    const char* const end = begin ? strstr(begin, "</reportimage>") : nullptr;
    std::string content = end ? std::string(begin + kStart.size(), end) : std::string();
    if (content.empty())
        OsLogSerious("<reportimage> tags not found...");
    return content;
}

// The module whose camera took the image.
EDBID_FIRMWARE CommandCameraSlot(const char* cameraid)
{
    return strcmp(cameraid, "flatbed") == 0 ? DB_ID_FIRMWARE_ENUM_FLATBED : DB_ID_FIRMWARE_ENUM_ADF;
}

// The number is the first item of the reply's second element, the text for users the first one behind the status.
bool CommandQueryVersion(CDevZiriv* host, std::string& number, std::string& text)
{
    const auto read = [](const char* reply, std::string& version) {
        COsXml xml;
        char content[512] = "";
        if (!reply || xml.DocumentLoad(reply) != OS_STS_SUCCESS || xml.NodeChild() != OS_STS_SUCCESS ||
            xml.NodeSibling() != OS_STS_SUCCESS || xml.NodeChild() != OS_STS_SUCCESS ||
            xml.NodeGetContent(content, sizeof content) != OS_STS_SUCCESS)
            return false;
        version = content;
        return true;
    };
    if (!read(ZirivCommand("getversion").Send(host), number))
        return false;
    if (!read(ZirivCommand("getversionuser").Send(host), text))
        text.clear();
    return true;
}

}  // namespace

bool CDevZiriv::IsAlive()
{
    const bool alive = CheckQuarn();
    if (!alive)
        OsLogError("quarn is gone...");
    return alive;
}

int CDevZiriv::Process(const char* reply, EDBID_FIRMWARE firmware, CDatabase* user, bool scanning)
{
    const std::lock_guard lock(m_pod->replylock);
    return m_pod->reportimage ? m_pod->reportimage->Process(reply, firmware, user, scanning) : OS_STS_FAIL;
}

// ---- Interface and session ----

EDEVSTS CDevZiriv::InterfaceOpen()
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevZiriv::InterfaceOpen()");
    if (!IsAlive())
        return DEV_STS_FAIL;
    CDatabase* const database = m_pod->database;
    const char* const configuration = DevConfigText(database, "cfgmgrdata");
    ZirivCommand command("interfaceopen", strlen(configuration));
    if (const char* const caller = DevConfigText(database, "callername"); caller[0])
        command->AddArgumentCheck("callername", caller);
    if (const char* const version = database->GetDbVersion()->GetVersionCaller(); version && version[0])
        command->AddArgumentCheck("versioncallername", version);
    command->AddArgument("usesession", "true");
    command->AddArgument("devicetype", m_pod->firmware == DB_ID_FIRMWARE_ENUM_FLATBED ? "flatbed" : "adf");
    if (configuration[0])
        command->AddArgument("cfgmgrdata", configuration);

    const char* const reply = command.Send(this);
    if (Process(reply, m_pod->firmware, nullptr) != OS_STS_SUCCESS) {
        OsLogError("Ziriv interfaceopen failed...");
        return DEV_STS_FAIL;
    }
    if (strstr(reply, "<reportdrvletquarn>"))
        database->ConfigSetString("reportdrvletquarn", reply, kCommandModel);
    return DEV_STS_SUCCESS;
}

void CDevZiriv::InterfaceClose()
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevZiriv::InterfaceClose()");
    if (IsAlive())
        ZirivCommand("interfaceclose").Send(this);
}

EDEVSTS CDevZiriv::SessionBegin()
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevZiriv::SessionBegin ()");
    if (!IsAlive())
        return DEV_STS_FAIL;
    CDatabase* const database = m_pod->database;
    ZirivCommand begin("sessionbegin");
    if (DbCfgNumber(DB_CFGTAG_FORCEZIRIVUSEIMAGEEND) != 0)
        begin->AddArgument("imageendmode", "true");
    begin->AddArgument("eolmode", CommandFirstValue(database, "eolmode", kCommandModel, "none"));
    const char* const language = database->ConfigUseLanguage(false, m_pod->firmware);
    begin->AddArgument("language", language ? language : "");
    if (database->ConfigExists("inquiryflatbed", kCommandModel))
        begin->AddArgument("flatbedtype", CommandFirstValue(database, "flatbedtype", kCommandModel, "none"));
    if (Process(begin.Send(this), m_pod->firmware, nullptr) != OS_STS_SUCCESS) {
        OsLogError("Ziriv sessionbegin failed...");
        return DEV_STS_FAIL;
    }
    m_pod->sessionbegun = true;

    const char* const support = ZirivCommand("querysupport").Send(this);
    if (Process(support, m_pod->firmware, database) != OS_STS_SUCCESS) {
        OsLogError("Ziriv querysupport failed...");
        return DEV_STS_FAIL;
    }
    if (!database->ConfigProcessReportInquiryXml("ziriv", support, m_pod->firmware)) {
        OsLogSerious("SessionBegin: exiting, ConfigProcessReportInquiry failed...");
        return DEV_STS_FAIL;
    }
    return DEV_STS_SUCCESS;
}

void CDevZiriv::SessionEnd()
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevZiriv::SessionEnd()");
    if (IsAlive() && m_pod->sessionbegun.exchange(false))
        ZirivCommand("sessionend").Send(this);
}

EDEVSTS CDevZiriv::ResourceBegin()
{
    if (!IsAlive())
        return DEV_STS_FAIL;
    if (m_pod->resourcebegun)
        return DEV_STS_SUCCESS;
    if (Process(ZirivCommand("resourcebegin").Send(this), m_pod->firmware, nullptr) != OS_STS_SUCCESS) {
        OsLogError("Ziriv resourcebegin failed...");
        return DEV_STS_FAIL;
    }
    m_pod->resourcebegun = true;
    return DEV_STS_SUCCESS;
}

EDEVSTS CDevZiriv::ResourceEnd()
{
    if (!IsAlive())
        return DEV_STS_FAIL;
    if (!m_pod->resourcebegun)
        return DEV_STS_SUCCESS;
    const char* const reply = ZirivCommand("resourceend").Send(this);
    m_pod->resourcebegun = false;
    if (Process(reply, m_pod->firmware, nullptr) == OS_STS_SUCCESS)
        return DEV_STS_SUCCESS;
    OsLogError("Ziriv resourceend failed...");
    return DEV_STS_FAIL;
}

// ---- Set-up ----

EDEVSTS CDevZiriv::SetupBegin(bool setupscan)
{
    m_pod->skipimageprocessing = false;
    if (!UseImageProcessing(nullptr, nullptr))
        return DEV_STS_SUCCESS;
    if (!IsAlive())
        return DEV_STS_FAIL;
    CDatabase* const database = m_pod->database;
    const DbLookup2* const lookup = database->LookupEdbid(DB_ID_PAPERSOURCE);
    if (!lookup) {
        OsLogSerious("pdblookup2 is NULL");
        return DEV_STS_FAIL;
    }
    const DbLookup2Enum* const papersource =
        database->LookupDbEnum(lookup, database->GetCurrentLongFromId(DB_ID_PAPERSOURCE));
    if (!papersource) {
        OsLogSerious("pdblookupenum is NULL");
        return DEV_STS_FAIL;
    }

    const char* const extension = DevConfigText(database, "quarnsetupbegin");
    ZirivCommand command("setupbegin", strlen(extension));
    command->AddArgument("previewmode", CommandBool(database->GetCurrentLongFromId(DB_ID_PREVIEWMODE) == kDbTrue));
    command->AddArgument("papersource", papersource->lexicon);
    command->StartCommand("adfinfo", 2);
    command->AddArgument("illumination", CommandFirstValue(database, "illumination", DB_CONFIGTARGET_ADF, ""));
    command->FinalizeCommand("adfinfo");
    command->AddArgument("setupscan", CommandBool(setupscan));
    if (extension[0])
        command->AddArgument("quarnsetupbegin", extension);
    if (Process(command.Send(this), m_pod->firmware, database) != OS_STS_SUCCESS) {
        OsLogError("Ziriv <setupbegin> failed...");
        return DEV_STS_FAIL;
    }
    m_pod->setupbegun = true;
    return DEV_STS_SUCCESS;
}

EDEVSTS CDevZiriv::SetupEnd(bool cancel)
{
    const EDBCONFIGTARGET target = m_pod->firmware == DB_ID_FIRMWARE_ENUM_ADF       ? DB_CONFIGTARGET_ADF
                                   : m_pod->firmware == DB_ID_FIRMWARE_ENUM_FLATBED ? DB_CONFIGTARGET_FLATBED
                                                                                    : kCommandModel;
    m_pod->skipimageprocessing =
        m_pod->role != DEV_ZIRIV_DRVLET && m_pod->database->ConfigExists("skipimageprocessing", target);
    if (!m_pod->setupbegun.exchange(false))
        return DEV_STS_SUCCESS;
    if (!IsAlive())
        return DEV_STS_FAIL;
    ZirivCommand command("setupend");
    command->AddArgument("cancel", CommandBool(cancel));
    if (Process(command.Send(this), m_pod->firmware, m_pod->database) != OS_STS_SUCCESS) {
        OsLogError("Ziriv <setupend> failed...");
        return DEV_STS_FAIL;
    }
    m_pod->scanendpending = true;
    return DEV_STS_SUCCESS;
}

void CDevZiriv::CheckForZirivSetupScan(bool downloadonly)
{
    bool use = false;
    if (m_pod->firmware == DB_ID_FIRMWARE_ENUM_ADF)
        use = HaveAdfZirivOrDrvlet();
    else if (m_pod->firmware == DB_ID_FIRMWARE_ENUM_FLATBED)
        use = HaveFlatbedZirivOrDrvlet();
    else
        OsLogDebugAt(OS_LOG_ENTRY, "unknown firmware type, so no ziriv...%d", m_pod->firmware);

    if (downloadonly) {
        use = false;
        OsLogDebugAt(OS_LOG_ENTRY, "downloadonly, so no ziriv");
    } else if (m_pod->database->IsIdSupported(DB_ID_COUNTONLYMODE) &&
               m_pod->database->GetCurrentLongFromId(DB_ID_COUNTONLYMODE) == kDbTrue) {
        use = false;
        OsLogDebugAt(OS_LOG_ENTRY, "countonlymode, so no ziriv");
    }
    m_pod->useimageprocessing = use;
}

// ---- Scan ----

EDEVSTS CDevZiriv::ScanBegin(int imagebuffercount)
{
    if (!IsAlive())
        return DEV_STS_FAIL;
    if (m_pod->scanbegun)
        return DEV_STS_SUCCESS;
    const char* const data = m_pod->database->GetData(false);
    ZirivCommand command("scanbegin", data ? strlen(data) : 0);
    command->AddArgument("imagebuffercount", imagebuffercount);
    if (data && data[0])
        command->AddPassThrough(data);
    if (Process(command.Send(this), m_pod->firmware, nullptr, true) != OS_STS_SUCCESS)
        return DEV_STS_FAIL;
    m_pod->scanbegun = true;
    m_pod->scanendpending = true;
    return DEV_STS_SUCCESS;
}

EDEVSTS CDevZiriv::ScanEnd(bool force)
{
    if (!m_pod->scanendpending.exchange(false) && !force)
        return DEV_STS_SUCCESS;
    m_pod->scanbegun = false;
    if (!IsAlive())
        return DEV_STS_FAIL;
    m_pod->database->SetData(nullptr, true);
    const int result = Process(ZirivCommand("scanend").Send(this), m_pod->firmware, nullptr);
    return result == OS_STS_SUCCESS ? DEV_STS_SUCCESS : DEV_STS_FAIL;
}

EDEVSTS CDevZiriv::SetInput(const char* report, bool direct)
{
    const std::string image = CommandImage(report);
    if (image.empty())
        return DEV_STS_FAIL;
    ZirivCommand command("setinput", image.size());
    command->AddPassThrough(image.c_str());
    CDevZiriv* const host = direct ? this : m_pod->drvlethost;
    const std::string status = CommandStatus(host ? command.Send(host, !direct) : nullptr);
    if (status == "success")
        return DEV_STS_SUCCESS;
    return strcasecmp(status.c_str(), "busy") == 0 ? DEV_STS_BUSY : DEV_STS_FAIL;
}

EDEVSTS CDevZiriv::SetToggle(const char* report)
{
    char cameraid[64] = "";
    COsXml::GetContent(report, "<cameraid>", "</cameraid>", cameraid, sizeof cameraid, true);
    ZirivCommand command("settoggle");
    command->AddArgument("cameraid", cameraid);
    if (Process(command.Send(this), CommandCameraSlot(cameraid), nullptr, true) == OS_STS_SUCCESS)
        return DEV_STS_SUCCESS;
    OsLogError("Ziriv settoggle failed...");
    return DEV_STS_FAIL;
}

EDEVSTS CDevZiriv::SetBaffle(const char* report)
{
    const std::string image = CommandImage(report);
    if (image.empty())
        return DEV_STS_FAIL;
    char cameraid[64] = "";
    COsXml::GetContent(report, "<cameraid>", "</cameraid>", cameraid, sizeof cameraid, true);
    ZirivCommand command("setbaffle", image.size());
    command->AddPassThrough(image.c_str());
    if (Process(command.Send(this), CommandCameraSlot(cameraid), nullptr, true) == OS_STS_SUCCESS)
        return DEV_STS_SUCCESS;
    OsLogError("Ziriv setbaffle failed...");
    return DEV_STS_FAIL;
}

EDEVSTS CDevZiriv::GetOutput(char* report, int size, bool direct)
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevZiriv::GetOutput()");
    const char* const reply = ZirivCommand("getoutput").Send(this, !direct);
    const std::string status = CommandStatus(reply);
    if (report)
        report[0] = 0;
    const auto takebody = [&] {
        const char* const body = strstr(reply, "'>");
        if (report && body)
            COsXml::GetContent(body, "'>", "</task>", report, static_cast<size_t>(size), true);
    };
    if (status == "success") {
        takebody();
        return DEV_STS_SUCCESS;
    }
    if (status == "endofoutput")
        return DEV_STS_ENDOFOUTPUT;
    if (status == "nomemory")
        return DEV_STS_LOWMEMORY;
    if (status != "ecdocustomlearnfail")
        return DEV_STS_FAIL;
    takebody();
    return DEV_STS_ECDOCUSTOMLEARNFAIL;
}

EDEVSTS CDevZiriv::ImageEnd(const char* filename)
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevZiriv::ImageEnd(%s)", filename ? filename : "");
    if (DbCfgNumber(DB_CFGTAG_FORCEZIRIVUSEIMAGEEND) == 0)
        return DEV_STS_SUCCESS;
    if (!IsAlive())
        return DEV_STS_FAIL;
    if (!filename || !filename[0])
        return DEV_STS_SUCCESS;
    ZirivCommand command("imageend");
    command->AddArgumentSafe("imagefilename", filename);
    command.Send(this);
    return DEV_STS_SUCCESS;
}

// ---- Messages and questions ----

EDEVSTS CDevZiriv::MessageRelay(const char* text)
{
    const std::string message = text ? text : "";  // it may lie in what is cleared now
    m_pod->database->SetData(nullptr, true);
    if (!IsAlive())
        return DEV_STS_FAIL;
    ZirivCommand command("messagerelay", message.size());
    if (!message.empty())
        command->AddPassThrough(message.c_str());
    const char* const reply = command.Send(this);
    const std::lock_guard lock(m_pod->replylock);
    if (m_pod->reportimage && m_pod->reportimage->Process(reply, m_pod->firmware, m_pod->database) == OS_STS_SUCCESS)
        return m_pod->reportimage->GetStatus();
    OsLogError("Ziriv <messagerelay> failed...");
    return DEV_STS_FAIL;
}

const char* CDevZiriv::HipPassThrough(const char* text)
{
    if (!IsAlive())
        return COsXmlTask::ReportStatusFail();
    ZirivCommand command(nullptr, text ? strlen(text) : 0);
    if (text && text[0])
        command->AddPassThrough(text);
    return command.Send(this);
}

EDEVSTS CDevZiriv::GetFreeMemory(OsMemList* list)
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevZiriv::GetFreeMemory()");
    ZirivCommand command("passthroughquarn");
    command->AddArgument("getfreememory", "");
    const char* const reply = command.Send(this);

    const std::lock_guard lock(m_pod->replylock);
    if (!m_pod->passthroughquarn)
        m_pod->passthroughquarn = OsNew<CPassthroughQuarn>(m_pod->database);
    if (!m_pod->passthroughquarn) {
        OsLogSerious("OsMemNew failed...");
        return DEV_STS_FAIL;
    }
    switch (m_pod->passthroughquarn->Process(reply, list)) {
    case OS_STS_SUCCESS: return DEV_STS_SUCCESS;
    case OS_STS_LOWMEMORY: return DEV_STS_LOWMEMORY;
    case OS_STS_ENDOFLIST: return DEV_STS_ENDOFOUTPUT;
    case OS_STS_ECDOCUSTOMLEARNFAIL: return DEV_STS_ECDOCUSTOMLEARNFAIL;
    default: return DEV_STS_FAIL;
    }
}

EDEVSTS CDevZiriv::GetVersion(CDevZiriv* flatbedhost)
{
    constexpr unsigned kNewMemory = 6100000;  // older libraries can't use the newer way to share images
    CDbVersion* const versions = m_pod->database->GetDbVersion();
    std::string number;
    std::string text;

    if (HaveAdfZirivOrDrvlet() && m_pod->loaded != DEV_ZIRIVCALL_NONE && CommandQueryVersion(this, number, text)) {
        const bool old = number.find('.') == std::string::npos && strtoul(number.c_str(), nullptr, 10) < kNewMemory;
        if (old && strtol(OsCfgSetting(OS_CFGTAG_FORCEMEMORYMAP), nullptr, 0) == 0 && g_posmem)
            g_posmem->SharedSetMode(OS_SHAREDMODE_MAPFILEASNEEDED, OS_UNIT, __LINE__);
        number = DpVersionText(number.c_str());
        versions->SetVersionNumberZirivAdf(number.c_str());
        versions->SetVersionZirivAdf(text.empty() ? number.c_str() : text.c_str());
    }
    if (flatbedhost && flatbedhost->HaveFlatbedZirivOrDrvlet() && flatbedhost->m_pod->loaded != DEV_ZIRIVCALL_NONE &&
        CommandQueryVersion(flatbedhost, number, text)) {
        number = DpVersionText(number.c_str());
        versions->SetVersionNumberZirivFlatbed(number.c_str());
        versions->SetVersionZirivFlatbed(text.empty() ? number.c_str() : text.c_str());
    }
    return DEV_STS_SUCCESS;
}
