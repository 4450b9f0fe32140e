#define OS_UNIT "os_costime"
// The periodic timer of a COsTime object.

#include <cxxabi.h>

#include "os/core/os_costime.h"
#include "os/core/os_guards.h"
#include "os/core/os_habits.h"
#include "os/core/threads/os_costhread.h"

struct OsTimerSettings {
    int interval;  // milliseconds
    OsTimerCallback callback;
    void* argument;
};

class COsTimeImpl {
public:
    OsTimerSettings Get()
    {
        const OsSpinGuard guard(m_lock);
        return m_settings;
    }
    void Set(const OsTimerSettings& settings)
    {
        const OsSpinGuard guard(m_lock);
        m_settings = settings;
    }

    void Run();

private:
    OsSpinWord m_lock = nullptr;
    OsTimerSettings m_settings{};

public:
    COsThread thread;  // last: it ends before the settings that it uses
};

void COsTimeImpl::Run()
{
    OsLogDebug("OsTimerProcStart started...");
    while (thread.GetCommand() == OS_THREADCMD_RUN) {
        const EOSSTS woken = thread.WaitForEvent(Get().interval, OS_UNIT, __LINE__);
        if (thread.GetCommand() != OS_THREADCMD_RUN || woken == OS_STS_SUCCESS) {
            OsLogDebug("OsTimerProcStart exiting...");
            return;
        }
        if (woken == OS_STS_FAIL) {
            OsLogError("OsTimerProcStart failed...");
            return;
        }
        if (woken != OS_STS_TIMEOUT) {
            OsLogError("OsTimerProcStart unknown error...%d", woken);
            return;
        }
        OsLogDebug("OsTimerProcStart running callback...");
        const OsTimerSettings settings = Get();
        if (settings.callback && settings.callback(settings.argument) != OS_STS_SUCCESS) {
            OsLogDebug("OsTimerProcStart ended by callback...");
            return;
        }
    }
}

static void* OsTimerProcStart(void* a_pvArg)
{
    COsThread* const thread = static_cast<COsThread*>(a_pvArg);
    COsTimeImpl* const timer = thread ? static_cast<COsTimeImpl*>(thread->GetArg()) : nullptr;
    if (!timer) {
        OsLogError("a_pvArg is NULL...");
        return nullptr;
    }
    try {
        timer->Run();
        timer->Set({});
    } catch (abi::__forced_unwind&) {
        throw;
    } catch (...) {
        OsLogError("Exception in OsTimerProcStart...");
    }
    return nullptr;
}

COsTime::COsTime() : m_postimeimpl(OsNew<COsTimeImpl>()) {}

COsTime::~COsTime()
{
    OsDelete(m_postimeimpl);
}

EOSSTS COsTime::TimerStart(int a_iIntervalMs, OsTimerCallback a_callback, void* a_pvArg)
{
    OS_FORWARD(m_postimeimpl, OS_STS_FAIL);
    if (a_iIntervalMs < 1) {
        OsLogSerious("we don't timetravel, and we don't do a timer of 0...");
        return OS_STS_FAIL;
    }
    if (!a_callback) {
        OsLogSerious("a_oscallbackTimer is null");
        return OS_STS_FAIL;
    }
    const OsTimerSettings settings{a_iIntervalMs, a_callback, a_pvArg};
    m_postimeimpl->Set(settings);  // a running timer goes on with these
    if (m_postimeimpl->thread.GetState() != OS_THREADSTATE_STOPPED) {
        OsLogError("There's already a timer started on this object...");
        return OS_STS_FAIL;
    }
    m_postimeimpl->Set(settings);  // a timer that was just ending may have cleared them
    return m_postimeimpl->thread.Start("Timer", OsTimerProcStart, m_postimeimpl) == OS_STS_SUCCESS ? OS_STS_SUCCESS
                                                                                                   : OS_STS_FAIL;
}

EOSSTS COsTime::TimerStop()
{
    OS_FORWARD(m_postimeimpl, OS_STS_FAIL);
    m_postimeimpl->thread.SetCommand(OS_THREADCMD_HALT, true);
    return OS_STS_SUCCESS;
}

int COsTime::TimerStatus()
{
    OS_FORWARD(m_postimeimpl, 1);
    return m_postimeimpl->thread.GetStatus();
}

OsTimerCallback COsTime::TimerGetCallBack()
{
    OS_FORWARD(m_postimeimpl, nullptr);
    return m_postimeimpl->Get().callback;
}

void* COsTime::TimerGetArg()
{
    OS_FORWARD(m_postimeimpl, nullptr);
    return m_postimeimpl->Get().argument;
}
