#pragma once
// Connects the logs of the suite's processes to one collector process over TCP on the local machine.
// The same class is the client inside each log and the server inside the collector program.

#include <cstddef>

#include "os/core/os_def.h"

enum ELOGCOLLECTORMODE : int {
    LOGCOLLECTORMODE_CENTRALCLIENT = 1,  // finds the collector through the central info file
    LOGCOLLECTORMODE_CENTRAL = 2,        // one collector for all processes
    LOGCOLLECTORMODE_CLIENT = 3,         // finds the collector that the application spawned
    LOGCOLLECTORMODE_SPAWNED = 4,        // the collector that an application spawned
};

class COsLogCollectorImpl;

// One thread at a time.
class COsLogCollector {
public:
    // Address and port replace 127.0.0.1 and "0" when they are given and not empty.
    COsLogCollector(ELOGCOLLECTORMODE a_elogcollectormode, const char* a_szLogPath, const char* a_szAddress = nullptr,
                    const char* a_szPort = nullptr);
    ~COsLogCollector();
    COsLogCollector(const COsLogCollector&) = delete;
    COsLogCollector& operator=(const COsLogCollector&) = delete;

    // OS_STS_BUSY: another process holds the central collector (or, for its client, none runs).
    EOSSTS Start(const char* a_szLogPath, bool a_blLockTest);
    // The buffer, if any, receives the run folder that the server served.
    void Stop(char* a_szLogFolder = nullptr, size_t a_sizetLogFolder = 0);

    bool Send(const char* a_szText, size_t a_sizetText);
    bool IsRunning();
    bool LockTest();
    const char* Show(bool a_blQuiet);

    static bool IsExiting();

    // Starts the collector program; true when one runs or none is wanted.
    static bool SpawnLogCollector();
    static bool SpawnLogCollectorDataGet(char* a_szPort, size_t a_sizetPort, long long* a_pllPid);

    // Sends "flush", "exit" or "exitall" to the running collector.
    static void Flush(const char* a_szCommand);

private:
    COsLogCollectorImpl* m_poslogcollectorimpl;
};
