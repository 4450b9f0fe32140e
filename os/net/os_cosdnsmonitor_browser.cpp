#define OS_UNIT "os_cosdnsmonitor"
// Discovery through the system's DNS-SD browser. One thread reads its output and another one acts on it, so that a slow
// callback never holds the browser up. A service is named ("+"), resolved ("=") and gone ("-"), once for each adapter:
//
//     =;eth0;IPv4;Scan\032A;_scanner._tcp;local;scan1.local;192.168.1.20;5000;"vid=0xfeed" "pid=0x1000" "lockportin=5001"
//
// It resolves a service once: of another address, or of a scanner that has come back after a power cut, only a new browser
// tells. What that one doesn't resolve is gone.

#include <net/if.h>
#include <strings.h>

#include <algorithm>
#include <chrono>
#include <cstring>
#include <string_view>

#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/net/os_cosdnsmonitorimpl.h"
#include "os/usb/os_usbtext.h"

namespace {

constexpr char kBrowserProgram[] = "/usr/bin/avahi-browse";
constexpr int kBrowserPauseMs = 1000;  // before it is launched again; doubled as long as it ends before it has settled
constexpr int kBrowserLongestPauseMs = 30000;
constexpr std::chrono::seconds kBrowserSettleTime{10};  // in which it resolves what is there
constexpr int kBrowserReapMs = 1000;
constexpr size_t kBrowserLineBytes = 65536 + 1;  // foreign services have long texts
constexpr uint32_t kBrowserTtl = 120000;
constexpr char kBrowserNoAdapter[] = "(null)";  // in the place of one that has gone

enum BrowserField { kBrowserAdapter = 1, kBrowserName = 3, kBrowserAddress = 7, kBrowserText = 9 };

// The text is the whole rest of the line: the browser doesn't escape a ';' in it.
std::vector<std::string> BrowserFields(std::string_view line)
{
    std::vector<std::string> fields;
    for (size_t end; fields.size() < kBrowserText && (end = line.find(';')) != line.npos; line.remove_prefix(end + 1))
        fields.emplace_back(line.substr(0, end));
    fields.emplace_back(line.substr(0, line.find('\n')));
    return fields;
}

std::vector<std::string> BrowserTextItems(std::string_view text)
{
    constexpr std::string_view kBetween = "\" \"";
    std::vector<std::string> items;
    for (size_t end = 0; end != text.npos;) {
        end = text.find(kBetween);
        std::erase(items.emplace_back(text.substr(0, end)), '"');
        text.remove_prefix(end == text.npos ? 0 : end + kBetween.size());
    }
    return items;
}

// False unless it is one of our scanners: those tell their ids and their lock port.
bool BrowserReadText(std::string_view text, OsUsbFind& entry)
{
    constexpr int kNeededKeys = 3;
    int needed = 0;
    for (const std::string& item : BrowserTextItems(text)) {
        const size_t equals = item.find('=');
        if (equals == item.npos || item.find("]]>") != item.npos)
            continue;
        const std::string key = item.substr(0, equals);
        const char* const value = item.c_str() + equals + 1;
        if (key == "sn")
            COsString::SStrCpy(entry.szSerialNumber, sizeof entry.szSerialNumber, value);
        else if (key == "mdl")
            COsString::SStrCpy(entry.szMdl, sizeof entry.szMdl, value);
        else if (key == "mfg")
            COsString::SStrCpy(entry.szMfg, sizeof entry.szMfg, value);
        else if (key == "vid" || key == "pid")
            (key == "vid" ? entry.lVid : entry.lPid) = static_cast<int32_t>(COsString::StrToFastHex(value));
        needed += key == "vid" || key == "pid" || key == "lockportin";
    }
    return needed >= kNeededKeys;
}

bool BrowserIsSameScanner(const OsUsbFind& one, const OsUsbFind& other)
{
    return one.lVid == other.lVid && one.lPid == other.lPid && strcmp(one.szSerialNumber, other.szSerialNumber) == 0;
}

bool BrowserIsSameEntry(const OsUsbFind& one, const OsUsbFind& other)
{
    return BrowserIsSameScanner(one, other) && strcmp(one.szMdnsName, other.szMdnsName) == 0;
}

}  // namespace

// ---- The browse thread ----

void COsDnsMonitorImpl::ProbeDnssd(COsThread& thread)
{
    bool launched = m_lineThread.Start("popendata", Launchpad<&COsDnsMonitorImpl::PopenDataLinux>, this) == OS_STS_SUCCESS &&
                    LaunchBrowser();
    m_started.SimpleEventSet();
    for (int pause = kBrowserPauseMs; launched;) {
        pause = ReadBrowser() ? kBrowserPauseMs : std::min(2 * pause, kBrowserLongestPauseMs);
        m_browser.SpawnStop(0);
        m_browser.SpawnWait(kBrowserReapMs);
        launched = !m_stop && thread.WaitForEvent(pause, OS_UNIT, __LINE__) == OS_STS_TIMEOUT && LaunchBrowser();
    }
    m_lineThread.Stop(/*a_blIgnoreIfSelf=*/true, COsThread::kStopMs);
}

bool COsDnsMonitorImpl::LaunchBrowser()
{
    AddLine(kDnsBrowserBegins);
    if (m_browser.Spawn(OS_SPAWNFLAGS_STDIO, "/usr/bin/stdbuf", "/usr/bin/stdbuf", "-oL", "-eL", kBrowserProgram, "-v",
                        "--resolve", "--parsable", "-d", "local", "_scanner._tcp", nullptr) == OS_STS_SUCCESS)
        return true;
    OsLogError("Spawn failed...");
    return false;
}

// Until the browser ends, or shall. False when it hadn't settled.
bool COsDnsMonitorImpl::ReadBrowser()
{
    using Clock = std::chrono::steady_clock;
    std::vector<unsigned char> line(kBrowserLineBytes);
    const Clock::time_point end = Clock::now() + kBrowserSettleTime;
    bool settled = false;
    while (!m_stop) {
        const int64_t left = std::chrono::ceil<std::chrono::milliseconds>(end - Clock::now()).count();
        const int wait = settled ? -1 : static_cast<int>(std::max(left, int64_t{0}));
        unsigned long length = 0;
        const EOSSTS status = m_browser.SpawnReadLine(line.data(), line.size(), &length, wait);
        if (status == OS_STS_SUCCESS) {
            AddLine({line.begin(), line.begin() + static_cast<ptrdiff_t>(length)});
        } else if (status == OS_STS_TIMEOUT) {
            AddLine(kDnsBrowserSettled);
            settled = m_settled = true;
        } else {
            break;
        }
    }
    m_settled = false;
    return settled;
}

// One that hasn't settled is about to tell everything anyway.
void COsDnsMonitorImpl::BrowseAnew()
{
    if (m_settled.exchange(false))
        m_browser.SpawnReadCancel();
}

void COsDnsMonitorImpl::AddLine(const std::string& line)
{
    {
        const std::lock_guard whole(m_linesLock);
        m_lines.push_back(line);
    }
    m_lineThread.SetEvent(1);
}

// ---- The line thread ----

void COsDnsMonitorImpl::PopenDataLinux(COsThread& thread)
{
    while (thread.WaitForEvent(-1, OS_UNIT, __LINE__) != OS_STS_FAIL && thread.GetCommand() == OS_THREADCMD_RUN) {
        std::deque<std::string> lines;
        {
            const std::lock_guard whole(m_linesLock);
            lines.swap(m_lines);
        }
        for (const std::string& line : lines) {
            const std::vector<OsUsbFind> news = m_stop ? std::vector<OsUsbFind>() : ParseLineAvahi(line);
            for (const OsUsbFind& entry : news)
                entry.eosusbmonitoraction == OS_USBMONITORACTION_ADD ? ServiceArrived(entry) : ServiceLeft(entry);
            if (news.empty())
                continue;
            Dump();
            WriteList();
        }
    }
}

void COsDnsMonitorImpl::ServiceArrived(const OsUsbFind& entry)
{
    for (const OsUsbFind& cached : OsDeviceListItems(m_cache, __func__, OS_UNIT, __LINE__))
        if (BrowserIsSameEntry(cached, entry))
            return Report(cached, OS_USBMONITORACTION_ADD);
    if (OsUsbFind* const cached = m_cache.LinkCreateAndLock(&entry)) {
        cached->u32Ttl = kBrowserTtl;
        cached->blValid = true;
        cached->blFound = true;
        cached->eosusbfindflags = OS_USBFINDFLAGS_NONE;
        Report(*cached, OS_USBMONITORACTION_ADD);
        m_cache.LinkUnlock();
    }
}

void COsDnsMonitorImpl::ServiceLeft(const OsUsbFind& entry)
{
    for (OsUsbFind& cached : OsDeviceListItems(m_cache, __func__, OS_UNIT, __LINE__))
        if (BrowserIsSameEntry(cached, entry)) {
            Report(cached, OS_USBMONITORACTION_REMOVE);
            return RemoveFromCache(cached);
        }
}

std::vector<OsUsbFind> COsDnsMonitorImpl::ParseLineAvahi(const std::string& line)
{
    if (line == kDnsBrowserBegins) {
        m_unresolved.clear();
        for (DnsService& service : m_found)
            for (auto& [adapter, sighting] : service.adapters)
                sighting.current = false;
        return {};
    }
    if (line == kDnsBrowserSettled) {
        for (DnsService& service : m_found)
            std::erase_if(service.adapters, [](const auto& adapter) { return !adapter.second.current; });
        m_hasunresolved = !m_unresolved.empty();
        return TakeNews();
    }

    // The second would end a CDATA section of the list file.
    if (OsUsbHas(line, "IPv6") || OsUsbHas(line, "]]>"))
        return {};
    const std::vector<std::string> fields = BrowserFields(line);
    if (fields.size() <= kBrowserName || fields[kBrowserName].empty())
        return {};
    const auto named = std::pair(fields[kBrowserAdapter], fields[kBrowserName]);
    switch (line.front()) {
    case '+': m_unresolved.insert(named); break;
    case '-':
        m_unresolved.erase(named);
        Unsee(named.first, named.second);
        break;
    case '=':
        // A host may have another kind of address only.
        if (fields.size() <= kBrowserText || !COsDnsResolver::IsDottedAddress(fields[kBrowserAddress].c_str()))
            return {};
        m_unresolved.erase(named);
        See(fields);
        break;
    default: return {};
    }
    m_hasunresolved = !m_unresolved.empty();
    return TakeNews();
}

void COsDnsMonitorImpl::Unsee(const std::string& adapter, const std::string& name)
{
    const auto left = [&](const auto& sighting) {
        return adapter == kBrowserNoAdapter ? if_nametoindex(sighting.first.c_str()) == 0 : sighting.first == adapter;
    };
    for (DnsService& service : m_found)
        if (strcasecmp(service.entry.szHostName, name.c_str()) == 0)
            std::erase_if(service.adapters, left);
}

void COsDnsMonitorImpl::See(const std::vector<std::string>& fields)
{
    const std::string& adapter = fields[kBrowserAdapter];
    OsUsbFind entry{};
    if (adapter == kBrowserNoAdapter || !BrowserReadText(fields[kBrowserText], entry))
        return;
    COsString::SStrCpy(entry.szHostName, sizeof entry.szHostName, fields[kBrowserName].c_str());
    COsString::SStrPrintf(entry.szMdnsName, sizeof entry.szMdnsName, "%s._scanner._tcp.local", entry.szHostName);
    strcpy(entry.szLockPortOut, "5000");
    strcpy(entry.szLockPortIn, "5001");
    entry.eosusbwire = OS_USBWIRE_ETHER;

    auto known = std::ranges::find_if(m_found, [&](auto& one) { return BrowserIsSameEntry(one.entry, entry); });
    if (known == m_found.end() || !known->adapters.contains(adapter))
        Unsee(adapter, fields[kBrowserName]);  // another scanner had the name there
    if (known == m_found.end()) {
        if (const std::optional<OsUsbFind> model = OsDeviceListFind(m_supported, entry))
            COsDeviceList::Update(&entry, &*model);
        known = m_found.insert(known, {.entry = entry});
    }
    known->adapters[adapter] = {.address = fields[kBrowserAddress], .current = true};
}

// What the latest sightings change. A scanner with another address has gone and come.
std::vector<OsUsbFind> COsDnsMonitorImpl::TakeNews()
{
    std::vector<OsUsbFind> news;
    const auto tell = [&news](const DnsService& service, EOSUSBMONITORACTION action) {
        news.emplace_back(service.entry).eosusbmonitoraction = action;
    };
    for (DnsService& service : m_found) {
        const auto& adapters = service.adapters;
        if (std::ranges::any_of(adapters, [&](auto& one) { return one.second.address == service.entry.szIpv4; }))
            continue;
        if (std::exchange(service.reported, false))
            tell(service, OS_USBMONITORACTION_REMOVE);
        if (!adapters.empty())
            COsString::SStrCpy(service.entry.szIpv4, sizeof service.entry.szIpv4, adapters.begin()->second.address.c_str());
    }
    std::erase_if(m_found, [](const DnsService& service) { return service.adapters.empty(); });
    const std::vector<OsUsbFind> gone = news;
    for (DnsService& service : m_found) {
        // Under another name, its new one, it was passed over as long as it had that one.
        const bool renamed = std::ranges::any_of(gone, [&](auto& one) { return BrowserIsSameScanner(one, service.entry); });
        if (!std::exchange(service.reported, true) || renamed)
            tell(service, OS_USBMONITORACTION_ADD);
    }
    return news;
}
