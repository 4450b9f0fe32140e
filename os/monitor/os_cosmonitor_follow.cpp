#define OS_UNIT "os_cosmonitor"
// The monitor of an application: what its followers see in the service's files becomes documents for its callback.

#include <cstdlib>
#include <cstring>

#include "os/config/os_coscfg_ask.h"
#include "os/config/os_coscfg_text.h"
#include "os/core/os_costime.h"
#include "os/monitor/os_buttons.h"
#include "os/monitor/os_cosmonitorimpl.h"
#include "os/xml/os_cosjson.h"

namespace {

constexpr size_t kFollowDeviceSize = 2048;
constexpr size_t kFollowListWithScanner = 64;  // bytes, at least
constexpr int kFollowListMs = 2000;
constexpr int kFollowInquiryMs = 5000;
constexpr int kFollowOwnerMs = 1000;

bool IsMarkup(std::string_view text)
{
    return text.find_first_of("<>&") != text.npos;
}

bool EndsCdata(std::string_view text)
{
    return OsUsbHas(text, "]]>");
}

std::string Tagged(const std::string& name, const std::string& content)
{
    return "<" + name + ">" + content + "</" + name + ">";
}

std::string TaggedText(const std::string& name, const std::string& text)
{
    return Tagged(name, "<![CDATA[" + text + "]]>");
}

std::string DocumentOf(OsMonitorRecord& record, const std::string& event, const std::string& details)
{
    return Tagged("callback", Tagged("event", event) + TaggedText("username", record.User().name) + details);
}

void SendDocument(OsMonitorRecord& record, const std::string& document)
{
    OsLogProgress("<DEV2DRV>%s</DEV2DRV>", COsString::StrRedactFilterFile(document.c_str()));
    record.Call(document);
}

// How an event's time stands to the start of this process, in seconds.
struct EventAge {
    EventAge(const std::string& stamp, EOSCFGTAG setting) : event(atoll(stamp.c_str())), window(OsCfgNumber(setting)) {}
    bool IsOlderThanProcess() const { return event < process - window; }
    bool ClockWentBack() const { return now < process; }

    long long event;
    int window;
    long long process = COsThread::GetProcessStartTime(0);
    long long now = COsTime::GetTimeStamp();
};

// For a follower inside the service program. The document names the button.
void StartProgramOfButton(OsMonitorRecord& record, const char* device, const char* document)
{
    char button[COsMonitorCache::kButtonSize] = "";
    bool known = false;
    record.ForEachCache(__func__, [&](COsMonitorCache& cache) {
        known = cache.CheckPnpList(device);
        if (known)
            cache.ButtonFind(document, button, sizeof button);
        return !known;
    });
    if (!known)
        OsLogError("usbpnp>>> device for button not found...");
    else if (!*button)
        OsLogError("usbpnp>>> button not found...");
    else
        COsMonitorCache::Spawn(button, 0, nullptr);
}

// ---- The model's own list ----

// Asks the application to let go of the libraries, once, while the service is down for the sake of another program.
void AskToUnregister(OsMonitorRecord& record)
{
    if (record.unregistersent || COsFile::Exists(OsCfgPath(OS_PATH_WRITEABLE_FILE_VELMOND_ONLINE).c_str()))
        return;
    uint64_t pid = 0;
    const bool uninstall = COsUsb::IsInstallerRunning(OS_INSTALLER_UNINSTALL, &pid);
    if (!uninstall && !COsUsb::IsInstallerRunning(OS_INSTALLER_CONNECTION, &pid))
        return;
    record.Call(DocumentOf(record, "unregister",
                           Tagged("reason", uninstall ? "uninstall" : "install") + Tagged("pid", std::to_string(pid))));
    record.unregistersent = true;
}

// The third line of user.list.
void ReadUserName(OsMonitorRecord& record)
{
    std::string text = OsUsbReadList(OsCfgPath(OS_PATH_WRITEABLE_FILE_VELMOND_USERLIST), -1);
    char* state = nullptr;
    const char* line = strtok_r(text.data(), "\r\n", &state);
    for (int skipped = 0; line && skipped < 2; ++skipped)
        line = strtok_r(nullptr, "\r\n", &state);
    if (line && strlen(line) < kOsMonitorUserNameSize && !EndsCdata(line))
        record.SetUserName(line);
}

std::string DescriptionOf(OsUsbFind scanner)
{
    char text[kFollowDeviceSize];
    scanner.blValid = true;
    COsDeviceList::CreateDeviceList(nullptr, /*pnplist=*/false, &scanner, text, sizeof text);
    return OsUsbElement(text, "device");
}

// A scanner in single-user mode refuses every computer but its owner, even to end a registration.
bool BelongsToAnother(OsMonitorRecord& record, const OsUsbFind& scanner)
{
    constexpr int kHttpForbidden = 403;
    char address[sizeof scanner.szIpv4] = "";
    if (!*scanner.szIpDns || !record.Resolve(scanner.szIpDns, address, sizeof address))
        COsString::SStrCpy(address, sizeof address, scanner.szIpv4);
    if (!*address)
        return false;

    COsSocket socket;
    const std::string server = OsMonitorScheme(scanner) + std::string("://") + address;
    if (!OsUsbHas(OsMonitorHttp(socket, "GET", server + "/api/config/settings", kFollowOwnerMs).body, "\"SINGLE\""))
        return false;
    char pcid[kOsUsbPcidSize];
    OsUsbReadPcid(COsUsb::GetPcidFilePath(), pcid);
    if (OsMonitorHttp(socket, "DELETE", server + "/api/scanner/event?PCID=" + pcid, kFollowOwnerMs).status != kHttpForbidden)
        return false;
    OsLogError("event>>> disabled (not owner)");
    return true;
}

// What pictures the scanner's panel shows.
std::string PanelGraphics()
{
    COsJson inquiry;
    const std::string text = OsUsbReadList(OsCfgPath(OS_PATH_WRITEABLE_FILE_VELMOND_MODELDIR_INQUIRY), kFollowInquiryMs);
    const bool loaded = !text.empty() && inquiry.Load(text.c_str());
    const auto value = [&](const char* key, uint32_t size, const char* otherwise) {
        const std::string given = loaded ? OsMonitorJson(inquiry, key, size) : "";
        return given.empty() || IsMarkup(given) ? otherwise : given;
    };
    return TaggedText("ocpgraphicformat", value("SystemStatus.OCPGraphicFormat", 128, "png")) +
           Tagged("ocpgraphicwidth", value("SystemStatus.OCPGraphicWidth", 16, "64")) +
           Tagged("ocpgraphicheight", value("SystemStatus.OCPGraphicHeight", 16, "64"));
}

void TellTransport(OsMonitorRecord& record, EOSUSBCONNECTIONCHANGE connection)
{
    std::unique_lock lock(record.fieldslock);
    const OsMonitorPipeCallback pipe = record.pipe;
    lock.unlock();
    if (!pipe.function)
        return;
    OsUsbCallback call = {};
    call.u64Size = sizeof call;
    call.eosusbcallback = OS_USBCALLBACK_CONNECTIONCHANGED;
    call.pvArg = pipe.argument;
    call.eosusbconnection = connection;
    call.posusb = pipe.owner;
    pipe.function(&call);
}

void SendChange(OsMonitorRecord& record, const OsUsbFind& scanner)
{
    const std::string description = DescriptionOf(scanner);
    if (description.empty())
        return;
    const bool arrived = scanner.eosusbmonitoraction == OS_USBMONITORACTION_ADD;
    if (arrived)
        record.notowner = scanner.eosusbwire != OS_USBWIRE_USB && BelongsToAnother(record, scanner);
    if (record.notowner)
        return;
    const std::string device = Tagged("device", description);
    SendDocument(record, arrived ? DocumentOf(record, "connected", PanelGraphics() + device)
                                 : DocumentOf(record, "disconnected", device));
    TellTransport(record, arrived ? OS_USBCONNECTIONCHANGE_BACK : OS_USBCONNECTIONCHANGE_GONE);
}

bool IsEventOfThisProcess(const std::string& stamp)
{
    const EventAge age(stamp, OS_CFGTAG_FORCEBUTTONEVENTGRACEPERIOD);
    OsLogDebug("event>>> timestamp=%lld grace=%d process=%lld", age.event, age.window, age.process);
    if (!age.IsOlderThanProcess())
        return true;
    if (age.ClockWentBack())
        OsLogDebug(
            "event>>> We spotted an event older than our process, but the current time is less than our process start "
            "time, so we're accepting the event...");
    else
        OsLogDebug("eventp>>> We spotted an event older than our process, skipping it...");
    return age.ClockWentBack();
}

// ---- The shared pnp.list ----

bool IsWatched(OsMonitorRecord& record, const char* device)
{
    const EOSUSBWIRE wire = OsUsbWireOf(device);
    OsUsbFind probe = {.eosusbwire = wire ? wire : OS_USBWIRE_USB};
    probe.lVid = OsUsbIdOf(OsUsbElement(device, "vid").c_str());
    probe.lPid = OsUsbIdOf(OsUsbElement(device, "pid").c_str());
    OsUsbGetElement(probe.szSerialNumber, device, "serialnumber");
    return OsDeviceListFind(&record.watched, probe).has_value();
}

void SendSlotDocument(OsMonitorRecord& record, const std::string& event, const std::string& details)
{
    SendDocument(record, "<callback>\n\t" + Tagged("event", event) + "\n\t" + TaggedText("username", record.User().name) +
                             details + "\n</callback>");
}

void SendSlotButton(OsMonitorRecord& record, const char* device)
{
    const EventAge age(OsUsbElement(device, "timestamp"), OS_CFGTAG_FORCEBUTTONTIMESTAMPWINDOW);
    if (age.IsOlderThanProcess() && !age.ClockWentBack()) {
        OsLogDebug(
            "event>>> We spotted an event older than our process, skipping it...curr=%lld process=%lld event=%lld "
            "window=%d",
            age.now, age.process, age.event, age.window);
        return;
    }
    if (age.IsOlderThanProcess())
        OsLogDebug(
            "event>>> We spotted an event older than our process, but the current time is less than our process start "
            "time, so we're accepting the event...curr=%lld process=%lld event=%lld window=%d",
            age.now, age.process, age.event, age.window);
    SendSlotDocument(record, "button", "\t" + Tagged("button", OsUsbElement(device, "buttonnumber")));
    if (record.startsprograms && OsUsbHas(OsCfgSetting(OS_CFGTAG_APPLICATION), "velmond"))
        StartProgramOfButton(record, device, device);
}

void FollowSlot(OsMonitorRecord& record, const std::string& element)
{
    const std::string device = OsUsbElement(element, "device", kFollowDeviceSize);
    if (device.empty() || !IsWatched(record, device.c_str()))
        return;
    const std::string details = "\n\t" + Tagged("device", "\n\t\t" + device);
    const std::string change = OsUsbElement(device, "pnp");
    if (change == "removed") {
        SendSlotDocument(record, "disconnected", details);
        record.DeleteCacheOf(device.c_str());
    } else if (change == "added") {
        SendSlotDocument(record, "connected", details);
        const OsMonitorUser user = record.User();
        if (!record.caches.New(/*spawn=*/true, /*elect=*/false, element.c_str(), user.loggedin.c_str(),
                               user.sessionid.c_str(), user.name.c_str(), nullptr, nullptr))
            OsLogError("usbpnp>>> New failed, skipping this item...<%s>", COsString::StrRedactFilterFile(device.c_str()));
        else if (OsUsbHas(device, "<events>"))
            SendSlotButton(record, device.c_str());
    } else if (change == "events") {
        SendSlotButton(record, device.c_str());
    }
}

}  // namespace

void COsMonitor::MonitorNewPnpListSetCallback(EOSSTS (*function)(void*), void* argument, COsUsb* owner)
{
    OS_FORWARD(m_record);
    const std::lock_guard lock(m_record->fieldslock);
    m_record->pipe = {function, argument, owner};
}

EOSSTS COsMonitor::MonitorNewPnpListRegistercallbackLaunchpad(void* monitor, const char* event)
{
    return static_cast<COsMonitor*>(monitor)->MonitorNewPnpListRegistercallback(event);
}

EOSSTS COsMonitor::MonitorNewPnpListRegistercallback(const char* event)
{
    OS_FORWARD(m_record, OS_STS_FAIL);
    const std::lock_guard lock(m_record->callbacklock);
    if (m_record->stopping)
        return OS_STS_FAIL;
    if (event)
        FollowEvent(event);
    else
        FollowDevices();
    return OS_STS_SUCCESS;
}

void COsMonitor::FollowDevices()
{
    AskToUnregister(*m_record);
    const OsMonitorOwned<COsDeviceList> changes(m_record->follower ? m_record->follower->Poll() : nullptr);
    if (!changes)
        return;
    ReadUserName(*m_record);
    for (const OsUsbFind& scanner : changes->Entries())
        SendChange(*m_record, scanner);
}

void COsMonitor::FollowEvent(const char* event)
{
    OsMonitorRecord& record = *m_record;
    if (!*event) {
        OsLogDebug("event>>> event triggered, but no data");
        return;
    }
    if (record.notowner) {
        OsLogDebug("event>>> disabled (not owner)");
        return;
    }
    const std::string list = OsUsbReadList(OsCfgPath(OS_PATH_WRITEABLE_FILE_VELMOND_MODELDIR_PNPLIST), kFollowListMs);
    if (list.size() < kFollowListWithScanner) {
        OsLogDebug("event>>> discarded (empty pnp.list file)");
        return;
    }
    COsJson json;
    if (uint32_t position = 0; !json.Load(event, &position)) {
        OsLogError("event>>> Load event JSON failed...%d <%s>", static_cast<int>(position), event);
        return;
    }
    const std::string username = OsJsonText(json, "username", kOsMonitorUserNameSize);
    const std::string owner = OsJsonText(json, "owner", 512);
    const std::string source = OsCfgLower(OsMonitorJson(json, "Source", 64));
    const std::string what = OsCfgLower(OsMonitorJson(json, "Event", 64));
    if (IsMarkup(source) || IsMarkup(what) || EndsCdata(username) || EndsCdata(owner)) {
        OsLogError("event>>> discarded (markup in the event)...<%s>", event);
        return;
    }
    record.SetUserName(username);

    if (what == "monitoring") {
        record.monitoringsent = true;
    } else {
        EventSendMonitoring();
        if (!IsEventOfThisProcess(OsMonitorJson(json, "timestamp", 64)))
            return;
    }
    if (atoi(what.c_str()) == 0) {
        SendDocument(record, DocumentOf(record, what, source.empty() ? "" : Tagged("source", source)));
        return;
    }
    const std::string button =
        DocumentOf(record, "button", TaggedText("owner", owner) + Tagged("source", source) + Tagged("button", what));
    SendDocument(record, button);
    if (!record.startsprograms || !OsIsServiceProgram())
        return;
    // Written anew, because the list has the service's process id in front of the product id.
    if (COsDeviceList listed; listed.Load(/*all=*/true, list.c_str()) == OS_STS_SUCCESS && !listed.LinkIsEmpty())
        StartProgramOfButton(record, DescriptionOf(listed.Entries().front()).c_str(), button.c_str());
}

EOSSTS COsMonitor::MonitorPnpListRegistercallbackLaunchpad(void* watch)
{
    COsFile* const file = static_cast<COsFile*>(watch);
    bool starting = false;
    void* monitor = nullptr;
    file->MonitorGetInfo(&starting, nullptr, 0, nullptr, nullptr, &monitor, nullptr);
    return starting || !monitor ? OS_STS_SUCCESS : static_cast<COsMonitor*>(monitor)->MonitorPnpListRegistercallback(file);
}

EOSSTS COsMonitor::MonitorPnpListRegistercallback(COsFile*)
{
    OS_FORWARD(m_record, OS_STS_FAIL);
    const std::lock_guard lock(m_record->callbacklock);
    if (m_record->stopping || !m_record->legacyfollower)
        return OS_STS_FAIL;
    std::string changes(COsUsbPnpList::kPollSize + 1, '\0');
    if (m_record->legacyfollower->Poll(changes.data(), COsUsbPnpList::kPollSize, /*force=*/true, /*quiet=*/false)) {
        OsLogError("usbpnp>>> OsMemAlloc failed...");
        return OS_STS_FAIL;
    }
    for (const std::string_view element : OsUsbElements(changes.c_str(), "device"))
        FollowSlot(*m_record, std::string(element));
    return OS_STS_SUCCESS;
}
