#pragma once
// Inside of the log collector: the client in each log, and the server in the collector program. Only the
// os_coslogcollector*.cpp files include it.

#include <atomic>
#include <list>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "os/core/log/os_coslogcollector.h"
#include "os/core/threads/os_costhread.h"
#include "os/files/os_cosfile.h"
#include "os/net/os_cossocket.h"

constexpr unsigned kLogCollectorForever = 0xFFFFFFFF;
constexpr char kLogCollectorEndMarker[] = "|||EEXXIITT|||";

class LogCollectorServer;

class COsLogCollectorImpl {
public:
    COsLogCollectorImpl(ELOGCOLLECTORMODE mode, const char* address, const char* port);
    ~COsLogCollectorImpl();

    EOSSTS Start(const char* logpath, bool locktest);
    void Stop(char* folder, size_t size);
    bool Send(const char* text, size_t length);
    bool LockTest() const;
    const char* Show(bool quiet);

    std::atomic<bool> m_sendFailed{false};

private:
    EOSSTS StartCentralClient(const char* logpath);
    EOSSTS StartClient(const char* logpath);
    EOSSTS Register(const char* address, const char* port, unsigned long pid, const char* logpath);

    const ELOGCOLLECTORMODE m_mode;
    std::string m_address = "127.0.0.1";
    std::string m_port = "0";
    std::unique_ptr<COsSocket> m_socket;           // to the collector
    std::unique_ptr<LogCollectorServer> m_server;  // in the collector program
};

// One process that registered its log.
struct LogCollectorClient {
    LogCollectorServer* server = nullptr;
    COsSocket socket;
    bool stranger = true;  // another user's, or nobody knows whose
    std::atomic<bool> serving{true};
    std::mutex lock;  // guards the next two
    std::unique_ptr<COsFile> file;
    std::string name;
    COsThread thread;  // last, so that it has ended before the rest goes
};

class LogCollectorServer {
public:
    // central: known to all processes through the central info file; else the application reads the port from the
    // standard output.
    LogCollectorServer(bool central, const std::string& address, const std::string& port);
    ~LogCollectorServer();

    EOSSTS Start();
    void Stop();
    void Print();
    void Flush();
    std::string RunFolder();

    static std::string CentralInfoPath();
    static std::atomic<bool> s_vblExit;

private:
    static void* AcceptProcedure(void* thread);
    static void* ServeProcedure(void* thread);
    static EOSSTS FlushFileChanged(void* file);

    bool IsOurs(const std::string& port, const std::string& application);
    void Accept();
    bool Announce();
    void Serve(LogCollectorClient& client);
    bool OpenLog(LogCollectorClient& client, const char* path);
    bool Append(LogCollectorClient& client, std::string_view text);
    void CloseLog(LogCollectorClient& client);
    void ManageFolders(const std::string& logpath);

    const bool m_central;
    const std::string m_address;
    const std::string m_port;
    const int64_t m_application;  // the process that started this one
    std::atomic<bool> m_stopping{false};

    std::mutex m_lock;  // guards the next four
    int m_boundPort = 0;
    std::list<std::unique_ptr<LogCollectorClient>> m_clients;
    COsSocket* m_accepting = nullptr;
    std::string m_runFolder;

    COsSocket m_listener;
    COsFile m_centralInfo;  // locked while the central collector runs
    COsFile m_monitor;
    std::unique_ptr<COsThread> m_housekeeping;
    std::string m_housekeepingFolder;
    COsThread m_acceptThread;
};
