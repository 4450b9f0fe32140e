#pragma once
// Follows the files that the service keeps for this process's model: its list of scanners and its last button event.

#include <atomic>
#include <condition_variable>
#include <mutex>
#include <optional>
#include <string>

#include "os/core/os_guards.h"
#include "os/core/threads/os_costhread.h"
#include "os/monitor/os_monitorhabits.h"

class COsUsbNewPnpList {
public:
    // A null text: the list may have changed, ask Poll. Else the new text of the events file. Calls never overlap.
    using Report = EOSSTS (*)(void* argument, const char* text);

    COsUsbNewPnpList();
    ~COsUsbNewPnpList() { MonitorStop(); }

    // What stands in the files now is reported before it returns.
    EOSSTS MonitorStart(Report report, void* argument);
    void MonitorStop();

    // What became of the list's first scanner since the last call: a departure, an arrival, or one and then the other.
    // A new list that the caller deletes, or null. From within a report.
    COsDeviceList* Poll();

private:
    static EOSSTS CallbackLaunchpad(void* watch);
    void Callback();
    bool WatchLists();
    static void* MonitorVelLaunchpad(void* thread);
    void MonitorVel(COsThread* thread);
    bool LookAtService(uint64_t* pid);
    bool IsServiceOnline();
    bool Pause(std::chrono::milliseconds time);
    void ReportServiceGone();
    void LookAtEvents();

    const std::string m_listpath;
    const std::string m_eventspath;
    Report m_report = nullptr;
    void* m_argument = nullptr;
    OsMonitorOwned<COsFile> m_watch;
    std::atomic<bool> m_deaf = false;  // the watch has ended by itself
    const OsDescriptor m_lookagain;    // wakes the service watch
    COsThread m_servicewatch;

    std::mutex m_looking;  // over a look at the files and its reports, and for these:
    std::string m_list;    // as last seen, without white space; empty: nothing is known
    std::string m_event;
    std::string m_polledlist;
    std::optional<OsUsbFind> m_scanner;  // the first of the last poll

    std::mutex m_pausing;
    std::condition_variable m_stopped;
    bool m_stopping = false;
};
