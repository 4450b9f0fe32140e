#define OS_UNIT "os_cosmonitorcache"
// The set of caches, and which of a model's watches the buttons: as in the lists, the one with the best wire, and of several
// scanners on USB the last that came. A lower wire is a better one.

#include <ranges>
#include <utility>

#include "os/core/os_habits.h"
#include "os/monitor/cache/os_cosmonitorcacheimpl.h"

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
    auto rivals = m_caches | std::views::filter([arrived](const COsMonitorCache* cache) {
                      return CacheIsOfModel(*cache, arrived->GetVid(), arrived->GetPid());
                  });
    COsMonitorCache* best = arrived;
    for (COsMonitorCache* const cache : rivals)
        if (cache->GetWire() < best->GetWire())
            best = cache;
    // The model's library serves one scanner at a time, and may be loaded for the former one.
    for (COsMonitorCache* const cache : rivals)
        if (cache != best && cache->ReconnectionStop())
            cache->CleanupButtonMonitoring(nullptr);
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

    // Of several on USB the last that came, which is the first in the lists. Another scanner's network is the last resort.
    const auto rank = [&serial](const COsMonitorCache& one) {
        return std::pair(one.GetWire() != OS_USBWIRE_USB && serial != one.GetSerialnumber(), one.GetWire());
    };
    COsMonitorCache* successor = nullptr;
    for (COsMonitorCache* const other : m_caches)
        if (CacheIsOfModel(*other, vid, pid) && (!successor || rank(*other) <= rank(*successor)))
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
