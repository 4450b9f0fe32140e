#pragma once
// The record of a COsMonitorCache. Its locks are taken in this order, after the manager's: stopping, monitoring, exchange;
// the lock `small` comes last, and nothing waits under it.

#include <atomic>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <string>

#include "os/files/os_cosfile.h"
#include "os/monitor/cache/os_cosmonitorcache.h"
#include "os/monitor/os_monitorhabits.h"

// What tells one scanner on one wire from another, as a device's text has it.
struct OsScannerIdentity {
    explicit OsScannerIdentity(const std::string& device);
    bool MayHaveSerialOf(const OsScannerIdentity& other) const;

    EOSUSBWIRE wire;
    std::string vid;
    std::string pid;
    std::string serial;
};

struct OsMonitorUser {
    std::string loggedin;
    std::string sessionid;
    std::string name;
};

struct OsMonitorCachePod {
    OsMonitorCachePod(bool mayspawn, const std::string& text, EOSSTS (*function)(void*), void* argument);

    std::string Path(EOSPATH kind) const { return OsUsbModelPath(kind, folder); }
    std::string ButtonsPath() const { return Path(OS_PATH_WRITEABLE_FILE_VELMOND_XMODELDIRX_BUTTONS); }
    bool HasButtonsFile() const { return COsFile::Exists(ButtonsPath().c_str()); }
    OsMonitorUser User();
    COsThread* Thread();
    // Ends one of the cache's threads. A busy library isn't asked again meanwhile.
    void Hurry(const std::function<void()>& end);
    bool Pause(int ms);  // false when it was hurried

    const bool spawn;
    const std::string device;
    const std::string folder;  // of the model
    const OsScannerIdentity identity;
    EOSSTS (*const notify)(void*);  // kept for the owner; the cache never calls it
    void* const context;

    std::mutex small;
    OsMonitorUser user;
    COsThread* reconnection = nullptr;
    int hurrying = 0;
    std::condition_variable hurried;
    std::mutex stopping;  // while that thread starts or stops

    // While button monitoring starts, ends or hears of a user. The buttons monitor never takes it: the end waits for it.
    std::recursive_mutex monitoring;
    COsFile* library = nullptr;
    std::string librarypath;
    COsFile* buttonsmonitor = nullptr;
    bool interfaceopen = false;
    bool httpbegun = false;   // a library of the HTTP kind is watching
    std::string layout;       // the buttons as they were sent; the buttons monitor's, once that runs
    std::string toldmissing;  // its programs that the log has named

    // One task at a time: a reply holds only until the next.
    std::mutex exchange;
    const char* (*entrypoint)(const char*) = nullptr;
    unsigned taskid = 0;

    std::atomic<int> eventsequence{0};
};

inline bool OsMonitorCacheSucceeded(const std::string& reply)
{
    return OsUsbHas(reply, "<status>success</status>");
}

// A command without arguments, as it stands in a task.
inline std::string OsMonitorCacheCommand(const char* name)
{
    return OsMonitorFormat("\t<%s>\n\t</%s>", name, name);
}
