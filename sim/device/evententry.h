#pragma once
// What the entry points of the simulated event libraries share: the library's services and a session live from
// interfaceopen to interfaceclose, and each task goes into the script's log.

#include <memory>
#include <mutex>
#include <string>

#include "os/core/os_def.h"
#include "os/usb/os_cosusb.h"
#include "sim/device/element.h"
#include "sim/device/script.h"

class EventSession {
public:
    virtual ~EventSession() = default;
    Script script = Script::Read();  // its answers refuse tasks between the open and the close

    // These answer with a status word. An open that answers "fail" ends the session.
    virtual std::string Open(const Element& command) = 0;
    virtual std::string Do(const Element& command) = 0;
};

class EventEntry {
public:
    using Make = EventSession* (*)();

    constexpr EventEntry(const char* logname, Make make) : m_logname(logname), m_make(make) {}
    const char* Enter(const char* task);  // the reply stands until the next call

private:
    const char* const m_logname;
    const Make m_make;
    std::mutex m_lock;
    EventSession* m_session = nullptr;  // never deleted by a process that ends without closing
    std::string m_reply;
};

// The function and the argument that a task names as hexadecimal texts.
struct EventCallback {
    EventCallback() = default;
    explicit EventCallback(const Element& registration);
    void operator()(const char* document, void* second) const;

    void (*function)(const char*, void*) = nullptr;
    void* argument = nullptr;
};

// A transport that only carries an event monitor.
struct EventMonitor {
    EOSUSBMONITORMODE mode;
    const char* devices = nullptr;
    OsUsbMonitorCallback callback = nullptr;
    void* argument = nullptr;
    bool skipscan = false;
};
// The service's monitor writes into status what it thinks of the installation.
std::unique_ptr<COsUsb> MakeMonitor(const EventMonitor& monitor, std::string* status = nullptr);

std::string StatusWord(EOSSTS status);
