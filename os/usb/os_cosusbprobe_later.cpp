// Until the USB back ends are built, the probes see an empty bus.

#include "os/usb/os_clibusb.h"
#include "os/usb/os_copenusb.h"
#include "os/usb/os_cosusb.h"

// clang-format off
[[gnu::weak]] int64_t CLibusb::LibusbGetDeviceList(bool) { return 0; }
// A strong definition with the same parameters, linked into the same binary, replaces its weak one
// here without a clash; each can be replaced singly. Null fits the count of 0 above.
[[gnu::weak]] libusb_device* CLibusb::GetDeviceFirst() { return nullptr; }
[[gnu::weak]] libusb_device* CLibusb::GetDeviceNext() { return nullptr; }
[[gnu::weak]] void CLibusb::GetDeviceDone() {}
[[gnu::weak]] void CLibusb::SetLibusbDevice(libusb_device*) {}
// Fails with the descriptor unwritten, so its fields mean nothing after -1.
[[gnu::weak]] int CLibusb::LibusbGetDeviceDescriptor(libusb_device_descriptor*, libusb_device*) { return -1; }
[[gnu::weak]] std::string CLibusb::ReadSerialNumber(libusb_device*) { return ""; }
// Neither the list nor the count is set on this failure, and nothing is allocated that
// OpenusbFreeDevidList would have to release.
[[gnu::weak]] int COpenUsb::OpenusbGetDevidsByBus(openusb_busid_t, openusb_devid_t**, unsigned*) { return -1; }
[[gnu::weak]] int COpenUsb::OpenusbParseDeviceDesc(openusb_devid_t, uint8_t*, uint16_t, usb_device_desc*) { return -1; }
[[gnu::weak]] void COpenUsb::OpenusbFreeDevidList(openusb_devid_t*) {}
[[gnu::weak]] const char* COpenUsb::OpenusbStrerror(int) { return ""; }
// The record stays as the caller passed it.
[[gnu::weak]] EOSSTS COsUsb::GnuGetInfo(unsigned long, unsigned long, OsUsbInfo*) { return OS_STS_FAIL; }
[[gnu::weak]] void COsUsb::SetOpenusbdevidt(unsigned long) {}
[[gnu::weak]] OsUsbInfo* COsUsb::SetLibusbDevice(unsigned long) { return nullptr; }
// clang-format on
