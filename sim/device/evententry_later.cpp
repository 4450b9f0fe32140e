// Until the transport and the event channel are built.

#include "os/monitor/os_cosusbhttp.h"
#include "os/usb/os_cosusb.h"

// clang-format off
[[gnu::weak]] EOSSTS COsUsb::MonitorStart(bool) { return OS_STS_SUCCESS; }
[[gnu::weak]] void COsUsb::MonitorStop() {}
[[gnu::weak]] void COsUsb::MonitorUserChanged(const char*, const char*, const char*) {}
[[gnu::weak]] EOSSTS COsUsb::MonitorConfigureSet(const char*, const char*, const char*, char**, const char*, const char*) { return OS_STS_FAIL; }
[[gnu::weak]] COsUsbHttp::COsUsbHttp(unsigned int, const char*, EOSSTS (*)(void*), bool, char*, unsigned long, bool) {}
[[gnu::weak]] COsUsbHttp::~COsUsbHttp() {}
[[gnu::weak]] bool COsUsbHttp::MonitorStart(const char*, bool, const char*) { return false; }
[[gnu::weak]] void COsUsbHttp::MonitorStop(bool) {}
[[gnu::weak]] void COsUsbHttp::MonitorUserChanged(const char*, const char*, const char*) {}
// clang-format on
