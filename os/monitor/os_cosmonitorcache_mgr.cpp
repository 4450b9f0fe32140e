#define OS_UNIT "os_cosmonitorcache"
// The set of caches, and which of a scanner's wires watches its buttons. A lower wire is a better one.

#include <cstring>

#include "os/core/os_habits.h"
#include "os/monitor/os_cosmonitorcacheimpl.h"

static bool CacheIsOfModel(const COsMonitorCache& cache, int32_t vid, int32_t pid)
{
    return cache.GetVid() == vid && cache.GetPid() == pid;
}

COsMonitorCacheMgr::~COsMonitorCacheMgr()
{
    const std::lock_guard lock(m_lock);
    for (COsMonitorCache*& cache : m_caches)
        OsDelete(cache);
}

COsMonitorCache* COsMonitorCacheMgr::New(bool spawn, bool elect, const char* device, const char* loggedin,
                                         const char* sessionid, const char* username, EOSSTS (*notify)(void*), void* context)
{
    COsMonitorCache* cache = OsNew<COsMonitorCache>(spawn, device, loggedin, sessionid, username, notify, context);
    if (!cache || !cache->m_pod) {
        OsLogError("OsMemNew failed...");
        OsDelete(cache);
        return nullptr;
    }
    const std::lock_guard lock(m_lock);
    if (elect)
        Elect(cache);
    m_caches.push_back(cache);
    return cache;
}

void COsMonitorCacheMgr::Elect(COsMonitorCache* arrived)
{
    COsMonitorCache* best = arrived;
    for (COsMonitorCache* const cache : m_caches) {
        if (!CacheIsOfModel(*cache, arrived->GetVid(), arrived->GetPid()))
            continue;
        if (cache->GetWire() < best->GetWire()) {
            best = cache;
            continue;
        }
        // Its thread may just have loaded the library, which the same scanner's better wire then couldn't.
        if (cache->ReconnectionStop() && cache->GetWire() > best->GetWire() &&
            cache->m_pod->identity.MayHaveSerialOf(best->m_pod->identity))
            cache->CleanupButtonMonitoring(nullptr);
    }
    best->ReconnectionStart();
}

EOSSTS COsMonitorCacheMgr::Delete(COsMonitorCache** cache)
{
    const std::lock_guard lock(m_lock);
    if (!cache || m_caches.remove(*cache) == 0)
        return OS_STS_SUCCESS;
    const bool elected = (*cache)->ReconnectionStop();
    const int32_t vid = (*cache)->GetVid();
    const int32_t pid = (*cache)->GetPid();
    const std::string serial = (*cache)->GetSerialnumber();
    OsDelete(*cache);
    if (!elected)
        return OS_STS_SUCCESS;

    COsMonitorCache* successor = nullptr;
    for (COsMonitorCache* const other : m_caches)
        if (CacheIsOfModel(*other, vid, pid) && (other->GetWire() == OS_USBWIRE_USB || serial == other->GetSerialnumber()) &&
            (!successor || other->GetWire() < successor->GetWire()))
            successor = other;
    if (successor)
        successor->ReconnectionStart();
    return OS_STS_SUCCESS;
}

COsMonitorCache* COsMonitorCacheMgr::GetFirstAndLock(const char*, const char*, int)
{
    m_lock.lock();
    m_next = m_caches.begin();
    return GetNext();
}

COsMonitorCache* COsMonitorCacheMgr::GetNext()
{
    return m_next == m_caches.end() ? nullptr : *m_next++;
}

void COsMonitorCacheMgr::Unlock()
{
    m_lock.unlock();
}
