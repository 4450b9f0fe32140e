#define OS_UNIT "os_costhread"
// Which processors threads run on. On a single processor every call succeeds without effect.

#include <sched.h>
#include <unistd.h>

#include "os/config/os_coscfg.h"
#include "os/core/os_habits.h"
#include "os/core/threads/os_costhreadimpl.h"

std::atomic<long long> s_llGlobalAffinityMask{0};

static constexpr int kThreadMaskBits = 32;

static bool ThreadGetAffinity(pid_t thread, long long& mask)
{
    cpu_set_t processors;
    CPU_ZERO(&processors);
    if (sched_getaffinity(thread, sizeof processors, &processors) != 0) {
        OsLogSerious("sched_getaffinity failed...");
        return false;
    }
    mask = 0;
    for (int bit = 0; bit < kThreadMaskBits; ++bit)
        if (CPU_ISSET(bit, &processors))
            mask |= 1LL << bit;
    return true;
}

EOSSTS OsThreadSetAffinity(pid_t thread, long long mask)
{
    cpu_set_t processors;
    CPU_ZERO(&processors);
    for (int bit = 0; bit < kThreadMaskBits; ++bit)
        if (mask >> bit & 1)
            CPU_SET(bit, &processors);
    if (sched_setaffinity(thread, sizeof processors, &processors) != 0) {
        // The system refuses an empty set; what holds instead tells more than a 0.
        if (mask == 0)
            ThreadGetAffinity(thread, mask);
        OsLogSerious("sched_setaffinity failed...%d", static_cast<int>(mask));
        return OS_STS_FAIL;
    }
    sched_yield();
    return OS_STS_SUCCESS;
}

void OsThreadRestrictToGlobalMask()
{
    const long long global = s_llGlobalAffinityMask;
    long long mask = 0;
    if (global && COsCfg::NumberOfProcessors() > 1 && ThreadGetAffinity(0, mask) && (mask & global))
        OsThreadSetAffinity(0, mask & global);
}

long long COsThreadImpl::AffinityGetMask()
{
    if (COsCfg::NumberOfProcessors() < 2)
        return 1;
    return ThreadGetAffinity(static_cast<pid_t>(m_id.load()), m_affinity) ? m_affinity : 0;
}

EOSSTS COsThreadImpl::AffinitySetMask(long long mask)
{
    if (COsCfg::NumberOfProcessors() < 2)
        return OS_STS_SUCCESS;
    const EOSSTS status = OsThreadSetAffinity(static_cast<pid_t>(m_id.load()), mask);
    if (status == OS_STS_SUCCESS)
        m_affinity = mask;
    return status;
}

EOSSTS COsThread::AffinitySetMaskCurrentThread(long long a_llMask)
{
    s_llGlobalAffinityMask = a_llMask;
    return COsCfg::NumberOfProcessors() < 2 ? OS_STS_SUCCESS : OsThreadSetAffinity(getpid(), a_llMask);
}

EOSSTS COsThread::AffinitySetGlobalMask(long long a_llMask)
{
    s_llGlobalAffinityMask = a_llMask;
    return OS_STS_SUCCESS;
}
