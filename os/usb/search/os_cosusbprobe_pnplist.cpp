// Follows a scanner through the list that the models share, by way of a reader that reports
// changes. Probe has everything reported afresh, builds records from the entries and chooses one;
// Online then keeps track of it as it changes wires or disappears. m_probed remains the scanner
// that was chosen and decides which entries belong to it, m_current is its latest form, and
// m_announced tells whether it is present. Online builds on all three, so a probe has to come
// first.
#define OS_UNIT "os_cosusb"

#include <cstring>

#include "os/config/os_coscfg_ask.h"
#include "os/config/os_coscfg_text.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/net/os_cosdnsresolver.h"
#include "os/usb/os_usbtext.h"
#include "os/usb/search/os_cosusbprobestrategy.h"

namespace {

constexpr int kSharedSettleMs = 1000;  // so that a burst of writes is read as one change
constexpr int kSharedListMs = 10000;

// What is wrong with the entry; null when it has all that its wire needs.
const char* SharedReadRequired(OsUsbFind& device, std::string_view entry)
{
    // The wire must be set before, as it decides what is required. A WiFi entry needs mdnsname,
    // ssidname and serialnumber, while one with a static address needs ipdns and may lack a serial
    // number. The first fault ends the reading, with the fields before it already filled.
    const EOSUSBWIRE wire = device.eosusbwire;
    if (!OsUsbGetElement(device.szModelName, entry, "model"))
        return "Missing model";
    if (!OsUsbGetElement(device.szDeviceFriendlyName, entry, "devicefriendlyname"))
        return "Missing devicefriendlyname";
    if (!OsUsbGetElement(device.szDeviceType, entry, "devicetype"))
        return "Missing devicetype";
    if (wire == OS_USBWIRE_USB && !OsUsbGetElement(device.szDeviceFileName, entry, "devicefilename"))
        return "Missing devicefilename";
    if ((wire == OS_USBWIRE_ETHER || wire == OS_USBWIRE_WIFI) && !OsUsbGetElement(device.szMdnsName, entry, "mdnsname"))
        return "Missing mdnsname";
    if (wire == OS_USBWIRE_STATICIP && !OsUsbGetElement(device.szIpDns, entry, "ipdns"))
        return "Missing ipdns";
    if (wire == OS_USBWIRE_WIFI && !(device.osusbssidname = OsUsbSsidOf(entry)).szHex[0])
        return "Missing ssidname";
    if (wire != OS_USBWIRE_STATICIP && !OsUsbGetElement(device.szSerialNumber, entry, "serialnumber"))
        return "Missing serialnumber";
    if (!OsUsbGetElement(device.szDirectory, entry, "directory"))
        return "Missing directory";
    // Entries are matched to models by their ids, so one without them would be of no use.
    if (!(device.lVid = OsUsbIdOf(OsUsbElement(entry, "vid").c_str())))
        return "vid is zero";
    if (!(device.lPid = OsUsbIdOf(OsUsbElement(entry, "pid").c_str())))
        return "pid is zero";
    return nullptr;
}

void SharedReadAddress(OsUsbFind& device, std::string_view entry)
{
    OsUsbGetElement(device.szAddress, entry, "ipv4");
    OsUsbGetElement(device.szIpv4, entry, "ipv4");
    OsUsbGetElement(device.szLockPortIn, entry, "lockportin");
    OsUsbGetElement(device.szLockPortOut, entry, "lockportout");
    OsUsbGetElement(device.szEventPortIn, entry, "eventportin");
    // Only a static entry that brings no ipv4 goes on to the name lookup.
    if (device.eosusbwire != OS_USBWIRE_STATICIP || device.szIpv4[0])
        return;
    // The result goes into both address fields. If the name can't be resolved, that is logged and
    // the device is still listed, without an address.
    COsDnsResolver::DnsLookup(device.szIpDns, device.szIpv4, sizeof device.szIpv4);
    strcpy(device.szAddress, device.szIpv4);
    if (!device.szIpv4[0])
        OsLogError("usbpnp>>> unable to resolve...<%s>", COsString::StrRedactIpDns(device.szIpDns));
}

std::optional<OsUsbFind> SharedReadDevice(std::string_view entry, const std::string& document)
{
    const EOSUSBWIRE wire = OsUsbWireOf(entry);
    // An entry that names no wire is treated as USB, and so has to have a devicefilename.
    OsUsbFind device{.eosusbwire = wire ? wire : OS_USBWIRE_USB};
    if (const char* const fault = SharedReadRequired(device, entry)) {
        OsLogError("usbpnp>>> %s...<%s>", fault, COsString::StrRedactFilterFile(document.c_str()));
        return std::nullopt;
    }
    if (device.eosusbwire != OS_USBWIRE_USB)
        SharedReadAddress(device, entry);
    OsUsbGetElement(device.szResourceModelName, entry, "resourcemodelname");
    OsUsbGetElement(device.szResourceDeviceType, entry, "resourcedevicetype");
    OsUsbGetElement(device.szResourceDeviceFileName, entry, "resourcedevicefilename");
    return device;
}

// The wire whose name the entry has; none when it has no name that fits.
EOSUSBWIRE SharedNamedWire(const OsUsbFind& entry)
{
    // A device file name outweighs the wire that the entry states: with both a devicefilename and
    // an mdnsname it counts as USB.
    if (entry.szDeviceFileName[0])
        return OS_USBWIRE_USB;
    if (entry.szMdnsName[0] && (entry.eosusbwire == OS_USBWIRE_ETHER || entry.eosusbwire == OS_USBWIRE_WIFI))
        return entry.eosusbwire;
    return entry.szIpDns[0] ? OS_USBWIRE_STATICIP : OS_USBWIRE_UNDEFINED;
}

std::string SharedNameOn(EOSUSBWIRE wire, const OsUsbFind& entry)
{
    // The text is meant for the log, hence the redacted host name.
    return wire == OS_USBWIRE_USB        ? entry.szDeviceFileName
           : wire == OS_USBWIRE_STATICIP ? COsString::StrRedactIpDns(entry.szIpDns)
                                         : entry.szMdnsName;
}

}  // namespace

EOSSTS COsUsbProbePnpList::Register(const char* devicelist)
{
    COsDeviceList list;
    return LoadFilter(list, devicelist);
}

EOSSTS COsUsbProbePnpList::Poll(std::string& changes)
{
    // The reader writes straight into the string, which therefore gets its full size first and is
    // cut at the first null afterwards. Both callers pass an empty string, so the resize fills it
    // with zeros and strlen finds an end even if nothing was written.
    changes.resize(COsUsbPnpList::kPollSize);
    const EOSSTS status = m_reader.Poll(changes.data(), COsUsbPnpList::kPollSize, /*force=*/true, /*quiet=*/false);
    changes.resize(strlen(changes.c_str()));
    if (status != OS_STS_SUCCESS)
        OsLogError("usbpnp>>> Poll failed...");
    return status;
}

EOSSTS COsUsbProbePnpList::Probe()
{
    if (IsSimulation()) {
        const EOSSTS status = ProbeSimulation(/*usbonly=*/false);
        // Online has no branch for a simulation. It answers from these two members, so they are
        // set just as after a real probe.
        m_announced = status == OS_STS_SUCCESS;
        m_current = m_probed;
        return status;
    }

    // A new reader would tell the same, but closing the old one counts as a write and would wake the monitor.
    m_reader.ForgetReported();
    std::string changes;
    if (const EOSSTS status = Poll(changes))
        return status;
    m_online.Clear();
    for (const std::string_view entry : OsUsbElements(changes, "device")) {
        // A removed device and an entry with a fault both become nullopt and are skipped, so one
        // bad entry doesn't cost the others.
        std::optional<OsUsbFind> device =
            OsUsbElement(entry, "pnp") == "removed" ? std::nullopt : SharedReadDevice(entry, changes);
        if (!device || OsUsbSerialNumbersDiffer(device->szSerialNumber, m_wanted))
            continue;
        const OsUsbInfo* const model = m_filter.FindIf([&](const OsUsbInfo& registered) {
            return registered.eosusbwire == device->eosusbwire && registered.lVid == device->lVid &&
                   registered.lPid == device->lPid;
        });
        // A device that fits no registered model is still added, only without the model's values.
        if (model)
            COsDeviceList::Update(&*device, model);
        m_online.Append({*device});
    }
    // m_announced is renewed on both outcomes, m_current only when a scanner was chosen.
    if (!(m_announced = ChooseFirstModel())) {
        OsLogDebug("usbpnp>>> probe exit...");
        return OS_STS_ENDOFLIST;
    }
    m_current = m_probed;
    return OS_STS_SUCCESS;
}

// USB may not know the serial number that the network announces.
std::vector<OsUsbFind> COsUsbProbePnpList::EntriesOfProbed(COsDeviceList& list) const
{
    const bool anywire = OsCfgNumber(OS_CFGTAG_FORCEONLINEIGNOREWIRE);
    std::vector<OsUsbFind> entries = list.Entries();
    std::erase_if(entries, [&](const OsUsbFind& entry) {
        // The comparison is with m_probed, not m_current, so the identity stays fixed while the
        // scanner moves between wires. If it was probed on USB, a WiFi entry with the same ids
        // counts only while the setting ignores the wire, and then without a look at the serial
        // number.
        if ((!anywire && entry.eosusbwire != m_probed.eosusbwire) || entry.lVid != m_probed.lVid ||
            entry.lPid != m_probed.lPid)
            return true;
        return entry.eosusbwire != OS_USBWIRE_USB && m_probed.eosusbwire != OS_USBWIRE_USB &&
               OsUsbSerialNumbersDiffer(entry.szSerialNumber, m_probed.szSerialNumber);
    });
    return entries;
}

// Moves the scanner to the best wire among the entries, unless the one that it still has is better. The wires' numbers are
// in the order of their worth. False when it stays as it is.
bool COsUsbProbePnpList::Follow(const std::vector<OsUsbFind>& entries, EOSUSBWIRE still, OsUsbFind* out)
{
    // A lower number is better, and without a wire to defend the limit is the highest. If wires
    // numbered 3, 1 and 3 come in that order, the first two are taken and the last is dropped. An
    // equal number passes, so news about the present wire is taken over too.
    EOSUSBWIRE best = still ? still : OS_USBWIRE_LAST;
    OsUsbFind scanner = m_current;
    bool found = false;
    for (OsUsbFind entry : entries) {
        const EOSUSBWIRE wire = SharedNamedWire(entry);
        if (!wire)
            OsLogError("Not sure how we got here...");
        if (!wire || wire > best)
            continue;
        if (const std::string from = SharedNameOn(wire, m_current), to = SharedNameOn(wire, entry); from != to)
            OsLogDebug("usbpnp>>> changing device: %s --> %s", from.c_str(), to.c_str());
        // The loop has its own copy of the entry, and clearing the action there keeps it out of
        // m_current.
        entry.eosusbmonitoraction = OS_USBMONITORACTION_NONE;
        COsDeviceList::Update(&scanner, &entry);
        best = wire;
        found = true;
    }
    // Up to here only the local copy has changed, so m_current and the caller's record stay as
    // they were.
    if (!found)
        return false;
    m_announced = true;
    m_current = scanner;
    if (out)
        *out = scanner;
    return true;
}

// A list that is damaged or can't be read tells nothing new.
bool COsUsbProbePnpList::OnlineAsBefore(OsUsbFind* out) const
{
    // A scanner that is gone gives an empty record, so the caller doesn't go on with old data.
    if (out)
        *out = m_announced ? m_current : OsUsbFind{};
    return m_announced;
}

// The file tells all that is present.
bool COsUsbProbePnpList::OnlineInModelList(const char* path, OsUsbFind* out)
{
    std::string text;
    if (const EOSSTS status = OsUsbReadList(path, kSharedListMs, text)) {
        OsLogDebug("OsFileReadFile failed...%d <%s>", status, path);
        return OnlineAsBefore(out);
    }
    COsDeviceList list;
    // A list without its end mark may lack the scanner merely because it was cut off, which must
    // not count as a removal.
    if (!OsUsbHas(text, kOsUsbListEnd) || list.Load(/*all=*/false, text.c_str())) {
        OsLogError("Load failed...<%s>", path);
        return OnlineAsBefore(out);
    }
    // In a complete list the former wire counts only if it is listed again. Passing none lets the
    // scanner move to a lesser wire, and when no entry fits, it is no longer announced.
    return m_announced = Follow(EntriesOfProbed(list), OS_USBWIRE_UNDEFINED, out);
}

// The reader tells only what has changed.
bool COsUsbProbePnpList::OnlineInChanges(OsUsbFind* out)
{
    COsTime::Sleep(kSharedSettleMs, OS_UNIT, __LINE__);
    std::string changes;
    if (Poll(changes) != OS_STS_SUCCESS)
        return OnlineAsBefore(out);
    // COsDeviceList expects the form of a device list. Leaving out the opening bracket makes the
    // pattern fit both the start and the end tag.
    changes = OsCfgReplaceAll(changes, "pnpchange>", "devicelist>");
    changes = OsCfgReplaceAll(changes, "</folder>", std::string("</folder>") + kOsUsbUsesService);
    COsDeviceList list;
    // No changes at all is not a fault: the list stays empty and the former state is reported
    // below.
    if (!changes.empty() && list.Load(/*all=*/false, changes.c_str()) != OS_STS_SUCCESS) {
        OsLogError("Load failed...");
        return OnlineAsBefore(out);
    }

    std::vector<OsUsbFind> present;
    for (const OsUsbFind& entry : EntriesOfProbed(list)) {
        if (entry.eosusbmonitoraction != OS_USBMONITORACTION_REMOVE)
            present.push_back(entry);
        else if (entry.eosusbwire == m_current.eosusbwire)
            m_announced = false;
    }
    // Removals are settled before this call. If the scanner's USB entry is removed and a WiFi one
    // that counts as its own is announced, no wire is left to defend, so Follow accepts WiFi and
    // sets m_announced again.
    return Follow(present, m_announced ? m_current.eosusbwire : OS_USBWIRE_UNDEFINED, out) || OnlineAsBefore(out);
}

bool COsUsbProbePnpList::Online(OsUsbFind* out, COsFile* monitor)
{
    // Without a monitor the path stays empty, which leads to the reader's changes.
    char path[512] = "";
    if (monitor)
        monitor->MonitorGetInfo(/*starting=*/nullptr, path, sizeof path, /*status=*/nullptr, /*callback=*/nullptr,
                                /*context=*/nullptr, /*event=*/nullptr);
    return OsUsbHas(path, kOsUsbPnpListEnding) ? OnlineInModelList(path, out) : OnlineInChanges(out);
}
