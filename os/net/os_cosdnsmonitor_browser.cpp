#define OS_UNIT "os_cosdnsmonitor"
// Discovery through the system's DNS-SD browser. One thread reads its output and another one acts on it, so that a slow
// callback never holds the browser up. A service is named ("+"), resolved ("=") and gone ("-"), once for each adapter:
//
//     =;eth0;IPv4;Scan\032A;_scanner._tcp;local;scan1.local;192.168.1.20;5000;"vid=0xfeed" "pid=0x1000" "lockportin=5001"

#include <strings.h>

#include <algorithm>
#include <cstring>
#include <span>
#include <string_view>

#include "os/core/os_cosstring.h"
#include "os/core/os_habits.h"
#include "os/net/os_cosdnsmonitorimpl.h"

namespace {

constexpr char kBrowserProgram[] = "/usr/bin/avahi-browse";
constexpr int kBrowserPauseMs = 1000;  // before it is launched again
constexpr int kBrowserReapMs = 1000;
constexpr size_t kBrowserLineBytes = 1024;
constexpr uint32_t kBrowserTtl = 120000;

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

void BrowserSetMdnsName(OsUsbFind& entry)
{
    COsString::SStrPrintf(entry.szMdnsName, sizeof entry.szMdnsName, "%s._scanner._tcp.local", entry.szHostName);
}

// The slot of that name; for the empty name a free one.
DnsPendingService* BrowserFindSlot(std::span<DnsPendingService> slots, const std::string& name)
{
    const auto slot =
        std::ranges::find_if(slots, [&](auto& one) { return strcasecmp(one.entry.szHostName, name.c_str()) == 0; });
    return slot == slots.end() ? nullptr : &*slot;
}

}  // namespace

// ---- The browse thread ----

void COsDnsMonitorImpl::ProbeDnssd(COsThread& thread)
{
    bool launched = m_lineThread.Start("popendata", Launchpad<&COsDnsMonitorImpl::PopenDataLinux>, this) == OS_STS_SUCCESS &&
                    LaunchBrowser();
    m_started.SimpleEventSet();
    while (launched) {
        const bool ended = ReadBrowser();
        m_browser.SpawnStop(0);
        m_browser.SpawnWait(kBrowserReapMs);
        launched = ended && thread.WaitForEvent(kBrowserPauseMs, OS_UNIT, __LINE__) == OS_STS_TIMEOUT && LaunchBrowser();
    }
    m_lineThread.Stop(/*a_blIgnoreIfSelf=*/true, COsThread::kStopMs);
}

bool COsDnsMonitorImpl::LaunchBrowser()
{
    AddLine("");
    if (m_browser.Spawn(OS_SPAWNFLAGS_STDIO, "/usr/bin/stdbuf", "/usr/bin/stdbuf", "-oL", "-eL", kBrowserProgram, "-v",
                        "--resolve", "--parsable", "-d", "local", "_scanner._tcp", nullptr) == OS_STS_SUCCESS)
        return true;
    OsLogError("Spawn failed...");
    return false;
}

// True when the browser has failed, false when the monitor stops.
bool COsDnsMonitorImpl::ReadBrowser()
{
    while (!m_stop) {
        unsigned char line[kBrowserLineBytes];
        unsigned long length = 0;
        if (const EOSSTS status = m_browser.SpawnReadLine(line, sizeof line, &length, -1))
            return status != OS_STS_CANCEL;
        AddLine({line, line + length});
    }
    return false;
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
            // A new browser names every adapter anew.
            if (line.empty())
                for (DnsPendingService& slot : m_pending)
                    slot.adapters.clear();
            OsUsbFind entry{};
            if (m_stop || !ParseLineAvahi(&entry, line.c_str()) || entry.eosusbmonitoraction == OS_USBMONITORACTION_NONE)
                continue;
            if (entry.eosusbmonitoraction == OS_USBMONITORACTION_ADD)
                ServiceArrived(entry);
            else
                ServiceLeft(entry);
            Dump();
            WriteList();
        }
    }
}

void COsDnsMonitorImpl::ServiceArrived(const OsUsbFind& entry)
{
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
    for (OsUsbFind& cached : OsDeviceListItems(m_cache, __func__, OS_UNIT, __LINE__)) {
        if (strcmp(cached.szMdnsName, entry.szMdnsName) != 0)
            continue;
        // A service that was named anew, and left before it was resolved again, is only a name by now.
        Report(entry.eosusbwire ? entry : cached, OS_USBMONITORACTION_REMOVE);
        RemoveFromCache(cached);
        return;
    }
}

bool COsDnsMonitorImpl::ParseLineAvahi(OsUsbFind* entry, const char* line)
{
    // The second would end a CDATA section of the list file.
    if (strstr(line, "IPv6") || strstr(line, "]]>"))
        return false;
    const std::vector<std::string> fields = BrowserFields(line);
    if (fields.size() <= kBrowserName || fields[kBrowserName].empty())
        return false;
    if (*line == '+' || *line == '-')
        return ParseEvent(*line == '+', fields[kBrowserAdapter], fields[kBrowserName], *entry);
    return *line == '=' && ParseResolved(fields, *entry);
}

bool COsDnsMonitorImpl::ParseEvent(bool arrives, const std::string& adapter, const std::string& name, OsUsbFind& entry)
{
    for (DnsPendingService& gone : m_pending)
        if (gone.entry.eosusbmonitoraction == OS_USBMONITORACTION_REMOVE)
            gone = {};
    DnsPendingService* const known = BrowserFindSlot(m_pending, name);
    if (!arrives && known) {
        known->adapters.erase(adapter);
        if (!known->adapters.empty())
            return false;
        known->entry.eosusbmonitoraction = OS_USBMONITORACTION_REMOVE;
        BrowserSetMdnsName(known->entry);
        entry = known->entry;
        return true;
    }

    // Another adapter or a new browser names it again: what was reported is no news, what wasn't stays due.
    const bool due = known && known->entry.eosusbmonitoraction == OS_USBMONITORACTION_ADD && !known->reported;
    DnsPendingService* const slot = known ? known : BrowserFindSlot(m_pending, "");
    if (!arrives || !slot)
        return false;
    slot->adapters.insert(adapter);
    if (!due) {
        *slot = {.adapters = std::move(slot->adapters)};
        COsString::SStrCpy(slot->entry.szHostName, sizeof slot->entry.szHostName, name.c_str());
        slot->entry.eosusbmonitoraction = known ? OS_USBMONITORACTION_NONE : OS_USBMONITORACTION_ADD;
    }
    return false;
}

bool COsDnsMonitorImpl::ParseResolved(const std::vector<std::string>& fields, OsUsbFind& entry)
{
    DnsPendingService* const slot = BrowserFindSlot(m_pending, fields[kBrowserName]);
    if (!slot)
        return false;
    OsUsbFind& service = slot->entry;
    if (fields.size() <= kBrowserText || !BrowserReadText(fields[kBrowserText], service)) {
        *slot = {};
        return false;
    }
    COsString::SStrCpy(service.szIpv4, sizeof service.szIpv4, fields[kBrowserAddress].c_str());
    BrowserSetMdnsName(service);
    strcpy(service.szLockPortOut, "5000");
    strcpy(service.szLockPortIn, "5001");
    service.eosusbwire = OS_USBWIRE_ETHER;
    if (const std::optional<OsUsbFind> model = OsDeviceListFind(m_supported, service))
        COsDeviceList::Update(&service, &*model);

    entry = service;
    if (std::exchange(slot->reported, true))
        entry.eosusbmonitoraction = OS_USBMONITORACTION_NONE;
    return true;
}
