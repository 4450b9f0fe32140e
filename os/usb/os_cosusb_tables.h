#pragma once
// The names of the transport's operations, pipes, pipe flags and wires.

#include <cstdint>
#include <optional>
#include <span>

#include "os/usb/os_cosusb.h"

struct OsUsbIoctlRow {
    EOSUSBIOCTL eosusbioctl;
    const char* szName;
    EOSUSBPIPE eosusbpipe;
    const char* szCommandTag;  // what a trace puts before the bytes
    const char* szDataTag;
};

// The row of OS_USBIOCTL_LAST for a number that is no operation.
const OsUsbIoctlRow& OsUsbLookupIoctl(EOSUSBIOCTL operation);

struct OsUsbLookup {
    const char* szText;
    int32_t lValue;
};

// Letter case is ignored; a text that begins with a digit is the number itself.
std::optional<int32_t> OsUsbLookupValue(std::span<const OsUsbLookup> table, const char* text);
// Null for a value that has no row.
const char* OsUsbLookupText(std::span<const OsUsbLookup> table, int32_t value);

// clang-format off
inline constexpr OsUsbLookup s_aosusblookuppipe[] = {
    {"OS_USBPIPE_UNDEFINED", OS_USBPIPE_UNDEFINED},
    {"OS_USBPIPE_BULKIN", OS_USBPIPE_BULKIN},
    {"OS_USBPIPE_BULKOUT", OS_USBPIPE_BULKOUT},
    {"OS_USBPIPE_CONTROL", OS_USBPIPE_CONTROL},
    {"OS_USBPIPE_IMAGEFRONT", OS_USBPIPE_IMAGEFRONT},
    {"OS_USBPIPE_IMAGEREAR", OS_USBPIPE_IMAGEREAR},
    {"OS_USBPIPE_INTERRUPT", OS_USBPIPE_INTERRUPT},
    {"OS_USBPIPE_BULKINTERRUPT", OS_USBPIPE_BULKINTERRUPT},
    {"OS_USBPIPE_LOCKIN", OS_USBPIPE_LOCKIN},
    {"OS_USBPIPE_LOCKOUT", OS_USBPIPE_LOCKOUT},
    {"OS_USBPIPE_MGRIN", OS_USBPIPE_MGRIN},
    {"OS_USBPIPE_MGROUT", OS_USBPIPE_MGROUT},
    {"OS_USBPIPE_BULKOUTINTERRUPT", OS_USBPIPE_BULKOUTINTERRUPT},
    {"OS_USBPIPE_LAST", OS_USBPIPE_LAST},
};

inline constexpr OsUsbLookup s_aosusblookuppipeflags[] = {
    {"OS_USBPIPEFLAGS_UNDEFINED", OS_USBPIPEFLAGS_UNDEFINED},
    {"OS_USBPIPEFLAGS_PAUSE", OS_USBPIPEFLAGS_PAUSE},
    {"OS_USBPIPEFLAGS_ALTERNATE", OS_USBPIPEFLAGS_ALTERNATE},
    {"OS_USBPIPEFLAGS_MONITORBUTTONEVENTS", OS_USBPIPEFLAGS_MONITORBUTTONEVENTS},
    {"OS_USBPIPEFLAGS_NOTMONITORBUTTONEVENTS", OS_USBPIPEFLAGS_NOTMONITORBUTTONEVENTS},
    {"OS_USBPIPEFLAGS_BULKINTERRUPT", OS_USBPIPEFLAGS_BULKINTERRUPT},
    {"OS_USBPIPEFLAGS_LAST", OS_USBPIPEFLAGS_LAST},
    {"OS_USBPIPEFLAGS_REMOVEFROMWINDOWS", OS_USBPIPEFLAGS_REMOVEFROMWINDOWS},
    {"OS_USBPIPEFLAGS_REMOVEFROMNET", OS_USBPIPEFLAGS_REMOVEFROMNET},
    {"OS_USBPIPEFLAGS_OPENUSBRESET", OS_USBPIPEFLAGS_OPENUSBRESET},
    {"OS_USBPIPEFLAGS_WINDOWSSKIPRESET", OS_USBPIPEFLAGS_WINDOWSSKIPRESET},
};

inline constexpr OsUsbLookup s_aosusblookupwire[] = {
    {"OS_USBWIRE_UNDEFINED", OS_USBWIRE_UNDEFINED}, {"OS_USBWIRE_USB", OS_USBWIRE_USB},
    {"OS_USBWIRE_ETHER", OS_USBWIRE_ETHER}, {"OS_USBWIRE_3", 3},
    {"OS_USBWIRE_WIFI", OS_USBWIRE_WIFI}, {"OS_USBWIRE_5", 5},
    {"OS_USBWIRE_6", 6}, {"OS_USBWIRE_7", 7},
    {"OS_USBPIPE_1394", OS_USBWIRE_1394}, {"OS_USBPIPE_9", 9},
    {"OS_USBPIPE_10", 10}, {"OS_USBPIPE_11", 11},
    {"OS_USBPIPE_12", 12}, {"OS_USBPIPE_13", 13},
    {"OS_USBPIPE_14", 14}, {"OS_USBPIPE_15", 15},
    {"OS_USBPIPE_STATICIP", OS_USBWIRE_STATICIP}, {"OS_USBPIPE_LAST", OS_USBWIRE_LAST},
};

// As device lists and pnp.list write them.
inline constexpr OsUsbLookup s_aosusblookupwireFriendly[] = {
    {"undefined", OS_USBWIRE_UNDEFINED}, {"usb", OS_USBWIRE_USB}, {"ether", OS_USBWIRE_ETHER}, {"3", 3},
    {"wifi", OS_USBWIRE_WIFI}, {"5", 5}, {"6", 6}, {"7", 7},
    {"1394", OS_USBWIRE_1394}, {"9", 9}, {"10", 10}, {"11", 11},
    {"12", 12}, {"13", 13}, {"14", 14}, {"15", 15},
    {"staticip", OS_USBWIRE_STATICIP}, {"last", OS_USBWIRE_LAST},
};
// clang-format on

constexpr bool OsUsbIsNetwork(EOSUSBWIRE wire)
{
    return wire == OS_USBWIRE_ETHER || wire == OS_USBWIRE_WIFI || wire == OS_USBWIRE_STATICIP;
}

// IEEE 1394 goes the way of USB.
constexpr bool OsUsbIsBus(EOSUSBWIRE wire)
{
    return wire == OS_USBWIRE_USB || wire == OS_USBWIRE_1394;
}

constexpr bool OsUsbIsOutPipe(EOSUSBPIPE pipe)
{
    return pipe == OS_USBPIPE_BULKOUT || pipe == OS_USBPIPE_LOCKOUT || pipe == OS_USBPIPE_MGROUT ||
           pipe == OS_USBPIPE_BULKOUTINTERRUPT;
}
