#define OS_UNIT "dev_cdevdevice"
// The host itself: module libraries, the call of a module and the reading of its reply.

#include "dev/module/dev_cdevdevice.h"

#include <cstring>

#include "db/core/database/db_cdatabase.h"
#include "dev/dev_configtext.h"
#include "dev/module/dev_cdevdevice_command.h"
#include "os/config/os_coscfg.h"
#include "os/core/os_habits.h"
#include "os/core/os_table.h"
#include "os/files/os_cosfile.h"
#include "os/xml/os_cosxml.h"
#include "os/xml/os_cosxmltask.h"
#include "os/xml/os_foreign.h"

namespace {

struct DevTraceTags {
    const char* to;
    const char* from;
};
constexpr DevTraceTags kDevTraceTags[kDevModuleSlots] = {
    {"", ""}, {"DRV2DEV", "DEV2DRV"}, {"DRV2DEVFLATBED", "DEVFLATBED2DRV"}, {"", ""}};

// What a reply's status code means for the session. "endofoutput" ends the job here; the image
// processing has a status of its own for it.
constexpr OsRow<EDPSTS, EDEVSTS> kDevStatusOfCode[] = {
    {DP_STS_SUCCESS, DEV_STS_SUCCESS},
    {DP_STS_FAIL, DEV_STS_FAIL},
    {DP_STS_BUSY, DEV_STS_BUSY},
    {DP_STS_CALIBRATIONREQUIRED, DEV_STS_CALIBRATIONREQUIRED},
    {DP_STS_CLEANGUIDES, DEV_STS_CLEANGUIDES},
    {DP_STS_COVEROPEN, DEV_STS_COVEROPEN},
    {DP_STS_CRITICALERROR, DEV_STS_CRITICALERROR},
    {DP_STS_DISCONNECTED, DEV_STS_DISCONNECTED},
    {DP_STS_ECDOCUSTOMLEARNFAIL, DEV_STS_ECDOCUSTOMLEARNFAIL},
    {DP_STS_ENDOFMESSAGES, DEV_STS_ENDOFMESSAGES},
    {DP_STS_ENDOFINPUT, DEV_STS_FAIL},
    {DP_STS_ENDOFOUTPUT, DEV_STS_ENDOFJOB},
    {DP_STS_ENDOFSHEET, DEV_STS_ENDOFSHEET},
    {DP_STS_INVALIDSTATE, DEV_STS_FAIL},
    {DP_STS_LAMPSWARMING, DEV_STS_LAMPSWARMINGUP},
    {DP_STS_MULTIFEED, DEV_STS_DOUBLEDOCUMENT},
    {DP_STS_NOFEEDERFOUND, DEV_STS_NOFEEDERFOUND},
    {DP_STS_NOIMAGEREADY, DEV_STS_NOIMAGEAVAILABLE},
    {DP_STS_NOPRINTHEADFOUND, DEV_STS_NOPRINTHEADFOUND},
    {DP_STS_NOTCOMPLETE, DEV_STS_NOTCOMPLETE},
    {DP_STS_NOTENOUGHCOLOR, DEV_STS_NOTENOUGHCOLOR},
    {DP_STS_NOTENOUGHPAGES, DEV_STS_NOTENOUGHPAGES},
    {DP_STS_NOWHITEPATCHFOUND, DEV_STS_NOWHITEPATCHFOUND},
    {DP_STS_PAPERJAM, DEV_STS_PAPERJAM},
    {DP_STS_USERACTION, DEV_STS_USERACTION},
    {DP_STS_NOTOWNER, DEV_STS_NOTOWNER},
};
static_assert(OsNamesAll(kDevStatusOfCode, DP_STS_LAST));

EDEVSTS DevStatusOfCode(int code)
{
    return OsValueOf(kDevStatusOfCode, code, DEV_STS_FAIL);
}

// After these the scan goes on.
bool DevKeepsScanning(EDEVSTS status)
{
    switch (status) {
    case DEV_STS_SUCCESS:
    case DEV_STS_BUSY:
    case DEV_STS_ENDOFOUTPUT:
    case DEV_STS_LAMPSWARMINGUP:
    case DEV_STS_NOIMAGEAVAILABLE:
    case DEV_STS_ENDOFSHEET:
    case DEV_STS_NOTOWNER: return true;
    default: return false;
    }
}

// How many replies the thread is reading, one inside the other.
thread_local int g_devdispatching = 0;

class DevDispatching {
public:
    DevDispatching() { ++g_devdispatching; }
    ~DevDispatching() { --g_devdispatching; }
    DevDispatching(const DevDispatching&) = delete;
    DevDispatching& operator=(const DevDispatching&) = delete;
};

// A model's directory is one folder of the installation, whoever names it.
bool DevIsFolderName(const std::string& name)
{
    return !name.empty() && name[0] != '.' && name.find('/') == std::string::npos;
}

}  // namespace

CDevDevice::CDevDevice(CDatabase* database, CDev* device)
{
    if (!database || !device) {
        OsLogSerious("null argument...");
        return;
    }
    m_database = database;
    m_device = device;
    m_opentask = OsNew<COsXmlTask>(nullptr, kDevTaskBytes);
    m_outputtask = OsNew<COsXmlTask>(nullptr, kDevTaskBytes);
    m_imageendtask = OsNew<COsXmlTask>(nullptr, kDevTaskBytes);
    m_resourcetask = OsNew<COsXmlTask>(nullptr, kDevTaskBytes);
    m_dispatch = OsNew<CDispatch>();
    m_library[DB_ID_FIRMWARE_ENUM_ADF] = OsNew<COsFile>();
    m_library[DB_ID_FIRMWARE_ENUM_FLATBED] = OsNew<COsFile>();

    if (!m_dispatch || m_dispatch->SetupDispatchTemplate() != OS_STS_SUCCESS) {
        OsLogSerious("Failed SetupDispatchTemplate...");
        return;
    }
    if (m_dispatch->SetupDispatchOutput() != OS_STS_SUCCESS) {
        OsLogSerious("Failed SetupDispatchOutput...");
        m_dispatch->FreeDispatchTemplate();
    }
}

CDevDevice::~CDevDevice()
{
    OsDelete(m_opentask);
    OsDelete(m_outputtask);
    OsDelete(m_imageendtask);
    OsDelete(m_resourcetask);
    OsDelete(m_dispatch);
    for (COsFile*& library : m_library)
        OsDelete(library);
}

CDatabase* CDevDevice::GetDatabase()
{
    return m_database;
}
CDev* CDevDevice::GetDevice()
{
    return m_device;
}
void CDevDevice::WIAMode(EDEVWIAMODE mode)
{
    m_wiamode = mode;
}

// ---- The module libraries ----

EDEVSTS CDevDevice::Load(EDBID_FIRMWARE firmware, bool refuseloaded)
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevDevice::Load()");
    if (!m_database)
        return DEV_STS_FAIL;
    if (firmware != DB_ID_FIRMWARE_ENUM_ADF && firmware != DB_ID_FIRMWARE_ENUM_FLATBED) {
        OsLogSerious("Unrecognized a_edbidfirmware %d...", firmware);
        return DEV_STS_FAIL;
    }
    const std::string directory = firmware == DB_ID_FIRMWARE_ENUM_ADF ? OsCfgSetting(OS_CFGTAG_MODELDIRECTORYREAL)
                                                                      : DevConfigText(m_database, "modeldirectoryflatbed");
    if (firmware == DB_ID_FIRMWARE_ENUM_FLATBED && directory.empty()) {
        OsLogDebug("No firmware flatbed to load");
        return DEV_STS_FAIL;
    }

    COsFile* const library = m_library[firmware];
    if (!library)
        return DEV_STS_FAIL;
    if (library->SharedLibraryInUse()) {
        OsLogSerious("The library is already in use...");
        return DEV_STS_SUCCESS;
    }
    if (!DevIsFolderName(directory)) {
        OsLogError("SharedLibraryLoad failed...<%s>", directory.c_str());
        return DEV_STS_BUSY;
    }
    char path[512] = "";
    COsCfg::GetPath(path, sizeof path, OS_PATH_READABLE_FILE_XMODELDIRX_DEVICEDLL, "XMODELDIRX", directory.c_str());
    if (!COsFile::Exists(path))
        COsCfg::GetPath(path, sizeof path, OS_PATH_READABLE_FILE_XMODELDIRX_FIRMWARERDLL, "XMODELDIRX", directory.c_str());

    // One library can't serve two scanners: it keeps the first one's state.
    if (firmware == DB_ID_FIRMWARE_ENUM_FLATBED && refuseloaded &&
        library->SharedLibraryLoad(path, OS_FILEOPEN_EXISTING) == OS_STS_SUCCESS) {
        OsLogError("Flatbed library has already been loaded into this process...<%s>", path);
        library->SharedLibraryFree();
        return DEV_STS_BUSY;
    }
    if (library->SharedLibraryLoad(path, OS_FILEOPEN_CREATE) != OS_STS_SUCCESS) {
        OsLogError("SharedLibraryLoad failed...<%s>", path);
        library->SharedLibraryFree();
        return DEV_STS_BUSY;
    }
    const Entry entry = reinterpret_cast<Entry>(library->SharedLibraryGetProc("ScannerEntry"));
    if (!entry) {
        OsLogError("Unabled to load the scannerentry for the <%s> library", path);
        library->SharedLibraryFree();
        return DEV_STS_FAIL;
    }
    m_entry[firmware] = entry;
    return DEV_STS_SUCCESS;
}

void CDevDevice::Unload(EDBID_FIRMWARE firmware, CDevData* data)
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevDevice::Unload()");
    SessionEnd(firmware, data);
    InterfaceClose(firmware);
    for (const EDBID_FIRMWARE slot : {DB_ID_FIRMWARE_ENUM_ADF, DB_ID_FIRMWARE_ENUM_FLATBED}) {
        if ((firmware == slot || firmware == kDevBothModules) && m_entry[slot].exchange(nullptr)) {
            m_library[slot]->SharedLibraryFree();
            m_connection[slot] = Connection::Offline;
        }
    }
}

int CDevDevice::GetFirmware()
{
    return (IsLoaded(DB_ID_FIRMWARE_ENUM_ADF) ? DB_ID_FIRMWARE_ENUM_ADF : 0) |
           (IsLoaded(DB_ID_FIRMWARE_ENUM_FLATBED) ? DB_ID_FIRMWARE_ENUM_FLATBED : 0);
}

// ---- Calls and replies ----

const char* CDevDevice::ScannerEntry(EDBID_FIRMWARE firmware, COsXmlTask* task, int)
{
    if (!m_database || !task)
        return nullptr;
    // A flatbed that is part of the feeder scanner has no module of its own.
    if (m_database->ConfigExists("inquiryflatbed", DB_CONFIGTARGET_MODEL) && !IsLoaded(kDevFlatbed))
        firmware = DB_ID_FIRMWARE_ENUM_ADF;
    if (firmware < 0 || firmware >= kDevModuleSlots)
        return nullptr;
    const Entry entry = m_entry[firmware];
    if (!entry)
        return nullptr;

    const DevTraceTags& tags = kDevTraceTags[firmware];
    task->SetId(++m_taskid);
    OsLogDebugAt(OS_LOG_PROGRESS, "<%s>%s</%s>", tags.to, task->GetTaskBuffer(), tags.to);
    const char* const reply =
        OsCallForeign(entry, task->GetTaskBuffer(), [] { OsLogError("The scanner's module crashed..."); });
    OsLogDebugAt(OS_LOG_PROGRESS, "<%s>%s</%s>", tags.from, reply ? reply : "", tags.from);
    return reply;
}

// Every thread of the session reads replies, and there is one reader.
EDEVSTS CDevDevice::Dispatch(const char* reply, const DpContext& context, bool interfaceopen, EDBID_FIRMWARE firmware)
{
    if (!m_dispatch)
        return DEV_STS_FAIL;
    const std::lock_guard lock(m_dispatchlock);
    const DevDispatching dispatching;
    return DevStatusOfCode(m_dispatch->Process(reply, context, interfaceopen, firmware));
}

bool CDevDevice::IsDispatching()
{
    return g_devdispatching > 0;
}

void CDevDevice::StartCommand(COsXmlTask* task, const char* command)
{
    task->Clear();
    task->StartTask(0, 0, nullptr, nullptr);
    task->StartCommand(command, 1);
}

const char* CDevDevice::SendCommand(COsXmlTask* task, const char* command, EDBID_FIRMWARE firmware)
{
    task->FinalizeCommand(command);
    task->FinalizeTask();
    if (task->IsError(true)) {
        OsLogError("<%s> doesn't fit its task...", command);
        return nullptr;
    }
    return ScannerEntry(firmware, task);
}

EDEVSTS CDevDevice::GetOutput(EDBID_FIRMWARE firmware, char* report)
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevDevice::GetOutput()");
    report[0] = 0;
    if (!m_outputtask)
        return DEV_STS_FAIL;
    StartCommand(m_outputtask, "getoutput");
    const char* const reply = SendCommand(m_outputtask, "getoutput", firmware);

    char word[64] = "";
    if (reply) {
        COsXml::GetContent(reply, "<status>", "</status>", word, sizeof word, false);
        const char* const start = strstr(reply, "'>");
        const char* const end = start ? strstr(start, "</task>") : nullptr;
        if (end) {
            const size_t length = end - (start + 2);
            if (length >= COsMem::ReportimageSize()) {
                OsLogError("the report of an image is too long...%zu", length);
                return DEV_STS_FAIL;
            }
            memcpy(report, start + 2, length);
            report[length] = 0;
        }
    }
    // Some modules say "disconnect" here.
    const int code = strcmp(word, "disconnect") == 0 ? int{DP_STS_DISCONNECTED} : DpStatusCode(word);
    const EDEVSTS status = DevStatusOfCode(code);
    if (status == DEV_STS_FAIL)
        OsLogError("unrecognized device status...<%s>", word);
    else if (m_scanning && !DevKeepsScanning(status))
        m_scanstopped = true;
    return status;
}

EDEVSTS CDevDevice::RegisterCallback(EDBID_FIRMWARE firmware, const char* name, DevCallback callback, void* user)
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevDevice::RegisterCallback(%s)", name);
    DevCommand command(this, "registercallback");
    if (!command)
        return DEV_STS_FAIL;
    command->AddArgument("callbackname", name);
    command->AddArgumentHexPtr("functionptr", reinterpret_cast<const void*>(callback));
    command->AddArgumentHexPtr("userargumentptr", user);
    return command.Send(firmware, m_database);
}

EDEVSTS CDevDevice::MessageRelay(EDBID_FIRMWARE firmware, const char* text)
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevDevice::MessageRelay()");
    const size_t length = text ? strlen(text) : 0;
    DevCommand command(this, "messagerelay", nullptr, length);
    if (!command)
        return DEV_STS_FAIL;
    if (length)
        command->AddPassThrough(text);
    m_database->SetData(nullptr, false);  // makes room for the answer
    return command.Send(firmware, m_database);
}

void CDevDevice::MessageProc(EDEVDLG dialog, EDEVMSG message, char* text, int number)
{
    if (const DevMessageProc messageproc = m_messageproc)
        messageproc(dialog, message, text, number, DEV_BUTTONS_NONE);
}
