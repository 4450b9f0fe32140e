#define OS_UNIT "os_cosmonitorcache"
// A press: from the library's call to the event record and the started program.

#include <algorithm>
#include <cctype>
#include <cstdlib>
#include <optional>

#include "os/config/os_coscfg_ask.h"
#include "os/config/os_coscfg_text.h"
#include "os/core/os_guards.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/core/threads/os_costhread.h"
#include "os/monitor/cache/os_cosmonitorcacheimpl.h"
#include "os/monitor/os_buttons.h"
#include "os/monitor/panel/os_cosusbhttp.h"
#include "os/usb/os_cosusb.h"
#include "os/usb/os_cosusb_velmond.h"

namespace {

constexpr int kPressLockMs = 10000;
constexpr size_t kPressArguments = 16;
constexpr int kPressSpawnFlags = OS_SPAWNFLAGS_DETACH | 0x201;  // the other bits are for other platforms

// One window for all scanners of the process, counted from what was last accepted.
class PressDebounce {
public:
    bool Accept()
    {
        const time_t window = OsCfgNumber(OS_CFGTAG_FORCEBUTTONDEBOUNCETIME);
        OsSpinGuard lock(m_lock);
        const time_t now = COsTime::GetTimeStamp();
        if (now < m_accepted || now >= m_accepted + window) {  // the clock may have been set back
            m_accepted = now;
            return true;
        }
        lock.Unlock();
        OsLogDebug("usbpnp>>> debouncing...");
        return false;
    }

private:
    OsSpinWord m_lock = nullptr;
    time_t m_accepted = 0;
};

PressDebounce s_debouncePresses;
PressDebounce s_debounceStarts;

// The cache that a callback document is meant for; null, with the reason in the log, when it is none of that name.
COsMonitorCache* PressAddressee(const char* document, const char* name)
{
    OsLogDebug("callback>>> %s(adf) %s", name, document ? document : "(null)");
    if (!document) {
        OsLogError("null argument...");
        return nullptr;
    }
    if (OsUsbElement(document, "callbackname") != name) {
        OsLogError("Unknown callbackname <%s>...", document);
        return nullptr;
    }
    const uint64_t address = COsString::StrToFastHex64(OsUsbElement(document, "userargumentptr").c_str());
    if (!address)
        OsLogError("userargumentptr is null...");
    return reinterpret_cast<COsMonitorCache*>(address);
}

// Nothing when one of them has no end.
std::optional<std::vector<std::string>> PressArgumentsOf(std::string_view entry)
{
    constexpr std::string_view kStart = "<argument>";
    constexpr std::string_view kCdata = "<![CDATA[";
    std::vector<std::string> arguments;
    for (size_t at = entry.find(kStart); at != entry.npos && arguments.size() < kPressArguments; at = entry.find(kStart)) {
        entry.remove_prefix(at + kStart.size());
        size_t end = entry.find("</argument>");
        std::string_view value = entry.substr(0, end);
        if (end != entry.npos && value.starts_with(kCdata)) {
            value.remove_prefix(kCdata.size());
            end = value.find("]]>");
        }
        if (end == entry.npos)
            return std::nullopt;
        arguments.emplace_back(value.substr(0, end));
    }
    return arguments;
}

// The process id; 0 when it didn't start.
unsigned long PressStart(const char* entry, int flags)
{
    const std::string program = OsUsbElement(entry, "program");
    const auto arguments = PressArgumentsOf(entry);
    if (!arguments) {
        OsLogError("Badly formed button data...<%s>", entry);
        return 0;
    }
    COsThread process;
    const EOSSTS started = [&]<size_t... kIndex>(std::index_sequence<kIndex...>) {
        return process.Spawn(flags, program.c_str(), program.c_str(),
                             (kIndex < arguments->size() ? (*arguments)[kIndex].c_str() : nullptr)..., nullptr);
    }(std::make_index_sequence<kPressArguments>());
    if (started != OS_STS_SUCCESS) {
        OsLogError("usbpnp>>> Spawn failed: %s", entry);
        return 0;
    }
    OsLogDebug("usbpnp>>> program started: <%s>", program.c_str());
    return process.SpawnGetProcessId();
}

std::string PressRecord(const std::string& entry, const std::string& username, int sequence)
{
    std::string source = OsUsbElement(entry, "papersource");
    std::ranges::transform(source, source.begin(), [](unsigned char c) { return static_cast<char>(toupper(c)); });
    const std::pair<const char*, std::string> members[] = {
        {"owner", OsButtonsPath(entry, "owner")},
        {"program", OsButtonsPath(entry, "program")},
        {"PCID", OsUsbReadList(COsUsb::GetPcidFilePath(), -1).substr(0, kOsUsbPcidSize - 1)},
        {"Source", source},
        {"Event", OsUsbElement(entry, "buttonnumber")},
        {"EventSeqNum", std::to_string(sequence)},
    };
    std::string record = "{" + OsEventStamp(username);
    for (const auto& [key, value] : members)
        record += "," + OsJsonMember(key, value);
    return record += "}";
}

}  // namespace

EOSSTS COsMonitorCache::ButtonEventLaunchpad(void* document, OsUsbFind* device)
{
    const char* const text = static_cast<const char*>(document);
    if (COsMonitorCache* const cache = PressAddressee(text, "buttonevent"))
        cache->ButtonEvent(text, device);
    return OS_STS_SUCCESS;
}

EOSSTS COsMonitorCache::ConnectionChangeLaunchpad(void* document)
{
    const char* const text = static_cast<const char*>(document);
    if (COsMonitorCache* const cache = PressAddressee(text, "connectionchange"))
        cache->ConnectionChange(text);
    return OS_STS_SUCCESS;
}

void COsMonitorCache::ButtonEvent(const char* document, const OsUsbFind* device)
{
    OS_FORWARD(m_pod, );
    OsLogDebug("usbpnp>>> device button: <%s>", document);
    char entry[kButtonSize];
    if (!s_debouncePresses.Accept() || !ButtonFind(document, entry, sizeof entry))
        return;

    const std::string record = PressRecord(entry, m_pod->User().name, ++m_pod->eventsequence);
    if (device && *device->szFolder) {
        const std::string path = OsUsbModelPath(OS_PATH_WRITEABLE_FILE_VELMOND_XMODELDIRX_EVENTS, device->szFolder);
        if (const EOSSTS written = OsMonitorWrite(path, record, kPressLockMs, /*flush=*/true))
            OsLogError("usbpnp>>> OsFileWriteFile failed...%d <%s> <%s>", written, path.c_str(), record.c_str());
        OsLogDebug("event>>> COsMonitorCache::ButtonEvent: <%s> <%s>", path.c_str(), document);
    }
    if (m_pod->spawn && OsIsServiceProgram())
        Spawn(entry, 0, nullptr);
}

bool COsMonitorCache::ButtonFind(const char* document, char* entry, unsigned long size)
{
    OS_FORWARD(m_pod, false);
    OsLogDebug("usbpnp>>> buttonfind: <%s>", document);
    const char* const device = m_pod->device.c_str();
    std::string number = OsUsbElement(document, "buttonnumber");
    if (number.empty())
        number = OsUsbElement(document, "button");
    if (atoi(number.c_str()) == 0) {
        OsLogDebug("usbpnp>>> No match for this button: <%s> <%s>", document, COsString::StrRedactFilterFile(device));
        return false;
    }

    const std::string path = m_pod->ButtonsPath();
    std::string buttons;
    if (const EOSSTS read = OsButtonsRead(path, kPressLockMs, buttons)) {
        OsLogError("usbpnp>>> OsFileReadFile failed: %d %s", read, path.c_str());
        return false;
    }
    const std::string found = OsButtonsFind(buttons, number);
    if (found.empty()) {
        OsLogError("usbpnp>>> No match for this button: <%s> <%s>", document, COsString::StrRedactFilterFile(device));
        return false;
    }
    return COsString::SStrCpy(entry, size, found.c_str());
}

bool COsMonitorCache::Spawn(const char* entry, int flags, COsUsbHttp* channel)
{
    const bool dropped = !s_debounceStarts.Accept();
    const unsigned long pid =
        dropped || !entry ? 0 : PressStart(entry, (flags ? flags : kPressSpawnFlags) | OS_SPAWNFLAGS_LOGGEDINUSER);
    if (channel)
        channel->SetLinuxUsbSuspendButtonMonitoringPid(pid ? pid : COsUsbHttp::kNoProgram);
    return dropped || pid;
}
