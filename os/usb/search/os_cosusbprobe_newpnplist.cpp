// Finds the scanner through the model's own list file and completes the records with what the USB
// bus shows. ReadOnline turns the file into m_online, ChooseByKind copies the fitting record to
// m_probed, and for an adf the probe may go on to add a flatbed and match the bus. The text of a
// list is rewritten between the groups "models" and "flatbed" to steer which entries count as the
// model. Online later reads the file again and compares it with m_first, which a successful read
// during Probe has set.
#define OS_UNIT "os_cosusb"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <span>

#include "os/config/os_coscfg_ask.h"
#include "os/config/os_coscfg_models.h"
#include "os/config/os_coscfg_text.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/core/threads/os_costhread.h"
#include "os/usb/os_cosusb.h"
#include "os/usb/os_usbtext.h"
#include "os/usb/search/os_cosusbprobestrategy.h"

namespace {

// How long the lock of a list file is waited for.
constexpr int kNewListProbeMs = 10000;
constexpr int kNewListFlatbedMs = 3000;
constexpr int kNewListShortMs = 1000;
constexpr int kNewListOnlineReads = 3;
constexpr int kNewListOnlinePauseMs = 500;

constexpr std::string_view kNewListModels = "<group>models</group>";
constexpr std::string_view kNewListFlatbeds = "<group>flatbed</group>";

// In the service program a probe reads the list once, joins the flatbed while reading and goes to
// the bus whatever the wire is. Elsewhere it may retry, and it adds the paired flatbed afterwards.
bool NewListIsInService()
{
    return COsString::StrIstr(OsCfgSetting(OS_CFGTAG_APPLICATION), "velmond");
}

bool NewListIsAdf(const OsUsbFind& record)
{
    return std::string_view(record.szDeviceType).starts_with("adf");
}

bool NewListIsFlatbed(const OsUsbFind& record)
{
    return std::string_view(record.szDeviceType).starts_with("flatbed");
}

// The service program also serves the buttons of the scanner's flatbed: its devices join the list. False without such a one.
bool NewListMergeFlatbed(std::string& text)
{
    constexpr std::string_view kStart = "<devicelist>";
    if (!NewListIsInService() || OsUsbHas(OsCfgSetting(OS_CFGTAG_MAINPROGRAM), "driverquarn"))
        return false;
    // The way to the flatbed has two steps: the pairing file in the scanner's folder names a
    // modeldir, and the list in that directory describes the flatbed.
    const std::string pairing = OsUsbReadList(
        OsUsbModelPath(OS_PATH_WRITEABLE_FILE_VELMOND_XMODELDIRX_PNPLIST_FLATBED, OsUsbElement(text, "folder")),
        kNewListShortMs);
    const std::string flatbed =
        OsUsbReadList(OsUsbModelPath(OS_PATH_WRITEABLE_FILE_VELMOND_XMODELDIRX_PNPLIST, OsUsbElement(pairing, "modeldir")),
                      kNewListShortMs);
    const size_t end = text.rfind(kOsUsbListEnd);
    const size_t start = flatbed.find(kStart);
    // The checks come before the text is touched, so a result of false leaves the list as it was.
    if (end == text.npos || start == flatbed.npos || !OsUsbHas(flatbed, "<folder>") || !OsUsbHas(flatbed, "lld-button"))
        return false;
    // The end of the first list and the start of the second are dropped:
    // <devicelist>A</devicelist> and <devicelist>B</devicelist> become
    // <devicelist>AB</devicelist>. The joined devices get the flatbed group, so that they aren't
    // taken for the model.
    text = text.substr(0, end) + OsCfgReplaceAll(flatbed.substr(start + kStart.size()), kNewListModels, kNewListFlatbeds);
    return true;
}

// Of the devices that have the record's ids, the only one, or the one with its serial number.
void NewListAssignDevice(OsUsbInfo& record, const std::vector<OsUsbBusDevice>& devices)
{
    const auto alike = [&](const OsUsbBusDevice& device) { return device.vid == record.lVid && device.pid == record.lPid; };
    // With exactly one device of these ids the serial number isn't compared, so one whose number
    // is unknown can still be assigned. With two alike the number decides, and without an equal
    // one the record stays unchanged.
    const bool only = std::ranges::count_if(devices, alike) == 1;
    const auto own = std::ranges::find_if(devices, [&](const OsUsbBusDevice& device) {
        return alike(device) && (only || device.serialnumber == record.szSerialNumber);
    });
    if (record.eosusbwire != OS_USBWIRE_USB || own == devices.end())
        return;
    record.ulOpenusbId = own->openusbid;
    record.plibusbdevice = own->libusbdevice;
}

EOSSTS NewListReadPatiently(const std::string& path, std::string& text)
{
    for (int reads = 1;; ++reads) {
        const EOSSTS status = OsUsbReadList(path, kNewListShortMs, text);
        // Only a busy or failed read is repeated. Three reads that each wait 1000 ms for the lock,
        // with two pauses of 500 ms, come to about 4 seconds.
        if ((status != OS_STS_BUSY && status != OS_STS_FAIL) || reads == kNewListOnlineReads)
            return status;
        COsTime::Sleep(kNewListOnlinePauseMs, OS_UNIT, __LINE__);
    }
}

}  // namespace

COsUsbProbeNewPnpList::COsUsbProbeNewPnpList(const char* path, COsUsb* transport)
    : COsUsbProbeStrategy(transport), m_path(path)
{
    // Whatever isn't an adf by its configuration counts as a flatbed. Without a configuration
    // m_kind keeps its initial value, and ChooseByKind looks for an adf only if that is Kind::Adf.
    const std::string config = OsUsbModelConfig(OsUsbModelOfList(m_path));
    if (config.empty())
        OsLogError("failed to figure out if the deevice is an adf or a flatbed...<%s>", path);
    else
        m_kind = OsUsbHas(config, "<devicetype>adf</devicetype>") ? Kind::Adf : Kind::Flatbed;
}

EOSSTS COsUsbProbeNewPnpList::Simulate()
{
    OsLogDebug("usbpnp>>> probe simulating...");
    OsUsbInfo record{};
    MarkFound(record);
    // The model that is asked for goes first, then the scanner of an earlier probe. With neither,
    // the record stays blank but for the values set around this step.
    if (const OsUsbInfo* const model = SimulatedModel(/*usbonly=*/false))
        COsDeviceList::Update(&record, model);
    else if (m_probed.eosusbwire)
        record = m_probed;
    record.eosusbconnection = OS_USBCONNECTION_CONNECTED;
    // Just the leading part of the table counts here, so its order matters. Folders in that part
    // keep the serial number that the record already has, and others get a simulated one.
    const auto older = std::span(kOsCfgWithoutConstants).first(kOsCfgWithoutSimulatedSerialNumber);
    if (!std::ranges::count(older, std::string_view(record.szFolder)))
        COsString::SStrCpy(record.szSerialNumber, sizeof record.szSerialNumber,
                           COsUsb::SimulateSerialNumber(/*adf=*/true, /*defaults=*/false));
    OfferSimulated(record);
    return OS_STS_SUCCESS;
}

bool COsUsbProbeNewPnpList::IsOther(const OsUsbFind& entry, std::string_view serialnumber)
{
    // A setting other than zero turns the comparison off, and then no entry is refused for its
    // serial number.
    return !OsCfgNumber(OS_CFGTAG_FORCEUSBSKIPSERIALNUMBERLOCK) &&
           OsUsbSerialNumbersDiffer(entry.szSerialNumber, serialnumber);
}

// One try at the list file. OS_STS_ENDOFLIST when it has no registered device.
EOSSTS COsUsbProbeNewPnpList::ReadOnline()
{
    std::string text;
    if (const EOSSTS status = OsUsbReadList(m_path, kNewListProbeMs, text)) {
        OsLogError("usbpnp>>> OsFileReadFile failed...%d", status);
        return status;
    }
    // This has to happen before the merge. Done afterwards, it would also turn the joined flatbeds
    // into models.
    text = OsCfgReplaceAll(text, kNewListFlatbeds, kNewListModels);  // to its own driver a flatbed is the model
    const bool merged = NewListMergeFlatbed(text);
    COsDeviceList listed;
    if (listed.Load(/*all=*/false, text.c_str()) != OS_STS_SUCCESS) {
        OsLogError("usbpnp>>> Load failed...");
        return OS_STS_FAIL;
    }
    if (listed.LinkIsEmpty())
        OsLogDebug("usbpnp>>> LinkIsEmpty is true...");

    for (OsUsbFind& entry : listed.Entries()) {
        // In a merged list, entries outside the models group pass as well, or the flatbeds that
        // were just joined would be lost again.
        if ((!merged && !OsUsbIsModel(entry)) || IsOther(entry, m_wanted))
            continue;
        // The entry found belongs to m_registered, so its text is copied before LinkUnlock. After
        // that the pointer is only tested for null. The unlock runs whether or not something was
        // found.
        const OsUsbFind* const registered = m_registered.FindAndLock(__func__, OS_UNIT, __LINE__, &entry);
        if (registered && !entry.szFlatbedIntegrated[0])
            strcpy(entry.szFlatbedIntegrated, registered->szFlatbedIntegrated);
        m_registered.LinkUnlock();
        if (registered)
            m_online.Append({entry, OS_USBSTATE_FOUND});
    }
    if (!m_online.Size())
        return OS_STS_ENDOFLIST;
    // This is the first entry kept from the file, not necessarily the one that ChooseByKind picks.
    // Its wire decides in Probe about the bus, and Online checks later entries against it.
    m_first = *m_online.begin();
    return OS_STS_SUCCESS;
}

bool COsUsbProbeNewPnpList::ChooseByKind()
{
    const auto fits = m_kind == Kind::Adf ? NewListIsAdf : NewListIsFlatbed;
    // Probe calls this on the list entries and again after the bus was matched, so that m_probed
    // also gets the device handles assigned in between. Without a fitting record m_probed keeps
    // its former value.
    const OsUsbInfo* const chosen =
        m_online.FindIf([&](const OsUsbInfo& record) { return OsUsbIsModel(record) && fits(record); });
    if (chosen)
        m_probed = *chosen;
    return chosen;
}

// The first device of a flatbed's own list; it takes the place of a flatbed that is already there.
void COsUsbProbeNewPnpList::AddFlatbed(const std::string& list)
{
    COsDeviceList flatbeds;
    // In its own list the flatbed is the model. Here it must not compete with the scanner, so its
    // group is changed before loading.
    if (flatbeds.Load(/*all=*/false, OsCfgReplaceAll(list, kNewListModels, kNewListFlatbeds).c_str()) ||
        flatbeds.LinkIsEmpty()) {
        OsLogError("usbpnp>>> flatbed, Load failed...");
        return;
    }
    const OsUsbInfo flatbed{flatbeds.Entries().front(), OS_USBSTATE_FOUND};
    // Since a flatbed already there is overwritten, the accessory that Probe adds later wins over
    // the paired one.
    if (OsUsbInfo* const former = m_online.FindIf(NewListIsFlatbed))
        *former = flatbed;
    else
        m_online.Append(flatbed);
}

// The one that the service program has paired with the scanner, as long as that program runs.
void COsUsbProbeNewPnpList::AddPairedFlatbed()
{
    const auto read = [](const std::string& path) {
        std::string text;
        if (OsUsbReadList(path, kNewListFlatbedMs, text) != OS_STS_SUCCESS)
            OsLogError("usbpnp>> flatbed, failed to read...<%s>", path.c_str());
        else if (text.empty())
            OsLogError("usbpnp>> flatbed, no data in the file...<%s>", path.c_str());
        return text;
    };
    const std::string path = OsUsbModelPath(OS_PATH_WRITEABLE_FILE_VELMOND_XMODELDIRX_PNPLIST_FLATBED, m_first.szFolder);
    // A scanner without a pairing file is an ordinary case, so it ends here, before a read that
    // would log an error.
    if (path.empty() || !COsFile::Exists(path.c_str()))
        return;
    const std::string pairing = read(path);
    // A failed read gives an empty text, and strtoul makes 0 of a missing or unreadable number.
    // Both end here, as does a pairing left behind by a program that no longer runs.
    const unsigned long service = strtoul(OsUsbElement(pairing, "pid").c_str(), nullptr, 10);
    if (!service || !COsThread::IsProcessRunning(service))
        return;
    const std::string list =
        read(OsUsbModelPath(OS_PATH_WRITEABLE_FILE_VELMOND_XMODELDIRX_PNPLIST, OsUsbElement(pairing, "modeldir")));
    if (OsUsbHas(list, "<device>"))
        AddFlatbed(list);
}

// One that the scanner's configuration names, and that is present.
void COsUsbProbeNewPnpList::AddAccessory()
{
    const OsUsbInfo* const scanner = m_online.FindIf(NewListIsAdf);
    const std::optional<OsUsbFlatbed> flatbed = OsUsbPresentFlatbed(scanner ? OsUsbModelConfig(scanner->szFolder) : "");
    // An integrated flatbed gets no record of its own.
    if (!flatbed || flatbed->integrated)
        return;
    OsLogDebug("usbpnp>>> using flatbed...");
    AddFlatbed(flatbed->list);
}

// Adds what is on the bus, and gives the records from the list files their devices.
EOSSTS COsUsbProbeNewPnpList::MatchBus()
{
    OsLogAt(OS_LOG_DEVICEIO, "usbpnp>>> openusb section...");
    // Records added during the walk go behind those from the files. With two listed and three
    // found, only the first two are given devices afterwards, so nothing may reorder m_online
    // before that.
    const size_t listed = m_online.Size();
    std::vector<OsUsbBusDevice> matched;
    const EOSSTS status = WalkBus([&](OsUsbBusDevice& device) {
        const size_t before = m_online.Size();
        // The loop works on a copy, because the serial number is overwritten with that of the
        // device on the bus, or with a placeholder when USB gives none.
        for (OsUsbInfo model : m_filter) {
            if (!model.lVid)
                break;
            if (!Matches(model, device))
                continue;
            const std::string& serialnumber = SerialNumberOf(device);
            COsString::SStrCpy(model.szSerialNumber, sizeof model.szSerialNumber,
                               device.libusbdevice && !serialnumber.empty() ? serialnumber.c_str() : kOsUsbNoSerialNumber);
            AddBusDevice(model, device);
        }
        // An unchanged size means that no model took the device. The transport isn't told of it,
        // and it is no candidate for the listed records.
        if (m_online.Size() == before)
            return;
        matched.push_back(device);
        TellTransport(device);
    });
    for (OsUsbInfo& record : std::span(m_online.begin(), listed))
        NewListAssignDevice(record, matched);
    return status;
}

void COsUsbProbeNewPnpList::TellTransport(const OsUsbBusDevice& device)
{
    if (!m_transport)
        return;
    // The transport gets either the libusb device or the OpenUSB id, depending on which library
    // found it.
    if (device.libusbdevice) {
        OsLogDebug("usbpnp>>> online=%zu plibusbdevice=%p", m_online.Size(), static_cast<void*>(device.libusbdevice));
        m_transport->SetLibusbDevice(reinterpret_cast<unsigned long>(device.libusbdevice));
    } else {
        OsLogDebug("usbpnp>>> online=%zu openusbdevidt=%lu", m_online.Size(), device.openusbid);
        m_transport->SetOpenusbdevidt(device.openusbid);
    }
}

// The service program may be about to write the list. Its own channels open a scanner only afterwards.
bool COsUsbProbeNewPnpList::AwaitOnline()
{
    // A setting of 3 means up to three reads with two sleeps between them. A read that didn't
    // succeed has added nothing to m_online, so the next try starts from an empty list.
    const int tries = NewListIsInService() ? 1 : OsCfgNumber(OS_CFGTAG_FORCEPROBERETRIES);
    for (int tried = 0; tried < tries; ++tried) {
        if (tried)
            COsTime::Sleep(OsCfgNumber(OS_CFGTAG_FORCEPROBESLEEP), OS_UNIT, __LINE__);
        const EOSSTS read = ReadOnline();
        if (read == OS_STS_SUCCESS)
            return true;
        if (read == OS_STS_BUSY)
            break;  // somebody keeps it locked: that was waited for
    }
    OsLogError("usbpnp>>> failed to find a device in the 'models' group...");
    return false;
}

EOSSTS COsUsbProbeNewPnpList::Probe()
{
    OsLogDebug("usbpnp>>> probe COsUsbProbeNewPnpList::Probe() enter");
    if (IsSimulation())
        return Simulate();
    m_online.Clear();
    // To the caller, a list that stayed locked or couldn't be read looks the same as one without a
    // device.
    if (!AwaitOnline())
        return OS_STS_ENDOFLIST;
    if (!ChooseByKind()) {
        OsLogDebug("usbpnp>>> probe exit (end of list)...");
        return OS_STS_ENDOFLIST;
    }
    OsLogDebug("usbpnp>>> probe: <%d:%x> <%s> <%04x:%04x> <%s> <%s> <%s> <%s>", m_probed.eosusbwire, m_probed.eosusbversion,
               m_probed.szModelName, m_probed.lVid, m_probed.lPid, m_probed.szDeviceFileName, m_probed.szSerialNumber,
               m_probed.szLockPortIn, m_probed.szLockPortOut);
    // For a flatbed the list entry is enough: no further flatbed is added and the bus isn't
    // searched.
    if (m_kind == Kind::Flatbed) {
        OsLogDebug("usbpnp>>> probe exit flatbed (success)...");
        return OS_STS_SUCCESS;
    }

    const bool service = NewListIsInService();
    // The service program has already joined its flatbed in ReadOnline.
    if (!service)
        AddPairedFlatbed();
    if (service || m_first.eosusbwire == OS_USBWIRE_USB) {
        AddAccessory();
        // A scanner on the network needs no USB library.
        if (MatchBus() != OS_STS_SUCCESS && m_probed.eosusbwire == OS_USBWIRE_USB)
            return OS_STS_FAIL;
        // Sorting has to wait until MatchBus is done, since that relies on the listed records
        // standing at the front. The choice is then repeated on the completed records.
        m_online.PutModelsFirst();
        if (!ChooseByKind() && !ChooseFirstModel())
            LogOutOfRange();
    }
    OsLogDebug("usbpnp>>> probe exit (success)...");
    return OS_STS_SUCCESS;
}

// A list that can't be read, or that a full disk or a killed writer has cut off, tells nothing new.
bool COsUsbProbeNewPnpList::Online(OsUsbFind* out, COsFile*)
{
    if (IsSimulation())
        return true;
    std::string text;
    // TakeOnline empties m_online, so the text must be readable, reach its end mark and load
    // before it is called. Otherwise the last known state is the answer.
    if (COsDeviceList listed; NewListReadPatiently(m_path, text) == OS_STS_SUCCESS && OsUsbHas(text, kOsUsbListEnd) &&
                              listed.Load(/*all=*/false, text.c_str()) == OS_STS_SUCCESS)
        TakeOnline(listed);
    // When nothing is online, the caller's record is left untouched.
    if (out && m_online.Size())
        *out = *m_online.begin();
    return m_online.Size();
}

void COsUsbProbeNewPnpList::TakeOnline(COsDeviceList& listed)
{
    // The copy is needed because the handles from the USB library exist only in the old records,
    // which the next line drops.
    const std::vector<OsUsbInfo> previous(m_online.begin(), m_online.end());
    m_online.Clear();
    for (const OsUsbFind& entry : listed.Entries()) {
        if (IsOther(entry, m_first.szSerialNumber) || !OsUsbIsInRange(entry.szSerialNumber, m_first))
            continue;
        // What the USB library knows of the device stays.
        const auto known = std::ranges::find(previous, entry.eosusbwire, &OsUsbInfo::eosusbwire);
        // The old record is looked up by wire alone. Assigning the entry then replaces just the
        // OsUsbFind part, so the members that OsUsbInfo adds, such as plibusbdevice, survive.
        OsUsbInfo record = known == previous.end() ? OsUsbInfo{} : *known;
        static_cast<OsUsbFind&>(record) = entry;
        m_online.Append(record);
    }
}
