#pragma once
// What a scanner says about itself in the JSON documents of its web API, and the device entries that follow from it.

#include <cstddef>
#include <cstdint>
#include <span>

#include "os/usb/os_usbfind.h"

class COsDeviceList;

// The texts are percent-decoded, and never hold "]]>".
struct WebApiData {
    int32_t iUsbHostConnected;
    int32_t iEth0CarrierDetected;
    char szEth0IpAddress[64];
    char szWifiIpAddress[64];
    char szEth0Netmask[64];
    char szWifiNetmask[64];
    char szEth0MacAddress[64];
    char szWifiMacAddress[64];
    int32_t iWifiSignalStrength;
    int32_t iWifiLinkQuality;
    char szWifiBitrate[16];
    char szWifiEssid[64];
    int32_t iLowPowerMode;
    int32_t iFlatbedConnected;
    char szSwUpdateStatus[64];
    char szWifiMode[16];
    char szEth0IpMode[16];
    char szWifiStaIpMode[16];
    char szUserMode[16];
    char szHccEnableSsl[16];
    char szLockPortOut[16];
    char szLockPortIn[16];
    uint32_t u32Vid;
    uint32_t u32Pid;
    char szMfg[64];
    char szMdl[64];
    char szDisplayName[256];
    char szHostName[256];
    char szSerialNum[64];
    char szPlatformVersion[32];
    char szOcpGraphicFormat[64];
    char szOcpGraphicWidth[16];
    char szOcpGraphicHeight[16];
};
static_assert(sizeof(WebApiData) == 1504);

// A key of the documents, and where its value stands in the record.
struct OsWebApiField {
    enum Kind { kDecimal, kHexadecimal, kText };

    const char* key;
    Kind kind;
    size_t offset;
    size_t size;
    bool identity;  // the short document, "Status", has it too
};

// It has no state: any thread may use it.
class COsWebApi {
public:
    static std::span<const OsWebApiField> Fields();  // in the record's order

    // A document with "SystemStatus" sets every field, another one those from the vendor id to the platform version.
    // False when the text is no JSON.
    bool GetWebApiData(const char* json, WebApiData* data, bool clear);

    // A tracked array of OS_USBWIRE_LAST entries, indexed by wire, which the caller frees; unused ones have no wire. The
    // list holds the known models; the address is the one by which the caller reached the scanner, or empty. It may ask the
    // name server and the scanner.
    OsUsbFind* BuildOsUsbFindArray(WebApiData* data, COsDeviceList* list, const char* address);

    // The devicelist of such an array: a tracked text that the caller frees.
    char* CreateDeviceList(WebApiData* data, OsUsbFind* array, COsDeviceList* list);
};
