#define OS_UNIT "dev_cdevziriv"
// The partner of a host: the library in this process, the program that runs the library in a process of its own, or a
// drvlet program. Load and unload.

#include <cstdlib>

#include "db/core/database/db_cdatabase.h"
#include "dev/dev_configtext.h"
#include "dev/dev_leaving.h"
#include "dev/processing/dev_cdevziriv_pod.h"
#include "os/config/os_coscfg.h"
#include "os/core/os_costime.h"
#include "os/core/os_guards.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/core/threads/os_costhread.h"
#include "os/files/os_cosfile.h"
#include "os/net/os_cossocket.h"
#include "os/xml/os_cosxml.h"

namespace {

constexpr int kLoadLongMs = 600000;  // while somebody debugs, or a drvlet program is slow to come up
constexpr int kLoadConnectMs = 10000;
constexpr int kLoadAttempts = 3;
constexpr int kLoadPauseMs = 1000;
constexpr int kLoadStopMs = 1000;  // twice: the process is held still first, then killed
// For all attempts. A thread that is cancelled meanwhile would leave its process behind.
constexpr int kLoadHelperMs = kLoadAttempts * (kLoadConnectMs + 2 * kLoadStopMs + kLoadPauseMs);
constexpr int kLoadArgumentSize = 65536;

const char* LoadModelDirectory(CDatabase* database, EDBID_FIRMWARE firmware)
{
    if (firmware == DB_ID_FIRMWARE_ENUM_FLATBED)
        return DevConfigText(database, "modeldirectoryflatbed");
    return OsCfgSetting(OS_CFGTAG_MODELDIRECTORYREAL);
}

std::string LoadDrvletProgram(CDatabase* database)
{
    char program[512] = "";
    const std::string data = DevConfigText(database, "cfgmgrdata");
    const size_t extension = data.find("<driverext>");
    if (extension != std::string::npos)
        COsXml::GetContent(data.c_str() + extension, "<program>", "</program>", program, sizeof program, true);
    return program;
}

// The one argument of the host program: empty when it doesn't fit.
std::string LoadQuarnArgument(CDatabase* database, const std::string& library, const char* address, const char* port)
{
    char pid[32] = "";
    COsString::PtrToStr(pid, sizeof pid, reinterpret_cast<const void*>(COsThread::GetProcessId()));
    const char* const maxmemory = OsCfgSetting(OS_CFGTAG_FORCEQUARNMAXMEMORY);
    std::string document = "<args><dll><![CDATA[" + library + "]]></dll><entry>ZuvOrare</entry><addr><![CDATA[" + address +
                           "]]></addr><port><![CDATA[" + port + "]]></port><pid>" + pid + "</pid><maxmemory>" + maxmemory +
                           "</maxmemory>";
    if (const std::string data = DevConfigText(database, "cfgmgrdata"); !data.empty())
        document += "<cfgmgrdata>" + data + "</cfgmgrdata>";
    document += "</args>";

    constexpr std::string_view kPrefix = "xmlb64:";
    const OsPtr<char> base64(OsAlloc(kLoadArgumentSize));
    if (!base64) {
        OsLogSerious("OsMemAlloc failed...");
        return "";
    }
    int length = 0;
    COsMem::ConvertToBase64(base64.get(), kLoadArgumentSize - static_cast<int>(kPrefix.size()), &length, document.c_str(),
                            static_cast<int>(document.size()), false);
    if (length <= 0 || !base64[0]) {
        OsLogSerious("OsMemConvertToBase64 failed...");
        return "";
    }
    return std::string(kPrefix) + base64.get();
}

// A thread that starts one partner and waits for its connection. The end of this object is the end of the thread.
class LoadHelperThread {
public:
    LoadHelperThread(const char* name, CDevZiriv* host, const DevZirivLoadHelperData& paths) : m_data(paths)
    {
        m_data.name = name;
        m_data.host = host;
        m_data.thread = OsNew<COsThread>();
        m_data.result = DEV_STS_FAIL;
    }
    ~LoadHelperThread() { End(); }
    LoadHelperThread(const LoadHelperThread&) = delete;
    LoadHelperThread& operator=(const LoadHelperThread&) = delete;

    bool Start()
    {
        const std::string name = std::string("DevZiriv") + m_data.name;
        const EOSSTS status =
            m_data.thread ? m_data.thread->Start(name.c_str(), CDevZiriv::LoadHelperLaunchpad, &m_data) : OS_STS_LOWMEMORY;
        if (status != OS_STS_SUCCESS)
            OsLogSerious("%s Start failed...%d", m_data.name, status);
        return status == OS_STS_SUCCESS;
    }
    void Wait() { m_data.thread->ThreadWait(m_data.longwait ? kLoadLongMs : kLoadHelperMs); }
    // Also waits for a thread that is still at it.
    void End() { OsDelete(m_data.thread); }
    bool HasFailed()
    {
        if (m_data.result != DEV_STS_SUCCESS)
            OsLogSerious("%s failed...", m_data.name);
        return m_data.result != DEV_STS_SUCCESS;
    }

private:
    DevZirivLoadHelperData m_data;
};

}  // namespace

EDEVSTS CDevZiriv::Load()
{
    OsLogDebug(">>> CDevZiriv::Load(%d)", m_pod->firmware);
    CDatabase* const database = m_pod->database;
    const bool adf = m_pod->firmware == DB_ID_FIRMWARE_ENUM_ADF;
    const bool outside = m_pod->call == DEV_ZIRIVCALL_QUARN || m_pod->call == DEV_ZIRIVCALL_DEFAULT;

    DevZirivLoadHelperData paths = {};
    if (m_pod->role == DEV_ZIRIV_PROCESSING) {
        paths.library = adf ? m_pod->zirivadf : m_pod->zirivflatbed;
        char quarn[512] = "";
        COsCfg::GetPath(quarn, sizeof quarn, OS_PATH_READABLE_FILE_XMODELDIRX_QUARN, "XMODELDIRX",
                        LoadModelDirectory(database, m_pod->firmware));
        paths.quarn = quarn;
    }
    if (m_pod->role == DEV_ZIRIV_DRVLET || m_pod->drvlethost)
        paths.drvlet = LoadDrvletProgram(database);

    const auto exists = [](const std::string& path) { return !path.empty() && COsFile::Exists(path.c_str()); };
    EDEVZIRIVCALL call = m_pod->call;
    if (outside && !exists(paths.drvlet) && !exists(paths.quarn)) {
        OsLogDebug("Quarn not found, running in-process... drvlet=<%s> quarn=<%s>", paths.drvlet.c_str(),
                   paths.quarn.c_str());
        OsLogDebug("(depending on the ziriv version and OS we may abort soon)");
        call = m_pod->call = DEV_ZIRIVCALL_INPROCESS;
    }
    if (call == DEV_ZIRIVCALL_INPROCESS)
        return LoadLibrary(paths.library.c_str());
    if (!outside) {
        OsLogSerious("unrecognized edevzirivcall...%d", call);
        return DEV_STS_FAIL;
    }

    paths.longwait = OsLogIsDebug() || COsCfg::GetEnvLong("ZOR_DRVLETDELAY", 0) > 0;
    LoadHelperThread primary("Primary", this, paths);
    LoadHelperThread secondary("Secondary", m_pod->drvlethost, paths);
    bool failed = !primary.Start();
    if (!failed && m_pod->drvlethost)
        failed = !secondary.Start();
    if (!failed) {
        primary.Wait();
        if (m_pod->drvlethost)
            secondary.Wait();
    }
    primary.End();
    secondary.End();
    if (!failed)
        failed = primary.HasFailed() || (m_pod->drvlethost && secondary.HasFailed());
    if (!failed)
        return DEV_STS_SUCCESS;
    Unload();  // one of the two may have come up
    return DEV_STS_FAIL;
}

EDEVSTS CDevZiriv::LoadLibrary(const char* path)
{
    if (m_pod->library && m_pod->library->SharedLibraryInUse()) {
        OsLogSerious("The library is already in use...");
        return DEV_STS_SUCCESS;
    }
    constexpr unsigned kRelativeDependencies = 1;
    m_pod->library = OsNew<COsFile>();
    if (!m_pod->library) {
        OsLogSerious("OsMemNew failed...");
        return DEV_STS_FAIL;
    }
    if (!path[0] ||
        m_pod->library->SharedLibraryLoad(path, OS_FILEOPEN_CREATE, nullptr, kRelativeDependencies) != OS_STS_SUCCESS) {
        OsLogError("ZIRIV LoadLibrary <%s>, could not find or load DLL file...", path);
        UnloadCleanup();
        return DEV_STS_FAIL;
    }
    OsLogDebugAt(OS_LOG_DEVICEIO, "Loaded ZIRIV <%s>...", path);
    m_pod->zuvorare = reinterpret_cast<const char* (*)(const char*)>(m_pod->library->SharedLibraryGetProc("ZuvOrare"));
    if (!m_pod->zuvorare) {
        OsLogError("Unabled to load the ZuvOrare for the library");
        UnloadCleanup();
        return DEV_STS_FAIL;
    }
    m_pod->loaded = DEV_ZIRIVCALL_INPROCESS;
    return DEV_STS_SUCCESS;
}

void* CDevZiriv::LoadHelperLaunchpad(void* thread)
{
    auto* const data = static_cast<DevZirivLoadHelperData*>(static_cast<COsThread*>(thread)->GetArg());
    data->result = data->host->LoadHelper(data);
    return nullptr;
}

EDEVSTS CDevZiriv::LoadHelper(DevZirivLoadHelperData* data)
{
    OsLogDebug(">>> CDevZiriv::LoadHelper(%d,%d)", m_pod->role, m_pod->firmware);
    m_pod->gone = false;
    for (int attempt = 1; attempt <= kLoadAttempts && !m_pod->gone; ++attempt) {
        {
            const std::lock_guard partner(m_pod->partnerlock);
            m_pod->thread = OsNew<COsThread>();
            m_pod->socket = OsNew<COsSocket>();
        }
        if (!m_pod->thread || !m_pod->socket) {
            OsLogSerious("OsMemNew failed...");
            break;
        }
        const DevZirivWait waits(*m_pod);
        if (StartPartner(*data) != DEV_STS_SUCCESS)
            break;
        const EOSSTS status =
            m_pod->socket->Accept(static_cast<unsigned>(data->longwait ? kLoadLongMs : kLoadConnectMs), m_pod->thread);
        if (status == OS_STS_SUCCESS) {
            m_pod->owed = false;
            m_pod->socket->MonitorChildProcess(m_pod->thread->SpawnProcessId());
            m_pod->loaded = m_pod->call;
            return DEV_STS_SUCCESS;
        }
        OsLogDebug("Accept failed...%d (attempt %d of 3)", status, attempt);
        m_pod->thread->SpawnStop(kLoadStopMs);
        UnloadCleanup();
        if (attempt < kLoadAttempts && !m_pod->gone)
            COsTime::Sleep(kLoadPauseMs, OS_UNIT, __LINE__);
    }
    UnloadCleanup();
    return DEV_STS_FAIL;
}

// Starts the program and tells it where this host listens.
EDEVSTS CDevZiriv::StartPartner(const DevZirivLoadHelperData& data)
{
    const bool processing = m_pod->role == DEV_ZIRIV_PROCESSING;
    char address[256] = "";
    char port[1024] = "";
    COsSocket* const socket = m_pod->socket;
    if (socket->Create(processing ? "QuarnZiriv" : "DrvletQuarn", OS_SOCKETTYPE_UNDEFINED) != OS_STS_SUCCESS) {
        OsLogSerious("Create failed...");
        return DEV_STS_FAIL;
    }
    if (socket->GetAddress(address, sizeof address, port, sizeof port) != OS_STS_SUCCESS) {
        OsLogSerious("GetAddress failed...");
        return DEV_STS_FAIL;
    }
    if (const EOSSTS status = socket->Listen(1)) {
        OsLogSerious("Listen failed...%d", status);
        return DEV_STS_FAIL;
    }

    EOSSTS status;
    if (processing) {
        const std::string argument = LoadQuarnArgument(m_pod->database, data.library, address, port);
        if (argument.empty())
            return DEV_STS_FAIL;
        const char* const program = data.quarn.c_str();
        OsLogDebug("spawning %s...", program);
        status = m_pod->thread->Spawn(OS_SPAWNFLAGS_ALTSEARCH, program, program, argument.c_str(), nullptr);
    } else {
        const auto pid = static_cast<int64_t>(COsThread::GetProcessId());
        const OsPtr<char> identity(COsCfg::BuildDrvletIdentity(nullptr, LoadModelDirectory(m_pod->database, m_pod->firmware),
                                                               nullptr, nullptr, pid, pid, address, port, nullptr, nullptr,
                                                               false, false));
        if (!identity)
            return DEV_STS_FAIL;
        const char* const program = data.drvlet.c_str();
        OsLogDebug("spawning %s...", program);
        status = m_pod->thread->Spawn(OS_SPAWNFLAGS_ALTSEARCH, program, program, "--mode=quarn", identity.get(), nullptr);
    }
    if (status == OS_STS_SUCCESS)
        return DEV_STS_SUCCESS;
    OsLogSerious("Spawn failed...%d", status);
    return DEV_STS_FAIL;
}

// ---- Unload ----

void CDevZiriv::Unload()
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevZiriv::Unload()");
    const DevLeaving leaving;
    CDevZiriv* const drvlet = m_pod->drvlethost;
    // As a rule the drvlet gets the end through this host. It finishes what it is doing, and isn't killed unless it was
    // given up.
    const bool forwards = m_pod->loaded != DEV_ZIRIVCALL_NONE && CheckQuarn();
    if (m_pod->loaded != DEV_ZIRIVCALL_NONE) {
        SessionEnd();
        InterfaceClose();
    }
    if (drvlet && !forwards && drvlet->m_pod->loaded != DEV_ZIRIVCALL_NONE)
        drvlet->InterfaceClose();

    if (const EOSSTS status = WaitForExit()) {
        OsLogError("SpawnWait failed (so we'll try to kill it)...%d", status);
        Kill();
    }
    if (drvlet) {
        if (drvlet->WaitForExit() != OS_STS_SUCCESS && drvlet->m_pod->gone)
            drvlet->Kill();
        drvlet->UnloadCleanup();
    }
    UnloadCleanup();
}

void CDevZiriv::Kill()
{
    const std::lock_guard lock(m_pod->partnerlock);
    m_pod->thread->SpawnStop(kLoadStopMs);
}

// The new partner hears what the former one was told last; the settings come with the next set-up.
EDEVSTS CDevZiriv::Restart(bool held)
{
    OsLogError("image processing has gone, and starts again...%d", m_pod->firmware);
    Unload();
    for (CDevZiriv* const host : {this, m_pod->drvlethost})
        if (host)
            for (std::atomic<bool>* const begun :
                 {&host->m_pod->sessionbegun, &host->m_pod->resourcebegun, &host->m_pod->setupbegun, &host->m_pod->scanbegun,
                  &host->m_pod->scanendpending})
                *begun = false;
    EDEVSTS status = Load();
    if (status != DEV_STS_SUCCESS)
        return status;
    status = InterfaceOpen();
    if (status == DEV_STS_SUCCESS)
        status = SessionBegin();
    if (status == DEV_STS_SUCCESS && held)
        status = ResourceBegin();
    if (status != DEV_STS_SUCCESS)
        Unload();
    return status;
}

EOSSTS CDevZiriv::WaitForExit()
{
    const std::lock_guard lock(m_pod->partnerlock);
    const int patience = m_pod->gone ? 0 : OsLogIsDebug() ? 5 * kLoadStopMs : kLoadStopMs;
    return m_pod->thread ? m_pod->thread->SpawnWait(patience) : OS_STS_SUCCESS;
}

void CDevZiriv::UnloadCleanup()
{
    const std::lock_guard exchange(m_pod->exchangelock);
    const std::lock_guard partner(m_pod->partnerlock);
    m_pod->loaded = DEV_ZIRIVCALL_NONE;
    m_pod->zuvorare = nullptr;
    if (m_pod->library)
        m_pod->library->SharedLibraryFree();
    OsDelete(m_pod->library);
    OsDelete(m_pod->socket);
    OsDelete(m_pod->thread);
}
