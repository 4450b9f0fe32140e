#pragma once
// Inside of COsSync: the record that holds up to eight events and mutexes with their users, and the object that works on
// it. Unnamed events have a record of their own in memory; all others share one in a file of the common folder.

#include <pthread.h>

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <ctime>
#include <memory>
#include <string>

#include "os/core/os_guards.h"
#include "os/core/threads/os_cossync.h"

enum EOSSYNCMODE : uint64_t {
    OS_SYNCMODE_UNDEFINED = 0,
    OS_SYNCMODE_CREATE = 1,
    OS_SYNCMODE_OPEN = 2,
};

enum EOSSYNCSTRUCT : uint64_t {
    OS_SYNCSTRUCT_UNDEFINED = 0,
    OS_SYNCSTRUCT_UNNAMED = 1,
    OS_SYNCSTRUCT_NAMED = 2,
    OS_SYNCSTRUCT_GROUP = 3,
};

// One registered user; stale once that thread of that process has ended. The user of an event stays as long as its process:
// he has its number in the thread's place, too.
struct OsSyncObject {
    uint64_t u64OsSyncMode;  // EOSSYNCMODE, 0 for a free entry
    uint64_t u64Pid;
    uint64_t u64Tid;
    uint64_t u64Object;  // tells the objects of a process apart, and our entries from an outside library's: OsSyncToken
    uint64_t u64FlagIndex;
};

// One event or mutex.
struct OsSyncFlag {
    uint64_t u64OsSyncType;  // EOSSYNCTYPE, 0 for a free flag
    char szName[512];
    uint64_t u64ReferenceCount;  // users of this flag
    uint64_t vi64Condition;      // 1 when signalled
    uint64_t vi64ManualReset;    // always 0
    uint64_t vu64Mutex;          // 1 + index of the user that holds the mutex, 0 when it is free
};

constexpr int kSyncObjects = 16;
constexpr int kSyncFlags = 8;

struct OsSyncPublic {
    uint64_t u64Size;
    uint64_t u64OsSyncStruct;  // 0 until the first creator writes it
    OsSyncObject aossyncobject[kSyncObjects];
    OsSyncFlag aossyncflag[kSyncFlags];
};

struct OsSyncPrivate {
    union {
        pthread_mutex_t pthreadmutext;
        unsigned char aucMutex[128];
    };
    union {
        pthread_cond_t pthreadcondt;
        unsigned char aucCond[128];
        uint32_t au32Cond[32];
    };
};

// Of au32Cond, behind the condition: where we sleep in a file's record. Odd when somebody may sleep there. Outside libraries
// know only the condition and leave this alone.
constexpr int kSyncSleepers = 31;

// Other programs map the same file.
struct OsSyncGroup {
    OsSyncPublic ossyncpublic;
    OsSyncPrivate ossyncprivate;
};
static_assert(sizeof(OsSyncObject) == 40 && sizeof(OsSyncFlag) == 552);
static_assert(sizeof(OsSyncPublic) == 5072 && sizeof(OsSyncPrivate) == 256 && sizeof(OsSyncGroup) == 5328);
static_assert(offsetof(OsSyncPublic, aossyncobject) == 16 && offsetof(OsSyncPublic, aossyncflag) == 656);

// An outside library's token is an address, of which the upper 16 bits are 0. Ours has there when its process started, never
// 0, so that a later process with the same number doesn't pass for it.
constexpr uint64_t kSyncTokenAddress = (uint64_t{1} << 48) - 1;
uint64_t OsSyncToken(uint64_t pid, uint64_t address);

// The record's tables. The caller holds the record's mutex, except for OsSyncIsUsed.
bool OsSyncIsAlive(uint64_t pid, uint64_t tid, uint64_t token);  // tid 0: only the process counts
bool OsSyncIsUsed(const OsSyncGroup& group);                     // by a thread that lives
bool OsSyncHasOutsider(const OsSyncGroup& group);                // or still waits for the other side, which may be one
void OsSyncSweep(OsSyncGroup& group);  // forgets dead users, the mutexes they held and the flags they left
void OsSyncInitialize(OsSyncGroup& group, bool shared);

// Holds a record's mutex. When its former owner was killed, the record is put in order first.
class OsSyncRecordLock {
public:
    explicit OsSyncRecordLock(OsSyncGroup& group);
    ~OsSyncRecordLock() { Unlock(); }
    OsSyncRecordLock(const OsSyncRecordLock&) = delete;
    OsSyncRecordLock& operator=(const OsSyncRecordLock&) = delete;

    explicit operator bool() const { return m_group != nullptr; }
    // For a broadcast of ours: 0, also for no reason, ETIMEDOUT or another error.
    int Wait(const timespec& until);
    int Broadcast();  // unlocks, too
    void Unlock();

private:
    int Lock(OsSyncGroup& group);

    OsSyncGroup* m_group = nullptr;
};

// What a create does when the name has a file already.
enum class OsSyncExisting { Join, Replace, Refuse };

class COsSyncImpl {
public:
    ~COsSyncImpl() { Close(); }

    EOSSTS Create(EOSSYNCTYPE type, const char* name, const char* group, OsSyncExisting existing, bool reportmissing);
    EOSSTS Open(EOSSYNCTYPE type, const char* name, bool reportmissing);
    void Close();

    EOSSTS Wait(unsigned int ms, char* name, size_t namesize);
    EOSSTS Signal(bool set);  // false takes a signal back
    EOSSTS Release();
    EOSSTS Watch(unsigned long pid);
    void DumpShare(const char* text);

    EOSSYNCTYPE Type() const { return m_type; }
    const std::string& Name() const { return m_name; }
    const std::string& Group() const { return m_groupname; }

private:
    // Opening a record and joining it
    EOSSTS CreateRecord(OsSyncExisting existing, bool reportmissing);
    EOSSTS JoinRecord(bool reportmissing, bool removestale);
    EOSSTS LinkToGroup();
    bool OpenRecord(int createflags);
    EOSSTS MapRecord(bool create);
    EOSSTS Register(EOSSYNCMODE mode, bool reportmissing);
    bool Enter(EOSSYNCMODE mode);
    void Unregister();
    void RemoveFile(std::string& path);
    void Forget();

    // Under the record's mutex
    bool IsEntered() const;  // a sweep takes a mutex's entry when the thread that made it has ended
    void Adopt();
    int OwnFlag() const;  // -1 when nobody was left on it, and a sweep has taken it
    EOSSTS Take(int flag, char* name, size_t namesize);
    EOSSTS TakeSignalled(char* name, size_t namesize);
    EOSSTS TakeFreeMutex(char* name, size_t namesize);
    bool Claim(int flag);
    bool MustPoll() const;

    EOSSYNCMODE m_mode = OS_SYNCMODE_UNDEFINED;
    EOSSYNCSTRUCT m_struct = OS_SYNCSTRUCT_UNDEFINED;
    EOSSYNCTYPE m_type = OS_SYNCTYPE_UNDEFINED;
    std::string m_name;
    std::string m_groupname;
    std::atomic<uint64_t> m_watched{0};  // a wait ends when this process does: its token, with its number as the address
    bool m_created = false;              // the record's file is ours to delete
    uint64_t m_creator = 0;              // the process that made this object's event or mutex
    std::string m_path;
    std::string m_link;  // of a group's member
    OsDescriptor m_file;
    std::shared_ptr<OsSyncGroup> m_record;  // shared with calls under way: who is woken may close at once
    struct {
        timespec begin;
        timespec end;
    } m_vain = {};      // the latest waits in a row that got no signal; the end is 0 when the last one got one
    int m_object = -1;  // our entry in the record
    int m_flag = -1;
};
