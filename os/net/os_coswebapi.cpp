#define OS_UNIT "os_coswebapi"

#include "os/net/os_coswebapi.h"

#include <strings.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <string>

#include "os/config/os_coscfg_ask.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/usb/lists/os_cosdevicelist.h"
#include "os/usb/os_cosusb.h"
#include "os/xml/os_cosjson.h"

namespace {

#define WEBAPI_FIELD(key, kind, member, identity) \
    {key, OsWebApiField::kind, offsetof(WebApiData, member), sizeof(WebApiData::member), identity}

// clang-format off
constexpr OsWebApiField kWebApiFields[] = {
    WEBAPI_FIELD("USB_HOST_CONNECTED",    kDecimal,     iUsbHostConnected,    false),
    WEBAPI_FIELD("ETH0_CARRIER_DETECTED", kDecimal,     iEth0CarrierDetected, false),
    WEBAPI_FIELD("ETH0_IP_ADDRESS",       kText,        szEth0IpAddress,      false),
    WEBAPI_FIELD("WIFI_IP_ADDRESS",       kText,        szWifiIpAddress,      false),
    WEBAPI_FIELD("ETH0_NETMASK",          kText,        szEth0Netmask,        false),
    WEBAPI_FIELD("WIFI_NETMASK",          kText,        szWifiNetmask,        false),
    WEBAPI_FIELD("ETH0_MAC_ADDRESS",      kText,        szEth0MacAddress,     false),
    WEBAPI_FIELD("WIFI_MAC_ADDRESS",      kText,        szWifiMacAddress,     false),
    WEBAPI_FIELD("WIFI_SIGNAL_STRENGTH",  kDecimal,     iWifiSignalStrength,  false),
    WEBAPI_FIELD("WIFI_LINK_QUALITY",     kDecimal,     iWifiLinkQuality,     false),
    WEBAPI_FIELD("WIFI_BITRATE",          kText,        szWifiBitrate,        false),
    WEBAPI_FIELD("WIFI_ESSID",            kText,        szWifiEssid,          false),
    WEBAPI_FIELD("LOW_POWER_MODE",        kDecimal,     iLowPowerMode,        false),
    WEBAPI_FIELD("FLATBED_CONNECTED",     kDecimal,     iFlatbedConnected,    false),
    WEBAPI_FIELD("SW_UPDATE_STATUS",      kText,        szSwUpdateStatus,     false),
    WEBAPI_FIELD("WIFI_MODE",             kText,        szWifiMode,           false),
    WEBAPI_FIELD("ETH0_IP_MODE",          kText,        szEth0IpMode,         false),
    WEBAPI_FIELD("WIFI_STA_IP_MODE",      kText,        szWifiStaIpMode,      false),
    WEBAPI_FIELD("UserMode",              kText,        szUserMode,           false),
    WEBAPI_FIELD("HCC_ENABLE_SSL",        kText,        szHccEnableSsl,       false),
    WEBAPI_FIELD("LockPortOut",           kText,        szLockPortOut,        false),
    WEBAPI_FIELD("LockPortIn",            kText,        szLockPortIn,         false),
    WEBAPI_FIELD("Vid",                   kHexadecimal, u32Vid,               true),
    WEBAPI_FIELD("Pid",                   kHexadecimal, u32Pid,               true),
    WEBAPI_FIELD("Mfg",                   kText,        szMfg,                true),
    WEBAPI_FIELD("Mdl",                   kText,        szMdl,                true),
    WEBAPI_FIELD("DisplayName",           kText,        szDisplayName,        true),
    WEBAPI_FIELD("HostName",              kText,        szHostName,           true),
    WEBAPI_FIELD("SerialNum",             kText,        szSerialNum,          true),
    WEBAPI_FIELD("PlatformVersion",       kText,        szPlatformVersion,    true),
    WEBAPI_FIELD("OCPGraphicFormat",      kText,        szOcpGraphicFormat,   false),
    WEBAPI_FIELD("OCPGraphicWidth",       kText,        szOcpGraphicWidth,    false),
    WEBAPI_FIELD("OCPGraphicHeight",      kText,        szOcpGraphicHeight,   false),
};
// clang-format on

#undef WEBAPI_FIELD

// These scanners get no TLS unless the installation insists on it.
constexpr int32_t kWebApiOwnVendor = 0xfeed;
constexpr int32_t kWebApiTlsRestricted[] = {0x10f0, 0x10f1};

// A text that would end its CDATA section in a devicelist counts as missing. One that doesn't fit changes nothing.
void WebApiStore(const OsWebApiField& field, const char* value, WebApiData& data)
{
    char* const place = reinterpret_cast<char*>(&data) + field.offset;
    if (field.kind != OsWebApiField::kText) {
        const uint32_t number = field.kind == OsWebApiField::kDecimal ? atoi(value) : COsString::StrToFastHex(value);
        memcpy(place, &number, sizeof number);
        return;
    }
    std::string text(field.size, '\0');
    if (COsMem::ConvertFromUri(text.data(), static_cast<int>(text.size()), nullptr, value,
                               static_cast<int>(strlen(value))) == OS_STS_SUCCESS)
        strncpy(place, strstr(text.c_str(), "]]>") ? "" : text.c_str(), field.size);
}

bool WebApiIsOneOf(const char* text, std::initializer_list<const char*> words)
{
    return std::ranges::any_of(words, [&](const char* word) { return strcasecmp(text, word) == 0; });
}

// A scanner with a fixed address, or with a network of its own, is found without discovery.
bool WebApiNeedsMdns(const WebApiData& data, EOSUSBWIRE wire)
{
    if (wire == OS_USBWIRE_ETHER)
        return !WebApiIsOneOf(data.szEth0IpMode, {"OFF", "STATIC"});
    if (*data.szWifiMode)
        return !WebApiIsOneOf(data.szWifiMode, {"OFF", "AP", "STATIC"});
    return *data.szWifiEssid && !WebApiIsOneOf(data.szWifiIpAddress, {"10.0.0.1", "172.16.0.1", "192.168.0.1"});
}

const char* WebApiAddress(const WebApiData& data, EOSUSBWIRE wire)
{
    return wire == OS_USBWIRE_ETHER ? data.szEth0IpAddress : data.szWifiIpAddress;
}

// Whether the address has a name at which the scanner answers; the entry takes it.
bool WebApiFindName(OsUsbFind& entry, EOSUSBWIRE wire, const char* address)
{
    if (entry.lVid == kWebApiOwnVendor && std::ranges::count(kWebApiTlsRestricted, entry.lPid) &&
        COsCfg::TlsSecurityLevel() < kOsTlsRequired)
        entry.eossockettls = OS_SOCKETTLS_OFF;
    return COsUsb::GetDnsName(entry.szHostName, wire, address, entry.szIpDns, sizeof entry.szIpDns, entry.eossockettls) ==
           OS_STS_SUCCESS;
}

// False when the list has no such model.
bool WebApiMerge(OsUsbFind& entry, COsDeviceList* list)
{
    const std::optional<OsUsbFind> model = OsDeviceListFind(list, entry);
    return model && COsDeviceList::Update(&entry, &*model);
}

OsUsbFind WebApiEntry(const WebApiData& data, EOSUSBWIRE wire)
{
    return {.eosusbwire = wire,
            .lVid = static_cast<int32_t>(data.u32Vid),
            .lPid = static_cast<int32_t>(data.u32Pid),
            .blValid = true};
}

OsUsbFind WebApiNetworkEntry(const WebApiData& data, EOSUSBWIRE wire, COsDeviceList* list)
{
    OsUsbFind entry = WebApiEntry(data, wire);
    COsString::SStrPrintf(entry.szMdnsName, sizeof entry.szMdnsName, "%s._scanner._tcp.local", data.szHostName);
    COsString::SStrCpy(entry.szHostName, sizeof entry.szHostName, data.szHostName);
    COsString::SStrCpy(entry.szSerialNumber, sizeof entry.szSerialNumber, data.szSerialNum);
    COsString::SStrCpy(entry.szNetSerialNumber, sizeof entry.szNetSerialNumber, data.szSerialNum);
    const char* const address = WebApiAddress(data, wire);
    const bool named = *address && WebApiFindName(entry, wire, address);
    entry.eosmdnsneeded = !named && WebApiNeedsMdns(data, wire) ? OS_MDNSNEEDED_TRUE : OS_MDNSNEEDED_FALSE;
    WebApiMerge(entry, list);
    return entry;
}

OsUsbFind WebApiStaticEntry(const WebApiData& data, const OsUsbFind& network, const char* reached, COsDeviceList* list)
{
    const EOSUSBWIRE wire = network.eosusbwire;
    OsUsbFind entry = network;
    entry.eosusbwire = OS_USBWIRE_STATICIP;
    if (*reached)
        COsString::SStrCpy(entry.szIpDns, sizeof entry.szIpDns, reached);
    if (*entry.szIpv4 && strcmp(entry.szIpv4, entry.szIpDns) == 0 && !WebApiFindName(entry, wire, WebApiAddress(data, wire)))
        COsString::SStrCpy(entry.szIpDns, sizeof entry.szIpDns, reached);
    COsString::SStrCpy(entry.szHostName, sizeof entry.szHostName, data.szHostName);
    if (WebApiMerge(entry, list))
        OsLogDebug(wire == OS_USBWIRE_ETHER ? "usbpnp>>> going with static ether..."
                                            : "usbpnp>>> going with static wifi...");
    return entry;
}

}  // namespace

std::span<const OsWebApiField> COsWebApi::Fields()
{
    return kWebApiFields;
}

bool COsWebApi::GetWebApiData(const char* json, WebApiData* data, bool clear)
{
    if (!json || !*json || !data)
        return false;
    if (clear)
        *data = {};
    COsJson document;
    if (!document.Load(json)) {
        OsLogError("usbpnp>>> Load failed...%zu bytes", strlen(json));
        return false;
    }
    const bool complete = strstr(json, "SystemStatus") != nullptr;
    const std::string prefix = complete ? "SystemStatus." : "Status.";
    for (const OsWebApiField& field : kWebApiFields)
        if (char value[512 + 1] = ""; complete || field.identity)
            WebApiStore(field, document.Get((prefix + field.key).c_str(), value, sizeof value) ? value : "", *data);
    return true;
}

OsUsbFind* COsWebApi::BuildOsUsbFindArray(WebApiData* data, COsDeviceList* list, const char* address)
{
    OsPtr<OsUsbFind> array(OsAlloc(OS_USBWIRE_LAST * sizeof(OsUsbFind)));
    if (!array) {
        OsLogError("usbpnp>>> OsMemAlloc failed...");
        return nullptr;
    }
    OsLogDebug("usbpnp>>> iUsbHostConnected is <%d>", data->iUsbHostConnected);
    array[OS_USBWIRE_USB] = WebApiEntry(*data, OS_USBWIRE_USB);
    WebApiMerge(array[OS_USBWIRE_USB], list);
    if (*data->szHostName) {
        OsLogDebug("usbpnp>>> iEth0CarrierDetected is <%d>", data->iEth0CarrierDetected);
        array[OS_USBWIRE_ETHER] = WebApiNetworkEntry(*data, OS_USBWIRE_ETHER, list);
        OsLogDebug("usbpnp>>> szWifiMode is <%s>", data->szWifiMode);
        array[OS_USBWIRE_WIFI] = WebApiNetworkEntry(*data, OS_USBWIRE_WIFI, list);
    }
    for (const EOSUSBWIRE wire : {OS_USBWIRE_ETHER, OS_USBWIRE_WIFI}) {
        if (*WebApiAddress(*data, wire) && array[wire].lVid && array[wire].lPid) {
            array[OS_USBWIRE_STATICIP] = WebApiStaticEntry(*data, array[wire], address ? address : "", list);
            break;
        }
    }
    return array.release();
}
