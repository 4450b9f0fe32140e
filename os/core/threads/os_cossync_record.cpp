#define OS_UNIT "os_cossync"
// The tables of a record, and its mutex.

#include <linux/futex.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstring>

#include "os/core/os_habits.h"
#include "os/core/os_process.h"
#include "os/core/threads/os_cossyncimpl.h"
#include "os/core/threads/os_costhread.h"

static constexpr int kSyncTokenStartShift = 48;
static constexpr long long kSyncTokenStarts = 0x7fff;

static uint64_t SyncStartMark(const OsProcessFacts& facts)
{
    return static_cast<uint64_t>(1 + facts.starttime % kSyncTokenStarts) << kSyncTokenStartShift;
}

uint64_t OsSyncToken(uint64_t pid, uint64_t address)
{
    return SyncStartMark(OsGetProcessFacts(pid)) | address;
}

bool OsSyncIsAlive(uint64_t pid, uint64_t tid, uint64_t token)
{
    const auto ullpid = static_cast<unsigned long long>(pid);
    if (pid == 0) {
        OsLogSerious("sync>>> bad pid arguments...");
        return false;
    }
    int status = 0;
    switch (OsLookAtChild(static_cast<pid_t>(pid), &status)) {
    case OsChildState::Ended: OsLogDebug("sync>>> process has exited...%llu 0x%x", ullpid, status); return false;
    case OsChildState::Failed: OsLogError("sync>>> waitpid failed...%llu", ullpid); return false;
    case OsChildState::NotOurs:
    case OsChildState::Running: break;
    }
    const OsProcessFacts facts = OsGetProcessFacts(pid);
    const uint64_t start = token & ~kSyncTokenAddress;
    if (!facts.lives || (start && start != SyncStartMark(facts))) {
        OsLogDebug("sync>>> process has exited...%llu", ullpid);
        return false;
    }
    if (tid == 0 || tid == pid)
        return true;
    char path[64];
    snprintf(path, sizeof path, "/proc/%llu/task/%llu", ullpid, static_cast<unsigned long long>(tid));
    if (access(path, F_OK) != 0) {
        OsLogDebug("sync>>> thread has exited...%llu", static_cast<unsigned long long>(tid));
        return false;
    }
    return true;
}

static bool SyncIsRegistered(const OsSyncObject& user)
{
    return user.u64Pid && user.u64Tid && user.u64Object;
}

bool OsSyncIsUsed(const OsSyncGroup& group)
{
    for (const OsSyncObject& user : group.ossyncpublic.aossyncobject)
        if (SyncIsRegistered(user) && OsSyncIsAlive(user.u64Pid, user.u64Tid, user.u64Object))
            return true;
    return false;
}

bool OsSyncHasOutsider(const OsSyncGroup& group)
{
    const uint64_t ourselves = COsThread::GetProcessId();
    bool hasothers = false;
    for (const OsSyncObject& user : group.ossyncpublic.aossyncobject) {
        if (!SyncIsRegistered(user))
            continue;
        if (user.u64Object <= kSyncTokenAddress)
            return true;
        hasothers |= user.u64Pid != ourselves;
    }
    return !hasothers;
}

void OsSyncSweep(OsSyncGroup& group)
{
    OsSyncObject* const users = group.ossyncpublic.aossyncobject;
    // The only users of an unnamed event are threads of its own process.
    const bool isprivate = group.ossyncpublic.u64OsSyncStruct == OS_SYNCSTRUCT_UNNAMED;

    // The same thread often has several entries: one look at it is enough.
    const auto isalive = [&](int index) {
        for (int earlier = 0; earlier < index; ++earlier)
            if (users[earlier].u64Pid == users[index].u64Pid && users[earlier].u64Tid == users[index].u64Tid &&
                (users[earlier].u64Object ^ users[index].u64Object) <= kSyncTokenAddress)
                return true;
        return isprivate || OsSyncIsAlive(users[index].u64Pid, users[index].u64Tid, users[index].u64Object);
    };
    for (int index = 0; index < kSyncObjects; ++index) {
        if (SyncIsRegistered(users[index]) && isalive(index))
            continue;
        users[index] = {};
        for (OsSyncFlag& flag : group.ossyncpublic.aossyncflag)
            if (flag.vu64Mutex == static_cast<uint64_t>(index) + 1)
                flag.vu64Mutex = 0;
    }

    for (uint64_t index = 0; index < kSyncFlags; ++index) {
        uint64_t count = 0;
        for (int user = 0; user < kSyncObjects; ++user)
            if (users[user].u64OsSyncMode && users[user].u64FlagIndex == index)
                ++count;
        OsSyncFlag& flag = group.ossyncpublic.aossyncflag[index];
        if (count)
            flag.u64ReferenceCount = count;
        else
            flag = {};
    }
}

void OsSyncInitialize(OsSyncGroup& group, bool shared)
{
    pthread_mutexattr_t mutexattr;
    pthread_condattr_t condattr;
    pthread_mutexattr_init(&mutexattr);
    pthread_condattr_init(&condattr);
    if (shared) {
        if (pthread_mutexattr_setpshared(&mutexattr, PTHREAD_PROCESS_SHARED) != 0 ||
            pthread_condattr_setpshared(&condattr, PTHREAD_PROCESS_SHARED) != 0)
            OsLogError("sync>>> pthread_mutexattr_setpshared failed...");
        // Whoever is killed while holding it leaves it to the next one.
        pthread_mutexattr_setrobust(&mutexattr, PTHREAD_MUTEX_ROBUST);
    }
    // What a dead process left there is no object that could be destroyed.
    memset(&group.ossyncprivate, 0, sizeof group.ossyncprivate);
    if (pthread_mutex_init(&group.ossyncprivate.pthreadmutext, &mutexattr) != 0)
        OsLogError("sync>>> pthread_mutex_init failed...");
    if (pthread_cond_init(&group.ossyncprivate.pthreadcondt, &condattr) != 0)
        OsLogError("sync>>> pthread_cond_init failed...");
    pthread_mutexattr_destroy(&mutexattr);
    pthread_condattr_destroy(&condattr);
}

OsSyncRecordLock::OsSyncRecordLock(OsSyncGroup& group)
{
    if (Lock(group) != 0)
        OsLogError("sync>>> pthread_mutex_lock failed...");
}

// An unlock wakes one of those who sleep in the mutex. When that one is suspended, the others would sleep on beside a free
// mutex: so they try again by themselves.
static int SyncLock(pthread_mutex_t& mutex)
{
#ifdef __SANITIZE_THREAD__
    return pthread_mutex_lock(&mutex);  // it doesn't know the lock with a clock
#endif
    constexpr long kTryAgainNs = 5'000'000, kSecondNs = 1'000'000'000;
    int error = pthread_mutex_trylock(&mutex);
    while (error == EBUSY || error == ETIMEDOUT) {
        timespec until;
        clock_gettime(CLOCK_MONOTONIC, &until);
        until.tv_nsec += kTryAgainNs;
        if (until.tv_nsec >= kSecondNs)
            until = {until.tv_sec + 1, until.tv_nsec - kSecondNs};
        error = pthread_mutex_clocklock(&mutex, CLOCK_MONOTONIC, &until);
    }
    return error;
}

int OsSyncRecordLock::Lock(OsSyncGroup& group)
{
    pthread_mutex_t& mutex = group.ossyncprivate.pthreadmutext;
    const int error = SyncLock(mutex);
    if (error != 0 && error != EOWNERDEAD)
        return error;
    m_group = &group;
    if (error == EOWNERDEAD) {
        pthread_mutex_consistent(&mutex);
        OsSyncSweep(group);
    }
    return 0;
}

// The threads of one process end together, and sleep in the condition. In a file's record a condition would let the next
// signal wait for whoever was killed or suspended in it; nobody waits for one who sleeps on a number.
int OsSyncRecordLock::Wait(const timespec& until)
{
    OsSyncGroup& group = *m_group;
    OsSyncPrivate& record = group.ossyncprivate;
    if (group.ossyncpublic.u64OsSyncStruct == OS_SYNCSTRUCT_UNNAMED)
        return pthread_cond_clockwait(&record.pthreadcondt, &record.pthreadmutext, CLOCK_MONOTONIC, &until);

    uint32_t& sleepers = record.au32Cond[kSyncSleepers];
    const uint32_t seen = sleepers |= 1;
    Unlock();
    const bool timedout =
        syscall(SYS_futex, &sleepers, FUTEX_WAIT_BITSET, seen, &until, nullptr, FUTEX_BITSET_MATCH_ANY) != 0 &&
        errno == ETIMEDOUT;
    pthread_testcancel();
    if (const int error = Lock(group))
        return error;
    return timedout ? ETIMEDOUT : 0;
}

// Outside libraries sleep in the condition, which costs nothing when nobody does.
int OsSyncRecordLock::Broadcast()
{
    OsSyncPrivate& record = m_group->ossyncprivate;
    uint32_t& sleepers = record.au32Cond[kSyncSleepers];
    const bool wakes = sleepers & 1;
    if (wakes)
        ++sleepers;
    Unlock();
    if (wakes)
        syscall(SYS_futex, &sleepers, FUTEX_WAKE, INT_MAX, nullptr, nullptr, 0);
    return pthread_cond_broadcast(&record.pthreadcondt);
}

void OsSyncRecordLock::Unlock()
{
    if (OsSyncGroup* const group = std::exchange(m_group, nullptr))
        pthread_mutex_unlock(&group->ossyncprivate.pthreadmutext);
}
