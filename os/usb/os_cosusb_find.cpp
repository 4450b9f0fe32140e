#define OS_UNIT "os_cosusb"

// The search for a device, the current device entry, and what it tells.

#include <cstring>

#include "os/config/os_coscfg_ask.h"
#include "os/core/text/os_cosstring.h"
#include "os/usb/lists/os_cosdevicelist.h"
#include "os/usb/os_cosusbimpl.h"
#include "os/usb/search/os_cosusbprobe.h"

namespace {

constexpr size_t kUsbChunkVersion1 = 256 << 10;
constexpr size_t kUsbChunkDuplex = 2 << 20;
constexpr size_t kUsbChunkSimplex = 4 << 20;
constexpr size_t kUsbChunkSocket = 1 << 20;
constexpr size_t kUsbChunk1394 = 2 << 20;
constexpr unsigned long kUsbDeviceInfoSize = 8192;
constexpr int kUsbVersionLowSpeed = 0x100;
constexpr int kUsbTls12 = 303;
constexpr int kUsbTls13 = 304;

bool UsbLacksTarget(const OsUsbFind* found)
{
    if (!found)
        OsLogError("usb>>> a_posusbfind is null...");
    return !found;
}

bool UsbIsPresent(const OsUsbInfo& entry)
{
    return entry.eosusbstate == OS_USBSTATE_FOUND || entry.eosusbstate == OS_USBSTATE_OPEN;
}

// That entry or the next one of the group; any one without a group.
OsUsbInfo* UsbSkipToGroup(COsUsbProbe& probe, OsUsbInfo* entry, const char* group)
{
    while (entry && group && *group && strcmp(entry->szGroup, group) != 0)
        entry = probe.GetNext();
    if (!entry)
        OsLogDebug("usb>>> nothing found...");
    return entry;
}

EOSSTS UsbWalk(COsUsbImpl* transport, OsUsbFind* found, OsUsbInfo* (COsUsbProbe::*step)())
{
    if (!transport) {
        OsLogError("m_posusbimpl is null...");
        return OS_STS_FAIL;
    }
    const OsUsbOperation running(transport->m_turns);
    if (!running)
        return OS_STS_OFFLINE;
    if (!found) {
        OsLogError("a_posusbfind is null...");
        return OS_STS_FAIL;
    }
    COsUsbProbe* const probe = transport->m_pod->m_posusbprobe;
    if (!probe) {
        OsLogError("m_posusbprobe is null...");
        return OS_STS_ENDOFLIST;
    }
    OsUsbInfo* const entry = (probe->*step)();
    return entry ? transport->CopyOsUsbFindFromOsUsbInfo(found, entry) : OS_STS_ENDOFLIST;
}

void UsbLogFound(const OsUsbFind& found)
{
    if (!OsLogIsDebug())
        return;
    OsLogAt(OS_LOG_DEVICEIO, "%s", "");
    OsLogAt(OS_LOG_DEVICEIO, "usb>>> eosusbwire:             0x%x", found.eosusbwire);
    OsLogAt(OS_LOG_DEVICEIO, "usb>>> eosusbversion:          %d", found.eosusbversion);
    OsLogAt(OS_LOG_DEVICEIO, "usb>>> lVid:                   0x%04x", found.lVid);
    OsLogAt(OS_LOG_DEVICEIO, "usb>>> lPid:                   0x%04x", found.lPid);
    OsLogAt(OS_LOG_DEVICEIO, "usb>>> szDeviceFriendlyName:   %s", found.szDeviceFriendlyName);
    OsLogAt(OS_LOG_DEVICEIO, "usb>>> szModelName:            %s", found.szModelName);
    OsLogAt(OS_LOG_DEVICEIO, "usb>>> szDeviceType:           %s", found.szDeviceType);
    OsLogAt(OS_LOG_DEVICEIO, "usb>>> szGroup:                %s", found.szGroup);
    OsLogAt(OS_LOG_DEVICEIO, "usb>>> szMfg:                  %s", found.szMfg);
    OsLogAt(OS_LOG_DEVICEIO, "usb>>> szMdl:                  %s", found.szMdl);
    OsLogAt(OS_LOG_DEVICEIO, "usb>>> szSerialNumber:         %s", found.szSerialNumber);
    OsLogAt(OS_LOG_DEVICEIO, "usb>>> sizetMaxChunkSize:      %d", static_cast<int>(found.sizetMaxChunkSize));
    OsLogAt(OS_LOG_DEVICEIO, "usb>>> eosusbconnection:       %d", found.eosusbconnection);
    OsLogAt(OS_LOG_DEVICEIO, "usb>>> szFlatbedIntegrated:    %s", found.szFlatbedIntegrated);
}

// What depends on the wire. False for one that is none.
bool UsbCopyWire(OsUsbFind& found, const OsUsbFind& entry)
{
    const EOSUSBWIRE wire = entry.eosusbwire;
    if (!OsUsbIsNetwork(wire) && !OsUsbIsBus(wire))
        return false;
    found.eosusbversion = wire != OS_USBWIRE_USB                   ? OS_USBVERSION_UNDEFINED
                          : entry.eosusbversion >= OS_USBVERSION_3 ? OS_USBVERSION_3
                          : entry.eosusbversion >= OS_USBVERSION_2 ? OS_USBVERSION_2
                                                                   : OS_USBVERSION_1;
    found.lVid = entry.lVid;
    found.lPid = entry.lPid;
    found.blSimDefault = entry.blSimDefault;
    OsUsbSetText(found.szAddress, OsUsbIsNetwork(wire) ? entry.szAddress : "");
    found.osscsiinquiry = wire == OS_USBWIRE_1394 ? entry.osscsiinquiry : OsScsiInquiry{};
    return true;
}

const char* UsbBusName(int version, std::span<char> text)
{
    switch (version) {
    case kUsbVersionLowSpeed: return "USBSCAN/1.0";
    case OS_USBVERSION_1: return "USBSCAN/1.1";
    case OS_USBVERSION_2: return "USBSCAN/2.0";
    case OS_USBVERSION_3: return "USBSCAN/3.0";
    default: snprintf(text.data(), text.size(), "USBSCAN/UNKNOWN(%d)", version); return text.data();
    }
}

const char* UsbWireName(const OsUsbFind& entry, int tls)
{
    thread_local char text[32];
    const EOSUSBWIRE wire = entry.eosusbwire;
    if (wire == OS_USBWIRE_USB)
        return UsbBusName(entry.eosusbversion, text);
    const char* const name = wire == OS_USBWIRE_ETHER ? "ETHER" : wire == OS_USBWIRE_WIFI ? "WIFI" : "STATICIP";
    if (!OsUsbIsNetwork(wire))
        snprintf(text, sizeof(text), "UNKNOWN(%d)", wire);
    else if (tls == 0)
        return name;
    else if (tls == kUsbTls12 || tls == kUsbTls13)
        snprintf(text, sizeof(text), "%s/TLS%s", name, tls == kUsbTls12 ? "1.2" : "1.3");
    else
        snprintf(text, sizeof(text), "%s/TLS(%d)", name, tls);
    return text;
}

}  // namespace

// ---- The current entry ----

void COsUsbImpl::AdoptEntry(const OsUsbInfo& entry)
{
    const std::lock_guard lock(m_mutexEntry);
    m_posusbinfo = &m_osusbinfo;
    if (&entry != &m_osusbinfo)
        m_osusbinfo = entry;
    // A lock before the open waits only for a scanner that is connected.
    if (UsbIsPresent(entry))
        m_osusbinfo.eosusbconnection = OS_USBCONNECTION_CONNECTED;
    const bool connected = m_osusbinfo.eosusbconnection == OS_USBCONNECTION_CONNECTED;
    m_presence = connected ? OsUsbPresence::kThere : OsUsbPresence::kClosed;
}

OsUsbInfo COsUsbImpl::CopyEntry()
{
    const std::lock_guard lock(m_mutexEntry);
    return m_osusbinfo;
}

OsUsbFind* COsUsb::GetOsUsbFind()
{
    return m_posusbimpl ? m_posusbimpl->m_posusbinfo.load() : nullptr;
}

// ---- Searching ----

EOSSTS COsUsb::FindFirstConnected(OsUsbFind* a_posusbfind, const char* a_szGroup)
{
    OS_USB_FORWARD("", OS_STS_FAIL);
    OS_USB_OPERATION(OS_STS_OFFLINE);
    return m_posusbimpl->FindFirst(a_posusbfind, a_szGroup);
}

EOSSTS COsUsbImpl::FindFirst(OsUsbFind* found, const char* group, const char* serialnumber)
{
    OsLogDebug("usb>>> COsUsbImpl::FindFirst...");
    COsUsbProbe* const probe = m_pod->m_posusbprobe;
    if (RefuseWhileOpen() || UsbLacksTarget(found) || !probe)
        return OS_STS_FAIL;
    if (const EOSSTS probed = probe->Probe(serialnumber); probed != OS_STS_SUCCESS) {
        OsLogDebug("usb>>> nothing found...");
        return probed;
    }
    m_pod->m_blSimulation = probe->IsSimulation();
    const OsUsbInfo* const entry = UsbSkipToGroup(*probe, probe->GetFirst(), group);
    if (!entry) {
        m_posusbinfo = nullptr;
        return OS_STS_ENDOFLIST;
    }
    AdoptEntry(*entry);
    m_osusbinfo.pvOsUsbInfo = &m_osusbinfo;
    CopyOsUsbFindFromOsUsbInfo(found, &m_osusbinfo);
    COsDeviceList::Update(found, &m_osusbinfo);
    OsLogDebug("usb>>> we found something...");
    return OS_STS_SUCCESS;
}

EOSSTS COsUsb::FindNextConnected(OsUsbFind* a_posusbfind, const char* a_szGroup)
{
    OS_USB_FORWARD("", OS_STS_FAIL);
    OS_USB_OPERATION(OS_STS_OFFLINE);
    return m_posusbimpl->FindNext(a_posusbfind, a_szGroup);
}

EOSSTS COsUsbImpl::FindNext(OsUsbFind* found, const char* group)
{
    if (!m_posusbinfo) {
        OsLogError("usb>>> must call FindFirst first...");
        return OS_STS_FAIL;
    }
    COsUsbProbe* const probe = m_pod->m_posusbprobe;
    if (RefuseWhileOpen() || UsbLacksTarget(found) || !probe)
        return OS_STS_FAIL;
    OsUsbInfo* const entry = UsbSkipToGroup(*probe, probe->GetNext(), group);
    return entry ? CopyOsUsbFindFromOsUsbInfo(found, entry) : OS_STS_ENDOFLIST;
}

EOSSTS COsUsb::FindFirstConstraint(OsUsbFind* a_posusbfind)
{
    return UsbWalk(m_posusbimpl, a_posusbfind, &COsUsbProbe::GetFirstFilter);
}

EOSSTS COsUsb::FindNextConstraint(OsUsbFind* a_posusbfind)
{
    return UsbWalk(m_posusbimpl, a_posusbfind, &COsUsbProbe::GetNextFilter);
}

EOSSTS COsUsb::FindFirstDeviceSelection(OsUsbFind* a_posusbfind)
{
    return UsbWalk(m_posusbimpl, a_posusbfind, &COsUsbProbe::GetFirstOnline);
}

EOSSTS COsUsb::FindNextDeviceSelection(OsUsbFind* a_posusbfind)
{
    return UsbWalk(m_posusbimpl, a_posusbfind, &COsUsbProbe::GetNextOnline);
}

EOSSTS COsUsbImpl::CopyOsUsbFindFromOsUsbInfo(OsUsbFind* found, OsUsbInfo* entry)
{
    found->pvOsUsbInfo = entry;
    found->eosusbwire = entry->eosusbwire;
    if (UsbCopyWire(*found, *entry))
        found->sizetMaxChunkSize = CalculateMaxChunkSize(entry->eosusbwire, /*cached=*/true);
    else
        OsLogError("unrecognized eosusbwire...%d", entry->eosusbwire);
    OsUsbSetText(found->szDeviceFriendlyName, entry->szDeviceFriendlyName);
    OsUsbSetText(found->szModelName, entry->szModelName);
    OsUsbSetText(found->szDeviceType, entry->szDeviceType);
    OsUsbSetText(found->szFolder, entry->szFolder);
    OsUsbSetText(found->szGroup, entry->szGroup);
    OsUsbSetText(found->szMfg, entry->szMfg);
    OsUsbSetText(found->szMdl, entry->szMdl);
    OsUsbSetText(found->szSerialNumber, entry->szSerialNumber);
    OsUsbSetText(found->szDeviceFileName, entry->szDeviceFileName);
    OsUsbSetText(found->szMdnsName, entry->szMdnsName);
    OsUsbSetText(found->szFlatbedIntegrated, entry->szFlatbedIntegrated);
    found->eosusbconnection = UsbIsPresent(*entry) ? OS_USBCONNECTION_CONNECTED : OS_USBCONNECTION_DISCONNECTED;
    UsbLogFound(*found);
    return OS_STS_SUCCESS;
}

// Every entry is taken, once the model's configuration can be asked for.
bool COsUsbImpl::Validate(const OsUsbFind*)
{
    if (OsPtr<char>(COsUsb::DeviceConfig(nullptr, /*a_blWhql=*/false)))
        return true;
    OsLogError("usbpnp>>> OsUsbDeviceConfig failed...");
    return false;
}

// ---- What the entry tells ----

size_t COsUsbImpl::CalculateMaxChunkSize(EOSUSBWIRE wire, bool cached)
{
    if (const size_t known = m_pod->m_sizetMaxChunkSize; cached && known)
        return known;
    size_t size = 0;
    if (wire == OS_USBWIRE_USB) {
        size = BusChunkSize();
    } else if (OsUsbIsNetwork(wire)) {
        size = SocketChunkSize();
    } else if (wire == OS_USBWIRE_1394) {
        const unsigned forced = OsCfgNumber(OS_CFGTAG_FORCEMAXCHUNK1394);
        size = forced ? forced : kUsbChunk1394;
    } else {
        OsLogError("unrecognized eosusbwire...%d", wire);
    }
    if (wire < OS_USBWIRE_LAST)
        m_pod->m_sizetMaxChunkSize = size;
    return size;
}

size_t COsUsbImpl::BusChunkSize()
{
    unsigned size = OsCfgNumber(OS_CFGTAG_FORCEMAXCHUNKUSB);
    if (size == 0 && m_posusbinfo && m_osusbinfo.eosusbversion <= OS_USBVERSION_1)
        size = kUsbChunkVersion1;
    else if (size == 0)
        size = HasPipe(OS_USBPIPE_IMAGEFRONT) && HasPipe(OS_USBPIPE_IMAGEREAR) ? kUsbChunkDuplex : kUsbChunkSimplex;
    OsLogDebug("usb>>> chunk size...%u", size);
    OsLogDebug("Chunk size...%u", size);
    return size;
}

// A negative setting holds as it is; any other as far as the receive buffer can be made that large.
size_t COsUsbImpl::SocketChunkSize()
{
    const int forced = OsCfgNumber(OS_CFGTAG_FORCEMAXCHUNKSOCKET);
    size_t size = forced ? forced & INT32_MAX : kUsbChunkSocket;
    size_t send = 0;
    size_t receive = 0;
    if (const OsUsbSockets::Share bulkin = m_pod->m_sockets.Get(OS_USBPIPE_BULKIN); bulkin && forced >= 0) {
        COsSocket& socket = bulkin->socket;
        socket.GetBufferSizes(&send, &receive);
        if (socket.SetBufferSizes(send, size) != OS_STS_SUCCESS) {
            socket.SetBufferSizes(send, receive);
            OsLogError("usb>>> SetBufferSizes failed for %d", static_cast<int>(size));
        } else if (socket.GetBufferSizes(&send, &receive) == OS_STS_SUCCESS) {
            size = std::min(size, receive);
        }
    }
    OsLogDebug("usb>>> chunk size...%u (%u/%u)", static_cast<unsigned>(size), static_cast<unsigned>(send),
               static_cast<unsigned>(receive));
    return size;
}

const char* COsUsb::GetWire(OsUsbFind* a_posusbfind)
{
    OS_USB_FORWARD("", "???");
    if (a_posusbfind)
        return UsbWireName(*a_posusbfind, 0);
    const OsUsbOperation running(m_posusbimpl->m_turns);
    if (!running || !m_posusbimpl->m_posusbinfo)
        return "WIRE-???";
    const OsUsbSockets::Share lockout = m_posusbimpl->m_pod->m_sockets.Get(OS_USBPIPE_LOCKOUT);
    return UsbWireName(m_posusbimpl->CopyEntry(), lockout ? lockout->socket.IsSecure() : 0);
}

EOSSTS COsUsbImpl::GetDeviceInfo(unsigned char* data, unsigned long size, unsigned long* needed)
{
    unsigned long ignored;
    unsigned long& length = needed ? *needed : ignored;
    if (!data || !size) {
        length = kUsbDeviceInfoSize;
        return OS_STS_SUCCESS;
    }
    OsUsbFind entry = m_pod->m_oOsUsbOpen.osusbfind;
    if (m_posusbinfo)
        entry = CopyEntry();
    entry.blValid = true;
    char* const text = static_cast<char*>(memset(data, 0, size));
    COsDeviceList::CreateDeviceList(nullptr, /*pnplist=*/false, &entry, text, size);
    // It stands in no list: one level less.
    COsString::SStrReplace(text, size, "\n\t<", "\n<", /*a_blAll=*/true);
    COsString::SStrReplace(text, size, "\n\t\t<", "\n\t<", /*a_blAll=*/true);
    COsString::SStrReplace(text, size, "\n\t\t\t<", "\n\t\t<", /*a_blAll=*/true);
    length = strlen(text) + 1;
    OsLogDebug("GetDeviceInfo: <%s>", text);
    return OS_STS_SUCCESS;
}
