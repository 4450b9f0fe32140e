// Accepts connections from logs and writes what each one sends into the file that it names first.
// One thread accepts and starts a further thread for each client; a file monitor brings in the
// flush and exit commands. m_lock guards the client list and the server's shared values, and each
// client's own lock guards its file; where both are needed, m_lock is taken first. Nothing here
// ends the process: the exit flag is only set, for others to read through
// COsLogCollector::IsExiting. Stop works once, so a stopped server is replaced and not started
// again.
#define OS_UNIT "os_coslogcollector"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <vector>

#include <strings.h>
#include <unistd.h>

#include "os/config/os_coscfg.h"
#include "os/config/os_coscfg_text.h"
#include "os/core/log/os_coslogcollectorimpl.h"
#include "os/core/os_environment.h"
#include "os/core/os_habits.h"
#include "os/files/os_sharedpath.h"
#include "os/xml/os_cosxml.h"

namespace {

constexpr int kCollectorCentralPort = 41114;  // never one of a spawned collector
constexpr size_t kCollectorBuffer = 65536;

std::mutex s_housekeepingLock;
std::string* s_pszLogDir = nullptr;  // the one run folder that this process tidies up around

// The part of the path up to the folder of a run ("log.*"); empty without one.
std::string CollectorRunFolder(std::string path)
{
    // Cuts off one last part after the other: "/d/log.7/app/a.log" becomes "/d/log.7/app" and then
    // "/d/log.7", whose last part begins with "log." and is returned. The prefix may be in any
    // letter case.
    for (size_t slash; (slash = path.find_last_of("/\\")) != std::string::npos;) {
        if (strncasecmp(path.c_str() + slash + 1, "log.", 4) == 0)
            return path;
        path.resize(slash);
    }
    return {};
}

}  // namespace

std::atomic<bool> LogCollectorServer::s_vblExit{false};

// The parent is noted now, since getppid gives another number once the parent has ended.
LogCollectorServer::LogCollectorServer(bool central, const std::string& address, const std::string& port)
    : m_central(central), m_address(address), m_port(port), m_application(getppid())
{
}

LogCollectorServer::~LogCollectorServer()
{
    Stop();
}

std::string LogCollectorServer::CentralInfoPath()
{
    return std::string(OsCfgSetting(OS_CFGTAG_ROOTCOMMONDIRECTORYLEGACY)) + "/logcollector.txt";
}

EOSSTS LogCollectorServer::Start()
{
    char flush[512] = "";
    COsCfg::GetPath(flush, sizeof flush, OS_PATH_WRITEABLE_FILE_LOGCOLLECTORFLUSH);
    if (!COsFile::Exists(flush))
        COsFile::WriteFile(flush, "");  // only an existing file can be watched
    if (m_acceptThread.Start("LogAccept", AcceptProcedure, this) != OS_STS_SUCCESS) {
        OsLogError("Start failed...");
        return OS_STS_FAIL;
    }
    // The monitor starts last, so no command arrives for a server whose accepting thread failed to
    // start.
    m_monitor.MonitorStart("LogCollectorFlush", flush, FlushFileChanged, this,
                           OS_FILEMONITOR_START | OS_FILEMONITOR_WRITTEN);
    return OS_STS_SUCCESS;
}

void LogCollectorServer::Stop()
{
    // The destructor calls Stop again after an explicit one; the exchange lets only the first call
    // through.
    if (m_stopping.exchange(true))
        return;
    // The monitor goes first, because its callback uses this server and its clients.
    m_monitor.MonitorStop();
    {
        const std::lock_guard whole(m_lock);
        // Accept publishes its socket and checks m_stopping under the same lock, so either this
        // cancels the wait or Accept cancels it itself.
        if (m_accepting)
            m_accepting->CancelSelect();
    }
    m_acceptThread.Stop(true, COsThread::kStopMs);

    // Nobody adds clients any more.
    for (const auto& client : m_clients)
        client->socket.CancelSelect();
    // All waits are cancelled before the first thread is waited for, so the clients end side by
    // side. m_lock must not be held here: Serve takes it as its last step, and its thread could
    // then not finish.
    for (const auto& client : m_clients)
        client->thread.Stop(true, COsThread::kStopMs);
    m_clients.clear();
    m_housekeeping.reset();
}

std::string LogCollectorServer::RunFolder()
{
    const std::lock_guard whole(m_lock);
    return m_runFolder;
}

void LogCollectorServer::Print()
{
    const std::lock_guard whole(m_lock);
    for (const auto& client : m_clients) {
        const std::lock_guard open(client->lock);
        // The file is null until the client has named a log that could be opened, and again once
        // that log is closed.
        printf("log: <%s>\r\n", client->file ? client->name.c_str() : "(null)");
    }
    fflush(stdout);
}

void LogCollectorServer::Flush()
{
    const std::lock_guard whole(m_lock);
    for (const auto& client : m_clients) {
        const std::lock_guard open(client->lock);
        if (client->file)
            client->file->Flush();
    }
}

// ---- commands ----

EOSSTS LogCollectorServer::FlushFileChanged(void* file)
{
    bool starting = false;
    char path[512] = "";
    void* context = nullptr;
    static_cast<COsFile*>(file)->MonitorGetInfo(&starting, path, sizeof path, nullptr, nullptr, &context, nullptr);
    if (starting)  // that command was another collector's
        return OS_STS_SUCCESS;

    char text[512] = "";
    COsFile::ReadFile(path, text, true, sizeof text);
    const std::string command = OsCfgElement(text, "cmd");
    // Other content is ignored, including the empty file that Start may have created.
    if (command != "flush" && command != "exit" && command != "exitall")
        return OS_STS_SUCCESS;
    LogCollectorServer& server = *static_cast<LogCollectorServer*>(context);
    // Flushes before the exit flag is set, so what has been written is out of the buffers first.
    server.Flush();
    if (command == "exitall" ||
        (command == "exit" && server.IsOurs(OsCfgElement(text, "lcport"), OsCfgElement(text, "lcpidapp"))))
        s_vblExit = true;
    return OS_STS_SUCCESS;
}

// Whether a command comes from the application that this collector serves.
bool LogCollectorServer::IsOurs(const std::string& port, const std::string& application)
{
    int ownPort = 0;
    int64_t ownApplication = 0;
    // A central collector has no application of its own, so it compares with the stored settings;
    // a spawned one uses its bound port and its parent's process id.
    if (m_central) {
        COsCfg::GetLogCollectorSettings(&ownPort, &ownApplication, nullptr);
    } else {
        const std::lock_guard whole(m_lock);
        ownPort = m_boundPort;
        ownApplication = m_application;
    }
    // Compared as text: "050123" doesn't match port 50123, and an empty element matches nothing.
    return port == std::to_string(ownPort) && application == std::to_string(ownApplication);
}

// ---- accepting ----

void* LogCollectorServer::AcceptProcedure(void* thread)
{
    static_cast<LogCollectorServer*>(static_cast<COsThread*>(thread)->GetArg())->Accept();
    return nullptr;
}

void LogCollectorServer::Accept()
{
    std::string port = m_port;
    if (m_central) {
        const int number = atoi(OsCfgEnvText("ZOR_LOGCOLLECTOR").c_str());
        // A central collector doesn't use m_port. "2000" in the environment gives port 2000, while
        // "80", text without a number or an empty value gives 41114.
        port = std::to_string(number > 1024 ? number : kCollectorCentralPort);
    }
    if (m_listener.Create(m_address.c_str(), port.c_str(), OS_SOCKETTYPE_TCPIP, "logaccept") != OS_STS_SUCCESS ||
        m_listener.Listen(32) != OS_STS_SUCCESS || !Announce())
        return;

    while (!m_stopping) {
        // The client exists before anybody connects, because its socket does the accepting and
        // Stop must be able to reach it.
        auto client = std::make_unique<LogCollectorClient>();
        client->server = this;
        if (client->socket.Create(m_address.c_str(), "0", OS_SOCKETTYPE_TCPIP, "logcollector", &m_listener) !=
            OS_STS_SUCCESS)
            break;
        {
            const std::lock_guard whole(m_lock);
            m_accepting = &client->socket;
            // Stop may have run before the socket was published and found nothing to cancel.
            if (m_stopping)
                client->socket.CancelSelect();
        }
        const EOSSTS sts = client->socket.Accept(kLogCollectorForever);
        // Has to be known before the client's thread starts, since OpenLog decides by it.
        client->stranger = client->socket.GetPeerUser() != geteuid();
        const std::lock_guard whole(m_lock);
        m_accepting = nullptr;
        if (sts != OS_STS_SUCCESS)
            break;
        // Clients that have ended stay in the list until the next connection arrives or the server
        // stops.
        std::erase_if(m_clients, [](const auto& former) { return !former->serving; });
        m_clients.push_back(std::move(client));
        // The thread gets a plain pointer to the client. It stays valid when the list grows,
        // because the list holds owning pointers and not the clients themselves. The client is
        // already listed, so Serve counts it among the others.
        m_clients.back()->thread.Start("Log", ServeProcedure, m_clients.back().get());
    }
    m_listener.Close(false);
    if (m_central) {
        m_centralInfo.Unlock(0, 1);
        m_centralInfo.Close();
        COsFile::Delete(CentralInfoPath().c_str(), OS_FILETYPE_FILE);
    }
}

// Tells the clients where to connect: all of them through the locked info file, or the application that reads our
// standard output.
bool LogCollectorServer::Announce()
{
    char address[64] = "";
    char port[16] = "";
    // With port "0" the system picks a free one, so the real number is known only after listening
    // has begun.
    m_listener.GetAddress(address, sizeof address, port, sizeof port);
    {
        const std::lock_guard whole(m_lock);
        // IsOurs reads it on another thread.
        m_boundPort = atoi(port);
    }
    if (!m_central) {
        // The system might pick the central port by chance. The answer then has no lcport element,
        // so SpawnLogCollector fails, and the accepting thread ends.
        const bool taken = atoi(port) == kCollectorCentralPort;
        if (taken)
            printf("<lc><port>abort</port></lc>");
        else
            printf("<lc><lcport>%s</lcport><lcpidlc>%lld</lcpidlc></lc>", port,
                   static_cast<long long>(COsThread::GetProcessId()));
        fflush(stdout);
        return !taken;
    }
    // It gets its name when it is complete and locked: whoever finds it unlocked takes it for a leftover and removes it.
    const std::string path = CentralInfoPath();
    const std::string unfinished = path + "." + std::to_string(COsThread::GetProcessId());
    if (m_centralInfo.Open(unfinished.c_str(), OS_FILEOPEN_ALWAYS, OS_FILEACCESS_READWRITE, OS_FILESHARE_READWRITE) !=
        OS_STS_SUCCESS)
        return false;
    // Our own log looks at this file too, and must not drop the lock with its look.
    m_centralInfo.SetLocksOwnedByFile(true);
    // The leading blank fills byte 0, which is locked below; clients read from byte 1.
    m_centralInfo.Printf(" <log><ip>%s</ip><port>%s</port><log>", m_address.c_str(), port);
    // The text must be in the file before the rename lets clients find it.
    m_centralInfo.Flush();
    if (m_centralInfo.Lock(0, 1, 100) == OS_STS_SUCCESS && COsFile::Move(unfinished.c_str(), path.c_str()) == OS_STS_SUCCESS)
        return true;
    COsFile::Delete(unfinished.c_str(), OS_FILETYPE_FILE);
    return false;
}

// ---- serving ----

void* LogCollectorServer::ServeProcedure(void* thread)
{
    LogCollectorClient* const client = static_cast<LogCollectorClient*>(static_cast<COsThread*>(thread)->GetArg());
    client->server->Serve(*client);
    return nullptr;
}

void LogCollectorServer::Serve(LogCollectorClient& client)
{
    // The first data name the log; what follows them is text for it.
    std::string begin;
    std::vector<unsigned char> buffer(kCollectorBuffer);
    size_t count = 0;
    size_t end = std::string::npos;
    // The opening element may come in several reads. The size is checked before a read, so at most
    // 131071 bytes gather before a connection without the end tag is given up.
    while (end == std::string::npos && begin.size() < kCollectorBuffer &&
           client.socket.Read(buffer.data(), buffer.size(), &count, kLogCollectorForever, 0, /*a_posthread=*/nullptr,
                              /*a_possync=*/nullptr, /*a_blQuiet=*/true) == OS_STS_SUCCESS &&
           count > 0) {
        begin.append(reinterpret_cast<const char*>(buffer.data()), count);
        // This doesn't stop at "</logfile>", because there "</log" is not followed by ">".
        end = begin.find("</log>");
    }
    char path[512] = "";
    if (end != std::string::npos && COsXml::GetContent(begin.c_str(), "<logfile>", "</logfile>", path, sizeof path, true) &&
        OpenLog(client, path)) {
        // Log text may arrive in the same read: after "...</logfile></log>hello" the rest is
        // "hello". The view points into begin, which therefore must not change while it is used.
        const std::string_view rest = std::string_view(begin).substr(end + strlen("</log>"));
        bool more = Append(client, rest);
        while (more &&
               client.socket.Read(buffer.data(), buffer.size(), &count, kLogCollectorForever, 0, /*a_posthread=*/nullptr,
                                  /*a_possync=*/nullptr, /*a_blQuiet=*/true) == OS_STS_SUCCESS &&
               count > 0)
            more = Append(client, {reinterpret_cast<const char*>(buffer.data()), count});
        CloseLog(client);
    }
    client.socket.Close(false);

    // The accepting thread waits for us below this lock once it finds us done: nothing may follow.
    const std::lock_guard whole(m_lock);
    client.serving = false;
    const bool alone =
        std::none_of(m_clients.begin(), m_clients.end(), [](const auto& other) { return other->serving.load(); });
    // A spawned collector has done its work when its last client has gone. A central one goes on
    // waiting for others, and during Stop the flag isn't needed.
    if (alone && !m_central && !m_stopping)
        s_vblExit = true;
}

bool LogCollectorServer::OpenLog(LogCollectorClient& client, const char* path)
{
    // Any local process can connect: it gets logs written, and nothing else. Another user's only where everybody may write.
    const std::string_view name = path;
    // The ending must be in lower case.
    if (!name.ends_with(".log"))
        return false;
    // The folder is judged by the path's text, and ".." could lead out of it again.
    if (client.stranger && (!OsPathIsShared(path) || name.find("..") != name.npos)) {
        OsLogError("refused a log outside the data folder for another user...<%s>", path);
        return false;
    }
    // "/d/log.7/a.log" gives "/d/log.7"; a bare "a.log" gives an empty folder. The folder must be
    // there before the file can be created in it.
    const std::string folder(name.substr(0, name.rfind('/') == name.npos ? 0 : name.rfind('/')));
    COsFile::Create(folder.c_str());
    ManageFolders(path);

    auto file = std::make_unique<COsFile>();
    if (file->Open(path, OS_FILEOPEN_ALWAYS, OS_FILEACCESS_READWRITE, OS_FILESHARE_READWRITE) != OS_STS_SUCCESS)
        return false;
    // Print and Flush look at file and name from other threads, so both change together under the
    // lock.
    const std::lock_guard open(client.lock);
    client.file = std::move(file);
    client.name = path;
    return true;
}

// False when the client says that it ends.
bool LogCollectorServer::Append(LogCollectorClient& client, std::string_view text)
{
    // Without the terminating zero, which the client doesn't send either.
    constexpr size_t kMarker = sizeof kLogCollectorEndMarker - 1;
    const bool ends =
        text.size() >= kMarker && strncasecmp(text.data() + text.size() - kMarker, kLogCollectorEndMarker, kMarker) == 0;
    // The marker is a signal and must not end up in the log; text in front of it is still written.
    if (ends)
        text.remove_suffix(kMarker);
    if (!text.empty()) {
        // The client's own log writes to the same file.
        const std::lock_guard open(client.lock);
        size_t written = 0;
        // The end may have moved since the last write, so it is looked up each time; otherwise
        // this text would overwrite the client's own lines.
        client.file->SetFilePointer64(OS_FILEPOINTER_END, 0);
        client.file->Write(text.data(), text.size(), &written);
    }
    return !ends;
}

void LogCollectorServer::CloseLog(LogCollectorClient& client)
{
    const std::lock_guard open(client.lock);
    client.file.reset();
    OsFileInfo info{};
    // A log that never got any text is removed. The file is closed first, so that the size
    // includes everything written.
    if (COsFile::GetFileInfo(client.name.c_str(), &info) == OS_STS_SUCCESS && info.eosfiletype == OS_FILETYPE_FILE &&
        info.u64Size == 0)
        COsFile::Delete(client.name.c_str(), OS_FILETYPE_FILE);
}

// The first run folder that a client names is the one whose neighbours are tidied up, once in the process's life.
void LogCollectorServer::ManageFolders(const std::string& logpath)
{
    const std::string run = CollectorRunFolder(logpath);
    {
        const std::lock_guard whole(m_lock);
        // Kept for Stop's caller. Without a "log." folder, the log's own folder serves:
        // "/d/x/a.log" gives "/d/x".
        if (m_runFolder.empty())
            m_runFolder = run.empty() ? logpath.substr(0, logpath.rfind('/')) : run;
    }
    const std::lock_guard whole(s_housekeepingLock);
    // A log outside a run folder returns before the pointer is set, so a later log can still start
    // the tidying. The pointer belongs to the process and not to the server, so a second server
    // doesn't repeat it.
    if (run.empty() || s_pszLogDir)
        return;
    s_pszLogDir = new std::string(run);
    m_housekeepingFolder = run;
    m_housekeeping = std::make_unique<COsThread>();
    // The thread gets a pointer into m_housekeepingFolder, so that string must stay unchanged
    // while the thread runs. It is assigned just before, and the check above keeps it from being
    // assigned again.
    m_housekeeping->Start("ManageLogDirectories", ManageLogDirectoriesLaunchpad, m_housekeepingFolder.data());
}
