#pragma once
// The private record of COsMonitor, and what its files share.

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/core/threads/os_costhread.h"
#include "os/files/os_trustedfile.h"
#include "os/monitor/cache/os_cosmonitorcache.h"
#include "os/monitor/os_cosmonitor.h"
#include "os/monitor/os_cosmonitoronline.h"
#include "os/monitor/os_cosusbmonitor.h"
#include "os/monitor/os_cosusbnewpnplist.h"
#include "os/monitor/os_monitorhabits.h"
#include "os/monitor/panel/os_breakable.h"
#include "os/net/os_cosdnsmonitor.h"
#include "os/net/os_cosdnsresolver.h"
#include "os/usb/lists/os_cosdevicelist.h"
#include "os/usb/lists/os_cosusbpnplist.h"
#include "os/usb/os_cosusb_velmond.h"
#include "os/usb/search/os_cosusbprobe.h"

constexpr uint32_t kOsMonitorUserNameSize = 256;

// Who sits at the computer, as the service was told or as its files say.
struct OsMonitorUser {
    std::string loggedin;  // "true" or "false"
    std::string sessionid;
    std::string name;
};

struct OsMonitorPipeCallback {
    EOSSTS (*function)(void*) = nullptr;
    void* argument = nullptr;
    COsUsb* owner = nullptr;
};

struct OsMonitorRecord {
    OsMonitorUser User();
    void SetUserName(const std::string& username);
    // Of a name, by the resolver; false when there is none.
    bool Resolve(const char* host, char* address, size_t size);
    // Hands a document to the client. Its texts are from scanners, and from files that everybody can write.
    void Call(const std::string& document) const;
    // Under the manager's lock, until the visit answers false.
    void ForEachCache(const char* taker, const std::function<bool(COsMonitorCache&)>& visit);
    // Ends the button monitoring of the scanner that a device's text names.
    void DeleteCacheOf(const char* device);

    // ---- Fixed once the monitor is constructed ----

    EOSUSBMONITORMODE mode = OS_USBMONITORMODE_NONE;
    uint32_t mask = 0;
    std::string name;
    OsUsbMonitorCallback callback = nullptr;
    void* context = nullptr;
    bool startsprograms = false;
    bool newpnplist = false;
    std::string filtersfolder;  // empty: there are no filters
    std::string legacyfiltersfolder;
    std::string filtertext;             // the last one added
    std::vector<std::string> families;  // the model folders of the watched scanners

    // ---- Each with a lock of its own ----

    COsDeviceList watched;
    COsDeviceList cache;
    OsMonitorOwned<COsDeviceList> models;  // of the installation; null in a follower

    // ---- The owner's thread ----

    OsMonitorOwned<COsMonitorOnline> online;  // null when the construction failed
    bool serving = false;                     // the list files are this monitor's
    COsThread listwriter;                     // sleeps until a list couldn't be written
    OsMonitorOwned<COsUsbMonitor> usbwatcher;
    OsMonitorOwned<COsDnsMonitor> discovery;
    OsMonitorOwned<COsThread> poller;
    bool pollerstarted = false;
    COsSocket pollersocket;  // the poller's; here so that its request can be cancelled
    OsBreakable pollerping;  // likewise
    OsMonitorOwned<COsUsbPnpList> legacyfollower;
    OsMonitorOwned<COsUsbNewPnpList> follower;
    OsMonitorOwned<COsFile> eventswatch;
    char filterfile[16384] = "";  // what FilterGet hands out

    // ---- Followers ----

    std::mutex callbacklock;  // held while a follower calls back
    bool notowner = false;    // the scanner serves one computer, and that is another
    bool unregistersent = false;
    std::atomic<bool> monitoringsent = false;
    std::atomic<bool> stopping = false;

    // ---- Any thread ----

    std::mutex fieldslock;  // never held over a call
    OsMonitorUser user;
    OsMonitorPipeCallback pipe;

    std::mutex resolverlock;
    OsMonitorOwned<COsDnsResolver> resolver;

    COsMonitorCacheMgr caches;  // the last, so that it goes first: its threads use the members above
};

// The service's watchers report here.
void CallbackUsbLaunchpad(OsUsbFind* entry, void* monitor);
void CallbackDnsLaunchpad(OsUsbFind* entry, void* monitor);

// Files of the lists folder, by names or patterns.
void OsMonitorDeleteLists(std::initializer_list<const char*> names);

// What a scanner's web server answered.
struct OsMonitorHttpReply {
    EOSSTS result = OS_STS_FAIL;
    int status = 0;
    std::string body;
};
OsMonitorHttpReply OsMonitorHttp(COsSocket& socket, const char* method, const std::string& url, int ms);

// The installed models that have a device library.
struct OsMonitorModel {
    std::string folder;
    std::string library;
};
std::vector<OsMonitorModel> OsMonitorInstalledModels();

// Starts the programs that fresh records of the events files name. A callback of COsFile::MonitorStart.
EOSSTS EventStartProgramLaunchpad(void* watch);
