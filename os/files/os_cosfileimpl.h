#pragma once
// What a COsFile holds, and what the files of this folder share about the file system.

#include <sys/stat.h>
#include <time.h>

#include <array>
#include <cstdint>
#include <memory>

#include "os/core/os_cossync.h"
#include "os/core/os_guards.h"
#include "os/files/os_cosfile.h"

class OsFileMonitor;

// A locked range; length 0: a free slot.
struct OsFileLockSlot {
    uint64_t u64Offset;
    uint64_t u64Length;
};

class COsFileImpl {
public:
    // ---- The open file ----

    OsDescriptor m_descriptor;
    char m_szName[512] = "";                              // stays after Close
    EOSFILEOPEN m_eosfileopen = OS_FILEOPEN_EXISTING;     // as it was asked for
    bool m_blLocksOwnedByFile = false;
    std::array<OsFileLockSlot, 64> m_aosfilelockslot{};
    OsSpinWord m_pvSlotLock = nullptr;  // guards the search of a slot only

    // Asks for a lock of the range (F_WRLCK, F_UNLCK) without waiting: 0, OS_STS_BUSY or 1.
    EOSSTS SetLock(short type, uint64_t offset, uint64_t length);

    // ---- The loaded library ----

    void* m_pvLibrary = nullptr;

    // ---- The monitor ----

    std::shared_ptr<OsFileMonitor> m_monitor;

    EOSSTS MonitorStart(COsFile* owner, const char* label, const char* path, const char* filters,
                        OsFileMonitorCallback callback, void* context, uint32_t events);
};

// Hands a new entry to the logged-in user. A failure is ignored: only an administrator may do it.
void OsFileGiveToUser(int descriptor);

// Fills everything of the record that the file system knows: size, type, access and times.
void OsFileInfoFromStat(OsFileInfo* info, const struct stat& status);

// For utimensat: a missing record leaves the entry's time alone.
timespec OsFileTimeSpec(const OsTimeRecord* record);
