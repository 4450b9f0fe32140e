#pragma once
// The event monitor of a process. A transport (COsUsb) that is built with a monitor mode owns one:
//
//   OS_USBMONITORMODE_SERVICE          watches USB and the network, keeps the list files, and has the buttons watched
//   OS_USBMONITORMODE_CLIENT           pairs a scanner, by way of the filter files
//   OS_USBMONITORMODE_CLIENT3          follows the list files and tells its callback of scanners and buttons
//   OS_USBMONITORMODE_CLIENTTRANSPORT  the same, for a transport that also drives a scanner
//
// One thread constructs, starts, stops and destroys it, and never from one of its callbacks. Events arrive on the
// threads of its watchers.

#include <atomic>
#include <cstddef>
#include <cstdint>

#include "os/core/os_def.h"
#include "os/usb/os_cosusb.h"

// What the service watches.
enum EOSMONITORMASK : uint32_t {
    OS_MONITORMASK_USB = 1,
    OS_MONITORMASK_DISCOVERY = 2,
    OS_MONITORMASK_STATICIP = 4,
    OS_MONITORMASK_FORCED = 8,  // only in the setting
};

// Of this copy of the framework.
inline std::atomic<uint32_t> s_u32ForceMonitorMask = 0;                              // of the service's monitor
inline std::atomic<EOSUSBMONITORMODE> s_eosusbmonitormode = OS_USBMONITORMODE_NONE;  // of the first monitor
inline std::atomic<bool> g_blPrintf = false;  // discovery prints its records; as the last start asked

class COsDeviceList;
class COsFile;
class COsThread;
struct OsFileInfo;
struct OsMonitorRecord;

class COsMonitor {
public:
    // filter: the scanners that a pairing client watches. name, callback, context: of a client that follows the lists.
    // startsprograms: inside the service program a follower starts the program of a button.
    // reply, replysize, skipscan: the service's, see FilterLoad.
    // newpnplist: a follower reads the model's own list, not the shared pnp.list.
    COsMonitor(EOSUSBMONITORMODE mode, const char* filter, const char* name, OsUsbMonitorCallback callback, void* context,
               bool startsprograms, char* reply, size_t replysize, bool newpnplist, bool skipscan);
    ~COsMonitor();
    COsMonitor(const COsMonitor&) = delete;
    COsMonitor& operator=(const COsMonitor&) = delete;

    bool MonitorStart(bool print);
    void MonitorStop();
    void MonitorUserChanged(const char* loggedin, const char* sessionid, const char* username);
    // The transport's callback for OS_USBCALLBACK_CONNECTIONCHANGED; it gets an OsUsbCallback.
    void MonitorNewPnpListSetCallback(EOSSTS (*function)(void*), void* argument, COsUsb* owner);
    // A new list that the caller deletes, or null: from the service's files, from its cache, or from the wire's watcher.
    COsDeviceList* MonitorGetSnapshot(bool fromfiles, bool fromcache, EOSUSBWIRE wire);
    static bool IsNetworkNeeded();  // an installed model has a network wire

    // ---- Pairing ----

    // Pairs the scanner at an address, name or pairing code; without one, that on USB; with an empty filter too, none.
    // Without a reply pointer the filter is stored as it is. Blocks until the service has taken the filter up. The reply
    // is a tracked devicelist that the caller frees, also after a failure.
    EOSSTS FilterSet(const char* filter, const char* pairingid, const char* force, char** reply, const char* imagepath,
                     const char* displaytext);
    char* FilterGet();  // the model's filter; the monitor's own text, until the next call
    bool FilterAdd(const char* filter);
    void FilterRemove(const char* filter);  // null: everything
    // Loads all filters, unless skipscan is set. The reply's status says whether the service is needed: "success",
    // "notconfigured" or, with false, "uninstall".
    bool FilterLoad(bool skipscan, char* reply, size_t replysize);

    // ---- Network interfaces ----

    char* NicsGet();  // a tracked text that the caller frees, or null
    bool NicsSet(const char* path, const char* text);
    bool NicsRevert(const char* path, const char* text);

    // ---- The service's cache: the scanners that are present, best wire first ----

    bool CacheAdd(const OsUsbFind* found, OsUsbFind* cached, bool* existed);
    void CacheRemove(const OsUsbFind* gone);
    bool CacheRefresh();
    // Of its model; null: of all. False when one couldn't be written: then the service tries again until it is.
    bool UpdatePnpListFiles(const OsUsbFind* entry);

    // ---- Where the watchers report ----

    void CallbackUsb(OsUsbFind* entry);
    void CallbackDns(OsUsbFind* entry);
    void EventSendMonitoring();
    static EOSSTS EventSendMonitoringLaunchpad(void* monitor);
    // Null: the model's list may have changed. Else the text of its events file.
    EOSSTS MonitorNewPnpListRegistercallback(const char* event);
    EOSSTS MonitorPnpListRegistercallback(COsFile* watch);

private:
    bool Construct(const char* filter, char* reply, size_t replysize, bool skipscan);
    bool ConstructPairing(const char* filter);
    bool ConstructService(char* reply, size_t replysize, bool skipscan);
    bool StartService();
    bool StartFollower();

    static int MonitorCallbackLaunchpad(const char* document, void* monitor);
    void MonitorCallback(const char* document);
    void EventConnected(const char* document);
    void EventDisconnected(const char* document);
    void EventButton(const char* document);
    void UsbArrived(OsUsbFind& entry);
    void UsbDeparted(const OsUsbFind& entry);

    static void* ListWriterLaunchpad(void* thread);
    static void* StaticipLaunchpad(void* thread);
    void Staticip(COsThread* thread);

    static EOSSTS MonitorNewPnpListRegistercallbackLaunchpad(void* monitor, const char* event);
    static EOSSTS MonitorPnpListRegistercallbackLaunchpad(void* watch);
    void FollowDevices();
    void FollowEvent(const char* event);

    OsMonitorRecord* m_record;
};

// Takes the elements that only the model's own configuration has out of a devicelist.
void FilterPnpListTagCleanup(char* text, size_t size, bool prettify);
// Deletes what the service keeps of a model in the folder of filters. The buttons file is its author's, and stays.
void DeleteModelFiles(const std::string& folder, const std::string& model);
// Deletes a filter whose model is gone, and the model's other files beside it.
void DeleteStaleFilterFiles(const OsFileInfo* filter);
