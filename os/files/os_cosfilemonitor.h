#pragma once
// The watch of one file or one folder, on a thread of its own.

#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "os/core/os_guards.h"
#include "os/core/threads/os_costhread.h"
#include "os/files/os_cosfile.h"

class OsFileMonitor : public std::enable_shared_from_this<OsFileMonitor> {
public:
    OsFileMonitor(COsFile* owner, const char* label, const char* path, OsFileMonitorCallback callback, void* context,
                  uint32_t events);

    // Before Start: the monitor is one of a folder.
    void SetFilters(const char* filters);
    EOSSTS Start();
    // Waits for the thread. A callback that stops its own monitor does not: then false, and the thread ends once the
    // callback is left.
    bool Stop();

    bool IsEnded() const { return m_ended; }
    const std::string& Path() const { return m_path; }
    void GetInfo(bool* starting, char* path, size_t size, EOSSTS* status, OsFileMonitorCallback* callback, void** context,
                 OsFileMonitorEvent* event) const;

    bool SnapshotCompare(OsFileSnapshot** copy);
    void SnapshotForgetDeleted();

private:
    struct Snapshot {
        std::string path;
        uint32_t state;
        uint16_t checksum;
        bool seen;
    };
    struct Sight {
        ino_t inode;
        off_t size;
        time_t seconds;  // of its last change
        long nanoseconds;

        bool operator==(const Sight&) const = default;
    };

    static void* ThreadProc(void* thread);
    void Run();
    bool Watch();
    const char* HandleChanges();
    bool LookInstead(const char* limit);  // from now on; the limit is what the administrator should raise
    const char* Look();                   // for HandleChanges
    bool See();
    void Report(uint32_t kind, const char* name);
    bool IsWanted(const char* name, bool ignorecase) const;
    template <class Function>
    void ForEachFile(Function function) const;
    void ForgetDeleted();

    COsFile* const m_owner;
    const std::string m_label;
    const std::string m_path;
    const OsFileMonitorCallback m_callback;
    void* const m_context;
    const uint32_t m_events;
    std::vector<std::string> m_filters;  // empty for a file

    OsDescriptor m_watch;                 // none when the system has none left
    std::map<std::string, Sight> m_seen;  // then, by name
    OsDescriptor m_wakeread;
    OsDescriptor m_wakewrite;
    std::unique_ptr<COsThread> m_thread;
    std::atomic<bool> m_ended = false;
    std::atomic<bool> m_stopped = false;
    std::atomic<EOSSTS> m_status = OS_STS_SUCCESS;  // OS_STS_FILE_NOTFOUND once the watch has failed

    std::mutex m_reporting;  // held while the event is filled and the callback runs
    bool m_starting = false;
    OsFileMonitorEvent m_event{};

    std::mutex m_snapshotmutex;
    std::vector<Snapshot> m_snapshot;
};
