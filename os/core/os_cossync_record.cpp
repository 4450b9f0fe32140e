#define OS_UNIT "os_cossync"
// The tables of a record, and its mutex.

#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstring>

#include "os/core/os_cossyncimpl.h"
#include "os/core/os_habits.h"
#include "os/core/os_process.h"

bool OsSyncIsAlive(uint64_t pid, uint64_t tid)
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
    if (!OsGetProcessFacts(pid).lives) {
        OsLogDebug("sync>>> process has exited...%llu", ullpid);
        return false;
    }
    if (tid == 0)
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
        if (SyncIsRegistered(user) && OsSyncIsAlive(user.u64Pid, user.u64Tid))
            return true;
    return false;
}

void OsSyncSweep(OsSyncGroup& group)
{
    OsSyncObject* const users = group.ossyncpublic.aossyncobject;
    // The only users of an unnamed event are threads of its own process.
    const bool isprivate = group.ossyncpublic.u64OsSyncStruct == OS_SYNCSTRUCT_UNNAMED;

    // The same thread often has several entries: one look at it is enough.
    const auto isalive = [&](int index) {
        for (int earlier = 0; earlier < index; ++earlier)
            if (users[earlier].u64Pid == users[index].u64Pid && users[earlier].u64Tid == users[index].u64Tid)
                return true;
        return isprivate || OsSyncIsAlive(users[index].u64Pid, users[index].u64Tid);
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

OsSyncRecordLock::OsSyncRecordLock(OsSyncGroup& group) : m_group(&group)
{
    if (Recover(pthread_mutex_lock(&group.ossyncprivate.pthreadmutext)) == 0)
        return;
    m_group = nullptr;
    OsLogError("sync>>> pthread_mutex_lock failed...");
}

int OsSyncRecordLock::Wait(const timespec& until)
{
    OsSyncPrivate& record = m_group->ossyncprivate;
    return Recover(pthread_cond_clockwait(&record.pthreadcondt, &record.pthreadmutext, CLOCK_MONOTONIC, &until));
}

int OsSyncRecordLock::Recover(int error)
{
    if (error != EOWNERDEAD)
        return error;
    pthread_mutex_consistent(&m_group->ossyncprivate.pthreadmutext);
    OsSyncSweep(*m_group);
    return 0;
}

void OsSyncRecordLock::Unlock()
{
    OsSyncGroup* const group = std::exchange(m_group, nullptr);
    if (!group)
        return;
    // A wait that was cancelled may have come back as the heir of a dead owner; unlocked like that, the mutex is lost.
    pthread_mutex_consistent(&group->ossyncprivate.pthreadmutext);
    pthread_mutex_unlock(&group->ossyncprivate.pthreadmutext);
}
