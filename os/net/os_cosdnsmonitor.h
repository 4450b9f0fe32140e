#pragma once
// Finds the scanners that announce themselves on the local network, tells its owner who comes and goes, and mirrors
// them into the list file "net.list".

#include "os/usb/os_usbfind.h"

class COsDeviceList;
class COsDnsMonitorImpl;

// The entry's monitor action says what happened. It runs on a thread of the monitor with the cache locked: it must not
// ask this monitor for a snapshot, nor stop it.
using OsDnsMonitorCallback = void (*)(OsUsbFind* entry, void* user);

// Its owner starts it once and stops it; in between, any thread may ask.
class COsDnsMonitor {
public:
    // The entries of the installed models, and the pairing filters. Both may be null, else they outlive the monitor.
    COsDnsMonitor(COsDeviceList* supported, COsDeviceList* filters);
    ~COsDnsMonitor();
    COsDnsMonitor(const COsDnsMonitor&) = delete;
    COsDnsMonitor& operator=(const COsDnsMonitor&) = delete;

    // Service types are separated by commas: "_scanner._tcp.local".
    bool MonitorStart(const char* services, OsDnsMonitorCallback callback, void* user);
    void MonitorStop();  // leaves no thread and no child; may be called twice

    // The system's discovery tells nothing of a scanner that has another address, or that it couldn't reach for a while,
    // until it is asked afresh. Unresolved: it has heard of such a one.
    void BrowseAnew();
    bool HasUnresolved();

    COsDeviceList* CacheGetSnapshot();  // a new list that the caller deletes; null when no scanner is known

    // The choice of network adapters. This platform has none: null and false.
    char* NicsGet();
    bool NicsSet(const char* first, const char* second);
    bool NicsRevert(const char* first, const char* second);

private:
    COsDnsMonitorImpl* m_posdnsmonitorimpl;
};
