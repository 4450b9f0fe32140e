#pragma once
// The record that describes a scanner for the whole system: found on the USB bus, announced on the network, configured by
// a static address, or listed among the models of an installation.

#include <cstddef>
#include <cstdint>
#include <type_traits>

#include "os/core/os_def.h"
#include "os/net/os_cossocket.h"

// Bits: a mask of wires names several.
enum EOSUSBWIRE : int32_t {
    OS_USBWIRE_UNDEFINED = 0,
    OS_USBWIRE_USB = 1,
    OS_USBWIRE_ETHER = 2,
    OS_USBWIRE_WIFI = 4,
    OS_USBWIRE_1394 = 8,
    OS_USBWIRE_STATICIP = 16,
    OS_USBWIRE_LAST = 17,
};

enum EOSUSBVERSION : int32_t {
    OS_USBVERSION_UNDEFINED = 0,  // network wires
    OS_USBVERSION_1 = 0x101,
    OS_USBVERSION_2 = 0x200,
    OS_USBVERSION_3 = 0x300,
};

enum EOSUSBCONNECTION : int32_t {
    OS_USBCONNECTION_CLOSED = 0,
    OS_USBCONNECTION_CONNECTED = 1,
    OS_USBCONNECTION_DISCONNECTED = 2,
};

enum EOSUSBMONITORACTION : int32_t {
    OS_USBMONITORACTION_NONE = 0,
    OS_USBMONITORACTION_ADD = 1,
    OS_USBMONITORACTION_REMOVE = 2,
};

enum EOSMDNSNEEDED : int32_t {
    OS_MDNSNEEDED_UNDEFINED = 0,
    OS_MDNSNEEDED_FALSE = 1,
    OS_MDNSNEEDED_TRUE = 2,
};

// A flag word of the transport.
enum EOSUSBFINDFLAGS : uint32_t {
    OS_USBFINDFLAGS_NONE = 0,
};

struct OsScsiInquiry {
    uint8_t au8Data[256];
};

// A Wi-Fi network's name in three forms.
struct OsUsbSsidName {
    char szName[33];
    uint8_t au8Octets[32];
    uint8_t u8Length;
    char szHex[65];
};
static_assert(sizeof(OsUsbSsidName) == 131);

struct OsUsbInfo;

// Copied byte for byte; all zero it is an empty entry.
struct OsUsbFind {
    EOSUSBWIRE eosusbwire;
    char szGroup[16];  // "models" or "flatbed"
    char szModelName[32];
    char szSerialNumber[256];
    size_t sizetMaxChunkSize;
    OsUsbInfo* pvOsUsbInfo;  // the transport's record behind this one; not owned
    EOSUSBVERSION eosusbversion;
    int32_t lVid;
    int32_t lPid;
    OsScsiInquiry osscsiinquiry;  // IEEE 1394 only
    EOSUSBCONNECTION eosusbconnection;
    char szAddress[256];  // of network wires
    char szDeviceFileName[32];
    char szDeviceType[32];  // "adf", "flatbedaccessory" or "flatbedintegrated"
    char szFlatbedIntegrated[32];
    EOSUSBFINDFLAGS eosusbfindflags;
    bool blSimDefault;
    EOSUSBMONITORACTION eosusbmonitoraction;
    bool blConfigured;
    char szDeviceFriendlyName[64];
    char szFolder[32];  // of the model
    char szMfg[256];
    char szMdl[256];
    bool blValid;  // the entry is complete; only such ones are written to lists
    bool blFound;  // seen in the current round of a discovery
    char szDirectory[512];
    char szResourceModelName[32];
    char szResourceDeviceType[32];
    char szResourceDeviceFileName[32];
    char szDeviceApi[16];
    uint32_t u32AdapterIndex;  // 0: none
    char szNicSuffix[256];
    char szNicDescription[128];
    char szNicFriendlyName[128];
    char szNicGuid[64];
    OsUsbSsidName osusbssidname;
    char szSsidAdHoc[16];  // "true" for an ad-hoc network
    uint32_t u32Mtu;
    char szIpDns[256];  // as a static address was configured
    char szIpv4[32];
    char szIpv6[64];
    uint8_t au8Ipv4[4];  // network order
    uint8_t au8Ipv6[16];
    char szLockPortIn[16];
    char szLockPortOut[16];
    char szEventPortIn[16];
    char szServiceName[256];
    uint32_t u32Ttl;  // seconds
    char szHostName[256];
    char szMdnsName[256];
    uint16_t u16Priority;
    uint16_t u16Weight;
    char szNetSerialNumber[256];
    char szText[1024];  // texts, each with its NUL; an empty one ends them
    bool blStaticipAnnounced;
    EOSSOCKETTLS eossockettls;
    EOSMDNSNEEDED eosmdnsneeded;
    int32_t lRev;
    char szUsbSerialNumber[256];
    char szMinimumSerialNumber[256];  // the range that an entry of a model covers
    char szMaximumSerialNumber[256];
    bool blUsbDevice;
    bool blSurpriseRemoval;
    int32_t lSurpriseCountdown;
    int64_t i64RecordTime;   // seconds since 1970
    int64_t i64MonitorTime;  // the same
};
static_assert(std::is_trivially_copyable_v<OsUsbFind>);
