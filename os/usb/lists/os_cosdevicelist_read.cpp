#define OS_UNIT "os_cosusb"
// Reads a devicelist.

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "os/config/os_coscfg_ask.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/net/os_cosdnsresolver.h"
#include "os/usb/lists/os_cosdevicelist.h"
#include "os/usb/os_usbtext.h"

namespace {

// The values are left to the table kListElements.
constexpr char kListTemplate[] =
    "<devicelist>"
    "<device enter='this.EnterDevicelistDevice' exit='this.ExitDevicelistDevice' unknown='this.EnterDevicelistDeviceValue'>"
    "<usb enter='this.EnterDevicelistDeviceWire' unknown='this.EnterDevicelistDeviceWireValue'/>"
    "<ether enter='this.EnterDevicelistDeviceWire' unknown='this.EnterDevicelistDeviceWireValue'/>"
    "<wifi enter='this.EnterDevicelistDeviceWire' unknown='this.EnterDevicelistDeviceWireValue'/>"
    "<staticip enter='this.EnterDevicelistDeviceWire' unknown='this.EnterDevicelistDeviceWireValue'/>"
    "</device>"
    "</devicelist>";

template <size_t Size>
void ListCopy(char (&field)[Size], const char* text)
{
    COsString::SStrCpy(field, Size, text);
}

template <auto Field>
void ListText(OsUsbFind& entry, const char* text)
{
    ListCopy(entry.*Field, text);
}

template <auto Field>
void ListSsid(OsUsbFind& entry, const char* text)
{
    ListCopy(entry.osusbssidname.*Field, text);
}

template <auto Field>
void ListId(OsUsbFind& entry, const char* text)
{
    entry.*Field = OsUsbIdOf(text);
}

// The installation may prescribe both ports: "out,in".
template <auto Field, bool In>
void ListLockPort(OsUsbFind& entry, const char* text)
{
    const std::string ports = COsCfg::SysConstGetValue("LockPortOutIn", "");
    const size_t comma = ports.find(',');
    const std::string port = !In ? ports.substr(0, comma) : comma == ports.npos ? "" : ports.substr(comma + 1);
    const bool prescribed = atoi(port.c_str()) > 0;
    if (!ports.empty() && !prescribed)
        OsLogError("badly formed LogPortOutIn: <%s>", ports.c_str());
    ListCopy(entry.*Field, prescribed ? port.c_str() : text);
}

// A static address that is given by a name may have changed since the list was written. Without an answer it stays.
void ListIpv4(OsUsbFind& entry, const char* text)
{
    ListCopy(entry.szAddress, text);
    if (entry.szIpDns[0]) {
        if (COsDnsResolver::DnsLookup(entry.szIpDns, entry.szIpv4, sizeof entry.szIpv4) == OS_STS_SUCCESS)
            return;
        OsLogDebug("QueryA failed...<%s>", COsString::StrRedactIpDns(entry.szIpDns));
    }
    ListCopy(entry.szIpv4, text);
}

void ListAction(OsUsbFind& entry, const char* text)
{
    if (strcmp(text, "added") == 0)
        entry.eosusbmonitoraction = OS_USBMONITORACTION_ADD;
    else if (strcmp(text, "removed") == 0)
        entry.eosusbmonitoraction = OS_USBMONITORACTION_REMOVE;
}

void ListSimDefault(OsUsbFind& entry, const char* text)
{
    entry.blSimDefault = strcmp(text, "true") == 0;
}

void ListSpeed(OsUsbFind& entry, const char* text)
{
    entry.eosusbversion = static_cast<EOSUSBVERSION>(COsString::StrToFastHex(text));
}

void ListAdapterIndex(OsUsbFind& entry, const char* text)
{
    entry.u32AdapterIndex = static_cast<uint32_t>(strtoul(text, nullptr, 10));
}

void ListTls(OsUsbFind& entry, const char* text)
{
    entry.eossockettls = OsUsbTlsOf(text);
}

void ListMdnsNeeded(OsUsbFind& entry, const char* text)
{
    entry.eosmdnsneeded = strcmp(text, "true") == 0    ? OS_MDNSNEEDED_TRUE
                          : strcmp(text, "false") == 0 ? OS_MDNSNEEDED_FALSE
                                                       : OS_MDNSNEEDED_UNDEFINED;
}

// Where an element may stand: the bits of the wires for their sections, and one more for the device itself.
constexpr int kListInDevice = 0x100;
constexpr int kListInAnnounced = OS_USBWIRE_ETHER | OS_USBWIRE_WIFI;
constexpr int kListInNetwork = kListInAnnounced | OS_USBWIRE_STATICIP;
constexpr int kListInAnyWire = kListInNetwork | OS_USBWIRE_USB;

struct ListElement {
    std::string_view name;
    int places;
    void (*store)(OsUsbFind& entry, const char* text);
};

// clang-format off
constexpr ListElement kListElements[] = {
    {"pnp",                 kListInDevice,                    ListAction},
    {"group",               kListInDevice,                    ListText<&OsUsbFind::szGroup>},
    {"devicetype",          kListInDevice,                    ListText<&OsUsbFind::szDeviceType>},
    {"model",               kListInDevice,                    ListText<&OsUsbFind::szModelName>},
    {"devicefriendlyname",  kListInDevice,                    ListText<&OsUsbFind::szDeviceFriendlyName>},
    {"flatbedintegrated",   kListInDevice,                    ListText<&OsUsbFind::szFlatbedIntegrated>},
    {"folder",              kListInDevice,                    ListText<&OsUsbFind::szFolder>},
    {"deviceapi",           kListInDevice,                    ListText<&OsUsbFind::szDeviceApi>},
    {"minimumserialnumber", kListInDevice,                    ListText<&OsUsbFind::szMinimumSerialNumber>},
    {"maximumserialnumber", kListInDevice,                    ListText<&OsUsbFind::szMaximumSerialNumber>},
    {"simdefault",          kListInDevice,                    ListSimDefault},
    {"devicefilename",      kListInDevice | OS_USBWIRE_USB,   ListText<&OsUsbFind::szDeviceFileName>},
    {"mdnsname",            kListInDevice | kListInAnnounced, ListText<&OsUsbFind::szMdnsName>},
    {"vid",                 kListInAnyWire,                   ListId<&OsUsbFind::lVid>},
    {"pid",                 kListInAnyWire,                   ListId<&OsUsbFind::lPid>},
    {"mfg",                 kListInAnyWire,                   ListText<&OsUsbFind::szMfg>},
    {"mdl",                 kListInAnyWire,                   ListText<&OsUsbFind::szMdl>},
    {"serialnumber",        kListInAnyWire,                   ListText<&OsUsbFind::szSerialNumber>},
    {"speed",               OS_USBWIRE_USB,                   ListSpeed},
    {"nicfriendlyname",     kListInAnnounced,                 ListText<&OsUsbFind::szNicFriendlyName>},
    {"nicguid",             kListInAnnounced,                 ListText<&OsUsbFind::szNicGuid>},
    {"adapterindex",        kListInAnnounced,                 ListAdapterIndex},
    {"mdnsneeded",          kListInAnnounced,                 ListMdnsNeeded},
    {"ssidname",            OS_USBWIRE_WIFI,                  ListSsid<&OsUsbSsidName::szName>},
    {"ssidnamehex",         OS_USBWIRE_WIFI,                  ListSsid<&OsUsbSsidName::szHex>},
    {"ssidadhoc",           OS_USBWIRE_WIFI,                  ListText<&OsUsbFind::szSsidAdHoc>},
    {"hostname",            OS_USBWIRE_STATICIP,              ListText<&OsUsbFind::szHostName>},
    {"ipdns",               OS_USBWIRE_STATICIP,              ListText<&OsUsbFind::szIpDns>},
    {"ipv4",                kListInNetwork,                   ListIpv4},
    {"lockportin",          kListInNetwork,                   ListLockPort<&OsUsbFind::szLockPortIn, true>},
    {"lockportout",         kListInNetwork,                   ListLockPort<&OsUsbFind::szLockPortOut, false>},
    {"eventportin",         kListInNetwork,                   ListText<&OsUsbFind::szEventPortIn>},
    {"tls",                 kListInNetwork,                   ListTls},
};
// clang-format on

}  // namespace

bool OsUsbIsKnownKind(std::string_view element, std::string_view text)
{
    if (element == "group")
        return text == "models" || text == "flatbed";
    return element != "devicetype" || text == "adf" || text == "flatbedaccessory" || text == "flatbedintegrated";
}

void OsUsbStoreElement(OsUsbFind& entry, EOSUSBWIRE section, std::string_view element, const char* text)
{
    const int place = section ? static_cast<int>(section) : kListInDevice;
    const auto known = std::ranges::find(kListElements, element, &ListElement::name);
    if (known != std::end(kListElements) && (known->places & place))
        known->store(entry, text);
}

EOSSTS COsDeviceList::EnterDevicelistDevice(OsXmlCallback*)
{
    m_osusbfind = {};
    return OS_STS_SUCCESS;
}

EOSSTS COsDeviceList::ExitDevicelistDevice(OsXmlCallback*)
{
    if (!m_osusbfind.eosusbwire || !m_osusbfind.szGroup[0] || !m_osusbfind.szDeviceType[0])
        return OS_STS_SUCCESS;
    m_osusbfind.blValid = true;
    OsUsbCompleteSsid(m_osusbfind.osusbssidname);
    if (!LinkCreate(&m_osusbfind))
        OsLogError("LinkCreate failed...");
    return OS_STS_SUCCESS;
}

EOSSTS COsDeviceList::EnterDevicelistDeviceValue(OsXmlCallback* element)
{
    if (OsUsbIsKnownKind(element->szTag, element->szContent))
        OsUsbStoreElement(m_osusbfind, OS_USBWIRE_UNDEFINED, element->szTag, element->szContent);
    else
        OsLogDebug("usbpnp>>> error unrecognized %s...<%s>", element->szTag, element->szContent);
    return OS_STS_SUCCESS;
}

EOSSTS COsDeviceList::EnterDevicelistDeviceWire(OsXmlCallback* element)
{
    m_osusbfind.eosusbwire = std::ranges::find(kOsUsbWireSections, element->szTag, &OsUsbWireSection::name)->wire;
    return OS_STS_SUCCESS;
}

EOSSTS COsDeviceList::EnterDevicelistDeviceWireValue(OsXmlCallback* element)
{
    OsUsbStoreElement(m_osusbfind, m_osusbfind.eosusbwire, element->szTag, element->szContent);
    return OS_STS_SUCCESS;
}

bool COsDeviceList::LoadHelper(const char* library, const char* text)
{
    char* resource = nullptr;
    const bool supported = text ? OsUsbHas(text, kOsUsbUsesService) : IsVelmondSupported(library, &resource);
    const OsPtr<char> owner(resource);
    if (!supported) {
        OsLogDebug("usbpnp>>> skipping DEVICECONFIG for...<%s>", text || !library ? "(passed in)" : library);
        return true;
    }
    if (!text)
        text = resource;

    COsXml xml;
    if (xml.DispatchAddObject("this", "COsDeviceList", this) != OS_STS_SUCCESS) {
        OsLogError("usbpnp>>> DispatchAddObject failed...");
        return false;
    }
    if (xml.DispatchLoad(kListTemplate) != OS_STS_SUCCESS) {
        OsLogError("usbpnp>>> DispatchLoad failed...<%s>", kListTemplate);
        return false;
    }
    if (xml.DocumentLoadAndDispatch(text, nullptr) != OS_STS_SUCCESS) {
        OsLogError("usbpnp>>> DocumentLoadAndDispatch failed...<%s>", COsString::StrRedactFilterFile(text));
        return false;
    }
    return true;
}

EOSSTS COsDeviceList::Load(bool all, const char* text)
{
    LinkRemoveAll();
    if (text || !all) {
        if (LoadHelper(text ? nullptr : OsCfgPath(OS_PATH_READABLE_FILE_MODELDIR_DEVICEDLL).c_str(), text))
            return OS_STS_SUCCESS;
        OsLogError("Load failed...");
        return OS_STS_FAIL;
    }
    for (const OsFileInfo& model : OsUsbListing(std::string(OsCfgSetting(OS_CFGTAG_SYSTEMDIRECTORY)) + "/*")) {
        const std::string library = std::string(model.szPath) + "/lib/device.so";
        if (COsFile::Exists(library.c_str()) && !LoadHelper(library.c_str(), nullptr))
            OsLogError("Load failed...<%s>", library.c_str());
    }
    return OS_STS_SUCCESS;
}

OsUsbFind* COsDeviceList::ParseDeviceList(const char* library, const char* text)
{
    OsPtr<OsUsbFind> records(OsAlloc(kParsedEntries * sizeof(OsUsbFind)));
    if (!records) {
        OsLogError("OsMemAlloc failed...");
        return nullptr;
    }
    COsDeviceList list;
    if (!list.LoadHelper(library, text))
        return records.release();
    const std::vector<OsUsbFind> entries = list.Entries();
    if (entries.size() > kParsedEntries)
        OsLogError("usbpnp>>> too many devices, dropping the rest...%zu", entries.size());
    std::copy_n(entries.begin(), std::min(entries.size(), kParsedEntries), records.get());
    return records.release();
}
