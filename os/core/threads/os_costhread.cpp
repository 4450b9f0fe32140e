#define OS_UNIT "os_costhread"
#include "os/core/threads/os_costhread.h"

#include <signal.h>
#include <unistd.h>

#include <cstdarg>
#include <cstdio>

#include "os/config/os_coscfg.h"
#include "os/core/os_costime.h"
#include "os/core/os_habits.h"
#include "os/core/threads/os_costhreadimpl.h"

#define THREAD_FORWARD_AT(level, ...)                     \
    do {                                                  \
        if (!m_posthreadimpl) {                           \
            OsLogAt(level, "m_posthreadimpl is null..."); \
            return __VA_ARGS__;                           \
        }                                                 \
    } while (0)
#define THREAD_FORWARD(...) THREAD_FORWARD_AT(OS_LOG_ERROR, __VA_ARGS__)

COsThread::COsThread() : m_posthreadimpl(OsNew<COsThreadImpl>()) {}

COsThread::~COsThread()
{
    // The thread may still ask for its command: the pointer stays until it has ended.
    COsThreadImpl* gone = m_posthreadimpl;
    OsDelete(gone);
    m_posthreadimpl = nullptr;
}

EOSSTS COsThread::Start(const char* a_szName, OsThreadProc a_osthreadproc, void* a_pvArg)
{
    THREAD_FORWARD(OS_STS_FAIL);
    return m_posthreadimpl->Start(this, a_szName, a_osthreadproc, a_pvArg);
}

EOSSTS COsThread::Stop(bool a_blIgnoreIfSelf, int a_iMs)
{
    THREAD_FORWARD(OS_STS_SUCCESS);
    m_posthreadimpl->Stop(a_blIgnoreIfSelf, a_iMs);
    return OS_STS_SUCCESS;
}

EOSSTS COsThread::ThreadWait(int a_iMs)
{
    THREAD_FORWARD(OS_STS_FAIL);
    return m_posthreadimpl->ThreadWait(a_iMs);
}

void COsThread::Exit()
{
    THREAD_FORWARD();
    m_posthreadimpl->Exit();
}

EOSSTS COsThread::SetCommand(EOSTHREADCMD a_eosthreadcmd, bool a_blWake)
{
    THREAD_FORWARD(OS_STS_FAIL);
    return m_posthreadimpl->SetCommand(a_eosthreadcmd, a_blWake);
}

EOSTHREADCMD COsThread::GetCommand()
{
    THREAD_FORWARD(OS_THREADCMD_RUN);
    return static_cast<EOSTHREADCMD>(m_posthreadimpl->m_command.load());
}

int COsThread::SetEvent(int a_iSet)
{
    THREAD_FORWARD(0);
    return m_posthreadimpl->SetEvent(a_iSet != 0);
}

EOSSTS COsThread::WaitForEvent(int a_iMs, const char*, int)
{
    THREAD_FORWARD(OS_STS_FAIL);
    return m_posthreadimpl->WaitForEvent(a_iMs);
}

int COsThread::GetState()
{
    THREAD_FORWARD(OS_THREADSTATE_STOPPED);
    return m_posthreadimpl->State();
}

int COsThread::GetStatus()
{
    THREAD_FORWARD(1);
    return m_posthreadimpl->State() == OS_THREADSTATE_STOPPED ? 1 : 2;
}

unsigned long long COsThread::GetId()
{
    THREAD_FORWARD(0);
    return m_posthreadimpl->m_id;
}

void* COsThread::GetArg()
{
    THREAD_FORWARD(nullptr);
    return m_posthreadimpl->m_arg;
}

int COsThread::SetUserStatus(int a_iUserStatus)
{
    THREAD_FORWARD(0);
    m_posthreadimpl->m_userstatus = a_iUserStatus;
    return 0;
}

int COsThread::GetUserStatus()
{
    THREAD_FORWARD(0);
    return m_posthreadimpl->m_userstatus;
}

long long COsThread::AffinityGetMask()
{
    THREAD_FORWARD_AT(OS_LOG_SERIOUS, 0);
    return m_posthreadimpl->AffinityGetMask();
}

EOSSTS COsThread::AffinitySetMask(long long a_llMask)
{
    THREAD_FORWARD_AT(OS_LOG_SERIOUS, OS_STS_SUCCESS);
    return m_posthreadimpl->AffinitySetMask(a_llMask);
}

void COsThread::SpawnSetEnv(const char* name, const char* value)
{
    THREAD_FORWARD();
    m_posthreadimpl->m_child.SetVariable(name, value);
}

void COsThread::SpawnAddGroup(const char* members)
{
    THREAD_FORWARD();
    m_posthreadimpl->m_child.AddGroup(members);
}

void COsThread::SpawnClearEnv()
{
    THREAD_FORWARD();
    m_posthreadimpl->m_child.ClearVariables();
}

EOSSTS COsThread::Spawn(int a_iSpawnFlags, const char* a_szProgram, const char* a_szArg0, ...)
{
    THREAD_FORWARD(OS_STS_FAIL);
    if (!a_szProgram || !a_szProgram[0]) {
        OsLogError("Spawn: a_szProgram is NULL or empty...");
        return OS_STS_FAIL;
    }
    if (!a_szArg0) {
        OsLogError("Spawn: a_szArg0 is NULL...");
        return OS_STS_FAIL;
    }
    std::vector<std::string> arguments;
    va_list values;
    va_start(values, a_szArg0);
    while (const char* const argument = va_arg(values, const char*))
        arguments.emplace_back(argument);
    va_end(values);
    return m_posthreadimpl->m_child.Spawn(a_iSpawnFlags, a_szProgram, arguments);
}

bool COsThread::SpawnIsRunning()
{
    THREAD_FORWARD(false);
    return m_posthreadimpl->m_child.IsRunning();
}

EOSSTS COsThread::SpawnWait(int a_iMs)
{
    THREAD_FORWARD(OS_STS_FAIL);
    return m_posthreadimpl->m_child.Wait(a_iMs);
}

EOSSTS COsThread::SpawnStop(int a_iMs)
{
    THREAD_FORWARD(OS_STS_SUCCESS);
    return m_posthreadimpl->m_child.Stop(a_iMs);
}

unsigned long long COsThread::SpawnProcessId(bool)
{
    THREAD_FORWARD(0);
    return m_posthreadimpl->m_child.ProcessId();
}

unsigned long long COsThread::SpawnGetProcessId()
{
    THREAD_FORWARD(0);
    return m_posthreadimpl->m_child.RecordedProcessId();
}

int COsThread::SpawnExitCode()
{
    THREAD_FORWARD(0);
    return m_posthreadimpl->m_child.ExitCode();
}

EOSSTS COsThread::SpawnRead(unsigned char* a_pucBuffer, unsigned long a_ulSize, unsigned long* a_pulCount, int a_iMs)
{
    THREAD_FORWARD(OS_STS_FAIL);
    unsigned long count = 0;
    return m_posthreadimpl->m_child.Read(a_pucBuffer, a_ulSize, a_pulCount ? a_pulCount : &count, a_iMs);
}

EOSSTS COsThread::SpawnReadLine(unsigned char* a_pucBuffer, unsigned long a_ulSize, unsigned long* a_pulCount, int a_iMs)
{
    THREAD_FORWARD(OS_STS_FAIL);
    unsigned long count = 0;
    return m_posthreadimpl->m_child.ReadLine(a_pucBuffer, a_ulSize, a_pulCount ? a_pulCount : &count, a_iMs);
}

EOSSTS COsThread::SpawnWrite(const unsigned char* a_pucData, unsigned long a_ulLength, unsigned long* a_pulCount, int)
{
    THREAD_FORWARD(OS_STS_FAIL);
    unsigned long count = 0;
    return m_posthreadimpl->m_child.Write(a_pucData, a_ulLength, a_pulCount ? a_pulCount : &count);
}

int COsThread::SpawnReadCancel()
{
    THREAD_FORWARD(0);
    m_posthreadimpl->m_child.ReadCancel();
    return 0;
}

#undef THREAD_FORWARD
#undef THREAD_FORWARD_AT

unsigned long long COsThread::GetThreadId()
{
    return static_cast<unsigned long long>(gettid());
}

unsigned long long COsThread::GetProcessId()
{
    return static_cast<unsigned long long>(getpid());
}

bool COsThread::IsThreadRunning(unsigned long long a_ullId)
{
    return a_ullId && tgkill(getpid(), static_cast<pid_t>(a_ullId), 0) == 0;
}

bool COsThread::IsProcessElevated()
{
    return geteuid() == 0;
}

int COsThread::GetProcessIntegrity()
{
    static const int s_iIntegrity = IsProcessElevated() ? 6 : 4;
    return s_iIntegrity;
}

int COsThread::SetPowerState(bool a_blHibernate, int a_iSeconds, int, int)
{
    constexpr int kSettleMs = 2000;
    char command[64];
    snprintf(command, sizeof command, "rtcwake -m %s -s %d", a_blHibernate ? "disk" : "standby", a_iSeconds);
    if (const int status = COsCfg::System(command); status == -1)
        OsLogSerious("system failed...%d <%s>", status, command);
    COsTime::Sleep(kSettleMs, OS_UNIT, __LINE__);
    return 0;
}

void COsThread::DebugBreak()
{
    raise(SIGTRAP);
}

int COsThread::IsWow64()
{
    return 0;
}

void* COsThread::GetHwnd()
{
    return nullptr;
}

int COsThread::SetModal(int)
{
    return 0;
}

void OsThreadCleanupStatic() {}
