#pragma once
// A message file between processes: a writer replaces it with one stamped message, and every reader that watches it takes
// each message once.

#include <cstdint>
#include <functional>
#include <string>

#include "os/files/os_cosfile.h"

constexpr uint32_t kVelEveryChange = OS_FILEMONITOR_START | OS_FILEMONITOR_CREATED | OS_FILEMONITOR_DELETED |
                                     OS_FILEMONITOR_WRITTEN | OS_FILEMONITOR_MOVEDFROM | OS_FILEMONITOR_MOVEDTO;

class COsIpc {
public:
    using Receiver = std::function<void(const std::string& data)>;

    // stale: a reader that starts later takes it, too. This process ignores its own message.
    static bool Write(const std::string& path, const std::string& data, bool stale);

    // The receiver is called on the watch's thread, and no more once Stop has returned.
    bool StartReader(Receiver receiver, const std::string& path);
    void Stop() { m_watch.MonitorStop(); }

private:
    static EOSSTS MonitorEventLaunchpad(void* monitor);
    void MonitorEvent(const OsFileMonitorEvent& event);
    std::string ParseData(const char* text, bool starting);

    Receiver m_receiver;
    std::string m_path;
    int64_t m_lastkey = 0;  // the stamp of the last message seen, in milliseconds since 1970
    COsFile m_watch;
};
