#pragma once
// Tells the service which scanners of the installed models are attached by USB: those at its start, then each that comes
// or goes. Keeps usb.list current.

#include <condition_variable>
#include <mutex>

#include "os/core/threads/os_costhread.h"
#include "os/monitor/os_monitorhabits.h"
#include "os/usb/lists/os_cosdevicelist.h"

// The record holds only during the call. Calls never overlap.
using OsUsbEventCallback = void (*)(OsUsbFind* event, void* context);

// Reads what "udevadm monitor" prints, and starts it again when it has ended.
class COsLinuxUdevadm {
public:
    explicit COsLinuxUdevadm(COsDeviceList* models) : m_posdevicelistDeviceConfig(models) {}
    ~COsLinuxUdevadm() { MonitorStop(); }

    // Without udevadm only the scanners that are attached now are reported.
    bool MonitorStart(EOSUSBWIRE wire, COsDeviceList* attached, OsUsbEventCallback callback, void* context);
    void MonitorStop();

    // Line by line into one record. True when the line completes the event of a scanner, or of a network interface.
    bool ParseLineUsb(OsUsbFind* event, const char* line);
    bool ParseLineNic(OsUsbFind* event, const char* line);

private:
    static void* MonitorUdevadmUsbLaunchpad(void* thread);
    void MonitorUdevadmUsb();
    bool Runs() { return m_reader.GetCommand() == OS_THREADCMD_RUN; }
    bool StartChild();
    bool ReadEvents();
    void Listening();
    bool ReportAttached();
    void ReportMissed();
    void Report(OsUsbFind& event);
    bool Track(const OsUsbFind& event);
    bool CompleteFromModel(OsUsbFind& event);
    void NoteWaiting(const OsUsbFind& event);
    std::optional<OsUsbFind> TakeWaiting(const OsUsbFind& gone);  // the arrival of the next one

    COsDeviceList* const m_posdevicelistDeviceConfig;
    COsDeviceList* m_attached = nullptr;
    OsUsbEventCallback m_callback = nullptr;
    void* m_context = nullptr;
    COsThread m_child;
    COsThread m_reader;
    bool m_inblock = false;
    std::vector<OsUsbFind> m_waiting;  // attached, but not reported while another one of the model is there

    std::mutex m_reporting;  // over an event, from its match with the models to the end of its callback
    std::condition_variable m_listening;
    bool m_started = false;  // the scanners that are there may be reported: udevadm listens, or doesn't come to it
};

class COsUsbMonitor {
public:
    explicit COsUsbMonitor(COsDeviceList* models) : m_models(models) {}
    ~COsUsbMonitor() { MonitorStop(); }

    EOSSTS MonitorStart(OsUsbEventCallback callback, void* context);
    void MonitorStop() { m_reader.reset(); }
    COsDeviceList* CacheGetSnapshot();  // a new list that the caller deletes; null when nothing is attached
    // Reports how a complete list of what is attached differs from the known one, and takes it over.
    void UpdateCache(COsDeviceList* present);

private:
    COsDeviceList m_attached;
    COsDeviceList* const m_models;
    OsUsbEventCallback m_callback = nullptr;
    void* m_context = nullptr;
    OsMonitorOwned<COsLinuxUdevadm> m_reader;
};
