#define OS_UNIT "os_cosdnsmonitor"
// The discovery's own multicast-DNS engine: one thread listens and keeps the cache, another one asks again and again.

#include <arpa/nameser.h>

#include <algorithm>
#include <cstring>

#include "os/config/os_coscfg_ask.h"
#include "os/core/os_costime.h"
#include "os/core/os_habits.h"
#include "os/monitor/os_cosmonitor.h"
#include "os/net/os_cosdnsmonitorimpl.h"

namespace {

constexpr time_t kMdnsSilenceSeconds = 130;  // after which a scanner counts as gone
constexpr time_t kMdnsRescanSeconds = 5;
constexpr int kMdnsPausesMs[] = {1000, 2000, 4000, 8000, 16000, 32000, 64000, 96000};

// False when the thread is to end.
bool MdnsPause(COsThread& thread, int ms)
{
    if (thread.GetCommand() == OS_THREADCMD_RUN)
        thread.WaitForEvent(ms, OS_UNIT, __LINE__);
    return thread.GetCommand() == OS_THREADCMD_RUN;
}

bool MdnsHasIpv4(const OsUsbFind& entry)
{
    return std::ranges::any_of(entry.au8Ipv4, std::identity());
}

void MdnsLogEntry(const char* what, const OsUsbFind& entry)
{
    OsLogDebug("usbpnp>>> %s: if=%d com=%s dev=%s srv=%s hst=%s txt=%s ttl=%u/%llu lck=%s ip4=%d ip6=%d", what,
               static_cast<int>(entry.u32AdapterIndex), entry.blValid ? "yes" : "no", entry.szMdnsName, entry.szServiceName,
               entry.szHostName, entry.szText, entry.u32Ttl, static_cast<unsigned long long>(entry.i64RecordTime),
               entry.szLockPortOut, MdnsHasIpv4(entry), std::ranges::any_of(entry.au8Ipv6, std::identity()));
}

// All four records have come.
bool MdnsIsComplete(const OsUsbFind& entry)
{
    return *entry.szMdnsName && *entry.szServiceName && *entry.szText && *entry.szLockPortOut && MdnsHasIpv4(entry) &&
           entry.u32Ttl && entry.i64RecordTime;
}

bool MdnsIsOnHost(const OsUsbFind& entry, uint32_t adapter, const char* host)
{
    return entry.u32AdapterIndex == adapter && *host && strcmp(entry.szHostName, host) == 0;
}

void MdnsMerge(OsUsbFind& cached, const OsUsbFind& told)
{
    COsDeviceList::SetSurpriseRemoval(&cached, false);
    COsDeviceList::Update(&cached, &told);
    cached.u32Ttl = told.u32Ttl;
    cached.eosusbmonitoraction = told.u32Ttl ? OS_USBMONITORACTION_ADD : OS_USBMONITORACTION_REMOVE;
}

void MdnsTakeAddresses(OsUsbFind& service, const OsUsbFind& host)
{
    OsUsbFind addresses{};
    std::ranges::copy(host.szIpv4, addresses.szIpv4);
    std::ranges::copy(host.szIpv6, addresses.szIpv6);
    std::ranges::copy(host.au8Ipv4, addresses.au8Ipv4);
    std::ranges::copy(host.au8Ipv6, addresses.au8Ipv6);
    COsDeviceList::Update(&service, &addresses);
}

}  // namespace

// ---- Asking ----

EOSSTS COsDnsMonitorImpl::MonitorServiceQuery(int modes, int repetitions, int delay)
{
    if (m_services.empty() || !m_nics)
        return OS_STS_FAIL;
    EOSSTS result = OS_STS_SUCCESS;
    for (const int mode : {kQueryUnicast, kQueryMulticast}) {
        const bool unicast = mode == kQueryUnicast;
        for (int round = 0; (modes & mode) && round < repetitions && !m_stop; ++round) {
            if (round > 0)
                COsTime::Sleep(delay, OS_UNIT, __LINE__);
            std::vector<uint8_t> query = QueryCreate(unicast ? static_cast<uint16_t>(COsTime::GetTimeStamp()) : 0);
            for (const std::string& type : m_services)
                QueryAdd(query, type, ns_t_ptr, ns_c_in | (unicast ? kDnsUnicastResponse : 0));
            if (m_nics->Write(query, unicast) == OS_STS_OFFLINE)
                result = OS_STS_OFFLINE;
        }
    }
    return result;
}

// In the modes of that setting.
void COsDnsMonitorImpl::AskAgain(EOSCFGTAG modes)
{
    if (MonitorServiceQuery(OsCfgNumber(modes), OsCfgNumber(OS_CFGTAG_FORCEMONITORSERVICEQUERYREPEAT),
                            OsCfgNumber(OS_CFGTAG_FORCEMONITORSERVICEQUERYREPEATDELAY)) == OS_STS_OFFLINE)
        OsLogError("usbpnp>>> MonitorServiceQuery lost a socket...");
}

void COsDnsMonitorImpl::SurpriseRemoval(COsThread& thread)
{
    constexpr int kShortestPauseMs = 10;
    constexpr int kShortPauses = 10;
    const int fixedWait = OsCfgNumber(OS_CFGTAG_FORCENETSURPRISEREMOVALWAIT);
    const int pause = OsCfgNumber(OS_CFGTAG_FORCENETSURPRISEREMOVALTIMEOUT);
    const int pauses =
        pause < kShortestPauseMs ? kShortPauses : std::max(1, OsCfgNumber(OS_CFGTAG_FORCENETSURPRISEREMOVALRETRY));
    m_started.SimpleEventSet();
    MonitorServiceQuery(kQueryUnicast, /*repetitions=*/1, /*delay=*/0);

    for (size_t round = 0;; round = std::min(round + 1, std::size(kMdnsPausesMs) - 1)) {
        const int wait = fixedWait ? fixedWait : kMdnsPausesMs[round];
        OsLogMdns("usbpbp>>> ***************************");
        OsLogMdns("usbpbp>>> wait %d", wait);
        if (!MdnsPause(thread, wait))
            return;
        if (!MarkForSurpriseRemoval())
            continue;
        AskAgain(OS_CFGTAG_FORCEMONITORSERVICEQUERYPING);
        MdnsPause(thread, pauses * pause);
    }
}

// A scanner that answers loses its mark. False when there is none to mark.
bool COsDnsMonitorImpl::MarkForSurpriseRemoval()
{
    bool marked = false;
    for (OsUsbFind& entry : OsDeviceListItems(m_cache, __func__, OS_UNIT, __LINE__)) {
        if (entry.eosusbwire == OS_USBWIRE_STATICIP)
            continue;
        COsDeviceList::SetSurpriseRemoval(&entry, true);
        marked = true;
    }
    return marked;
}

// ---- Listening ----

void COsDnsMonitorImpl::Probe(COsThread& thread)
{
    m_nics->UpdateList(nullptr, AdapterCallbackLaunchpad, this);
    m_started.SimpleEventSet();
    SeedStaticEntries();

    time_t lastScan = COsTime::GetTimeStamp();
    std::vector<SocketDataList> queue;
    while (OsLogIsDebug() || MdnsPause(thread, OsCfgNumber(OS_CFGTAG_FORCEVETHROTTLE))) {
        queue.clear();
        if (!m_nics->Read(queue) && !FollowCancel(lastScan))
            return;
        for (const SocketDataList& datagram : queue)
            if (!m_stop && FilterResourceRecords(datagram))
                LogRecordResources(datagram);
    }
}

// Scanners with a static address announce nothing: they are in the cache from the start, and for good.
void COsDnsMonitorImpl::SeedStaticEntries()
{
    if (!m_supported)
        return;
    for (OsUsbFind& entry : m_supported->Entries()) {
        if (entry.eosusbwire != OS_USBWIRE_STATICIP)
            continue;
        const OsUsbFind wanted = {.eosusbwire = OS_USBWIRE_STATICIP, .lVid = entry.lVid, .lPid = entry.lPid};
        if (const std::optional<OsUsbFind> filter = OsDeviceListFind(m_filters, wanted))
            COsDeviceList::Update(&entry, &*filter);
        entry.blValid = true;
        entry.blFound = true;
        entry.u32Ttl = INT32_MAX;
        if (!m_cache.LinkCreate(&entry))
            OsLogError("COsDeviceList::LinkCreate failed...");
    }
    if (!m_cache.LinkIsEmpty())
        WriteList();
}

// False when the engine is to end.
bool COsDnsMonitorImpl::FollowCancel(time_t& lastScan)
{
    switch (m_nics->CancelReason()) {
    case OSDNS_CANCEL_UPDATE:
        OsLogDebug("usbpnp>>> Probe: OSDNS_CANCEL_UPDATE detected...");
        if (COsTime::GetTimeStamp() - lastScan <= kMdnsRescanSeconds)
            return true;
        break;
    case OSDNS_CANCEL_SCANSSID: OsLogDebug("usbpnp>>> Probe: OSDNS_CANCEL_SCANSSID detected..."); break;
    default: OsLogDebug("usbpnp>>> Probe: OSDNS_CANCEL_EXIT detected..."); return false;
    }
    lastScan = COsTime::GetTimeStamp();
    bool changed = false;
    m_nics->UpdateList(&changed, AdapterCallbackLaunchpad, this);
    if (changed) {
        MonitorServiceQuery(kQueryUnicast, /*repetitions=*/1, /*delay=*/0);
        AskAgain(OS_CFGTAG_FORCEMONITORSERVICEQUERYNEWNIC);
    }
    return true;
}

// Reports and removes each entry that is gone. False when there was none.
template <class Condition>
bool COsDnsMonitorImpl::RemoveWhere(Condition isGone)
{
    bool removed = false;
    for (OsUsbFind *entry = m_cache.LinkGetFirstAndLock(__func__, OS_UNIT, __LINE__), *next; entry; entry = next) {
        next = m_cache.LinkGetNext(entry);
        if (!isGone(*entry))
            continue;
        Report(*entry, OS_USBMONITORACTION_REMOVE);
        RemoveFromCache(*entry);
        removed = true;
    }
    m_cache.LinkUnlock();
    return removed;
}

void COsDnsMonitorImpl::AdapterCallbackLaunchpad(void* monitor, const SocketInfoList* adapter)
{
    static_cast<COsDnsMonitorImpl*>(monitor)->AdapterCallback(*adapter);
}

void COsDnsMonitorImpl::AdapterCallback(const SocketInfoList& adapter)
{
    RemoveWhere([&](const OsUsbFind& entry) {
        if (!entry.u32AdapterIndex || entry.u32AdapterIndex != adapter.info.index)
            return false;
        OsLogDebug("usbpnp>>> device removal (network dropped)...<%s> <%s>", entry.szDeviceFriendlyName, entry.szHostName);
        return true;
    });
    Dump();
    WriteList();
}

// ---- From records to entries ----

bool COsDnsMonitorImpl::ReadRecords(const SocketDataList& datagram, std::vector<DnsRecord>& records)
{
    return DnsReadRecords(m_resolver, datagram, std::bind_front(&COsDnsMonitorImpl::PassesFilter, this), records);
}

// Every computer announces its address: only those of scanners count.
bool COsDnsMonitorImpl::IsKnownHost(const DnsRecord& record)
{
    if (std::ranges::any_of(m_records, [&](auto& other) { return other.type == ns_t_srv && other.target == record.name; }))
        return true;
    for (const OsUsbFind& entry : OsDeviceListItems(m_cache, __func__, OS_UNIT, __LINE__))
        if (record.ttl && entry.u32Ttl && MdnsIsOnHost(entry, record.adapter.index, record.name.c_str()))
            return true;
    return false;
}

bool COsDnsMonitorImpl::FilterResourceRecords(const SocketDataList& datagram)
{
    if (!ReadRecords(datagram, m_records) || std::ranges::all_of(m_records, &DnsRecord::IsAddress))
        return false;
    std::vector<DnsRecord> kept;
    for (const DnsRecord& record : m_records)
        if (!record.IsAddress() || IsKnownHost(record))
            kept.push_back(record);
    m_records = std::move(kept);
    return true;
}

void COsDnsMonitorImpl::LogRecordResources(const SocketDataList& datagram)
{
    const time_t now = COsTime::GetTimeStamp();
    for (const DnsRecord& record : m_records) {
        OsUsbFind told = {.u32Ttl = record.ttl, .i64RecordTime = now};
        record.Describe(told);
        AddServiceRecord(record.type, told);
    }
    m_recordmgr.UpdateAndLock(nullptr, /*lock=*/true, /*skipExpiry=*/false);
    m_recordmgr.Unlock();

    const bool removed = RemoveWhere([&](OsUsbFind& entry) {
        if (entry.eosusbwire == OS_USBWIRE_STATICIP || (entry.u32Ttl && now - entry.i64RecordTime <= kMdnsSilenceSeconds))
            return false;
        entry.u32Ttl = 0;
        MdnsLogEntry("mdnsremove", entry);
        return true;
    });
    const bool reported = ReportCompleted() || removed;
    if (reported)
        Dump();
    WriteList();
    if (reported && g_blPrintf)
        DnsPrintMessage(datagram.Bytes(), std::bind_front(&COsDnsMonitorImpl::PassesFilter, this), m_records);
}

// Records come in any order. One that names a service belongs to that service's entry, an address to every entry on its
// host; until an SRV record connects the two, a host has an entry of its own.
bool COsDnsMonitorImpl::AddServiceRecord(uint16_t type, const OsUsbFind& told)
{
    OsUsbFind fresh = told;
    bool known = false;
    OsUsbFind* bareHost = nullptr;
    {
        const OsDeviceListItems entries(m_cache, __func__, OS_UNIT, __LINE__);
        for (OsUsbFind& entry : entries) {
            if (type != ns_t_srv || !MdnsIsOnHost(entry, told.u32AdapterIndex, told.szHostName))
                continue;
            MdnsTakeAddresses(fresh, entry);
            bareHost = *entry.szMdnsName ? bareHost : &entry;
        }
        for (OsUsbFind& entry : entries) {
            if (*told.szMdnsName
                    ? entry.u32AdapterIndex != told.u32AdapterIndex || strcmp(entry.szMdnsName, told.szMdnsName) != 0
                    : !MdnsIsOnHost(entry, told.u32AdapterIndex, told.szHostName))
                continue;
            MdnsMerge(entry, fresh);
            known = true;
        }
        if (bareHost)
            RemoveFromCache(*bareHost);
    }
    if (known)
        return true;

    if (!told.u32Ttl) {
        OsLogDebug("usbpnp>>> Skip this record...");
        return false;
    }
    if (!*told.szMdnsName && !*told.szHostName) {
        OsLogDebug("usbpnp>>> No mdns name...");
        return false;
    }
    COsDeviceList::SetSurpriseRemoval(&fresh, false);
    fresh.eosusbmonitoraction = OS_USBMONITORACTION_ADD;
    if (m_cache.LinkCreate(&fresh))
        return true;
    OsLogError("usbpnp>>> LinkCreateAndLock failed...");
    return false;
}

// False when no entry has become complete.
bool COsDnsMonitorImpl::ReportCompleted()
{
    bool reported = false;
    for (OsUsbFind& entry : OsDeviceListItems(m_cache, __func__, OS_UNIT, __LINE__)) {
        if (g_poslog && g_poslog->GetIsMdns())
            MdnsLogEntry("mdnstest", entry);
        if (entry.blValid || !MdnsIsComplete(entry))
            continue;
        if (std::optional<OsUsbFind> model = OsDeviceListFind(m_supported, entry)) {
            // The scanner's own words about itself win.
            *model->szDeviceFriendlyName = *model->szMfg = *model->szMdl = '\0';
            COsDeviceList::Update(&entry, &*model);
        }
        entry.blValid = true;
        Report(entry, OS_USBMONITORACTION_ADD);
        reported = true;
    }
    return reported;
}

// ---- The other way: through the record manager ----

bool COsDnsMonitorImpl::CaptureResourceRecords(const SocketDataList& datagram)
{
    std::vector<DnsRecord> records;
    if (!ReadRecords(datagram, records))
        return false;
    for (const DnsRecord& record : records)
        m_recordmgr.UpdateAndLock(&record, /*lock=*/&record == &records.front(), /*skipExpiry=*/&record != &records.back());
    if (!records.empty())
        m_recordmgr.UpdateAndUnlock();

    m_cache.DeviceFoundClearAll();
    if (!TakeCapturedDevices())
        return false;
    m_cache.DeviceFoundRemoveIfNotFound(m_callback, m_user);
    return std::ranges::count(records, ns_t_txt, &DnsRecord::type) > 0;
}

bool COsDnsMonitorImpl::TakeCapturedDevices()
{
    bool stored = true;
    OsUsbFind device;
    for (const DnsRecord* service = m_recordmgr.GetFirstAndLock(&device, /*lock=*/true); service && stored;
         service = m_recordmgr.GetNext(service, &device)) {
        device.blFound = true;
        OsUsbFind* const cached = m_cache.FindAndLock(__func__, OS_UNIT, __LINE__, &device);
        if (cached)
            COsDeviceList::Update(cached, &device);
        m_cache.LinkUnlock();
        stored = cached || m_cache.LinkCreate(&device);
    }
    m_recordmgr.Unlock();
    if (!stored)
        OsLogError("usbpnp>>> LinkCreateAndLock failed...");
    return stored;
}
