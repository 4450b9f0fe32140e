#define OS_UNIT "os_cosmonitor"
// The service's cache of the scanners that are present: what an arrival and a departure do to it, to the list files and
// to the monitoring of buttons.

#include <cstdio>
#include <cstring>

#include "os/config/os_coscfg_ask.h"
#include "os/config/os_coscfg_text.h"
#include "os/core/os_costime.h"
#include "os/monitor/os_cosmonitorimpl.h"

namespace {

constexpr size_t kCacheDocumentSize = 4096;
constexpr int kCacheReadMs = 10000;

std::string PnpEntryOf(const OsUsbFind& entry)
{
    char text[kCacheDocumentSize];
    BuildPnpListEntry(text, sizeof text, &entry);
    return text;
}

void Announce(const OsMonitorRecord& record, EOSUSBMONITORACTION action, const OsUsbFind& entry)
{
    const char* const begin = action == OS_USBMONITORACTION_ADD ? "<callback>\n\t<event>connected</event>\n"
                                                                : "<callback>\n\t<event>disconnected</event>\n\t";
    const std::string document = begin + PnpEntryOf(entry) + "\n</callback>";
    if (document.size() < kCacheDocumentSize)
        record.Call(document);
    else
        OsLogSerious("overflow...");
}

// The paired scanner that an entry is, stamped with the time of this change.
std::optional<OsUsbFind> TouchPaired(COsDeviceList& watched, const OsUsbFind& entry)
{
    std::optional<OsUsbFind> copy;
    if (OsUsbFind* const paired = watched.FindAndLock(__func__, OS_UNIT, __LINE__, &entry)) {
        copy = *paired;
        paired->i64MonitorTime = COsTime::GetTimeStamp();
    }
    watched.LinkUnlock();
    return copy;
}

bool SeenAgain(COsDeviceList& cache, const OsUsbFind& found, OsUsbFind& copy)
{
    OsUsbFind* const cached = cache.FindAndLock(__func__, OS_UNIT, __LINE__, &found);
    if (cached) {
        copy = *cached;
        COsDeviceList::SetSurpriseRemoval(cached, false);
    }
    cache.LinkUnlock();
    return cached != nullptr;
}

void CloseButtonsOfWorseWire(OsMonitorRecord& record, const OsUsbFind& found)
{
    std::optional<OsUsbFind> worse = OsDeviceListFind(&record.cache, found, /*loose=*/true);
    if (!worse || found.eosusbwire >= worse->eosusbwire)
        return;
    OsLogDebug("usbpnp>>> closing buttons for a better wire: (%d < %d) (%x/%x == %x/%x) (%s == %s)", found.eosusbwire,
               worse->eosusbwire, found.lVid, found.lPid, worse->lVid, worse->lPid, found.szSerialNumber,
               worse->szSerialNumber);
    record.ForEachCache("COsMonitor::CacheAdd", [&](COsMonitorCache& cache) {
        if (cache.GetWire() > found.eosusbwire)  // not another scanner's that keeps them
            cache.CleanupButtonMonitoring(&*worse);
        return true;
    });
}

bool GoesBefore(EOSUSBWIRE wire, EOSUSBWIRE other)
{
    switch (wire) {
    case OS_USBWIRE_USB: return true;
    case OS_USBWIRE_ETHER: return other == OS_USBWIRE_WIFI || other == OS_USBWIRE_STATICIP;
    case OS_USBWIRE_WIFI: return other == OS_USBWIRE_STATICIP;
    default: return false;
    }
}

bool InsertByWire(COsDeviceList& cache, const OsUsbFind& entry)
{
    OsUsbFind* after = nullptr;
    for (OsUsbFind* next = cache.LinkGetFirstAndLock(__func__, OS_UNIT, __LINE__);
         next && !GoesBefore(entry.eosusbwire, next->eosusbwire); next = cache.LinkGetNext(next))
        after = next;
    return cache.LinkCreate(&entry, after, /*newhead=*/!after);  // gives the lock back
}

bool NewCache(OsMonitorRecord& record, const char* device, EOSSTS (*notify)(void*), void* context)
{
    const OsMonitorUser user = record.User();
    return record.caches.New(/*spawn=*/true, /*elect=*/true, device, user.loggedin.c_str(), user.sessionid.c_str(),
                             user.name.c_str(), notify, context) != nullptr;
}

COsDeviceList* SnapshotOfNetList(OsMonitorRecord& record, EOSUSBWIRE wire)
{
    if (!record.online || !record.online->IsOnline()) {
        OsLogDebug("usbpnp>>> velmond is offline...");
        return nullptr;
    }
    const std::string path = OsCfgPath(OS_PATH_WRITEABLE_FILE_VELMOND_NETLIST);
    std::string text;
    if (const EOSSTS read = OsUsbReadList(path, kCacheReadMs, text))
        OsLogDebug("usbpnp>>> OsFileReadFile failed...<%s> %d", path.c_str(), read);
    if (text.empty())
        return nullptr;
    COsDeviceList listed;
    if (listed.Load(/*all=*/false, text.c_str()) != OS_STS_SUCCESS) {
        OsLogError("usbpnp>>> Load failed...");
        return nullptr;
    }

    const bool resolves = wire == OS_USBWIRE_STATICIP &&
                          !OsUsbReadList(OsCfgPath(OS_PATH_WRITEABLE_FILE_VELMOND_MODELDIR_FILTER), kCacheReadMs).empty();
    COsDeviceList chosen;
    for (OsUsbFind& entry : listed.Entries()) {
        if (entry.eosusbwire != wire || (record.models && !OsDeviceListFind(record.models.get(), entry)))
            continue;
        if (resolves && *entry.szIpDns)
            record.Resolve(entry.szIpDns, entry.szIpv4, sizeof entry.szIpv4);
        if (!chosen.LinkCreate(&entry)) {
            OsLogError("usbpnp>>> LinkCreate failed...");
            return nullptr;
        }
    }
    return COsDeviceList::GetSnapshot(&chosen, nullptr);
}

}  // namespace

bool COsMonitor::CacheAdd(const OsUsbFind* found, OsUsbFind* cached, bool* existed)
{
    OS_FORWARD(m_record, false);
    *cached = {};
    *existed = SeenAgain(m_record->cache, *found, *cached);
    if (*existed)
        return true;

    OsUsbFind entry = {};
    if (!m_record->watched.LinkIsEmpty()) {
        const std::optional<OsUsbFind> paired = TouchPaired(m_record->watched, *found);
        if (!paired) {
            OsLogDebug("usbpnp>>> no match for: %04x/%04x/%s", found->lVid, found->lPid, found->szSerialNumber);
            return false;
        }
        entry = *paired;
    }
    // Only now: a scanner that merely passes by on the network must not end the buttons of the paired one.
    CloseButtonsOfWorseWire(*m_record, *found);
    if (!COsDeviceList::Update(&entry, found)) {
        OsLogError("usbpnp>>> Update failed...");
        return false;
    }
    if (!InsertByWire(m_record->cache, entry)) {
        OsLogError("usbpnp>>> LinkCreate failed...");
        return false;
    }
    UpdatePnpListFiles(&entry);
    *cached = entry;
    return true;
}

void COsMonitor::CacheRemove(const OsUsbFind* gone)
{
    OS_FORWARD(m_record);
    if (gone) {
        TouchPaired(m_record->watched, *gone);
        m_record->cache.LinkRemove(gone, /*lock=*/true);
    }
    if (!gone || !gone->blConfigured)
        UpdatePnpListFiles(nullptr);
}

// The watchers fill it again.
bool COsMonitor::CacheRefresh()
{
    OS_FORWARD(m_record, false);
    m_record->cache.LinkRemoveAll();
    return true;
}

bool COsMonitor::UpdatePnpListFiles(const OsUsbFind* entry)
{
    OS_FORWARD(m_record, false);
    bool written = true;
    for (const std::string& family : m_record->families) {
        if (entry && !OsCfgIsSame(family, entry->szFolder))
            continue;
        OsUsbFind only = {};
        COsString::SStrCpy(only.szFolder, sizeof only.szFolder, family.c_str());
        written &= COsDeviceList::UpdateFile((family + ".pnp.list").c_str(), &m_record->cache, &only, nullptr,
                                             &m_record->watched, /*keepipv4=*/false, /*skipstatic=*/true, OS_UNIT, __LINE__);
    }
    if (m_record->online)
        m_record->online->KeepOnline();
    if (!written)
        m_record->listwriter.SetEvent(1);
    return written;
}

// Applications find a scanner only in its list. The disk may have been full, or another program have kept the list locked.
void* COsMonitor::ListWriterLaunchpad(void* thread)
{
    constexpr int kAgainMs = 5000;
    COsThread& writer = *static_cast<COsThread*>(thread);
    const auto wait = [&writer](int ms) {
        return writer.WaitForEvent(ms, OS_UNIT, __LINE__) != OS_STS_FAIL && writer.GetCommand() == OS_THREADCMD_RUN;
    };
    while (wait(-1) && wait(kAgainMs))
        static_cast<COsMonitor*>(writer.GetArg())->UpdatePnpListFiles(nullptr);
    return nullptr;
}

COsDeviceList* COsMonitor::MonitorGetSnapshot(bool fromfiles, bool fromcache, EOSUSBWIRE wire)
{
    OS_FORWARD(m_record, nullptr);
    const bool network = wire == OS_USBWIRE_ETHER || wire == OS_USBWIRE_WIFI || wire == OS_USBWIRE_STATICIP;
    if (fromfiles && network)
        return SnapshotOfNetList(*m_record, wire);
    if (fromcache && !fromfiles)
        return COsDeviceList::GetSnapshot(&m_record->cache, nullptr);
    if (wire == OS_USBWIRE_USB) {
        const OsUsbFind only = {.eosusbwire = OS_USBWIRE_USB};
        return COsDeviceList::GetSnapshot(&m_record->watched, &only);
    }
    return network && m_record->discovery ? m_record->discovery->CacheGetSnapshot() : nullptr;
}

// ---- What the watchers report ----

void CallbackUsbLaunchpad(OsUsbFind* entry, void* monitor)
{
    static_cast<COsMonitor*>(monitor)->CallbackUsb(entry);
}

void CallbackDnsLaunchpad(OsUsbFind* entry, void* monitor)
{
    static_cast<COsMonitor*>(monitor)->CallbackDns(entry);
}

void COsMonitor::CallbackUsb(OsUsbFind* entry)
{
    OS_FORWARD(m_record);
    const EOSUSBMONITORACTION action = entry->eosusbmonitoraction;
    if (action != OS_USBMONITORACTION_ADD && action != OS_USBMONITORACTION_REMOVE)
        OsLogError("usbpnp>>> unrecognized monitor action...%d", action);
    else if (m_record->watched.LinkIsEmpty())
        return;
    else if (action == OS_USBMONITORACTION_REMOVE)
        UsbDeparted(*entry);
    else if (GetForceProbe(entry->szFolder) != 0)
        UsbArrived(*entry);
}

void COsMonitor::UsbArrived(OsUsbFind& entry)
{
    OsUsbFind cached;
    if (bool existed = false; CacheAdd(&entry, &cached, &existed)) {
        if (existed)
            return;
        Announce(*m_record, OS_USBMONITORACTION_ADD, cached);
        PrintEvent("USB Add", &cached);
        return;
    }
    // A scanner of an installed model that isn't paired is in no list, but its buttons are watched: that is how a pairing
    // learns about it.
    if (!OsDeviceListFind(m_record->models.get(), entry))
        return;
    entry.blConfigured = true;
    if (!NewCache(*m_record, PnpEntryOf(entry).c_str(), nullptr, nullptr))
        OsLogError("usbpnp>>> New failed...");
}

void COsMonitor::UsbDeparted(const OsUsbFind& entry)
{
    const std::optional<OsUsbFind> cached = entry.blConfigured ? std::nullopt : OsDeviceListFind(&m_record->cache, entry);
    if (cached) {
        Announce(*m_record, OS_USBMONITORACTION_REMOVE, *cached);
        PrintEvent("USB Remove", &*cached);
    } else {
        m_record->DeleteCacheOf(PnpEntryOf(entry).c_str());
    }
    if (!entry.blConfigured)
        CacheRemove(&entry);
}

void COsMonitor::CallbackDns(OsUsbFind* entry)
{
    OS_FORWARD(m_record);
    const EOSUSBMONITORACTION action = entry->eosusbmonitoraction;
    if (action != OS_USBMONITORACTION_ADD && action != OS_USBMONITORACTION_REMOVE) {
        printf("\r\n*** NET Event: %d\r\n", action);
        fflush(stdout);
        return;
    }
    if (m_record->watched.LinkIsEmpty())
        return;

    if (action == OS_USBMONITORACTION_ADD) {
        OsUsbFind cached;
        if (bool existed = false; !CacheAdd(entry, &cached, &existed) || existed)
            return;
        Announce(*m_record, action, cached);
        PrintEvent("NET Add", &cached);
    } else if (const std::optional<OsUsbFind> cached = OsDeviceListFind(&m_record->cache, *entry)) {
        Announce(*m_record, action, *cached);
        PrintEvent("NET Remove", &*cached);
        CacheRemove(entry);
    }
}

// ---- The service is its own client ----

int COsMonitor::MonitorCallbackLaunchpad(const char* document, void* monitor)
{
    static_cast<COsMonitor*>(monitor)->MonitorCallback(document);
    return 0;
}

void COsMonitor::MonitorCallback(const char* document)
{
    if (OsUsbHas(document, "<event>connected</event>"))
        EventConnected(document);
    else if (OsUsbHas(document, "<event>disconnected</event>"))
        EventDisconnected(document);
    else if (OsUsbHas(document, "<event>button</event>"))
        EventButton(document);
    else
        OsLogError("usbpnp>>> Urecognized event: <%s>", document);
}

void COsMonitor::EventConnected(const char* document)
{
    const std::string folder = OsUsbElement(document, "folder");
    if (GetForceProbe(folder.c_str()) == 0)
        OsLogDebug("usbpnp>>> velmond is ignoring this scanner: ForceProbe=0 in <%s>", folder.c_str());
    else if (!NewCache(*m_record, document, EventSendMonitoringLaunchpad, this))
        OsLogError("usbpnp>>> New failed...");
}

void COsMonitor::EventDisconnected(const char* document)
{
    m_record->DeleteCacheOf(OsUsbElement(document, "device").c_str());
}

void COsMonitor::EventButton(const char* document)
{
    OsLogDebug("usbpnp>>> EventButton <%s>", document);
}

EOSSTS COsMonitor::EventSendMonitoringLaunchpad(void* monitor)
{
    if (monitor)
        static_cast<COsMonitor*>(monitor)->EventSendMonitoring();
    return OS_STS_SUCCESS;
}

void COsMonitor::EventSendMonitoring()
{
    OS_FORWARD(m_record);
    if (!m_record->monitoringsent.exchange(true))
        m_record->Call("<callback><event>monitoring</event><username><![CDATA[" + m_record->User().name +
                       "]]></username></callback>");
}
