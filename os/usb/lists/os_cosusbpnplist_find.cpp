#define OS_UNIT "os_cosusb"
// Questions to pnp.list about single scanners, and a scanner's record in the log.

#include <strings.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/usb/lists/os_cosusbpnplistimpl.h"
#include "os/usb/os_cosusb_tables.h"
#include "os/usb/os_usbinfo.h"
#include "os/usb/os_usbtext.h"

namespace {

void PnpReadIdentity(OsUsbFind& device, std::string_view entry)
{
    device.u32AdapterIndex = static_cast<uint32_t>(atoll(OsUsbElement(entry, "adapterindex").c_str()));
    device.lVid = OsUsbIdOf(OsUsbElement(entry, "vid").c_str());
    device.lPid = OsUsbIdOf(OsUsbElement(entry, "pid").c_str());
    OsUsbGetElement(device.szSerialNumber, entry, "serialnumber");
}

bool PnpAnnounces(std::string_view entry, const OsUsbFind& wanted)
{
    if (!OsUsbIsPnpEntry(entry) || !OsUsbHasSection(entry, wanted.eosusbwire))
        return false;
    OsUsbFind device{};
    PnpReadIdentity(device, entry);
    if (device.u32AdapterIndex && wanted.u32AdapterIndex && device.u32AdapterIndex != wanted.u32AdapterIndex)
        return false;
    if (device.lVid != wanted.lVid || device.lPid != wanted.lPid ||
        OsUsbSerialNumbersDiffer(device.szSerialNumber, wanted.szSerialNumber))
        return false;
    return OsUsbElement(entry, "ssidadhoc") != "true" ||
           (strcasecmp(OsUsbElement(entry, "nicguid").c_str(), wanted.szNicGuid) == 0 &&
            strcmp(OsUsbSsidOf(entry).szHex, wanted.osusbssidname.szHex) == 0);
}

// For those who watch the monitor in a terminal.
void PnpPrintToConsole(const char* title, const OsUsbFind& entry, const char* wire, const char* ipv4, const char* ipv6)
{
    printf("\r\n*** %s ***\r\n", title);
    printf("eosusbwire..............................%s\r\n", wire);
    printf("Mdns/Service/Host.......................<%s> <%s> <%s>\r\n", entry.szMdnsName, entry.szServiceName,
           entry.szHostName);
    printf("DeviceFriendly..........................<%s>\r\n", entry.szDeviceFriendlyName);
    printf("Group/Type/Integrated...................<%s> <%s> <%s>\r\n", entry.szGroup, entry.szDeviceType,
           entry.szFlatbedIntegrated);
    printf("Mfg/Mdl.................................<%s> <%s>\r\n", entry.szMfg, entry.szMdl);
    printf("Model/Folder/Directory/Api..............<%s> <%s> <%s> <%s>\r\n", entry.szModelName, entry.szFolder,
           entry.szDirectory, entry.szDeviceApi);
    printf("Serial/USB Serial/Net SN/Min SN/Max.....<%s> <%s> <%s> <%s> <%s>\r\n", entry.szSerialNumber,
           entry.szUsbSerialNumber, entry.szNetSerialNumber, entry.szMinimumSerialNumber, entry.szMaximumSerialNumber);
    printf("Version/VID/PID/Rev.....................0x%x 0x%04x 0x%04x 0x%04x\r\n", entry.eosusbversion, entry.lVid,
           entry.lPid, entry.lRev);
    printf("Adapter/IPv4/IPv6/LockIn/LockOut........%u <%s> <%s> <%s> <%s>\r\n", entry.u32AdapterIndex, ipv4, ipv6,
           entry.szLockPortIn, entry.szLockPortOut);
    printf("Suffix/Description/Friendly/MTU.........<%s> <%s> <%s> %u\r\n", entry.szNicSuffix, entry.szNicDescription,
           entry.szNicFriendlyName, entry.u32Mtu);
    printf("SSID/SSIDHEX............................<%s> <%s>\r\n", entry.osusbssidname.szName, entry.osusbssidname.szHex);
    printf("Priority/Weight/TTL.....................%u %u %u\r\n", entry.u16Priority, entry.u16Weight, entry.u32Ttl);
    printf("Resource (flatbed)......................<%s> <%s> <%s>\r\n", entry.szResourceModelName,
           entry.szResourceDeviceType, entry.szResourceDeviceFileName);
}

std::vector<std::string> PnpTextsOf(const OsUsbFind& entry)
{
    std::vector<std::string> texts;
    for (size_t at = 0; at < sizeof entry.szText && entry.szText[at]; at += texts.back().size() + 1)
        texts.emplace_back(entry.szText + at, strnlen(entry.szText + at, sizeof entry.szText - at));
    return texts;
}

}  // namespace

bool COsUsbPnpList::ReadFor(const char* operation)
{
    const WholeFile lock(*this);
    if (lock && FileRead(/*copy=*/false) == OS_STS_SUCCESS)
        return true;
    OsLogError("usbpnp>>> %s: exit (%s failed)...", operation, lock ? "FileRead" : "FileLock");
    return false;
}

void COsUsbPnpList::FindOwn(OsUsbInfo& found) const
{
    found = {};
    if (!m_ownCount || m_firstOwn >= m_current.size())
        return;
    const std::string& entry = m_current[m_firstOwn];
    OsUsbGetElement(found.szDeviceFileName, entry, "devicefilename");
    OsUsbGetElement(found.szMdnsName, entry, "mdnsname");
    OsUsbGetElement(found.szIpDns, entry, "ipdns");
    if (found.szDeviceFileName[0] && found.szMdnsName[0] && found.szIpDns[0])
        return;
    PnpReadIdentity(found, entry);
    found.eossockettls = OsUsbTlsOf(OsUsbElement(entry, "tls"));
}

EOSSTS COsUsbPnpList::Find(OsUsbInfo* found, const OsUsbInfo* wanted, bool own)
{
    OsLogDebug("usbpnp>>> Find: enter...");
    if (own ? !found : !wanted) {
        OsLogError("usbpnp>>> bad argument...");
        return OS_STS_FAIL;
    }
    if (!ReadFor("Find"))
        return OS_STS_BUSY;
    if (own) {
        FindOwn(*found);
        return OS_STS_SUCCESS;
    }
    if (std::ranges::none_of(m_current, [wanted](const std::string& entry) { return PnpAnnounces(entry, *wanted); })) {
        OsLogDebug("usbpnp>>> Find: exit (not found)...");
        return OS_STS_FILE_NOTFOUND;
    }
    if (found) {
        static_cast<OsUsbFind&>(*found) = *wanted;
        found->eosusbconnection = OS_USBCONNECTION_CONNECTED;
        found->eosusbstate = OS_USBSTATE_FOUND;
    }
    OsLogDebug("usbpnp>>> Find: exit (success)...");
    return OS_STS_SUCCESS;
}

uint32_t COsUsbPnpList::GetSlot(const char* entry)
{
    if (!entry || !*entry || !ReadFor("COsUsbPnpList::GetSlot"))
        return 0;
    OsUsbFind wanted{};
    OsUsbFind device{};
    PnpReadIdentity(wanted, entry);
    for (uint32_t slot = 1; slot < m_current.size(); ++slot) {
        if (!OsUsbIsPnpEntry(m_current[slot]))
            continue;
        PnpReadIdentity(device, m_current[slot]);
        if (device.lVid == wanted.lVid || device.lPid == wanted.lPid ||
            strcmp(device.szSerialNumber, wanted.szSerialNumber) == 0) {
            OsLogDebug("usbpnp>>> COsUsbPnpList::GetSlot: exit (success)...%u", slot);
            return slot;
        }
    }
    OsLogDebug("usbpnp>>> COsUsbPnpList::GetSlot: exit (fail)...");
    return 0;
}

EOSSTS COsUsbPnpList::IsResourceAvailable(const char* devicefilename)
{
    OsLogDebug("usbpnp>>> IsResourceAvailable: enter...");
    if (!ReadFor("IsResourceAvailable"))
        return OS_STS_BUSY;
    const auto named = [&](const char* element) {
        return devicefilename && std::ranges::any_of(m_current, [&](const std::string& entry) {
                   return OsUsbIsPnpEntry(entry) && OsUsbFindElement(entry, element) == devicefilename;
               });
    };
    if (!named("devicefilename")) {
        OsLogDebug("usbpnp>>> IsResourceAvailable: exit (not found)...");
        return OS_STS_FILE_NOTFOUND;
    }
    if (named("resourcedevicefilename")) {
        OsLogDebug("usbpnp>>> IsResourceAvailable: exit (busy)...");
        return OS_STS_BUSY;
    }
    OsLogDebug("usbpnp>>> IsResourceAvailable: exit (success)...");
    return OS_STS_SUCCESS;
}

EOSSTS COsUsbPnpList::PnpGetSerialNumbers(char* buffer, unsigned size)
{
    if (!buffer || !size)
        return OS_STS_SUCCESS;
    memset(buffer, 0, size);
    size_t used = 0;
    for (const std::string& entry : m_current) {
        // An empty one would end the list.
        const std::string serialnumber = OsUsbIsPnpEntry(entry) ? OsUsbElement(entry, "serialnumber") : "";
        if (serialnumber.empty())
            continue;
        if (used + serialnumber.size() + 1 < size)
            used += serialnumber.copy(buffer + used, serialnumber.size()) + 1;
        else
            OsLogError("usbpnp>>> no room for the serial number...<%s>", serialnumber.c_str());
    }
    return OS_STS_SUCCESS;
}

void PrintEvent(const char* title, const OsUsbFind* record)
{
    if (!OsLogIsDebug() || !title || !record)
        return;
    const OsUsbFind& entry = *record;
    const char* const known = OsUsbLookupText(s_aosusblookupwire, entry.eosusbwire);
    const char* const wire = known ? known : "???";
    const std::string ipv4 = COsString::StrRedactIpDns(entry.szIpv4);
    const std::string ipv6 = COsString::StrRedactIpDns(entry.szIpv6);
    OsLogDebug("*** %s ***", title);
    OsLogDebug("eosusbwire.................................%s %d", wire, entry.blConfigured);
    OsLogDebug("Mdns/Service/Host..........................<%s> <%s> <%s>", entry.szMdnsName, entry.szServiceName,
               entry.szHostName);
    OsLogDebug("DeviceFriendly/Friendly....................<%s>", entry.szDeviceFriendlyName);
    OsLogDebug("Group/Type/Integrated......................<%s> <%s> <%s>", entry.szGroup, entry.szDeviceType,
               entry.szFlatbedIntegrated);
    OsLogDebug("Mfg/Mdl....................................<%s> <%s>", entry.szMfg, entry.szMdl);
    OsLogDebug("Model/Folder/Directory/Api.................<%s> <%s> <%s> <%s>", entry.szModelName, entry.szFolder,
               entry.szDirectory, entry.szDeviceApi);
    OsLogDebug("Serial/USB Serial/Net Serial/Minimum.......<%s> <%s> <%s> <%s> <%s>", entry.szSerialNumber,
               entry.szUsbSerialNumber, entry.szNetSerialNumber, entry.szMinimumSerialNumber, entry.szMaximumSerialNumber);
    OsLogDebug("Version/VID/PID/Rev........................0x%x 0x%04x 0x%04x 0x%04x", entry.eosusbversion, entry.lVid,
               entry.lPid, entry.lRev);
    OsLogDebug("Adapter/IPv4/IPv6/LockIn/LockOut/EventIn...%d <%s>/<%s> <%s>/<%s>/<%s>", entry.u32AdapterIndex, ipv4.c_str(),
               ipv6.c_str(), entry.szLockPortIn, entry.szLockPortOut, entry.szEventPortIn);
    OsLogDebug("Suffix/Description/Friendly/MTU............<%s> <%s> <%s> %d", entry.szNicSuffix, entry.szNicDescription,
               entry.szNicFriendlyName, entry.u32Mtu);
    OsLogDebug("SSID/SSIDHEX...............................<%s> <%s>", entry.osusbssidname.szName,
               entry.osusbssidname.szHex);
    OsLogDebug("Priority/Weight/TTL........................%d %d %d", entry.u16Priority, entry.u16Weight, entry.u32Ttl);
    OsLogDebug("Resource (flatbed).........................<%s> <%s> <%s>", entry.szResourceModelName,
               entry.szResourceDeviceType, entry.szResourceDeviceFileName);
    const std::vector<std::string> texts = PnpTextsOf(entry);
    for (const std::string& text : texts)
        OsLogDebug("Text.......................................%s", text.c_str());

    if (!OsUsbHas(OsCfgSetting(OS_CFGTAG_APPLICATION), "vistrel"))
        return;
    PnpPrintToConsole(title, entry, wire, ipv4.c_str(), ipv6.c_str());
    for (const std::string& text : texts)
        printf("Text....................................%s\r\n", text.c_str());
    fflush(stdout);
}
