// Runs either end of the log connection behind one object: depending on its mode it connects a log
// to a collector and passes text on, or it owns the LogCollectorServer that takes such
// connections. SpawnLogCollector starts the collector program and stores its port and process id
// through COsCfg; a later Start in client mode reads them back to connect. A central client takes
// address and port from the info file instead. Commands such as flush and exit don't travel over
// the socket: Flush writes them to a file that the server monitors.
#define OS_UNIT "os_coslogcollector"

#include "os/core/log/os_coslogcollector.h"

#include <cstdio>
#include <cstring>
#include <vector>

#include <strings.h>

#include "os/config/os_coscfg.h"
#include "os/config/os_coscfg_text.h"
#include "os/config/os_services.h"
#include "os/core/log/os_coslogcollectorimpl.h"
#include "os/core/log/os_coslogimpl.h"
#include "os/core/os_environment.h"
#include "os/core/os_habits.h"

namespace {

constexpr int kCollectorConnectTries = 8;
constexpr int kCollectorConnectMs = 250;

// A module name that contains the word in any letter case counts. The check keeps the collector
// from spawning another collector, from becoming its own client and from sending itself commands.
bool CollectorIsThisProgram()
{
    char module[512] = "";
    COsCfg::GetModuleName(nullptr, module, sizeof module, false);
    return strcasestr(module, "logcollector") != nullptr;
}

std::string CollectorSetting()
{
    const std::string otherwise = OsCfgEnvText("ZOR_LOGCOLLECTORXMLOVERRIDE");
    return COsCfg::SysConstGetValue("LogCollector", otherwise.empty() ? "disabled" : otherwise.c_str());
}

bool CollectorSettingIs(const char* value)
{
    return strcasecmp(CollectorSetting().c_str(), value) == 0;
}

// What the collector answers on its standard output; empty when it doesn't.
std::string CollectorReadAnswer(COsThread& collector)
{
    constexpr int kReadMs = 3000;
    constexpr size_t kLongest = 65536;
    std::string answer;
    // The end tag is searched for in everything received so far, so an answer that arrives as
    // "<lc><lcport>50" and "123</lcport></lc>" is still put together. The 3000 ms are passed to
    // each read, so they don't limit the whole answer.
    while (answer.find("</lc>") == std::string::npos) {
        unsigned char part[1024];
        unsigned long count = 0;
        if (answer.size() >= kLongest || collector.SpawnRead(part, sizeof part, &count, kReadMs) != OS_STS_SUCCESS ||
            count == 0)
            return {};
        answer.append(reinterpret_cast<const char*>(part), count);
    }
    return answer;
}

}  // namespace

// ---- the client ----

COsLogCollectorImpl::COsLogCollectorImpl(ELOGCOLLECTORMODE mode, const char* address, const char* port) : m_mode(mode)
{
    if (address && *address)
        m_address = address;
    if (port && *port)
        m_port = port;
}

COsLogCollectorImpl::~COsLogCollectorImpl()
{
    Stop(nullptr, 0);
}

EOSSTS COsLogCollectorImpl::Start(const char* logpath, bool locktest)
{
    // The log is just being set up: what goes wrong here must not be its first lines.
    if (m_mode == LOGCOLLECTORMODE_CENTRALCLIENT) {
        const LogQuiet quiet;
        return StartCentralClient(logpath);
    }
    if (m_mode == LOGCOLLECTORMODE_CLIENT) {
        {
            const LogQuiet quiet;
            if (const EOSSTS sts = StartClient(logpath))
                return sts;
        }
        // The inner block has ended the LogQuiet by now, so this line is not silenced with the
        // connection attempts.
        if (OsLogIsDebug())
            OsLogProgress("LogCollector initialization complete...");
        return OS_STS_SUCCESS;
    }
    // A second Start keeps the running server and its clients.
    if (m_server)
        return OS_STS_SUCCESS;
    if (m_mode == LOGCOLLECTORMODE_CENTRAL && locktest && LockTest())
        return OS_STS_BUSY;
    m_server = std::make_unique<LogCollectorServer>(m_mode == LOGCOLLECTORMODE_CENTRAL, m_address, m_port);
    // Success means that the accepting thread was started; the port is bound later, on that
    // thread. After a failure the server is dropped, so that the next Start builds a new one.
    const EOSSTS sts = m_server->Start();
    if (sts != OS_STS_SUCCESS)
        m_server.reset();
    return sts;
}

EOSSTS COsLogCollectorImpl::StartCentralClient(const char* logpath)
{
    const std::string path = LogCollectorServer::CentralInfoPath();
    COsFile info;
    if (!COsFile::Exists(path.c_str()) ||
        info.Open(path.c_str(), OS_FILEOPEN_EXISTING, OS_FILEACCESS_READWRITE, OS_FILESHARE_READWRITE) != OS_STS_SUCCESS)
        return OS_STS_FAIL;
    // A live collector keeps byte 0 locked for as long as it accepts, so getting this lock shows
    // that the file is a leftover.
    if (info.Lock(0, 1, 100) == OS_STS_SUCCESS) {
        // Its collector has ended without cleaning up.
        info.Unlock(0, 1);
        info.Close();
        COsFile::Delete(path.c_str(), OS_FILETYPE_FILE);
        return OS_STS_BUSY;
    }
    char text[1024] = "";
    size_t count = 0;
    // Byte 0 is the locked one and holds only a blank, so reading starts behind it.
    info.SetFilePointer64(OS_FILEPOINTER_BEGIN, 1);
    info.Read(text, sizeof text - 1, &count);
    info.Close();
    return Register(OsCfgElement(text, "ip").c_str(), OsCfgElement(text, "port").c_str(), 0, logpath);
}

EOSSTS COsLogCollectorImpl::StartClient(const char* logpath)
{
    char port[16] = "";
    long long pid = 0;
    // Port and process id must both be known, which is so after a successful SpawnLogCollector.
    if (CollectorIsThisProgram() || !COsLogCollector::SpawnLogCollectorDataGet(port, sizeof port, &pid))
        return OS_STS_FAIL;
    return Register(m_address.c_str(), port, static_cast<unsigned long>(pid), logpath);
}

EOSSTS COsLogCollectorImpl::Register(const char* address, const char* port, unsigned long pid, const char* logpath)
{
    m_socket = std::make_unique<COsSocket>();
    // Gives up after the eighth failed attempt and drops the socket, so that Send then returns
    // false at once. Between attempts the thread only yields; the waiting, if any, happens inside
    // Connect.
    for (int tries = 1; m_socket->Connect(address, port, "log", pid, false, kCollectorConnectMs, false) != OS_STS_SUCCESS;
         ++tries) {
        if (tries == kCollectorConnectTries) {
            m_socket.reset();
            return OS_STS_FAIL;
        }
        sched_yield();
    }
    // The server takes the log's path from this element, so it has to go out before any log text.
    // CDATA lets the path contain characters such as & and <.
    const std::string text = std::string("<log><logfile><![CDATA[") + logpath + "]]></logfile></log>";
    return Send(text.c_str(), text.size()) ? OS_STS_SUCCESS : OS_STS_FAIL;
}

bool COsLogCollectorImpl::Send(const char* text, size_t length)
{
    if (!m_socket)
        return false;
    // An empty text goes out as one blank, so that even such a call writes to the connection and
    // notices when it is broken.
    if (!text || length == 0) {
        text = " ";
        length = 1;
    }
    while (length > 0) {
        size_t written = 0;
        const EOSSTS sts = m_socket->Write(reinterpret_cast<const unsigned char*>(text), length, &written, 0, 0, false);
        // A timeout drops the rest of this text but counts as sent: m_sendFailed stays false and
        // later texts still use the connection.
        if (sts == OS_STS_TIMEOUT)
            return true;
        if (sts != OS_STS_SUCCESS || written == 0) {
            m_sendFailed = true;
            return false;
        }
        // A write may take only a part: of 10 bytes with 4 written, the next round sends the last
        // 6.
        text += written;
        length -= written;
    }
    return true;
}

// The buffer is cleared first, so the caller gets an empty string when there was no server or its
// run folder doesn't exist. The folder's name has to be copied before the server is destroyed. A
// second call finds neither server nor socket and does nothing more.
void COsLogCollectorImpl::Stop(char* folder, size_t size)
{
    if (folder && size)
        memset(folder, 0, size);
    if (m_server) {
        m_server->Stop();
        const std::string served = m_server->RunFolder();
        if (folder && size && COsFile::Exists(served.c_str()))
            COsFile::PathSet(folder, size, served.c_str());
        m_server.reset();
    }
    if (!m_socket)
        return;
    // The application is the last one that logs: its collector need not wait for anybody else.
    if (m_mode == LOGCOLLECTORMODE_CLIENT && COsCfg::IsTopmostApplication())
        Send(kLogCollectorEndMarker, strlen(kLogCollectorEndMarker));
    m_socket.reset();
}

// True when the info file exists but its byte 0 can't be locked, because another process holds it.
// A process with a server of its own gets false, as do the two modes that work without the info
// file. The lock is only tried and given back at once.
bool COsLogCollectorImpl::LockTest() const
{
    const std::string path = LogCollectorServer::CentralInfoPath();
    if (m_server || m_mode == LOGCOLLECTORMODE_CLIENT || m_mode == LOGCOLLECTORMODE_SPAWNED ||
        !COsFile::Exists(path.c_str()))
        return false;
    COsFile info;
    if (info.Open(path.c_str(), OS_FILEOPEN_EXISTING, OS_FILEACCESS_READWRITE, OS_FILESHARE_READWRITE) != OS_STS_SUCCESS)
        return false;
    if (info.Lock(0, 1, 100) != OS_STS_SUCCESS)
        return true;
    info.Unlock(0, 1);
    return false;
}

const char* COsLogCollectorImpl::Show(bool quiet)
{
    if (m_server) {
        if (!quiet)
            m_server->Print();
        return "success";
    }
    const bool elsewhere = LockTest();
    if (!quiet) {
        printf(elsewhere ? "log collector is running in another process...\r\n" : "log collector is not running...\r\n");
        fflush(stdout);
    }
    return elsewhere ? "notowner" : "notavailable";
}

// ---- the public face ----

COsLogCollector::COsLogCollector(ELOGCOLLECTORMODE a_elogcollectormode, const char*, const char* a_szAddress,
                                 const char* a_szPort)
    : m_poslogcollectorimpl(nullptr)
{
    // Any other mode leaves the pointer null, as does a failed allocation. The methods check for
    // that and then answer with OS_STS_FAIL, false or an empty string.
    if (a_elogcollectormode >= LOGCOLLECTORMODE_CENTRALCLIENT && a_elogcollectormode <= LOGCOLLECTORMODE_SPAWNED)
        m_poslogcollectorimpl = new (std::nothrow) COsLogCollectorImpl(a_elogcollectormode, a_szAddress, a_szPort);
}

COsLogCollector::~COsLogCollector()
{
    delete m_poslogcollectorimpl;
}

EOSSTS COsLogCollector::Start(const char* a_szLogPath, bool a_blLockTest)
{
    if (!m_poslogcollectorimpl)
        return OS_STS_FAIL;
    // Register joins the path to a std::string, which must not be given a null pointer.
    return m_poslogcollectorimpl->Start(a_szLogPath ? a_szLogPath : "", a_blLockTest);
}

void COsLogCollector::Stop(char* a_szLogFolder, size_t a_sizetLogFolder)
{
    if (m_poslogcollectorimpl)
        m_poslogcollectorimpl->Stop(a_szLogFolder, a_sizetLogFolder);
}

bool COsLogCollector::Send(const char* a_szText, size_t a_sizetText)
{
    return m_poslogcollectorimpl && m_poslogcollectorimpl->Send(a_szText, a_sizetText);
}

bool COsLogCollector::IsRunning()
{
    // Tells only that no write has failed yet; it doesn't ask the collector.
    return m_poslogcollectorimpl && !m_poslogcollectorimpl->m_sendFailed;
}

bool COsLogCollector::LockTest()
{
    return m_poslogcollectorimpl && m_poslogcollectorimpl->LockTest();
}

const char* COsLogCollector::Show(bool a_blQuiet)
{
    return m_poslogcollectorimpl ? m_poslogcollectorimpl->Show(a_blQuiet) : "";
}

bool COsLogCollector::IsExiting()
{
    return LogCollectorServer::s_vblExit;
}

bool COsLogCollector::SpawnLogCollector()
{
    if (COsLog::GetHopeless() == kLogOff)
        return false;
    if (!CollectorSettingIs("enabled"))
        return true;
    char program[512] = "";
    COsCfg::GetPath(program, sizeof program, OS_PATH_READABLE_FILE_LOGCOLLECTOREXE);
    if (CollectorIsThisProgram() || !COsFile::Exists(program))
        return false;
    // The settings already name a collector, so a second call doesn't spawn another.
    if (SpawnLogCollectorDataGet(nullptr, 0, nullptr))
        return true;

    char request[128];
    // For process 4321 this gives "<lc><lcpidapp>4321</lcpidapp></lc>". Even a 20-character number
    // makes just 50 characters, or 68 in base64, so both buffers are large enough.
    snprintf(request, sizeof request, "<lc><lcpidapp>%lld</lcpidapp></lc>",
             static_cast<long long>(COsThread::GetProcessId()));
    char encoded[256] = "";
    int length = 0;
    COsMem::ConvertToBase64(encoded, sizeof encoded, &length, request, static_cast<int>(strlen(request)), false);
    const std::string argument = std::string("--xmlb64=") + encoded;

    constexpr int kFlags = 0x0601;  // OS_SPAWNFLAGS_STDIO; the other bits mean something elsewhere
    COsThread collector;
    if (collector.Spawn(kFlags, program, program, argument.c_str(), nullptr) != OS_STS_SUCCESS)
        return false;
    const std::string answer = CollectorReadAnswer(collector);
    const std::string port = OsCfgElement(answer.c_str(), "lcport");
    if (port.empty())  // "abort" among others
        return false;
    // From here on SpawnLogCollectorDataGet returns true, and logs in client mode can connect.
    COsCfg::SetLogCollectorSettings(atoi(port.c_str()), atoll(OsCfgElement(answer.c_str(), "lcpidlc").c_str()));
    OsServicesSetLogCollectorArguments(true);
    COsCfg::ServicesArgumentsSetAndLock(true);
    COsCfg::ServicesArgumentsSetAndLock(false);
    return true;
}

// Each output may be null. The port is written as "0" when none is known, so callers must go by
// the result and not by the text.
bool COsLogCollector::SpawnLogCollectorDataGet(char* a_szPort, size_t a_sizetPort, long long* a_pllPid)
{
    int port = 0;
    int64_t pid = 0;
    COsCfg::GetLogCollectorSettings(&port, &pid, nullptr);
    if (a_szPort && a_sizetPort)
        snprintf(a_szPort, a_sizetPort, "%d", port);
    if (a_pllPid)
        *a_pllPid = pid;
    return port != 0 && pid != 0;
}

void COsLogCollector::Flush(const char* a_szCommand)
{
    // A process that is not the topmost application may only flush; ending a collector is left to
    // the topmost one.
    if (!a_szCommand || !*a_szCommand || (!COsCfg::IsTopmostApplication() && strcmp(a_szCommand, "flush") != 0) ||
        CollectorIsThisProgram() || (!CollectorSettingIs("enabled") && !CollectorSettingIs("central")))
        return;
    char path[512] = "";
    if (COsCfg::GetPath(path, sizeof path, OS_PATH_WRITEABLE_FILE_LOGCOLLECTORFLUSH) != OS_STS_SUCCESS)
        return;
    // A command other than the two below is sent as a flush.
    char document[256] = "<flush><cmd>flush</cmd></flush>";
    if (strcmp(a_szCommand, "exitall") == 0) {
        strcpy(document, "<flush><cmd>exitall</cmd></flush>");
    } else if (strcmp(a_szCommand, "exit") == 0) {
        int port = 0;
        int64_t pid = 0;
        // Collectors may watch the same file, so "exit" carries numbers by which a server decides
        // whether it is meant; "exitall" needs none.
        COsCfg::GetLogCollectorSettings(&port, &pid, nullptr);
        snprintf(document, sizeof document, "<flush><cmd>exit</cmd><lcport>%d</lcport><lcpidapp>%lld</lcpidapp></flush>",
                 port, static_cast<long long>(pid));
    }
    COsFile::WriteFile(path, document);
}
