#pragma once
// How a transport finds its scanner. Without the service program it looks at the USB bus itself; with it, it reads the
// model's own list file or, for older models, the shared pnp.list.

#include <mutex>

#include "os/core/os_def.h"
#include "os/usb/os_usbfind.h"

class CLibusb;
class COpenUsb;
class COsFile;
class COsUsb;
class COsUsbPnpList;
class COsUsbProbeStrategy;

// A caller hands over its USB library, registers the model's devices, probes and walks the result. Every thread may call;
// one waits for the other. The records that the walks give belong to the probe: they stay where they are as long as it
// lives, and the next RegisterDevicesForProbe, Probe or Online may write over them.
class COsUsbProbe {
public:
    COsUsbProbe(COsUsb* transport, COsUsbPnpList* pnplist, bool newpnplist);
    ~COsUsbProbe();
    COsUsbProbe(const COsUsbProbe&) = delete;
    COsUsbProbe& operator=(const COsUsbProbe&) = delete;

    void SetLibusb(CLibusb* libusb);
    void SetOpenUsb(COpenUsb* openusb);
    // The devices that the session may use, and the options that may ask for a simulated one.
    EOSSTS RegisterDevicesForProbe(const char* devicelist, const char* options);
    bool IsSimulation();

    // Finds the devices that are present now; with a serial number, of the listed ones only that scanner. OS_STS_ENDOFLIST
    // when there is none to offer.
    EOSSTS Probe(const char* serialnumber = "");
    // What was found, with the chosen scanner in the place of the first model. Null at the end.
    OsUsbInfo* GetFirst();
    OsUsbInfo* GetNext();
    OsUsbInfo* GetFirstOnline();
    OsUsbInfo* GetNextOnline();
    // What was registered.
    OsUsbInfo* GetFirstFilter();
    OsUsbInfo* GetNextFilter();

    bool HasList();  // of the service program's
    // Whether the chosen scanner is still announced, and how. The monitor is the one that saw a list change.
    bool Online(OsUsbFind* entry, COsFile* monitor);

    // Probes again whenever pnp.list changes. False when it can't be watched.
    bool MonitorStart();
    EOSSTS MonitorStartCallback(COsFile* monitor);

private:
    template <class Result, class Operation, class... Arguments>
    Result Forward(Result otherwise, Operation operation, Arguments... arguments);

    std::mutex m_mutex;
    COsUsbProbeStrategy* m_strategy = nullptr;
    COsFile* m_posfileMonitor = nullptr;
};

EOSSTS COsUsbProbeMonitorStartCallbackLaunchpad(void* monitor);

// Of a model folder or a constants file (*.ini). 0: the model looks at the bus itself, and the service program leaves it
// alone; 1: it reads the lists; else that depends on the service program.
int GetForceProbe(const char* name);
