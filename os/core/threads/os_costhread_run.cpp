#define OS_UNIT "os_costhread"
// The life of a thread: start, command, wake-up, end.

#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <cstdio>
#include <ctime>
#include <exception>

#include "os/config/os_coscfg.h"
#include "os/core/os_costime.h"
#include "os/core/os_guards.h"
#include "os/core/os_habits.h"
#include "os/core/threads/os_costhreadimpl.h"

static constexpr int kThreadStartMs = 5000;
static constexpr int kThreadDestroyMs = 30000;
static constexpr int kThreadCancelSeconds = 1;  // what a cancelled thread gets to leave its functions

void OsThreadRun::End()
{
    const std::lock_guard lock(mutex);
    state = OS_THREADSTATE_STOPPED;
    changed.notify_all();
}

bool OsThreadRun::WaitForStart(int ms)
{
    std::unique_lock lock(mutex);
    return changed.wait_for(lock, std::chrono::milliseconds(ms), [this] { return started; });
}

bool OsThreadRun::WaitForEnd(int ms)
{
    std::unique_lock lock(mutex);
    return changed.wait_for(lock, std::chrono::milliseconds(ms), [this] { return state == OS_THREADSTATE_STOPPED; });
}

struct COsThreadImpl::Launch {
    COsThread* thread;
    COsThreadImpl* impl;
    OsThreadProc proc;
    std::shared_ptr<OsThreadRun> run;
};

// The end of a thread, whether its procedure returns, exits or is cancelled: takes the arguments that it published for
// libraries out of the environment, and tells the owner.
class ThreadEnding {
public:
    explicit ThreadEnding(OsThreadRun& run) : m_run(run) {}
    ~ThreadEnding()
    {
        const OsCancelOff whole;
        for (const char* name :
             {"ZOR_OSSERVICESARGUMENTS", "ZOR_OSSERVICESARGUMENTSUNICODE", "ZOR_OSSERVICESARGUMENTSB64"}) {
            char variable[128];
            snprintf(variable, sizeof variable, "%s_%llx_%llx", name, COsThread::GetProcessId(), COsThread::GetThreadId());
            COsCfg::SetEnv(variable, nullptr);
        }
        m_run.End();
    }
    ThreadEnding(const ThreadEnding&) = delete;
    ThreadEnding& operator=(const ThreadEnding&) = delete;

private:
    OsThreadRun& m_run;
};

void* COsThreadImpl::Run(void* argument)
{
    const std::unique_ptr<Launch> launch(static_cast<Launch*>(argument));
    OsThreadRun& run = *launch->run;
    OsLogDebug("thr>>> new thread starting...");
    if (run.state == OS_THREADSTATE_STOPPED)
        return nullptr;  // given up before it got a processor: its object may be gone
    const ThreadEnding ending(run);
    const OsPlainLocale plain;

    launch->impl->m_id = COsThread::GetThreadId();
    OsThreadRestrictToGlobalMask();
    {
        const std::lock_guard lock(run.mutex);
        run.started = true;
        run.changed.notify_all();
    }
    errno = 0;
    try {
        return launch->proc(launch->thread);
    } catch (const std::exception& error) {
        // The host program must not end for it.
        OsLogSerious("thr>>> the thread ended with an exception...%s", error.what());
        return nullptr;
    }
}

COsThreadImpl::COsThreadImpl() : m_event(OsNew<COsSync>()) {}

COsThreadImpl::~COsThreadImpl()
{
    Stop(false, kThreadDestroyMs, false);
    const std::lock_guard lock(m_eventmutex);
    OsDelete(m_event);
}

std::shared_ptr<OsThreadRun> COsThreadImpl::CurrentRun()
{
    const std::lock_guard lock(m_runmutex);
    return m_run;
}

int COsThreadImpl::State()
{
    const std::lock_guard lock(m_runmutex);
    return m_run ? m_run->state.load() : static_cast<int>(OS_THREADSTATE_STOPPED);
}

bool COsThreadImpl::IsSelf()
{
    return m_id == COsThread::GetThreadId() && State() == OS_THREADSTATE_RUNNING;
}

EOSSTS COsThreadImpl::Start(COsThread* thread, const char* name, OsThreadProc proc, void* arg)
{
    const OsCancelOff whole;
    if (!name || !name[0])
        name = "(noname)";
    OsTimeRecord now{};
    COsTime::GetLocalTime(&now);
    char fullname[512];
    snprintf(fullname, sizeof fullname, "%02d-%02d:%02d:%02d.%03d-%s", now.day, now.hour, now.minute, now.second,
             now.millisecond, name);
    if (!proc) {
        OsLogError("thr>>> a_osthreadproc is NULL...<%s>", fullname);
        return OS_STS_BADARG;
    }
    if (State() != OS_THREADSTATE_STOPPED) {
        OsLogSerious("thr>>> you're already running this thread...<%s>", fullname);
        return OS_STS_FAIL;
    }
    Stop(true, COsThread::kStopMs);  // after a thread that has ended by itself

    std::shared_ptr<OsThreadRun> run;
    {
        const std::lock_guard one(m_stop);
        if (m_started) {
            OsLogSerious("thr>>> you're already running this thread...<%s>", fullname);
            return OS_STS_FAIL;
        }
        OsLogDebugAt(OS_LOG_PROGRESS, "thr>>> starting <%s>", name);
        {
            const std::lock_guard lock(m_eventmutex);
            if (!m_event || m_event->EventCreate(/*a_szName=*/nullptr, /*a_szGroup=*/nullptr, /*a_blFresh=*/false,
                                                 /*a_blReportMissing=*/true) != OS_STS_SUCCESS) {
                OsLogError("thr>>> EventCreate failed...");
                return OS_STS_FAIL;
            }
        }
        m_name = fullname;
        m_arg = arg;
        m_command = OS_THREADCMD_RUN;
        m_id = 0;
        run = std::make_shared<OsThreadRun>();
        {
            const std::lock_guard lock(m_runmutex);
            m_run = run;
        }
        auto launch = std::make_unique<Launch>(Launch{thread, this, proc, run});
        if (const int error = pthread_create(&m_handle, nullptr, Run, launch.get()); error != 0) {
            OsLogError("thr>>> pthread_create failed...%d", error);
            run->End();
            const std::lock_guard lock(m_eventmutex);
            m_event->EventClose();
            return OS_STS_FAIL;
        }
        launch.release();
        m_started = true;
    }

    if (!run->WaitForStart(kThreadStartMs)) {
        OsLogError("thr>>> pthread_create failed...%d %d", 0, kThreadStartMs);
        Stop(false, COsThread::kStopMs);
        return OS_STS_FAIL;
    }
    OsLogDebugAt(OS_LOG_PROGRESS, "thr>>> id:%llu name:<%s>", m_id.load(), fullname);
    return OS_STS_SUCCESS;
}

void COsThreadImpl::Stop(bool ignoreifself, int ms, bool exits)
{
    const OsCancelOff whole;
    const bool self = IsSelf();
    if (self && ignoreifself) {
        OsLogDebug("thr>>> ignoring request to stop ourselves (this is okay)...<%s>", m_name.c_str());
        return;
    }
    std::unique_lock one(m_stop, std::defer_lock);
    if (!self)
        one.lock();
    else if (!one.try_lock())
        return;  // somebody stops us already and waits for our end
    if (!std::exchange(m_started, false))
        return;
    const std::shared_ptr<OsThreadRun> run = CurrentRun();
    OsLogDebug("thr>>> stopping...<%s>", m_name.c_str());

    bool joins = !self;
    if (self) {
        OsLogSerious("thr>>> stop called from thread it's stopping (bad programmer)...<%s>", m_name.c_str());
        pthread_detach(m_handle);
    } else if (run->state != OS_THREADSTATE_STOPPED) {
        OsLogDebug("thr>>> request the halt...");
        m_command = OS_THREADCMD_HALT;
        SetEvent(true);
        OsLogDebug("thr>>> wait for it to exit...");
        if (!run->WaitForEnd(ms > 0 ? ms : 0)) {
            OsLogError(
                "thr>>> something is wrong, a thread we asked to stop isn't terminating, so we're terminating "
                "it...<%s> state=%d tmo=%d tid=%d",
                m_name.c_str(), run->state.load(), ms, 0);
            pthread_cancel(m_handle);
            // It leaves its functions now, and may still use what the caller is about to free.
            timespec until;
            clock_gettime(CLOCK_REALTIME, &until);
            until.tv_sec += kThreadCancelSeconds;
            joins = false;
            if (pthread_timedjoin_np(m_handle, nullptr, &until) != 0)
                pthread_detach(m_handle);
        }
    } else {
        OsLogDebug("thr>>> jump to JOIN...");
    }
    if (joins) {
        OsLogDebug("thr>>> joining...");
        pthread_join(m_handle, nullptr);
    }

    OsLogDebug("thr>>> free our event...");
    {
        const std::lock_guard lock(m_eventmutex);
        if (m_event)
            m_event->EventClose();
    }
    m_command = OS_THREADCMD_RUN;
    run->End();
    one.unlock();
    OsLogDebug("thr>>> done, ready to exit...");
    if (self && exits)
        pthread_exit(nullptr);
}

EOSSTS COsThreadImpl::ThreadWait(int ms)
{
    constexpr int kForeverMs = 999999999;
    if (ms == 0)
        return OS_STS_TIMEOUT;
    if (const std::shared_ptr<OsThreadRun> run = CurrentRun(); run && !run->WaitForEnd(ms < 0 ? kForeverMs : ms))
        return OS_STS_TIMEOUT;
    Stop(false, COsThread::kStopMs);
    return OS_STS_SUCCESS;
}

void COsThreadImpl::Exit()
{
    if (!IsSelf()) {
        OsLogSerious("thr>>> bad exit attempt...<%s> %llu %llu", m_name.c_str(), COsThread::GetThreadId(), m_id.load());
        return;
    }
    OsLogDebugAt(OS_LOG_PROGRESS, "thr>>> Exiting...<%s>", m_name.c_str());
    pthread_exit(nullptr);
}

EOSSTS COsThreadImpl::SetCommand(EOSTHREADCMD command, bool wake)
{
    if (!wake) {
        m_command = command;
        return OS_STS_SUCCESS;
    }
    if (State() == OS_THREADSTATE_STOPPED)
        return OS_STS_FAIL;
    int run = OS_THREADCMD_RUN;
    if (!m_command.compare_exchange_strong(run, command))
        return OS_STS_BUSY;
    SetEvent(true);
    return OS_STS_SUCCESS;
}

EOSSTS COsThreadImpl::SetEvent(bool set)
{
    const std::lock_guard lock(m_eventmutex);
    if (!m_event || m_event->GetType() != OS_SYNCTYPE_EVENT)
        return OS_STS_SUCCESS;
    return set ? m_event->EventSet() : static_cast<EOSSTS>(m_event->EventReset());
}

EOSSTS COsThreadImpl::WaitForEvent(int ms)
{
    COsSync* event;
    {
        // Not while the event is being opened or closed.
        const std::lock_guard lock(m_eventmutex);
        event = m_event;
    }
    const EOSSTS status = event ? event->EventWait(static_cast<unsigned int>(ms)) : OS_STS_FAIL;
    if (status == OS_STS_SUCCESS || status == OS_STS_TIMEOUT)
        return status;
    OsLogError("thr>>> unexpected status, assuming the thread is dead...%d <%s>", status, m_name.c_str());
    return OS_STS_FAIL;
}
