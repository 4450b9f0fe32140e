#define OS_UNIT "os_cosusbmonitor"

#include "os/monitor/os_cosusbmonitor.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <cstring>

#include "os/config/os_coscfg_text.h"
#include "os/core/text/os_cosstring.h"
#include "os/usb/search/os_cosusbenum.h"

namespace {

constexpr auto kUdevListenWait = std::chrono::seconds(2);
constexpr int kUdevEndMs = 100;
constexpr int kUdevPauseMs = 1000;  // before it is started again; doubled as long as it doesn't come to listen
constexpr int kUdevLongestPauseMs = 60000;
constexpr size_t kUdevLineLength = 1024;
constexpr size_t kUdevAnyLine = 65536 + 1;  // other devices have longer lines, which must not end the watch
constexpr size_t kUdevUsbBlockEnd = 3;      // a line of at most so many characters ends an event
constexpr size_t kUdevNicBlockEnd = 2;
constexpr size_t kUdevDevices = 128;

// The rest of a line that begins with the key, without its line end.
std::optional<std::string> UdevValue(std::string_view line, std::string_view key)
{
    if (!line.starts_with(key))
        return std::nullopt;
    line.remove_prefix(key.size());
    return std::string(line.substr(0, line.find_first_of("\r\n")));
}

template <size_t Size>
void UdevCopy(char (&field)[Size], const std::string& value)
{
    COsString::SStrCpy(field, Size, value.c_str());
}

void TakeUsbProperty(OsUsbFind& event, std::string_view line)
{
    if (const auto product = UdevValue(line, "PRODUCT=")) {
        event.lVid = OsUsbIdOf(product->c_str());
        if (const char* const slash = strchr(product->c_str(), '/'))
            event.lPid = OsUsbIdOf(slash + 1);
    } else if (const auto vendor = UdevValue(line, "ID_VENDOR_ID=")) {
        event.lVid = OsUsbIdOf(vendor->c_str());
    } else if (const auto model = UdevValue(line, "ID_MODEL_ID=")) {
        event.lPid = OsUsbIdOf(model->c_str());
    } else if (const auto revision = UdevValue(line, "ID_REVISION=")) {
        event.lRev = OsUsbIdOf(revision->c_str());
    } else if (const auto serial = UdevValue(line, "ID_SERIAL_SHORT=")) {
        UdevCopy(event.szSerialNumber, *serial);
        UdevCopy(event.szUsbSerialNumber, *serial);
    } else if (line.starts_with("DEVTYPE=usb_device")) {
        event.blUsbDevice = true;
    }
}

void TakeNicProperty(OsUsbFind& event, std::string_view line)
{
    if (const auto model = UdevValue(line, "ID_MODEL_FROM_DATABASE=")) {
        UdevCopy(event.szNicDescription, *model);
    } else if (const auto maker = UdevValue(line, "ID_OUI_FROM_DATABASE="); maker && !*event.szNicDescription) {
        UdevCopy(event.szNicDescription, *maker);
    } else if (const auto name = UdevValue(line, "INTERFACE=")) {
        UdevCopy(event.szNicFriendlyName, *name);
        if (OsCfgStartsWith(*name, "eth"))
            event.eosusbwire = OS_USBWIRE_ETHER;
        else if (OsCfgStartsWith(*name, "wlan"))
            event.eosusbwire = OS_USBWIRE_WIFI;
    } else if (const auto mac = UdevValue(line, "ID_NET_NAME_MAC=")) {
        UdevCopy(event.szNicGuid, *mac);
    } else if (const auto index = UdevValue(line, "IFINDEX=")) {
        event.u32AdapterIndex = static_cast<uint32_t>(atoi(index->c_str()));
    }
}

EOSUSBMONITORACTION UdevAction(std::string_view header, const char* arrival)
{
    if (OsUsbHas(header, arrival))
        return OS_USBMONITORACTION_ADD;
    return OsUsbHas(header, " remove ") ? OS_USBMONITORACTION_REMOVE : OS_USBMONITORACTION_NONE;
}

bool UdevIsSameModel(const OsUsbFind& one, const OsUsbFind& other)
{
    return one.lVid == other.lVid && one.lPid == other.lPid;
}

bool UdevIsSameScanner(const OsUsbFind& one, const OsUsbFind& other)
{
    return UdevIsSameModel(one, other) && !OsUsbSerialNumbersDiffer(one.szSerialNumber, other.szSerialNumber);
}

std::vector<OsUsbFind> UsbDevicesOfMachine()
{
    std::vector<OsUsbFind> devices;
    COsUsbEnum all;
    all.UpdateList();
    for (const OsUsbFind* device = all.GetFirst(__func__, OS_UNIT, __LINE__); device && devices.size() < kUdevDevices;
         device = all.GetNext())
        devices.push_back(*device);
    return devices;
}

void WriteUsbList(COsDeviceList* attached)
{
    COsDeviceList::UpdateFile("usb.list", attached, /*filter=*/nullptr, /*resolver=*/nullptr, /*other=*/nullptr,
                              /*keepipv4=*/false, /*skipstatic=*/false, OS_UNIT, __LINE__);
}

}  // namespace

bool COsLinuxUdevadm::MonitorStart(EOSUSBWIRE wire, COsDeviceList* attached, OsUsbEventCallback callback, void* context)
{
    m_attached = attached;
    m_callback = callback;
    m_context = context;
    m_started = !StartChild();
    if (!m_started && m_reader.Start("MonitorUdevadmUsb", MonitorUdevadmUsbLaunchpad, this) != OS_STS_SUCCESS) {
        OsLogSerious("Start failed...");
        return false;
    }

    // Once udevadm listens, a scanner is either among those attached now or among its events.
    std::unique_lock lock(m_reporting);
    m_listening.wait_for(lock, kUdevListenWait, [this] { return m_started; });
    m_started = true;
    if (wire == OS_USBWIRE_USB && !ReportAttached())
        return false;
    OsLogDebug("MonitorStart: exit");
    return true;
}

bool COsLinuxUdevadm::StartChild()
{
    const char* const udevadm = COsFile::Exists("/usr/bin/udevadm") ? "/usr/bin/udevadm" : "/sbin/udevadm";
    if (!COsFile::Exists(udevadm)) {
        OsLogError("MonitorUdevadmUsb: udevadm not found...");
        return false;
    }
    OsLogDebug("MonitorUdevadmUsb: using <%s>", udevadm);
    if (m_child.Spawn(OS_SPAWNFLAGS_STDIO, "/usr/bin/stdbuf", "/usr/bin/stdbuf", "-oL", "-eL", udevadm, "monitor", "--udev",
                      "--property", nullptr) != OS_STS_SUCCESS) {
        OsLogError("MonitorUdevadmUsb: Spawn failed...");
        return false;
    }
    return true;
}

void COsLinuxUdevadm::MonitorStop()
{
    // The command comes first: the reader looks at it after each start of a child, whose reads the cancel may have missed.
    m_reader.SetCommand(OS_THREADCMD_HALT, /*wake=*/true);
    m_child.SpawnReadCancel();
    m_reader.Stop(false, COsThread::kStopMs);
    m_child.SpawnStop(0);
    m_child.SpawnWait(kUdevEndMs);
}

// The first attached device of each model.
bool COsLinuxUdevadm::ReportAttached()
{
    COsDeviceList* const models = m_posdevicelistDeviceConfig;
    if (!models) {
        OsLogError("m_posdevicelistDeviceConfig not initialized...");
        return false;
    }
    const std::vector<OsUsbFind> devices = UsbDevicesOfMachine();
    std::vector<OsUsbFind> scanners;
    for (OsUsbFind& model : OsDeviceListItems(*models, __func__, OS_UNIT, __LINE__)) {
        const auto device =
            std::ranges::find_if(devices, [&model](const OsUsbFind& one) { return UdevIsSameModel(one, model); });
        if (model.eosusbwire != OS_USBWIRE_USB || device == devices.end())
            continue;
        UdevCopy(model.szSerialNumber, device->szSerialNumber);
        scanners.push_back(model);
    }

    for (OsUsbFind device : devices) {
        device.eosusbmonitoraction = OS_USBMONITORACTION_ADD;
        CompleteFromModel(device);  // notes the others of a model
    }

    for (OsUsbFind& scanner : scanners) {
        scanner.eosusbmonitoraction = OS_USBMONITORACTION_ADD;
        if (Track(scanner))
            m_callback(&scanner, m_context);
    }
    OsLogDebug("usbpnp>>> COsLinuxUdevadm::MonitorStart: updating usb.list...");
    WriteUsbList(m_attached);
    return true;
}

// Brings the attached list up to an event. False for the arrival of a scanner that is there already, as one is that came
// between udevadm's start and the first look.
bool COsLinuxUdevadm::Track(const OsUsbFind& event)
{
    const bool known = OsDeviceListFind(m_attached, event).has_value();
    if (event.eosusbmonitoraction == OS_USBMONITORACTION_ADD) {
        if (!known)
            m_attached->LinkCreate(&event);
        return !known;
    }
    if (known)
        m_attached->LinkRemove(&event, /*lock=*/true);
    return true;
}

void* COsLinuxUdevadm::MonitorUdevadmUsbLaunchpad(void* thread)
{
    static_cast<COsLinuxUdevadm*>(static_cast<COsThread*>(thread)->GetArg())->MonitorUdevadmUsb();
    return nullptr;
}

void COsLinuxUdevadm::MonitorUdevadmUsb()
{
    OsLogDebug("MonitorUdevadmUsb: enter");
    // udevadm ends when somebody kills it, or while an update of the system replaces it.
    for (int pause = kUdevPauseMs; Runs(); StartChild()) {
        pause = ReadEvents() ? kUdevPauseMs : std::min(2 * pause, kUdevLongestPauseMs);
        m_child.SpawnStop(0);
        m_child.SpawnWait(kUdevEndMs);
        if (!Runs())
            break;
        OsLogError("MonitorUdevadmUsb: udevadm has ended, starting it again in %d ms...", pause);
        m_reader.WaitForEvent(pause, OS_UNIT, __LINE__);
        if (!Runs())
            break;
    }
    OsLogDebug("MonitorUdevadmUsb: exit");
}

// Until the child ends, or the watch. False when the child hasn't come to listen.
bool COsLinuxUdevadm::ReadEvents()
{
    std::vector<unsigned char> buffer(kUdevAnyLine);
    const char* const line = reinterpret_cast<const char*>(buffer.data());
    bool listened = false;
    OsUsbFind event = {};
    m_inblock = false;
    for (unsigned long length = 0;
         Runs() && m_child.SpawnReadLine(buffer.data(), buffer.size(), &length, -1) == OS_STS_SUCCESS;) {
        if (length >= kUdevLineLength)
            continue;
        const std::lock_guard lock(m_reporting);
        if (COsString::StrStartsWith(line, "UDEV - ")) {
            listened = true;
            Listening();
        }
        const bool complete = ParseLineUsb(&event, line);
        OsLogDebug("MonitorUdevadmUsb: %d <%s>", complete, line);
        if (!complete)
            continue;
        Report(event);
        event = {};
    }
    if (!listened) {
        const std::lock_guard lock(m_reporting);
        m_started = true;
        m_listening.notify_all();
    }
    return listened;
}

// From now on no event is missed.
void COsLinuxUdevadm::Listening()
{
    if (std::exchange(m_started, true))
        ReportMissed();
    m_listening.notify_all();
}

void COsLinuxUdevadm::Report(OsUsbFind& event)
{
    if (!Track(event))
        return;
    OsLogDebug("usbpnp>>> COsLinuxUdevadm::MonitorUdevadm: updating usb.list...");
    WriteUsbList(m_attached);
    m_callback(&event, m_context);
    if (event.eosusbmonitoraction == OS_USBMONITORACTION_REMOVE)
        if (std::optional<OsUsbFind> next = TakeWaiting(event))
            Report(*next);
}

// What came and went while udevadm didn't listen. The system's list lacks devices without a serial number.
void COsLinuxUdevadm::ReportMissed()
{
    const std::vector<OsUsbFind> devices = UsbDevicesOfMachine();
    const std::vector<OsUsbFind> known = m_attached->Entries();
    m_waiting.clear();  // those that are still there are noted anew
    const auto report = [&](const std::vector<OsUsbFind>& these, const std::vector<OsUsbFind>& those,
                            EOSUSBMONITORACTION action) {
        for (const OsUsbFind& one : these) {
            OsUsbFind event = {.eosusbwire = OS_USBWIRE_USB,
                               .lVid = one.lVid,
                               .lPid = one.lPid,
                               .eosusbmonitoraction = action,
                               .blUsbDevice = true};
            UdevCopy(event.szSerialNumber, one.szSerialNumber);
            UdevCopy(event.szUsbSerialNumber, one.szSerialNumber);
            if (*one.szSerialNumber &&
                std::ranges::none_of(those, [&](const OsUsbFind& other) { return UdevIsSameScanner(one, other); }) &&
                CompleteFromModel(event))
                Report(event);
        }
    };
    report(known, devices, OS_USBMONITORACTION_REMOVE);
    report(devices, known, OS_USBMONITORACTION_ADD);
}

bool COsLinuxUdevadm::ParseLineUsb(OsUsbFind* event, const char* line)
{
    const std::string_view text = line;
    if (text.starts_with("UDEV ")) {
        if (const EOSUSBMONITORACTION action = UdevAction(text, " bind ")) {
            m_inblock = true;
            *event = {.eosusbmonitoraction = action};
        }
        return false;
    }
    if (!m_inblock)
        return false;
    if (text.size() > kUdevUsbBlockEnd) {
        TakeUsbProperty(*event, text);
        return false;
    }
    m_inblock = false;
    if (!event->lVid || !event->lPid || !event->blUsbDevice)
        return false;
    event->eosusbwire = OS_USBWIRE_USB;
    return !m_posdevicelistDeviceConfig || CompleteFromModel(*event);
}

bool COsLinuxUdevadm::CompleteFromModel(OsUsbFind& event)
{
    OsUsbFind* const model = m_posdevicelistDeviceConfig->FindAndLock(__func__, OS_UNIT, __LINE__, &event);
    if (model) {
        COsDeviceList::Update(&event, model);
        // The model's entry was that scanner's since the start; now it matches every one again.
        if (event.eosusbmonitoraction == OS_USBMONITORACTION_REMOVE)
            *model->szSerialNumber = 0;
    }
    m_posdevicelistDeviceConfig->LinkUnlock();
    if (!model)
        NoteWaiting(event);
    return model != nullptr;
}

// The models' list names the scanner that was attached first, and lets no other of its model through until that has gone.
void COsLinuxUdevadm::NoteWaiting(const OsUsbFind& event)
{
    std::erase_if(m_waiting, [&event](const OsUsbFind& one) { return UdevIsSameScanner(one, event); });
    const bool known =
        m_posdevicelistDeviceConfig->FindAndLock(__func__, OS_UNIT, __LINE__, &event, /*loose=*/true, /*idsonly=*/true);
    m_posdevicelistDeviceConfig->LinkUnlock();
    if (known && event.eosusbmonitoraction == OS_USBMONITORACTION_ADD)
        m_waiting.push_back(event);
}

std::optional<OsUsbFind> COsLinuxUdevadm::TakeWaiting(const OsUsbFind& gone)
{
    const auto waiting =
        std::ranges::find_if(m_waiting, [&gone](const OsUsbFind& one) { return UdevIsSameModel(one, gone); });
    if (waiting == m_waiting.end())
        return std::nullopt;
    OsUsbFind next = *waiting;
    m_waiting.erase(waiting);
    next.eosusbmonitoraction = OS_USBMONITORACTION_ADD;
    next.eosusbwire = OS_USBWIRE_USB;
    return CompleteFromModel(next) ? std::optional(next) : std::nullopt;
}

bool COsLinuxUdevadm::ParseLineNic(OsUsbFind* event, const char* line)
{
    const std::string_view text = line;
    if (text.starts_with("UDEV ")) {
        m_inblock = true;
        *event = {.eosusbmonitoraction = UdevAction(text, " add ")};
        return false;
    }
    if (!m_inblock)
        return false;
    if (text.size() > kUdevNicBlockEnd) {
        TakeNicProperty(*event, text);
        return false;
    }
    m_inblock = false;
    return event->eosusbwire != OS_USBWIRE_UNDEFINED;
}

// ---- COsUsbMonitor ----

EOSSTS COsUsbMonitor::MonitorStart(OsUsbEventCallback callback, void* context)
{
    m_callback = callback;
    m_context = context;
    m_reader.reset(OsNew<COsLinuxUdevadm>(m_models));
    if (!m_reader) {
        OsLogError("usbpnp>>> OsMemNew failed...");
        return OS_STS_FAIL;
    }
    if (!m_reader->MonitorStart(OS_USBWIRE_USB, &m_attached, callback, context)) {
        OsLogError("usbpnp>>> MonitorStart failed...");
        return OS_STS_FAIL;
    }
    return OS_STS_SUCCESS;
}

COsDeviceList* COsUsbMonitor::CacheGetSnapshot()
{
    return COsDeviceList::GetSnapshot(&m_attached, nullptr);
}

void COsUsbMonitor::UpdateCache(COsDeviceList* present)
{
    std::vector<OsUsbFind> arrivals;
    m_attached.DeviceFoundClearAll();
    for (const OsUsbFind& device : present->Entries()) {
        OsUsbFind* const known = m_attached.FindAndLock(__func__, OS_UNIT, __LINE__, &device);
        if (known)
            known->blFound = true;
        m_attached.LinkUnlock();
        if (known)
            continue;

        OsUsbFind entry = OsDeviceListFind(m_models, device).value_or(OsUsbFind{});
        COsDeviceList::Update(&entry, &device);
        entry.blFound = true;
        entry.eosusbmonitoraction = OS_USBMONITORACTION_NONE;
        OsLogDebug("usbpnp>>> mdns add usb %04x/%04x rev=%04x sn=%s %s %s", entry.lVid, entry.lPid, entry.lRev,
                   entry.szUsbSerialNumber, entry.szDeviceFriendlyName, entry.szDeviceFileName);
        if (m_attached.LinkCreate(&entry))
            arrivals.push_back(entry);
        else
            OsLogError("LinkCreate failed...");
    }
    m_attached.DeviceFoundRemoveIfNotFound(m_callback, m_context);
    OsLogDebug("usbpnp>>> COsUsbMonitor::UpdateCache: updating usb.list...");
    WriteUsbList(&m_attached);

    for (OsUsbFind& entry : arrivals) {
        entry.eosusbmonitoraction = OS_USBMONITORACTION_ADD;
        if (m_callback)
            m_callback(&entry, m_context);
    }
}
