// Until there is a test bed.

#include <stdexcept>

#include "sim/scanner/usb.h"

// Empty but complete, because the unique_ptr to it is destroyed in this file.
class UsbDevice::Impl {};

// Weak, like the rest here: a strong definition elsewhere in the program wins at link time.
[[gnu::weak]] void UsbDevice::Preload(char**) {}
[[gnu::weak]] UsbDevice::UsbDevice(UsbEndpoints&)
{
    throw std::runtime_error("no USB yet");
}
[[gnu::weak]] UsbDevice::~UsbDevice() = default;
[[gnu::weak]] std::string UsbDevice::Folder() const
{
    return "";
}
[[gnu::weak]] void UsbDevice::Plug(const std::string&) {}
[[gnu::weak]] void UsbDevice::Unplug() {}
[[gnu::weak]] void UsbDevice::AddTwin(const std::string&) {}
