#pragma once
// The file whose first byte says that a process of this machine has a scanner.

#include <string>

#include "os/core/os_def.h"

// One transport's share in the lock. The transports of a process don't exclude each other: they share one open file,
// whose byte the first locks and the last unlocks.
class OsUsbLockFile {
public:
    OsUsbLockFile() = default;
    ~OsUsbLockFile() { Unlock(); }
    OsUsbLockFile(const OsUsbLockFile&) = delete;
    OsUsbLockFile& operator=(const OsUsbLockFile&) = delete;

    // Never waits: OS_STS_BUSY while another process has it. The name is for the log.
    EOSSTS TryLock(const char* name);
    void Unlock();
    bool IsLocked() const { return m_locked; }

    // Whether a transport of this process has the lock of that file.
    static bool IsHeldHere(const char* path);

    std::string m_szLockPath;  // fixed by the first lock

private:
    bool m_locked = false;
};
