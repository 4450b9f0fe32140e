// Until the event monitor is built, a transport's monitor does nothing.

#include "os/monitor/os_cosmonitor.h"

// clang-format off
[[gnu::weak]] COsMonitor::COsMonitor(EOSUSBMONITORMODE, const char*, const char*, OsUsbMonitorCallback, void*, bool, char*,
                                     size_t, bool, bool) : m_record(nullptr) {}
[[gnu::weak]] COsMonitor::~COsMonitor() {}
[[gnu::weak]] bool COsMonitor::MonitorStart(bool) { return false; }
[[gnu::weak]] void COsMonitor::MonitorStop() {}
[[gnu::weak]] void COsMonitor::MonitorUserChanged(const char*, const char*, const char*) {}
[[gnu::weak]] void COsMonitor::MonitorNewPnpListSetCallback(EOSSTS (*)(void*), void*, COsUsb*) {}
[[gnu::weak]] COsDeviceList* COsMonitor::MonitorGetSnapshot(bool, bool, EOSUSBWIRE) { return nullptr; }
[[gnu::weak]] EOSSTS COsMonitor::FilterSet(const char*, const char*, const char*, char**, const char*, const char*) { return OS_STS_FAIL; }
[[gnu::weak]] char* COsMonitor::FilterGet() { return nullptr; }
[[gnu::weak]] char* COsMonitor::NicsGet() { return nullptr; }
[[gnu::weak]] bool COsMonitor::NicsSet(const char*, const char*) { return false; }
[[gnu::weak]] bool COsMonitor::NicsRevert(const char*, const char*) { return false; }
// clang-format on
