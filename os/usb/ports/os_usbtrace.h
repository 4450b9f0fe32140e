#pragma once
// The lines that both USB back ends write about a descriptor. Their libraries name the fields alike.

#include <algorithm>
#include <cstring>

#include "os/core/os_habits.h"

// One field of a descriptor, with the label padded to a column. Only while details are logged.
class OsUsbFieldTrace {
public:
    explicit OsUsbFieldTrace(const char* library, EOSLOGFLAG level = OS_LOG_DEVICEIO) : m_library(library), m_level(level) {}

    // digits: hexadecimal, with at least so many.
    void operator()(const char* label, unsigned value, int digits = 0) const
    {
        if (!OsLogIsDebug())
            return;
        constexpr char dots[] = ".......................";
        const char* const padding = dots + std::min(strlen(label), sizeof dots - 1);
        if (digits)
            g_poslog->Message(kUnit, __LINE__, m_level, "%s>>>   %s%s0x%0*x", m_library, label, padding, digits, value);
        else
            g_poslog->Message(kUnit, __LINE__, m_level, "%s>>>   %s%s%u", m_library, label, padding, value);
    }

    void Device(const auto& device) const
    {
        const OsUsbFieldTrace& field = *this;
        field("bLength", device.bLength);
        field("bDescriptorType", device.bDescriptorType);
        field("bcdUSB", device.bcdUSB, 1);
        field("bDeviceClass", device.bDeviceClass, 1);
        field("bDeviceSubClass", device.bDeviceSubClass, 1);
        field("bDeviceProtocol", device.bDeviceProtocol);
        field("bMaxPacketSize0", device.bMaxPacketSize0);
        field("idVendor", device.idVendor, 4);
        field("idProduct", device.idProduct, 4);
        field("bcdDevice", device.bcdDevice, 1);
        field("iManufacturer", device.iManufacturer);
        field("iProduct", device.iProduct);
        field("iSerialNumber", device.iSerialNumber);
        field("bNumConfigurations", device.bNumConfigurations);
    }

    void Configuration(const auto& configuration, unsigned maxpower) const
    {
        const OsUsbFieldTrace& field = *this;
        field("bLength", configuration.bLength);
        field("bDescriptorType", configuration.bDescriptorType);
        field("wTotalLength", configuration.wTotalLength);
        field("bNumInterfaces", configuration.bNumInterfaces);
        field("bConfigurationValue", configuration.bConfigurationValue);
        field("iConfiguration", configuration.iConfiguration);
        field("bmAttributes", configuration.bmAttributes, 2);
        field("bMaxPower", maxpower);
    }

    void Interface(const auto& interface) const
    {
        const OsUsbFieldTrace& field = *this;
        field("bLength", interface.bLength);
        field("bDescriptorType", interface.bDescriptorType);
        field("bInterfaceNumber", interface.bInterfaceNumber);
        field("bAlternateSetting", interface.bAlternateSetting);
        field("bNumEndpoints", interface.bNumEndpoints);
        field("bInterfaceClass", interface.bInterfaceClass, 1);
        field("bInterfaceSubClass", interface.bInterfaceSubClass, 1);
        field("bInterfaceProtocol", interface.bInterfaceProtocol, 1);
        field("iInterface", interface.iInterface);
    }

    void Endpoint(const auto& endpoint) const
    {
        const OsUsbFieldTrace& field = *this;
        field("bLength", endpoint.bLength);
        field("bDescriptorType", endpoint.bDescriptorType);
        field("bEndpointAddress", endpoint.bEndpointAddress, 2);
        field("bmAttributes", endpoint.bmAttributes, 2);
        field("wMaxPacketSize", endpoint.wMaxPacketSize);
        field("bInterval", endpoint.bInterval);
        field("bSynchAddress", endpoint.bSynchAddress);
    }

private:
    static constexpr char kUnit[] = "os_cosusb";

    const char* m_library;
    EOSLOGFLAG m_level;
};

// The marker line and the call line that come before each call of a library.
#define OsUsbTraceCall(marker, ...) \
    do {                            \
        OsLogDebug(marker);         \
        OsLogDebug(__VA_ARGS__);    \
    } while (0)

// For a %p.
template <class T>
const void* OsUsbAddress(T* pointer)
{
    return reinterpret_cast<const void*>(pointer);
}
