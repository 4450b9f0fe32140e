#pragma once
// The panel buttons of the scanners that the monitor knows. A COsMonitorCache stands for one scanner on one wire: it loads
// the model's device-event library, keeps it watching, and turns a press into an event record and a started program. The
// manager lets only the cache with a scanner's best wire do so.

#include <cstdint>
#include <list>
#include <mutex>
#include <string>

#include "os/core/os_def.h"
#include "os/usb/os_usbfind.h"

class COsThread;
class COsUsbHttp;
struct OsMonitorCachePod;

// Every thread may call it, unless an operation says otherwise.
class COsMonitorCache {
public:
    static constexpr size_t kButtonSize = 2048;  // of a button's entry, with its terminator

    // The device is a text with the scanner's <device> element. spawn: a press may start a program.
    COsMonitorCache(bool spawn, const char* device, const char* loggedin, const char* sessionid, const char* username,
                    EOSSTS (*notify)(void*), void* context);
    ~COsMonitorCache();
    COsMonitorCache(const COsMonitorCache&) = delete;
    COsMonitorCache& operator=(const COsMonitorCache&) = delete;

    // ---- The scanner and its user ----

    int32_t GetVid() const;
    int32_t GetPid() const;
    EOSUSBWIRE GetWire() const;
    const char* GetSerialnumber() const;
    // Whether a device's text names this scanner on this wire. A missing serial number matches any.
    bool CheckPnpList(const char* entry) const;
    // Tells the library. With nulls it repeats what it knows.
    void MonitorUserChanged(const char* loggedin, const char* sessionid, const char* username);

    // ---- The thread that starts button monitoring, and starts it again when the scanner or the buttons file comes back
    // ----

    void ReconnectionStart();
    bool ReconnectionStop();  // true when there was one; the monitoring goes on

    // ---- Button monitoring ----

    // 1: it runs, isn't wanted, or is given up for now. 0: try again after the pause in ms, which 0 leaves to the caller.
    int InitializeButtonMonitoring(int* wait);
    // Unloads the library. With a device only when that is of this cache's model: else 0.
    int CleanupButtonMonitoring(const OsUsbFind* device);

    // ---- Presses ----

    void ButtonEvent(const char* document, const OsUsbFind* device);
    // What the buttons file has for the document's <buttonnumber> or <button>.
    bool ButtonFind(const char* document, char* entry, unsigned long size);
    // Starts an entry's program; flags 0 are the usual ones. Also true when it came too soon after the last start and was
    // dropped. The channel hears the process id, or that there is none.
    static bool Spawn(const char* entry, int flags, COsUsbHttp* channel);

    // ---- What a library of the legacy kind calls, on its own threads ----

    static EOSSTS ButtonEventLaunchpad(void* document, OsUsbFind* device);
    static EOSSTS ConnectionChangeLaunchpad(void* document);

private:
    friend class COsMonitorCacheMgr;

    static void* ReconnectionThreadLaunchpad(void* thread);
    void ReconnectionThread(COsThread* thread);
    void ConnectionChange(const char* document);

    struct Outcome;
    Outcome StartMonitoring();
    Outcome StartHttpKind();
    Outcome StartLegacyKind();
    bool OpenInterface(const char* entrypoint, const char* shown);
    void EndMonitoring();
    // The library's reply to one command. A busy library is asked again after the pause.
    std::string DeviceEntry(const std::string& command, int tries = 5, int pausems = 1000);

    static EOSSTS UpdateOcpLaunchpad(void* monitor);
    bool UpdateOcp(bool lock);
    bool SendLayout(const std::string& path);
    void WatchButtons(const std::string& path);

    OsMonitorCachePod* m_pod;
};

// Every thread may call it. Its lock sleeps, and is held while threads stop and libraries are told.
class COsMonitorCacheMgr {
public:
    COsMonitorCacheMgr() = default;
    ~COsMonitorCacheMgr();
    COsMonitorCacheMgr(const COsMonitorCacheMgr&) = delete;
    COsMonitorCacheMgr& operator=(const COsMonitorCacheMgr&) = delete;

    // The manager owns it; null on failure. elect: the model's cache with the best wire gets the reconnection thread.
    COsMonitorCache* New(bool spawn, bool elect, const char* device, const char* loggedin, const char* sessionid,
                         const char* username, EOSSTS (*notify)(void*), void* context);
    // Call it without the lock; a cache that is gone meanwhile is left alone. The scanner's next best wire takes over.
    EOSSTS Delete(COsMonitorCache** cache);

    // The lock is held afterwards in any case, until Unlock.
    COsMonitorCache* GetFirstAndLock(const char* name, const char* file, int line);
    COsMonitorCache* GetNext();
    void Unlock();

private:
    void Elect(COsMonitorCache* arrived);

    std::mutex m_lock;
    std::list<COsMonitorCache*> m_caches;
    std::list<COsMonitorCache*>::iterator m_next;  // of the walk under way
};
