#pragma once
// Inside of COsThread: the thread with its wake-up event, and the child process that the same object can carry.

#include <pthread.h>

#include <atomic>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "os/core/os_environment.h"
#include "os/core/os_guards.h"
#include "os/core/os_user.h"
#include "os/core/threads/os_cossync.h"
#include "os/core/threads/os_costhread.h"

// One child process at a time. Its owner calls; only ReadCancel may come from another thread.
class OsChildProcess {
public:
    ~OsChildProcess();

    void SetVariable(const char* name, const char* value) { m_variables.emplace_back(name, value); }
    void ClearVariables() { m_inherits = false; }
    void AddGroup(const char* members) { m_groups.emplace_back(members); }
    EOSSTS Spawn(int flags, const char* program, const std::vector<std::string>& arguments);
    bool IsRunning();
    EOSSTS Wait(int ms);
    EOSSTS Stop(int ms);
    unsigned long long ProcessId();
    unsigned long long RecordedProcessId() const { return static_cast<unsigned long long>(m_pid); }
    int ExitCode() const { return m_exitcode; }

    EOSSTS Read(unsigned char* buffer, unsigned long size, unsigned long* count, int ms);
    EOSSTS ReadLine(unsigned char* buffer, unsigned long size, unsigned long* count, int ms);
    EOSSTS Write(const unsigned char* data, unsigned long length, unsigned long* count);
    void ReadCancel();

private:
    enum class Reaped { Running, Ended, Failed };
    enum class Ready { Output, Cancelled, Timeout, Failed };

    EOSSTS SpawnDetached(const OsServedUser& user, const std::string& path, char* const* arguments,
                         char* const* environment);
    EOSSTS SpawnOrdinary(const std::string& path, char* const* arguments, char* const* environment, bool pipes);
    bool OpenPipes();
    Reaped Reap();           // forgets a child that has ended
    static void ReapLeft();  // the same for those that nobody owns any more
    bool IsGoneOrReplaced();
    Ready WaitForOutput(int ms);

    OsVariables m_variables;            // for the next child
    bool m_inherits = true;             // it gets this process's, too
    std::vector<std::string> m_groups;  // likewise, see SpawnAddGroup
    pid_t m_pid = 0;                    // 0: no child
    long long m_starttime = 0;          // see OsProcessFacts
    int m_exitcode = 0;
    std::string m_lines;  // output that no line was made of yet

    std::mutex m_pipes;          // held while the descriptors change, and by ReadCancel
    OsDescriptor m_input;        // the child's standard input
    OsDescriptor m_inputread;    // kept open, so that a write after the child's end raises no signal
    OsDescriptor m_output;       // its standard output and error
    OsDescriptor m_outputwrite;  // closed once the child has it: else its end would never show
    OsDescriptor m_cancel;
    OsDescriptor m_cancelwrite;
};

// One run of a thread. The thread shares it, so that a thread that could not be ended in time finds no freed memory.
struct OsThreadRun {
    std::mutex mutex;
    std::condition_variable changed;
    bool started = false;
    std::atomic<int> state{OS_THREADSTATE_RUNNING};

    void End();
    // False when the time is over first.
    bool WaitForStart(int ms);
    bool WaitForEnd(int ms);
};

class COsThreadImpl {
public:
    COsThreadImpl();
    ~COsThreadImpl();

    EOSSTS Start(COsThread* thread, const char* name, OsThreadProc proc, void* arg);
    // exits: a thread that stops itself ends here.
    void Stop(bool ignoreifself, int ms, bool exits = true);
    EOSSTS ThreadWait(int ms);
    void Exit();

    EOSSTS SetCommand(EOSTHREADCMD command, bool wake);
    EOSSTS SetEvent(bool set);
    EOSSTS WaitForEvent(int ms);
    int State();

    long long AffinityGetMask();
    EOSSTS AffinitySetMask(long long mask);

    std::atomic<int> m_command{OS_THREADCMD_RUN};
    std::atomic<int> m_userstatus{0};
    std::atomic<unsigned long long> m_id{0};  // of the kernel; 0 until the thread runs
    void* m_arg = nullptr;
    OsChildProcess m_child;

private:
    struct Launch;
    static void* Run(void* launch);

    std::shared_ptr<OsThreadRun> CurrentRun();
    bool IsSelf();

    std::string m_name;
    std::mutex m_stop;       // one at a time starts or stops the thread
    bool m_started = false;  // there is a thread to stop, or to clean up after
    pthread_t m_handle{};

    std::mutex m_runmutex;
    std::shared_ptr<OsThreadRun> m_run;  // null before the first start

    std::mutex m_eventmutex;  // the event is opened, signalled and closed under it
    COsSync* m_event;
    long long m_affinity = 0;
};

// Processors 0 to 31 as bits; 0 restricts nothing.
extern std::atomic<long long> s_llGlobalAffinityMask;
void OsThreadRestrictToGlobalMask();
EOSSTS OsThreadSetAffinity(pid_t thread, long long mask);
