// Guards calls on an event or a mutex and hands them to the COsSyncImpl that a COsSync owns. Such
// a call first makes sure that the implementation exists, then checks arguments or the type that
// Create or Open has set. Close resets that type, after which the same COsSync can be created or
// opened again. The Simple calls are shortcuts to the event calls with defaults of their own.
#define OS_UNIT "os_cossync"
#include "os/core/threads/os_cossync.h"

#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/core/threads/os_cossyncimpl.h"

// Leaves the calling method with the given result when there is no implementation; void methods
// pass nothing, which makes it a plain return.
#define SYNC_FORWARD(result)                                  \
    do {                                                      \
        if (!m_possyncimpl) {                                 \
            OsLogSerious("sync>>> m_possyncimpl is null..."); \
            return result;                                    \
        }                                                     \
    } while (0)

static bool SyncIsEvent(COsSyncImpl* sync, EOSLOGFLAG level = OS_LOG_SERIOUS)
{
    if (sync->Type() == OS_SYNCTYPE_EVENT)
        return true;
    OsLogAt(level, "sync>>> sync type isn't an event...%d", sync->Type());
    return false;
}

static bool SyncIsMutex(COsSyncImpl* sync)
{
    if (sync->Type() == OS_SYNCTYPE_MUTEX)
        return true;
    OsLogSerious("sync>>> sync type isn't a mutex...%d", sync->Type());
    return false;
}

// No buffer is fine with any size, but a buffer needs room: (null, 0) and (null, 64) pass,
// (buffer, 0) doesn't.
static bool SyncIsNameBuffer(const char* name, size_t size)
{
    if (!name || size)
        return true;
    OsLogSerious("sync>>> a_sizetName is 0 with a non-null a_szName...");
    return false;
}

// Neither answer removes a group's file, which other members may be using. Refuse is left to
// EventCreateExclusive.
static OsSyncExisting SyncExisting(bool fresh)
{
    return fresh ? OsSyncExisting::Replace : OsSyncExisting::Join;
}

COsSync::COsSync() : m_possyncimpl(OsNew<COsSyncImpl>()) {}

COsSync::~COsSync()
{
    OsDelete(m_possyncimpl);
}

// A failure after setup has begun closes the implementation, so the call can be repeated. An
// object already in use is refused before that and keeps what it has.
EOSSTS COsSync::EventCreate(const char* a_szName, const char* a_szGroup, bool a_blFresh, bool a_blReportMissing)
{
    SYNC_FORWARD(OS_STS_FAIL);
    return m_possyncimpl->Create(OS_SYNCTYPE_EVENT, a_szName, a_szGroup, SyncExisting(a_blFresh), a_blReportMissing);
}

// Only Refuse lets OS_STS_FILE_ALREADYEXISTS through; the other modes turn it into OS_STS_FAIL.
// The file is opened with O_EXCL, so only one of two racing processes can create it.
EOSSTS COsSync::EventCreateExclusive(const char* a_szName)
{
    SYNC_FORWARD(OS_STS_FAIL);
    return m_possyncimpl->Create(OS_SYNCTYPE_EVENT, a_szName, nullptr, OsSyncExisting::Refuse, true);
}

// a_blReportMissing changes what is logged, not the result: a missing file and one without a live
// user both give OS_STS_FAIL.
EOSSTS COsSync::EventOpen(const char* a_szName, bool a_blReportMissing)
{
    SYNC_FORWARD(OS_STS_FAIL);
    return m_possyncimpl->Open(OS_SYNCTYPE_EVENT, a_szName, a_blReportMissing);
}

EOSSTS COsSync::EventWait(unsigned int a_uMs, char* a_szName, size_t a_sizetName)
{
    SYNC_FORWARD(OS_STS_FAIL);
    if (!SyncIsNameBuffer(a_szName, a_sizetName))
        return OS_STS_FAIL;
    if (m_possyncimpl->Type() == OS_SYNCTYPE_MUTEX)
        return OS_STS_FAIL;
    return m_possyncimpl->Wait(a_uMs, a_szName, a_sizetName);
}

EOSSTS COsSync::EventSet()
{
    SYNC_FORWARD(OS_STS_FAIL);
    return SyncIsEvent(m_possyncimpl, OS_LOG_ERROR) ? m_possyncimpl->Signal(true) : OS_STS_FAIL;
}

int COsSync::EventReset()
{
    SYNC_FORWARD(0);
    return SyncIsEvent(m_possyncimpl) ? m_possyncimpl->Signal(false) : OS_STS_FAIL;
}

EOSSTS COsSync::EventIncludeProcessId(unsigned long a_ulPid, long)
{
    SYNC_FORWARD(OS_STS_FAIL);
    return SyncIsEvent(m_possyncimpl) ? m_possyncimpl->Watch(a_ulPid) : OS_STS_FAIL;
}

void COsSync::EventClose()
{
    SYNC_FORWARD();
    if (m_possyncimpl->Type() == OS_SYNCTYPE_MUTEX)
        OsLogSerious("sync>>> not an event...%d", m_possyncimpl->Type());
    else
        m_possyncimpl->Close();
}

void* COsSync::EventGetNativeHandle()
{
    return nullptr;
}

EOSSTS COsSync::SimpleEventOpen(const char* a_szName, bool a_blCreate)
{
    SYNC_FORWARD(OS_STS_FAIL);
    // Must come before the check below, which refuses a null name. An empty name isn't taken for a
    // private event here, though EventCreate would do so.
    if (a_blCreate && !a_szName)
        return EventCreate(/*a_szName=*/nullptr, /*a_szGroup=*/nullptr, /*a_blFresh=*/false, /*a_blReportMissing=*/true);
    if (!a_szName || !a_szName[0]) {
        OsLogSerious("bad argument...");
        return OS_STS_FAIL;
    }
    // A named event is created fresh: processes still using an old file of that name keep their
    // view of it and don't see signals of the new event.
    return a_blCreate ? EventCreate(a_szName, /*a_szGroup=*/nullptr, /*a_blFresh=*/true, /*a_blReportMissing=*/true)
                      : EventOpen(a_szName, /*a_blReportMissing=*/true);
}

EOSSTS COsSync::SimpleEventWait(unsigned int a_uMs)
{
    // Checked here although EventWait checks too: without an implementation this gives success,
    // where EventWait gives failure.
    SYNC_FORWARD(OS_STS_SUCCESS);
    return EventWait(a_uMs);
}

EOSSTS COsSync::SimpleEventSet()
{
    SYNC_FORWARD(OS_STS_SUCCESS);
    return EventSet();
}

int COsSync::SimpleEventReset()
{
    return EventReset();
}

void COsSync::SimpleEventClose()
{
    EventClose();
}

EOSSTS COsSync::MutexCreate(const char* a_szName, const char* a_szGroup, bool a_blFresh)
{
    SYNC_FORWARD(OS_STS_FAIL);
    return m_possyncimpl->Create(OS_SYNCTYPE_MUTEX, a_szName, a_szGroup, SyncExisting(a_blFresh), true);
}

EOSSTS COsSync::MutexOpen(const char* a_szName, bool a_blReportMissing)
{
    SYNC_FORWARD(OS_STS_FAIL);
    return m_possyncimpl->Open(OS_SYNCTYPE_MUTEX, a_szName, a_blReportMissing);
}

EOSSTS COsSync::MutexClaim(unsigned int a_uMs, char* a_szName, size_t a_sizetName)
{
    SYNC_FORWARD(OS_STS_FAIL);
    if (!SyncIsNameBuffer(a_szName, a_sizetName) || !SyncIsMutex(m_possyncimpl))
        return OS_STS_FAIL;
    return m_possyncimpl->Wait(a_uMs, a_szName, a_sizetName);
}

// The name has to be there but isn't compared: what is released is the mutex that this object has
// open.
void COsSync::MutexRelease(const char* a_szName)
{
    SYNC_FORWARD();
    if (!a_szName || !a_szName[0]) {
        OsLogSerious("sync>>> a_szName is null...");
        return;
    }
    if (SyncIsMutex(m_possyncimpl))
        m_possyncimpl->Release();
}

EOSSTS COsSync::MutexIncludeProcessId(unsigned long a_ulPid, long)
{
    SYNC_FORWARD(OS_STS_FAIL);
    return SyncIsMutex(m_possyncimpl) ? m_possyncimpl->Watch(a_ulPid) : OS_STS_FAIL;
}

void COsSync::MutexClose()
{
    SYNC_FORWARD();
    if (m_possyncimpl->Type() == OS_SYNCTYPE_EVENT)
        OsLogSerious("sync>>> not an event...%d", m_possyncimpl->Type());
    else
        m_possyncimpl->Close();
}

EOSSYNCTYPE COsSync::GetType()
{
    SYNC_FORWARD(OS_SYNCTYPE_UNDEFINED);
    return m_possyncimpl->Type();
}

EOSSTS COsSync::GetName(char* a_szName, size_t a_sizetName)
{
    SYNC_FORWARD(OS_STS_FAIL);
    return COsString::SStrCpy(a_szName, a_sizetName, m_possyncimpl->Name().c_str()) ? OS_STS_SUCCESS : OS_STS_FAIL;
}

// Open stores no group name, so only an object that created the member can tell its group.
EOSSTS COsSync::GetGroup(char* a_szGroup, size_t a_sizetGroup)
{
    SYNC_FORWARD(OS_STS_FAIL);
    return COsString::SStrCpy(a_szGroup, a_sizetGroup, m_possyncimpl->Group().c_str()) ? OS_STS_SUCCESS : OS_STS_FAIL;
}

void COsSync::DumpShare(const char* a_szText)
{
    SYNC_FORWARD();
    m_possyncimpl->DumpShare(a_szText);
}

#undef SYNC_FORWARD
