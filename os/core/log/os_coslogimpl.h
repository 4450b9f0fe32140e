#pragma once
// Inside of the process log: who may write, where to, and each thread's buffer. Only the os_coslog*.cpp files include it.
//
// A line can be logged at any moment, under whatever lock its caller holds. So writing one calls nothing that takes
// somebody else's lock: what a line or the header needs to know, Setup gathers beforehand.

#include <array>
#include <atomic>
#include <cstdarg>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include <sys/types.h>

#include "os/core/log/os_coslogcollector.h"
#include "os/core/os_costime.h"
#include "os/core/os_def.h"

// Bits of the debug mask.
enum LogMask : int {
    kLogMaskPreserve = 0x2,  // the header doesn't empty the file
    kLogMaskFlush = 0x4,     // every line goes to disk at once
    kLogMaskDevice = 0x10,   // of the ordinary levels only device input and output
    kLogMaskClean = 0x20,    // no counters, times and errors, so that two logs can be compared
    kLogMaskMemory = 0x40,   // of the ordinary levels only memory traces
    kLogMaskDump = 0x100,
    kLogMaskFind = 0x400,
    kLogMaskProgress = 0x800,  // only errors and progress
    kLogMaskMdns = 0x2000,
    kLogMaskNetXfer = 0x4000,
};

// Where lines go and which ones.
struct LogSettings {
    std::string path;
    std::vector<std::string> only;    // units whose names hold one of these; empty: all
    std::vector<std::string> except;  // but none whose name holds one of these
    int mask = 0;                     // as it was given, for the header
    std::string filter;
    uid_t uid = static_cast<uid_t>(-1);  // the logged-in user, whom the file belongs to
    gid_t gid = static_cast<gid_t>(-1);
    std::vector<std::string> facts;  // the header's lines about system and program
};

// Fills in the user and the facts. It asks the configuration and reads files: for Setup only.
void LogGatherFacts(LogSettings& settings);

// The work of CopyRoamingToLocal between two brand folders.
void LogMoveRoaming(const std::string& local, const std::string& roaming, const char* model, bool overwrite,
                    bool removeroaming);

enum LogHeader : int { kLogHeaderWritten, kLogHeaderPending, kLogHeaderBeingWritten };

// Settings never change once they are in use: new ones take their place while others still write with the old.
struct LogTarget : LogSettings {
    LogTarget(LogSettings settings, LogHeader state);

    bool writable;  // the path ends as a log's does
    std::string folder;
    mutable std::atomic<int> header;  // LogHeader
    mutable std::atomic<bool> folderFound{false};
};

// The buffer of one thread.
struct LogSlot {
    std::atomic<uint64_t> thread{0};  // 0: free
    std::atomic<bool> busy{false};    // while its thread writes; a call from inside the log is dropped
    size_t size = 0;
    char* buffer = nullptr;  // not tracked memory: the memory manager logs too
};

// What stands in front of the text of a line.
struct LogLine {
    char unit[64];
    int line;
    int error;
    uint64_t thread;
    char kind;
    OsTimeRecord time;
};

class COsLogImpl {
public:
    COsLogImpl(std::atomic<int>& mask, const char* logpath, const char* filter);
    ~COsLogImpl();

    void Setup(const char* logpath, int mask, const char* filter, unsigned char* state);
    void Message(const char* file, int line, int level, const char* format, va_list args)
        __attribute__((format(printf, 5, 0)));
    void Flush();
    void CleanMessageSlots(bool lock);
    const LogTarget& Target() const { return *m_target.load(std::memory_order_acquire); }

    std::atomic<bool> m_dump{false};
    std::atomic<bool> m_find{false};
    std::atomic<bool> m_mdns{false};
    std::atomic<bool> m_netXfer{false};
    std::atomic<bool> m_preserve{false};
    std::atomic<bool> m_flushing{false};
    std::atomic<bool> m_console{false};
    std::atomic<int> m_assert;
    std::atomic<unsigned char*> m_state;

private:
    // os_coslog.cpp
    void TakeFlags(int mask);
    const LogTarget& Publish(LogSettings settings, LogHeader header);
    void StartCollector(const std::string& path);

    // os_coslog_write.cpp
    bool Passes(int level) const;
    bool Write(const char* file, int line, int level, int error, const char* format, va_list args)
        __attribute__((format(printf, 6, 0)));
    bool WriteLine(LogSlot& slot, LogLine& line, int level, const char* format, va_list args)
        __attribute__((format(printf, 5, 0)));
    LogSlot* TakeSlot(uint64_t thread);
    LogSlot* ClaimSlot(uint64_t thread);
    size_t PrintPrefix(char* text, size_t size, const LogLine& line, long counter, bool fine) const;
    size_t PrintLine(LogSlot& slot, const LogLine& line, const char* format, va_list args)
        __attribute__((format(printf, 4, 0)));
    int Open(const LogTarget*& target);
    const LogTarget& UseLastResort();
    std::string PrintHeader(const LogTarget& target, const LogLine& line, long& counter) const;
    void WriteHeader(int file, const LogTarget& target, const LogLine& line);
    void BeginAnewWhenFull(int file, const LogTarget& target, const LogLine& line) const;

    std::atomic<int>& m_mask;
    std::atomic<bool> m_progress{false};
    std::atomic<long> m_counter{-1};
    size_t m_bufferSize;
    unsigned char m_ownState = 9;

    std::mutex m_setup;  // one Setup at a time; it guards the next two
    std::string m_filter;
    std::unique_ptr<COsLogCollector> m_collector;

    std::mutex m_fallBack;  // held for an instant only, as the next two
    std::mutex m_publish;
    std::vector<std::unique_ptr<const LogTarget>> m_targets;  // old ones stay until the end
    std::atomic<const LogTarget*> m_target{nullptr};

    std::mutex m_claim;
    std::array<LogSlot, 64> m_slots;
};

// Holds the calling thread's own log lines back.
class LogQuiet {
public:
    LogQuiet();
    ~LogQuiet();
    LogQuiet(const LogQuiet&) = delete;
    LogQuiet& operator=(const LogQuiet&) = delete;

private:
    int m_before;
};
