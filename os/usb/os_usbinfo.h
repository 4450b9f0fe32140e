#pragma once
// A device as the probes and the transport keep it: its entry, and how the USB libraries know it.

#include <cstdint>
#include <type_traits>

#include "os/usb/os_usbfind.h"

struct libusb_device;

constexpr uint32_t kOsUsbInterruptBytes = 8;  // of the largest packet on an interrupt pipe

enum EOSUSBSTATE : int32_t {
    OS_USBSTATE_UNDEFINED = 0,
    OS_USBSTATE_CONFIGURED = 1,  // the model may have such a device
    OS_USBSTATE_FOUND = 2,       // it is there
    OS_USBSTATE_OPEN = 3,
};

struct OsUsbIds {
    uint16_t u16Vid = 0;
    uint16_t u16Pid = 0;
};

// Copied byte for byte: nothing in it owns anything. The line speed is its eosusbversion.
struct OsUsbInfo : OsUsbFind {
    EOSUSBSTATE eosusbstate;
    uint32_t u32MaxCtrlXfer;
    uint32_t u32MaxBulkXfer;
    uint32_t u32MaxIntrXfer;
    uint32_t u32MaxIsocXfer;
    unsigned long ulOpenusbId;
    libusb_device* plibusbdevice;
};
static_assert(std::is_trivially_copyable_v<OsUsbInfo>);
