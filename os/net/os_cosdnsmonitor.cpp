#define OS_UNIT "os_cosdnsmonitor"
// The discovery's start and stop, and its cache.

#include "os/net/os_cosdnsmonitor.h"

#include <algorithm>
#include <sstream>

#include "os/config/os_coscfg_ask.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/net/os_cosdnsmonitorimpl.h"
#include "os/usb/os_cosusb_tables.h"

COsDnsMonitor::COsDnsMonitor(COsDeviceList* supported, COsDeviceList* filters)
    : m_posdnsmonitorimpl(OsNew<COsDnsMonitorImpl>(supported, filters))
{
    if (!m_posdnsmonitorimpl)
        OsLogSerious("Nope nope nope...");
}

COsDnsMonitor::~COsDnsMonitor()
{
    OsDelete(m_posdnsmonitorimpl);
}

bool COsDnsMonitor::MonitorStart(const char* services, OsDnsMonitorCallback callback, void* user)
{
    OS_FORWARD(m_posdnsmonitorimpl, false);
    return m_posdnsmonitorimpl->MonitorStart(services, callback, user);
}

void COsDnsMonitor::MonitorStop()
{
    OS_FORWARD(m_posdnsmonitorimpl, );
    m_posdnsmonitorimpl->MonitorStop();
}

void COsDnsMonitor::BrowseAnew()
{
    OS_FORWARD(m_posdnsmonitorimpl);
    m_posdnsmonitorimpl->BrowseAnew();
}

bool COsDnsMonitor::HasUnresolved()
{
    OS_FORWARD(m_posdnsmonitorimpl, false);
    return m_posdnsmonitorimpl->HasUnresolved();
}

COsDeviceList* COsDnsMonitor::CacheGetSnapshot()
{
    OS_FORWARD(m_posdnsmonitorimpl, nullptr);
    return m_posdnsmonitorimpl->CacheGetSnapshot();
}

char* COsDnsMonitor::NicsGet()
{
    OS_FORWARD(m_posdnsmonitorimpl, nullptr);
    return m_posdnsmonitorimpl->NicsGet();
}

bool COsDnsMonitor::NicsSet(const char* first, const char* second)
{
    OS_FORWARD(m_posdnsmonitorimpl, false);
    return m_posdnsmonitorimpl->NicsSet(first, second);
}

bool COsDnsMonitor::NicsRevert(const char* first, const char* second)
{
    OS_FORWARD(m_posdnsmonitorimpl, false);
    return m_posdnsmonitorimpl->NicsRevert(first, second);
}

// ---- Start and stop ----

COsDnsMonitorImpl::COsDnsMonitorImpl(COsDeviceList* supported, COsDeviceList* filters)
    : m_supported(supported), m_filters(filters), m_resolver(nullptr)
{
    m_started.SimpleEventOpen(nullptr, /*a_blCreate=*/true);
}

bool COsDnsMonitorImpl::MonitorStart(const char* services, OsDnsMonitorCallback callback, void* user)
{
    if (!services || m_stop || m_nics)
        return false;
    m_callback = callback;
    m_user = user;
    m_services.clear();
    bool named = false;
    std::istringstream types(services);
    for (std::string type; getline(types, type, ',');)
        if (!type.empty())
            named = ServiceAdd(type) || named;
    if (!named)
        return false;

    m_nics = std::make_unique<COsDnsNics>(m_filters);
    m_nics->NetworkMonitorStart();
    if (m_blForceUseDnsSd)
        return StartAndAwait(m_browseThread, "dnsmonitor", Launchpad<&COsDnsMonitorImpl::ProbeDnssd>);
    return StartAndAwait(m_browseThread, "dnsmonitor", Launchpad<&COsDnsMonitorImpl::Probe>) &&
           (OsCfgNumber(OS_CFGTAG_FORCEDISABLESURPRISEREMOVALS) ||
            StartAndAwait(m_surpriseThread, "dnssurpriseremovalmonitor", Launchpad<&COsDnsMonitorImpl::SurpriseRemoval>));
}

bool COsDnsMonitorImpl::StartAndAwait(COsThread& thread, const char* name, OsThreadProc procedure)
{
    if (thread.Start(name, procedure, this) == OS_STS_SUCCESS &&
        m_started.SimpleEventWait(COsThread::kStopMs) == OS_STS_SUCCESS)
        return true;
    OsLogError("usbpnp>>> Start failed...");
    return false;
}

void COsDnsMonitorImpl::MonitorStop()
{
    // The mark comes first: a browser that is launched after the cancel finds it.
    if (m_stop.exchange(true) || !m_nics)
        return;
    OsLogDebug("COsDnsMonitor::MonitorStop begin...");
    m_nics->Cancel(OSDNS_CANCEL_EXIT);
    m_browser.SpawnReadCancel();
    m_surpriseThread.Stop(/*a_blIgnoreIfSelf=*/true, COsThread::kStopMs);
    m_browseThread.Stop(/*a_blIgnoreIfSelf=*/true, COsThread::kStopMs);
    m_nics.reset();
    m_cache.LinkRemoveAll();
    OsLogDebug("COsDnsMonitor::MonitorStop end...");
}

// ---- Service types ----

// False when the table is full.
bool COsDnsMonitorImpl::ServiceAdd(const std::string& type)
{
    constexpr size_t kTypes = 8;
    if (m_services.size() == kTypes)
        return false;
    if (char fitting[32]; COsString::SStrCpy(fitting, sizeof fitting, type.c_str()))
        m_services.push_back(type);
    return true;
}

bool COsDnsMonitorImpl::PassesFilter(const std::string& name) const
{
    return m_services.empty() || std::ranges::any_of(m_services, [&](auto& type) { return name.find(type) != name.npos; });
}

// ---- The cache ----

void COsDnsMonitorImpl::Report(OsUsbFind entry, EOSUSBMONITORACTION action)
{
    entry.eosusbmonitoraction = action;
    if (action == OS_USBMONITORACTION_REMOVE)
        entry.u32Ttl = 0;
    if (m_callback)
        m_callback(&entry, m_user);
}

// The list removes the first entry of a kind, and two scanners may be alike in all that it compares: make this one unique.
void COsDnsMonitorImpl::RemoveFromCache(OsUsbFind& entry)
{
    entry.eosusbwire = OS_USBWIRE_LAST;
    const OsUsbFind unique = entry;
    m_cache.LinkRemove(&unique, /*lock=*/false);
}

void COsDnsMonitorImpl::Dump()
{
    if (!OsLogIsDebug())
        return;
    OsLogDebug("usbpnp>>> mdns dmp *****************");
    for (const OsUsbFind& entry : m_cache.Entries())
        OsLogDebug("usbpnp>>> mdns dmp %s index=%u desc=%s %04x/%04x sn=%s %s",
                   OsUsbLookupText(s_aosusblookupwireFriendly, entry.eosusbwire), entry.u32AdapterIndex,
                   entry.szNicDescription, entry.lVid, entry.lPid, entry.szNetSerialNumber, entry.szDeviceFriendlyName);
}

void COsDnsMonitorImpl::WriteList()
{
    COsDeviceList::UpdateFile("net.list", &m_cache, nullptr, &m_resolver, nullptr, /*keepipv4=*/false, /*skipstatic=*/false,
                              OS_UNIT, __LINE__);
}

// ---- The choice of adapters ----

char* COsDnsMonitorImpl::NicsGet()
{
    constexpr size_t kTextBytes = 65536;
    if (!m_nics)
        return nullptr;
    OsPtr<char> text(OsAlloc(kTextBytes));
    if (!text)
        OsLogError("OsMemAlloc failed...");
    else if (!m_nics->NicsGet(text.get(), kTextBytes))
        OsLogError("NicsGet failed...");
    else
        return text.release();
    return nullptr;
}

bool COsDnsMonitorImpl::NicsSet(const char* first, const char* second)
{
    if (!m_nics || !m_nics->NicsSet(first, second))
        return false;
    MonitorServiceQuery(kQueryUnicast | kQueryMulticast, /*repetitions=*/1, /*delay=*/0);
    return true;
}

bool COsDnsMonitorImpl::NicsRevert(const char* first, const char* second)
{
    return m_nics && m_nics->NicsRevert(first, second);
}
