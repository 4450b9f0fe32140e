#pragma once
// COsThread: a thread with a wake-up event and a command word, which can also own one child process. The static members
// look at other processes.
//
// A thread procedure gets the COsThread and runs until it is asked to end:
//     void* CDevFeeder::Run(void* a_pvArg)
//     {
//         COsThread* const thread = static_cast<COsThread*>(a_pvArg);
//         CDevFeeder* const feeder = static_cast<CDevFeeder*>(thread->GetArg());
//         while (thread->GetCommand() == OS_THREADCMD_RUN) {
//             const EOSSTS woken = thread->WaitForEvent(1000, OS_UNIT, __LINE__);
//             if (woken != OS_STS_SUCCESS && woken != OS_STS_TIMEOUT)
//                 break;
//             ...
//         }
//         return nullptr;
//     }

#include <cstddef>
#include <cstdint>

#include "os/core/os_def.h"

enum EOSTHREADCMD : int32_t {
    OS_THREADCMD_RUN = 1,  // any other command asks the thread to end
    OS_THREADCMD_HALT = 2,
    OS_THREADCMD_SHUTDOWN = 5,
};

enum EOSTHREADSTATE : int32_t {
    OS_THREADSTATE_RUNNING = 1,
    OS_THREADSTATE_STOPPED = 3,
};

// Other bits have no effect on this platform.
enum EOSSPAWNFLAGS : int32_t {
    OS_SPAWNFLAGS_TERMINAL = 0x4,          // in a terminal window
    OS_SPAWNFLAGS_DETACH = 0x8,            // session of its own, not our child; ignored with pipes
    OS_SPAWNFLAGS_ALTSEARCH = 0x20,        // the child looks for libraries in its program's folder
    OS_SPAWNFLAGS_STDIO = 0x400,           // pipes for its standard input, output and error
    OS_SPAWNFLAGS_LOGGEDINUSER = 0x20000,  // detached from a root process: runs as the logged-in user
};

using OsThreadProc = void* (*)(void* a_posthread);

class COsThreadImpl;

// Its owner starts, stops and deletes it, and looks after its child process. Every thread may ask for its state and
// give it commands and events.
class COsThread {
public:
    static constexpr int kStopMs = 70000;  // how long owners let a thread end by itself, as a rule

    COsThread();
    ~COsThread();  // stops the thread within 30 s; leaves the child alone
    COsThread(const COsThread&) = delete;
    COsThread& operator=(const COsThread&) = delete;

    // ---- Thread ----

    EOSSTS Start(const char* a_szName, OsThreadProc a_osthreadproc, void* a_pvArg);
    // Asks the thread to halt, and cancels it when it has not ended in time. ignore: does nothing when the thread
    // itself calls.
    EOSSTS Stop(bool a_blIgnoreIfSelf, int a_iMs);
    // Waits for the thread to end by itself and cleans up. OS_STS_TIMEOUT when the time (below 0: none) is over first.
    EOSSTS ThreadWait(int a_iMs);
    void Exit();  // ends the calling thread; its own procedure may also just return

    EOSSTS SetCommand(EOSTHREADCMD a_eosthreadcmd, bool a_blWake);
    EOSTHREADCMD GetCommand();
    int SetEvent(int a_iSet);                                           // 0 resets the wake-up event
    EOSSTS WaitForEvent(int a_iMs, const char* a_szFile, int a_iLine);  // or OS_STS_TIMEOUT; -1: without limit

    int GetState();              // EOSTHREADSTATE
    int GetStatus();             // 2 the thread exists, 1 it doesn't
    unsigned long long GetId();  // of the kernel
    void* GetArg();
    int SetUserStatus(int a_iUserStatus);  // a word that is the owner's own
    int GetUserStatus();

    // Processors 0 to 31 as bits.
    long long AffinityGetMask();
    EOSSTS AffinitySetMask(long long a_llMask);
    static EOSSTS AffinitySetMaskCurrentThread(long long a_llMask);  // the whole process
    static EOSSTS AffinitySetGlobalMask(long long a_llMask);         // threads started from now on

    static unsigned long long GetThreadId();
    static unsigned long long GetProcessId();
    static bool IsThreadRunning(unsigned long long a_ullId);
    static bool IsProcessElevated();
    static int GetProcessIntegrity();  // 6 as root, else 4
    static int SetPowerState(bool a_blHibernate, int a_iSeconds, int a_iUnused1 = 0, int a_iUnused2 = 0);
    static void DebugBreak();
    static int IsWow64();
    static void* GetHwnd();
    static int SetModal(int a_iModal);

    // ---- Child process ----

    void SpawnSetEnv(const char* name, const char* value);  // for the next child alone
    void SpawnClearEnv();  // the next child has none of our variables, only those set for it
    // The file "cgroup.procs" of a control group. What root starts for a user next joins the first of them that takes it.
    void SpawnAddGroup(const char* members);
    // The program, the program again, then the child's arguments (at most 15) and a null.
    EOSSTS Spawn(int a_iSpawnFlags, const char* a_szProgram, const char* a_szArg0, ...) __attribute__((sentinel));
    bool SpawnIsRunning();
    EOSSTS SpawnWait(int a_iMs);  // for its end, or OS_STS_TIMEOUT; below 0: without limit
    EOSSTS SpawnStop(int a_iMs);
    unsigned long long SpawnProcessId(bool a_blUnused = false);  // 0 unless it still runs
    unsigned long long SpawnGetProcessId();                      // as recorded
    int SpawnExitCode();                                         // -1 when a signal has ended it

    // The child's output (with OS_SPAWNFLAGS_STDIO). OS_STS_CANCEL when the wait was cancelled and, for SpawnRead, at the
    // end of the output, where SpawnReadLine answers OS_STS_PROCESSEXITED.
    EOSSTS SpawnRead(unsigned char* a_pucBuffer, unsigned long a_ulSize, unsigned long* a_pulCount, int a_iMs);
    // One line with its line feed and a terminating NUL.
    EOSSTS SpawnReadLine(unsigned char* a_pucBuffer, unsigned long a_ulSize, unsigned long* a_pulCount, int a_iMs);
    EOSSTS SpawnWrite(const unsigned char* a_pucData, unsigned long a_ulLength, unsigned long* a_pulCount, int a_iMs);
    int SpawnReadCancel();  // any thread may call it; reads of this child then answer OS_STS_CANCEL

    // ---- Other processes ----

    // None of these takes the exit status of a child from its owner.
    static bool IsProcessRunning(unsigned long a_ulPid, bool a_blCountReaped = false, bool a_blUnused = false);
    static bool KillProcess(unsigned long a_ulPid, int a_iMs, int a_iSignal);  // true when it is gone in time
    // Up to four program names or paths, separated by '|'; letter case is ignored. A null user means everybody.
    static EOSSTS FindProcessByName(const char* a_szNames, bool a_blUnused, unsigned long* a_pulPids, int a_iMaxPids,
                                    const char* a_szUser, bool a_blIgnoreSelf, EOSSTS a_eosstsNotFound);
    // Seconds since 1970; 0 is the calling process.
    static long long GetProcessStartTime(unsigned long a_ulPid, long long* a_pllUnused = nullptr);

private:
    COsThreadImpl* m_posthreadimpl;
};

// A step of the services stop; nothing to do on this platform.
void OsThreadCleanupStatic();
