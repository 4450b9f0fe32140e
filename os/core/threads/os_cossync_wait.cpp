#define OS_UNIT "os_cossync"
// Signals, claims and the waiting for them. Every signal wakes every waiter of the whole record, and the first one that
// finds its event signalled takes it.

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <ctime>
#include <utility>

#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/core/threads/os_cossyncimpl.h"
#include "os/core/threads/os_costhread.h"

// Nothing found yet.
static constexpr EOSSTS kSyncWaitOn = OS_STS_RETRY;

// Not the time of day: a clock that is set back by an hour would add that to every wait under way.
static timespec SyncNow()
{
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return now;
}

static timespec SyncDeadline(timespec deadline, unsigned int ms)
{
    if (ms == COsSync::kForever) {
        deadline.tv_sec += 365 * 24 * 60 * 60;
        return deadline;
    }
    deadline.tv_sec += ms / 1000;
    deadline.tv_nsec += static_cast<long>(ms % 1000) * 1000000;
    if (deadline.tv_nsec >= 1000000000) {
        deadline.tv_nsec -= 1000000000;
        ++deadline.tv_sec;
    }
    return deadline;
}

static bool SyncIsReached(const timespec& deadline)
{
    const timespec now = SyncNow();
    return now.tv_sec != deadline.tv_sec ? now.tv_sec > deadline.tv_sec : now.tv_nsec >= deadline.tv_nsec;
}

constexpr long long kSyncSecond = 1'000'000'000;
constexpr long long kSyncSeldom = 50'000'000;  // between two looks at the flags, at most

static long long SyncNanoseconds(const timespec& time)
{
    return time.tv_sec * kSyncSecond + time.tv_nsec;
}

// When a wait in a file's record looks at the flags by itself. An outside library's signals don't end its sleep: then it
// looks often, and hears of them a sixteenth later than it could. Otherwise only a signaller who was killed has woken
// nobody.
static timespec SyncNextLook(const timespec& begin, const timespec& end, bool hasoutsider)
{
    constexpr long long kOften = 1'000'000;
    const long long now = SyncNanoseconds(SyncNow());
    const long long waited = now - SyncNanoseconds(begin);
    const long long pause = hasoutsider ? std::clamp(waited / 16, kOften, kSyncSeldom) : kSyncSecond / 2;
    const long long look = std::min(now + pause, SyncNanoseconds(end));
    return {look / kSyncSecond, look % kSyncSecond};
}

static EOSSTS SyncUndefined()
{
    OsLogDebug("sync>>> undefined aeosynctype (can happen on shutdown)...");
    return OS_STS_FAIL;
}

EOSSTS COsSyncImpl::Wait(unsigned int ms, char* name, size_t namesize)
{
    const std::shared_ptr<OsSyncGroup> record = m_record;
    if (!record) {
        OsLogSerious("sync>>> must create/open first...");
        return OS_STS_FAIL;
    }
    const timespec begin = SyncNow();
    const timespec deadline = SyncDeadline(begin, ms);
    OsSyncRecordLock lock(*record);
    if (!lock) {
        OsLogError("sync>>> Lock failed...");
        return OS_STS_FAIL;
    }

    // Whoever waits a little again and again sleeps as deeply as in one long wait.
    const timespec latest = std::exchange(m_vain.end, {});
    if (SyncNanoseconds(begin) - SyncNanoseconds(latest) > kSyncSeldom)
        m_vain.begin = begin;
    const timespec quiet = m_vain.begin;

    const int own = OwnFlag();
    EOSSTS result = own < 0 ? SyncUndefined() : Take(own, name, namesize);
    // Another member may have been signalled before this wait: no further broadcast would tell of it.
    if (result == kSyncWaitOn)
        result = TakeSignalled(name, namesize);

    timespec sliceend = {SyncNow().tv_sec + 1, 0};
    while (result == kSyncWaitOn) {
        const timespec end = MustPoll() ? sliceend : deadline;
        const int error =
            lock.Wait(m_struct == OS_SYNCSTRUCT_UNNAMED ? end : SyncNextLook(quiet, end, OsSyncHasOutsider(*record)));
        if (!m_record) {
            OsLogDebug("sync>>> NULL m_possyncgroup - it appears that the thread is dead...");
            return OS_STS_FAIL;
        }
        if (error != 0 && error != ETIMEDOUT) {
            OsLogSerious("sync>>> unexpected status, assuming the thread is dead...%d", error);
            return OS_STS_FAIL;
        }
        // Also after the end of the time: a signal may have come before our turn at the lock.
        result = TakeSignalled(name, namesize);
        if (result != kSyncWaitOn || !SyncIsReached(end))
            continue;
        if (SyncIsReached(deadline)) {
            m_vain.end = SyncNow();
            return OS_STS_TIMEOUT;
        }

        // The end of a slice: is the other side still there, and has a dead one left us a mutex?
        sliceend = {SyncNow().tv_sec + 1, 0};
        const uint64_t watched = m_watched;
        if (const uint64_t pid = watched & kSyncTokenAddress; pid && !OsSyncIsAlive(pid, 0, watched)) {
            OsLogDebug("sync>>> our process died...%llu %ld", static_cast<unsigned long long>(pid), 0L);
            return OS_STS_PROCESSEXITED;
        }
        OsSyncSweep(*record);
        result = TakeFreeMutex(name, namesize);
    }
    return result;
}

int COsSyncImpl::OwnFlag() const
{
    if (m_flag < 0)
        return -1;
    const OsSyncFlag& flag = m_record->ossyncpublic.aossyncflag[m_flag];
    const bool isours =
        flag.u64OsSyncType == static_cast<uint64_t>(m_type) &&
        m_name.compare(0, sizeof flag.szName - 1, flag.szName, strnlen(flag.szName, sizeof flag.szName)) == 0;
    return isours ? m_flag : -1;
}

// Waits that must notice a dead process wake up every second.
bool COsSyncImpl::MustPoll() const
{
    if (m_watched || m_type == OS_SYNCTYPE_MUTEX)
        return true;
    if (m_mode != OS_SYNCMODE_CREATE)
        return false;
    for (const OsSyncFlag& flag : m_record->ossyncpublic.aossyncflag)
        if (flag.u64OsSyncType == OS_SYNCTYPE_MUTEX)
            return true;
    return false;
}

// Consumes the signal of an event, or claims a mutex.
EOSSTS COsSyncImpl::Take(int index, char* name, size_t namesize)
{
    OsSyncFlag& flag = m_record->ossyncpublic.aossyncflag[index];
    const bool signalled = std::exchange(flag.vi64Condition, 0) != 0;
    switch (flag.u64OsSyncType) {
    case OS_SYNCTYPE_EVENT:
        if (!signalled)
            return kSyncWaitOn;
        break;
    case OS_SYNCTYPE_MUTEX:
        if (!Claim(index))
            return kSyncWaitOn;
        break;
    case OS_SYNCTYPE_UNDEFINED: return SyncUndefined();
    default: OsLogSerious("sync>>> unrecognized aeosynctype...%d", static_cast<int>(flag.u64OsSyncType)); return OS_STS_FAIL;
    }
    if (name)
        COsString::SStrCpy(name, namesize, flag.szName);
    return OS_STS_SUCCESS;
}

// A creator hears of every member of its group: of events the last one first, so that a cancel event, which is made
// after the data event, is not kept waiting; with mutexes in the record the first one first.
EOSSTS COsSyncImpl::TakeSignalled(char* name, size_t namesize)
{
    const int own = OwnFlag();
    if (own < 0)
        return SyncUndefined();
    const OsSyncFlag* const flags = m_record->ossyncpublic.aossyncflag;
    if (m_mode != OS_SYNCMODE_CREATE)
        return flags[own].vi64Condition ? Take(own, name, namesize) : kSyncWaitOn;

    const bool lastfirst = !MustPoll();
    for (int step = 0; step < kSyncFlags; ++step) {
        const int index = lastfirst ? kSyncFlags - 1 - step : step;
        if (!flags[index].vi64Condition)
            continue;
        if (const EOSSTS result = Take(index, name, namesize); result != kSyncWaitOn)
            return result;
    }
    return kSyncWaitOn;
}

EOSSTS COsSyncImpl::TakeFreeMutex(char* name, size_t namesize)
{
    const int own = OwnFlag();
    if (own < 0)
        return SyncUndefined();
    for (int index = 0; index < kSyncFlags; ++index) {
        const bool concerns = m_mode == OS_SYNCMODE_CREATE || index == own;
        if (!concerns || m_record->ossyncpublic.aossyncflag[index].u64OsSyncType != OS_SYNCTYPE_MUTEX)
            continue;
        if (const EOSSTS result = Take(index, name, namesize); result != kSyncWaitOn)
            return result;
    }
    return kSyncWaitOn;
}

// Claims of one object don't nest. A mutex whose owner has ended is free after the sweep.
bool COsSyncImpl::Claim(int index)
{
    uint64_t& owner = m_record->ossyncpublic.aossyncflag[index].vu64Mutex;
    if (IsEntered() && owner == static_cast<uint64_t>(m_object) + 1)
        return true;
    if (owner != 0)
        OsSyncSweep(*m_record);
    if (owner != 0)
        return false;
    if (!IsEntered() && !Enter(m_mode))
        return false;
    Adopt();
    owner = static_cast<uint64_t>(m_object) + 1;
    return true;
}

EOSSTS COsSyncImpl::Signal(bool set)
{
    // Who is woken may close and delete this object before the broadcast is over.
    const std::shared_ptr<OsSyncGroup> record = m_record;
    if (!record)
        return OS_STS_FAIL;
    OsSyncRecordLock lock(*record);
    if (!lock) {
        OsLogError("sync>>> Lock failed...");
        return OS_STS_FAIL;
    }
    const int own = OwnFlag();
    if (own < 0)
        return SyncUndefined();
    record->ossyncpublic.aossyncflag[own].vi64Condition = set;
    if (set && lock.Broadcast() != 0) {
        OsLogError("sync>>> pthread_cond_broadcast failed...");
        return OS_STS_FAIL;
    }
    return OS_STS_SUCCESS;
}

EOSSTS COsSyncImpl::Release()
{
    if (!m_record)
        return OS_STS_FAIL;
    {
        OsSyncRecordLock lock(*m_record);
        if (!lock) {
            OsLogError("sync>>> Lock failed...");
            return OS_STS_FAIL;
        }
        const int own = OwnFlag();
        if (own >= 0 && IsEntered()) {
            uint64_t& owner = m_record->ossyncpublic.aossyncflag[own].vu64Mutex;
            if (owner == static_cast<uint64_t>(m_object) + 1)
                owner = 0;
        }
    }
    return Signal(true);  // waiting claimers try again at once
}

EOSSTS COsSyncImpl::Watch(unsigned long pid)
{
    const auto ullpid = static_cast<unsigned long long>(pid);
    m_watched = 0;
    if (pid == 0)
        return OS_STS_SUCCESS;
    if (!OsSyncIsAlive(pid, 0, /*token=*/0)) {
        OsLogError("sync>>> there is no process with that pid...%llu", ullpid);
        return OS_STS_FAIL;
    }
    OsLogDebug("sync>>> watching pid %llu %ld", ullpid, 0L);
    m_watched = OsSyncToken(pid, pid);
    return OS_STS_SUCCESS;
}
