#pragma once
// The marker "online" in the lists folder: while the service holds its first byte, the list files are current. The service's
// monitor sets it; the monitors of other processes test it.

#include <atomic>
#include <memory>
#include <mutex>
#include <string>

#include "os/usb/os_cosusb.h"

class COsFile;

// Every thread may call it.
class COsMonitorOnline {
public:
    explicit COsMonitorOnline(EOSUSBMONITORMODE mode);
    ~COsMonitorOnline();  // ends a test that is under way, and goes offline
    COsMonitorOnline(const COsMonitorOnline&) = delete;
    COsMonitorOnline& operator=(const COsMonitorOnline&) = delete;

    void SetOnline();   // the service's monitor only
    void KeepOnline();  // makes its marker again when somebody has deleted that
    void SetOffline();
    // May wait up to 15 s for a service that runs but isn't online yet.
    bool IsOnline();

private:
    template <class Test>
    bool WaitUntil(Test test);
    bool IsMarkerAlive();

    EOSUSBMONITORMODE m_mode;
    const bool m_inservice;
    const std::string m_path;
    std::atomic<bool> m_stopping = false;

    std::mutex m_lock;
    std::unique_ptr<COsFile> m_marker;       // the service's: open and locked; a client's: what it tests with
    std::unique_ptr<COsFile> m_localmarker;  // its copy in the local folder, where the installation has one
};
