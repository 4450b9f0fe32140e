#pragma once
// Which fields of an entry COsDeviceList::Update takes over, and when one counts as set.

#include <cstring>
#include <tuple>
#include <type_traits>

#include "os/core/text/os_cosstring.h"
#include "os/usb/lists/os_cosdevicelist.h"

// In the record's order. The marks of a USB device and of a surprise removal, and the monitor's time, stay the target's.
// clang-format off
inline constexpr std::tuple kOsUsbFindMerged{
    &OsUsbFind::eosusbwire, &OsUsbFind::szGroup, &OsUsbFind::szModelName, &OsUsbFind::szSerialNumber,
    &OsUsbFind::sizetMaxChunkSize, &OsUsbFind::pvOsUsbInfo, &OsUsbFind::eosusbversion, &OsUsbFind::lVid, &OsUsbFind::lPid,
    &OsUsbFind::osscsiinquiry, &OsUsbFind::eosusbconnection, &OsUsbFind::szAddress, &OsUsbFind::szDeviceFileName,
    &OsUsbFind::szDeviceType, &OsUsbFind::szFlatbedIntegrated, &OsUsbFind::eosusbfindflags, &OsUsbFind::blSimDefault,
    &OsUsbFind::eosusbmonitoraction, &OsUsbFind::blConfigured, &OsUsbFind::szDeviceFriendlyName, &OsUsbFind::szFolder,
    &OsUsbFind::szMfg, &OsUsbFind::szMdl, &OsUsbFind::blValid, &OsUsbFind::blFound, &OsUsbFind::szDirectory,
    &OsUsbFind::szResourceModelName, &OsUsbFind::szResourceDeviceType, &OsUsbFind::szResourceDeviceFileName,
    &OsUsbFind::szDeviceApi, &OsUsbFind::u32AdapterIndex, &OsUsbFind::szNicSuffix, &OsUsbFind::szNicDescription,
    &OsUsbFind::szNicFriendlyName, &OsUsbFind::szNicGuid, &OsUsbFind::osusbssidname, &OsUsbFind::szSsidAdHoc,
    &OsUsbFind::u32Mtu, &OsUsbFind::szIpDns, &OsUsbFind::szIpv4, &OsUsbFind::szIpv6, &OsUsbFind::au8Ipv4,
    &OsUsbFind::au8Ipv6, &OsUsbFind::szLockPortIn, &OsUsbFind::szLockPortOut, &OsUsbFind::szEventPortIn,
    &OsUsbFind::szServiceName, &OsUsbFind::u32Ttl, &OsUsbFind::szHostName, &OsUsbFind::szMdnsName, &OsUsbFind::u16Priority,
    &OsUsbFind::u16Weight, &OsUsbFind::szNetSerialNumber, &OsUsbFind::szText, &OsUsbFind::blStaticipAnnounced,
    &OsUsbFind::eossockettls, &OsUsbFind::eosmdnsneeded, &OsUsbFind::lRev, &OsUsbFind::szUsbSerialNumber,
    &OsUsbFind::szMinimumSerialNumber, &OsUsbFind::szMaximumSerialNumber, &OsUsbFind::i64RecordTime,
};
// clang-format on

// Numbers, flags and pointers.
template <class T>
    requires std::is_scalar_v<T>
void OsUsbMergeField(T& field, std::type_identity_t<T> value)
{
    if (value != T{})
        field = value;
}

template <size_t Size>
void OsUsbMergeField(char (&field)[Size], const char* text)
{
    if (!text || !*text || text == field)
        return;
    if constexpr (Size == sizeof(OsUsbFind::szText))
        memcpy(field, text, Size);  // several texts in a row
    else
        COsString::SStrCpy(field, Size, text);
}

template <size_t Size>
void OsUsbMergeField(uint8_t (&field)[Size], const uint8_t* address)
{
    if (address && address[0])
        memmove(field, address, Size);
}

inline void OsUsbMergeField(OsUsbSsidName& field, const OsUsbSsidName& ssid)
{
    if (ssid.szHex[0])
        field = ssid;
}

inline void OsUsbMergeField(OsScsiInquiry& field, const OsScsiInquiry& inquiry)
{
    field = inquiry;
}

// A record that is given by its address may be left out.
template <class T>
    requires std::is_class_v<T>
void OsUsbMergeField(T& field, const std::type_identity_t<T>* record)
{
    if (record)
        OsUsbMergeField(field, *record);
}

template <class... Values>
bool COsDeviceList::Update(OsUsbFind* target, EOSUSBWIRE wire, const Values&... values)
{
    OsUsbFind source{};
    if (target)
        source.osscsiinquiry = target->osscsiinquiry;
    const auto fill = [&](auto first, auto... fields) {
        source.*first = wire;
        (OsUsbMergeField(source.*fields, values), ...);
    };
    std::apply(fill, kOsUsbFindMerged);
    return Update(target, &source);
}
