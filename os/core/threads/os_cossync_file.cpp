#define OS_UNIT "os_cossync"
// How an object comes to its record, registers in it, and leaves it.

#include <fcntl.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>

#include "os/config/os_coscfg.h"
#include "os/core/os_habits.h"
#include "os/core/threads/os_cossyncimpl.h"
#include "os/core/threads/os_costhread.h"
#include "os/files/os_cosfile.h"
#include "os/files/os_sharedpath.h"

static const char* SyncTypeName(EOSSYNCTYPE type)
{
    return type == OS_SYNCTYPE_MUTEX ? "Mutex" : "Event";
}

// Where records live; empty without a configuration.
static std::string SyncCommonFolder()
{
    return OsCfgSetting(OS_CFGTAG_ROOTCOMMONDIRECTORY);
}

static std::string SyncMemberPath(EOSSYNCTYPE type, const std::string& name)
{
    return SyncCommonFolder() + (type == OS_SYNCTYPE_MUTEX ? "/mutex_" : "/event_") + name;
}

static bool SyncIsSameFile(int descriptor, const char* path)
{
    struct stat ours, there;
    return fstat(descriptor, &ours) == 0 && OsPathStat(path, &there, OS_PATHFLAG_ITSELF) == 0 &&
           ours.st_dev == there.st_dev && ours.st_ino == there.st_ino;
}

// One process at a time prepares a record or joins it: else two first users would both initialise its mutex.
class SyncFileLock {
public:
    explicit SyncFileLock(int descriptor) : m_descriptor(descriptor)
    {
        while (flock(m_descriptor, LOCK_EX) != 0 && errno == EINTR) {
        }
    }
    ~SyncFileLock() { flock(m_descriptor, LOCK_UN); }
    SyncFileLock(const SyncFileLock&) = delete;
    SyncFileLock& operator=(const SyncFileLock&) = delete;

private:
    int m_descriptor;
};

EOSSTS COsSyncImpl::Create(EOSSYNCTYPE type, const char* name, const char* group, OsSyncExisting existing,
                           bool reportmissing)
{
    const OsCancelOff whole;
    OsLogDebug("sync>>> Create(%s,%s,%s,%d)", SyncTypeName(type), name ? name : "null", group ? group : "null",
               existing == OsSyncExisting::Replace);
    const bool isnamed = name && name[0];
    const bool isgrouped = group && group[0];
    if (isgrouped && !isnamed) {
        OsLogError("sync>>> cannot specify a group for an unnamed event...");
        return OS_STS_FAIL;
    }
    if (type == OS_SYNCTYPE_MUTEX && !isnamed) {
        OsLogError("sync>>> a mutex must have a name...");
        return OS_STS_FAIL;
    }
    if (m_mode != OS_SYNCMODE_UNDEFINED) {
        OsLogError("sync>>> this object is already in use...");
        return OS_STS_FAIL;
    }

    m_mode = OS_SYNCMODE_CREATE;
    m_creator = COsThread::GetProcessId();
    m_type = type;
    m_name = isnamed ? name : "";
    m_groupname = isgrouped ? group : "";
    m_struct = isgrouped ? OS_SYNCSTRUCT_GROUP : isnamed ? OS_SYNCSTRUCT_NAMED : OS_SYNCSTRUCT_UNNAMED;

    EOSSTS status;
    if (m_struct == OS_SYNCSTRUCT_UNNAMED) {
        m_record = std::make_shared<OsSyncGroup>();
        OsSyncInitialize(*m_record, false);
        status = Register(OS_SYNCMODE_CREATE, true);
    } else {
        status = CreateRecord(existing, reportmissing);
    }
    if (status == OS_STS_SUCCESS)
        return status;
    Close();
    return existing == OsSyncExisting::Refuse && status == OS_STS_FILE_ALREADYEXISTS ? status : OS_STS_FAIL;
}

EOSSTS COsSyncImpl::Open(EOSSYNCTYPE type, const char* name, bool reportmissing)
{
    const OsCancelOff whole;
    OsLogDebug("sync>>> Open(%s,%s)", SyncTypeName(type), name ? name : "null");
    if (!name || !name[0]) {
        OsLogSerious("sync>>> a_szName is null or empty...");
        return OS_STS_FAIL;
    }
    if (m_mode != OS_SYNCMODE_UNDEFINED) {
        OsLogSerious("sync>>> this object is already in use...");
        return OS_STS_FAIL;
    }

    m_mode = OS_SYNCMODE_OPEN;
    m_type = type;
    m_name = name;
    m_struct = OS_SYNCSTRUCT_NAMED;
    m_path = SyncMemberPath(type, m_name);
    if (JoinRecord(reportmissing, false) == OS_STS_SUCCESS)
        return OS_STS_SUCCESS;
    if (reportmissing)
        OsLogError("sync>>> Open failed...");
    Close();
    return OS_STS_FAIL;
}

// A group's file is joined as it is. A named one that still has a live user is joined as by an opener, else made anew.
EOSSTS COsSyncImpl::CreateRecord(OsSyncExisting existing, bool reportmissing)
{
    const std::string folder = SyncCommonFolder();
    if (folder.empty()) {
        OsLogError("sync>>> Create failed...");
        return OS_STS_FAIL;
    }
    COsFile::Create(folder.c_str());
    const bool isgroup = m_struct == OS_SYNCSTRUCT_GROUP;
    m_path = isgroup ? folder + "/group_" + m_groupname : SyncMemberPath(m_type, m_name);
    const bool exclusive = existing == OsSyncExisting::Refuse;
    if (!isgroup && existing == OsSyncExisting::Replace)
        OsPathUnlink(m_path.c_str());

    for (;;) {
        if (!isgroup && !exclusive && COsFile::Exists(m_path.c_str())) {
            OsLogDebug("sync>>> open existing %s", m_path.c_str());
            const EOSSTS joined = JoinRecord(reportmissing, true);
            if (joined != OS_STS_FILE_NOTFOUND) {
                m_mode = OS_SYNCMODE_OPEN;
                return joined;
            }
        }

        OsLogDebug("sync>>> creating %s", m_path.c_str());
        if (!OpenRecord(exclusive ? O_CREAT | O_EXCL : O_CREAT)) {
            if (errno == EEXIST)
                return OS_STS_FILE_ALREADYEXISTS;
            OsLogError("sync>>> fopen failed...<%s>", m_path.c_str());
            return OS_STS_FAIL;
        }
        const SyncFileLock preparing(m_file.Get());
        const bool isours = isgroup || m_created;
        if (!isours || !SyncIsSameFile(m_file.Get(), m_path.c_str()))
            continue;  // others create or remove it at this moment: look again

        if (const EOSSTS mapped = MapRecord(true); mapped != OS_STS_SUCCESS)
            return mapped;
        if (!OsSyncIsUsed(*m_record))
            OsSyncInitialize(*m_record, true);
        if (const EOSSTS registered = Register(OS_SYNCMODE_CREATE, true); registered != OS_STS_SUCCESS) {
            OsLogError("sync>>> RegisterObject failed...");
            return registered;
        }
        return isgroup ? LinkToGroup() : OS_STS_SUCCESS;
    }
}

// Registers with a live event or mutex in the file m_path. OS_STS_FILE_NOTFOUND when there is none; then the file can be
// removed at once.
EOSSTS COsSyncImpl::JoinRecord(bool reportmissing, bool removestale)
{
    const EOSLOGFLAG level = reportmissing ? OS_LOG_ERROR : OS_LOG_DEBUG;
    const bool logsmissing = reportmissing || OsLogIsDebug();
    OsLogDebug("sync>>> opening %s", m_path.c_str());
    if (!OpenRecord(0)) {
        if (errno != ENOENT) {
            OsLogError("sync>>> fopen failed...<%s>", m_path.c_str());
            return OS_STS_FAIL;
        }
        if (logsmissing)
            OsLogAt(level, "sync>>> fopen did not find the file...<%s>", m_path.c_str());
        return OS_STS_FILE_NOTFOUND;
    }

    EOSSTS status;
    {
        const SyncFileLock preparing(m_file.Get());
        status = MapRecord(false);
        // A record that nobody lives in may have a mutex that nobody can take any more.
        if (status == OS_STS_SUCCESS)
            status = OsSyncIsUsed(*m_record) ? Register(OS_SYNCMODE_OPEN, reportmissing) : OS_STS_FILE_NOTFOUND;
        if (status == OS_STS_FILE_NOTFOUND && removestale && SyncIsSameFile(m_file.Get(), m_path.c_str())) {
            OsLogDebug("removing event file - it has all stale entries <%s>", m_path.c_str());
            if (OsPathUnlink(m_path.c_str()) != 0 && errno != ENOENT) {
                OsLogError("unable to remove file that is all stale %d %s", OS_STS_FAIL, m_path.c_str());
                status = OS_STS_FAIL;
            }
        }
    }
    if (status == OS_STS_SUCCESS)
        return status;
    if (status != OS_STS_FILE_NOTFOUND)
        OsLogError("sync>>> RegisterObject failed...");
    else if (logsmissing)
        OsLogAt(level, "sync>>> RegisterObject did not find the file...");
    m_record.reset();
    m_file.Reset();
    return status;
}

// Opens the file m_path; one that this makes is ours to delete. Who can write to a record can steer the code that locks its
// mutex, so only this user's own files count.
bool COsSyncImpl::OpenRecord(int createflags)
{
    OsOpenedFile file = OsPathOpenPrivate(m_path.c_str(), O_RDWR | createflags);
    m_created = file.created;
    m_file = std::move(file.descriptor);
    return static_cast<bool>(m_file);
}

// The caller holds the file's lock. A file that is too short was left by a creator that did not get far.
EOSSTS COsSyncImpl::MapRecord(bool create)
{
    struct stat info;
    if (fstat(m_file.Get(), &info) != 0) {
        OsLogError("sync>>> fstat failed...");
        return OS_STS_FAIL;
    }
    if (info.st_size < static_cast<off_t>(sizeof(OsSyncGroup))) {
        if (!create)
            return OS_STS_FILE_NOTFOUND;
        // Written and not only sized: touching a hole in a mapped file ends the process when the disk is full.
        const OsSyncGroup empty{};
        if (pwrite(m_file.Get(), &empty, sizeof empty, 0) != static_cast<ssize_t>(sizeof empty)) {
            OsLogError("sync>>> Create failed...");
            return OS_STS_FAIL;
        }
    }
    void* const view = mmap(nullptr, sizeof(OsSyncGroup), PROT_READ | PROT_WRITE, MAP_SHARED, m_file.Get(), 0);
    if (view == MAP_FAILED) {
        OsLogError("sync>>> mmap64 failed...");
        return OS_STS_FAIL;
    }
    m_record.reset(static_cast<OsSyncGroup*>(view), [](OsSyncGroup* record) { munmap(record, sizeof *record); });
    return OS_STS_SUCCESS;
}

// Openers find a member by its own name.
EOSSTS COsSyncImpl::LinkToGroup()
{
    m_link = SyncMemberPath(m_type, m_name);
    OsLogDebug("sync>>> linking <%s> to <%s>", m_link.c_str(), m_path.c_str());
    OsPathUnlink(m_link.c_str());
    if (OsPathLink(m_path.c_str(), m_link.c_str()) == 0)
        return OS_STS_SUCCESS;
    OsLogError("sync>>> link failed...<%s> <%s>", m_link.c_str(), m_path.c_str());
    OsLogError("sync>>> CreateGnuLink failed...");
    return OS_STS_FAIL;
}

EOSSTS COsSyncImpl::Register(EOSSYNCMODE mode, bool reportmissing)
{
    OsSyncRecordLock lock(*m_record);
    if (!lock) {
        OsLogError("sync>>> Lock failed...");
        return OS_STS_FAIL;
    }
    OsSyncPublic& record = m_record->ossyncpublic;
    if (record.u64OsSyncStruct == OS_SYNCSTRUCT_UNDEFINED) {
        record.u64Size = sizeof(OsSyncGroup);
        record.u64OsSyncStruct = m_struct;
    }
    OsSyncSweep(*m_record);

    int found = -1;
    for (int index = 0; index < kSyncFlags && found < 0; ++index) {
        const OsSyncFlag& flag = record.aossyncflag[index];
        if (flag.u64ReferenceCount && flag.u64OsSyncType == static_cast<uint64_t>(m_type) &&
            strncmp(flag.szName, m_name.c_str(), sizeof flag.szName - 1) == 0)
            found = index;
    }
    if (mode == OS_SYNCMODE_CREATE && found >= 0) {
        OsLogError("sync>>> <%s> already exists...", m_name.c_str());
        return OS_STS_FILE_ALREADYEXISTS;
    }
    if (mode == OS_SYNCMODE_OPEN && found < 0) {
        if (reportmissing || OsLogIsDebug())
            OsLogAt(reportmissing ? OS_LOG_ERROR : OS_LOG_DEBUG, "sync>>> <%s> not found...", m_name.c_str());
        return OS_STS_FILE_NOTFOUND;
    }

    if (mode == OS_SYNCMODE_CREATE) {
        for (found = 0; found < kSyncFlags && record.aossyncflag[found].u64ReferenceCount;)
            ++found;
        if (found == kSyncFlags) {
            OsLogError("sync>>> no room for a new flag...<%s>", m_name.c_str());
            return OS_STS_LOWMEMORY;
        }
    }
    m_flag = found;
    if (!Enter(mode))
        return OS_STS_LOWMEMORY;
    if (mode == OS_SYNCMODE_CREATE) {
        OsSyncFlag& flag = record.aossyncflag[found];
        flag = {};
        flag.u64OsSyncType = static_cast<uint64_t>(m_type);
        flag.u64ReferenceCount = 1;
        snprintf(flag.szName, sizeof flag.szName, "%s", m_name.c_str());
    }
    OsLogDebug("sync>>> RegisterObject(%d,%d,%s)", static_cast<int>(mode), m_type, m_name.c_str());
    OsLogDebug("sync>>> iObject=%d", m_object);
    OsLogDebug("sync>>> iFlagIndex=%d", m_flag);
    return OS_STS_SUCCESS;
}

// Makes the process a user of our flag, or the calling thread when it is a mutex. The caller holds the record's mutex.
bool COsSyncImpl::Enter(EOSSYNCMODE mode)
{
    OsSyncPublic& record = m_record->ossyncpublic;
    int user = 0;
    while (user < kSyncObjects && record.aossyncobject[user].u64OsSyncMode)
        ++user;
    if (user == kSyncObjects) {
        OsLogError("sync>>> no room for a new object...<%s>", m_name.c_str());
        return false;
    }
    const uint64_t process = COsThread::GetProcessId();
    const uint64_t address = reinterpret_cast<uintptr_t>(this);
    record.aossyncobject[user] = {mode, process, m_type == OS_SYNCTYPE_EVENT ? process : COsThread::GetThreadId(),
                                  m_struct == OS_SYNCSTRUCT_UNNAMED ? address : OsSyncToken(process, address),
                                  static_cast<uint64_t>(m_flag)};
    ++record.aossyncflag[m_flag].u64ReferenceCount;
    m_object = user;
    return true;
}

bool COsSyncImpl::IsEntered() const
{
    const OsSyncObject& user = m_record->ossyncpublic.aossyncobject[m_object];
    return user.u64Pid == COsThread::GetProcessId() &&
           (user.u64Object & kSyncTokenAddress) == reinterpret_cast<uintptr_t>(this);
}

// A mutex's entry lives as long as its thread. When the one that opened the object is gone, the one that holds the mutex
// takes its place.
void COsSyncImpl::Adopt()
{
    if (!IsEntered())
        return;
    OsSyncObject& user = m_record->ossyncpublic.aossyncobject[m_object];
    const uint64_t thread = COsThread::GetThreadId();
    if (user.u64Tid != thread && !OsSyncIsAlive(user.u64Pid, user.u64Tid, user.u64Object))
        user.u64Tid = thread;
}

void COsSyncImpl::Unregister()
{
    OsSyncRecordLock lock(*m_record);
    if (!lock)
        return;
    if (IsEntered())
        m_record->ossyncpublic.aossyncobject[m_object] = {};
    OsSyncSweep(*m_record);
    RemoveFile(m_link);
}

void COsSyncImpl::RemoveFile(std::string& path)
{
    // After we were taken for dead somebody else may have put a file of his own there. In a child that its creator has
    // forked, the file is still the creator's.
    const bool isours = m_creator == COsThread::GetProcessId() || (m_record && !OsSyncIsUsed(*m_record));
    if (!path.empty() && m_file && isours && SyncIsSameFile(m_file.Get(), path.c_str()))
        OsPathUnlink(path.c_str());
    path.clear();
}

// Who created the record's file deletes it, whoever else still uses it: they keep their views.
void COsSyncImpl::Close()
{
    const OsCancelOff whole;
    if (m_record)
        OsLogDebugAt(OS_LOG_ENTRY, "sync>>> Close...%p (%s) (%s)", static_cast<void*>(this), m_path.c_str(), m_link.c_str());
    if (m_record && m_object >= 0 && m_type == OS_SYNCTYPE_MUTEX)
        Release();
    if (m_record && m_object >= 0 && m_struct != OS_SYNCSTRUCT_UNNAMED)
        Unregister();
    if (m_created)
        RemoveFile(m_path);
    RemoveFile(m_link);
    m_record.reset();
    m_file.Reset();
    Forget();
}

void COsSyncImpl::Forget()
{
    m_mode = OS_SYNCMODE_UNDEFINED;
    m_struct = OS_SYNCSTRUCT_UNDEFINED;
    m_type = OS_SYNCTYPE_UNDEFINED;
    m_name.clear();
    m_groupname.clear();
    m_path.clear();
    m_link.clear();
    m_watched = 0;
    m_created = false;
    m_object = -1;
    m_flag = -1;
}

// A creator that is still preparing its file holds the file's lock, or finds the file gone and makes another.
static void SyncRemoveIfAbandoned(const char* path)
{
    const OsOpenedFile file = OsPathOpenPrivate(path, O_RDONLY);
    if (!file)
        return;
    const SyncFileLock preparing(file.Get());
    OsSyncPublic record{};
    if (pread(file.Get(), &record, sizeof record, 0) < 0)
        return;
    const auto lives = [](const OsSyncObject& user) { return user.u64Pid && OsSyncIsAlive(user.u64Pid, 0, user.u64Object); };
    if (std::ranges::none_of(record.aossyncobject, lives) && SyncIsSameFile(file.Get(), path))
        OsPathUnlink(path);
}

void COsSync::EventRemoveAbandoned(const char* a_szPrefix)
{
    const OsCancelOff whole;
    const std::string pattern = SyncMemberPath(OS_SYNCTYPE_EVENT, a_szPrefix) + "*";
    OsFileInfo info;
    for (EOSSTS found = COsFile::FindFirst(pattern.c_str(), &info); found == OS_STS_SUCCESS;
         found = COsFile::FindNext(&info))
        SyncRemoveIfAbandoned(info.szPath);
    COsFile::FindClose(&info);
}
