#pragma once
// What a COsFile holds, and what the files of this folder share about the file system.

#include <histedit.h>
#include <sys/stat.h>
#include <time.h>

#include <array>
#include <cstdint>
#include <memory>
#include <span>

#include "os/core/os_guards.h"
#include "os/core/threads/os_cossync.h"
#include "os/core/threads/os_costhread.h"
#include "os/files/os_cosfile.h"

class OsFileMonitor;
struct OsFilePackageItem;

// A locked range; length 0: a free slot.
struct OsFileLockSlot {
    uint64_t u64Offset;
    uint64_t u64Length;
};

// The console editor. libedit is opened at run time; without it lines come from standard input as they are.
struct OsFileEditLine {
    void* library;
    EditLine* editor;
    History* lines;
    decltype(&::el_init) el_init;
    decltype(&::el_end) el_end;
    decltype(&::el_gets) el_gets;
    decltype(&::el_push) el_push;
    decltype(&::el_set) el_set;
    decltype(&::history_init) history_init;
    decltype(&::history_end) history_end;
    decltype(&::history) history;
    bool pushed;  // a text was put back into standard input: show it when it is read
};

class COsFileImpl {
public:
    // ---- The open file ----

    OsDescriptor m_descriptor;
    char m_szName[512] = "";                           // stays after Close
    EOSFILEOPEN m_eosfileopen = OS_FILEOPEN_EXISTING;  // as it was asked for
    bool m_blLocksOwnedByFile = false;
    std::array<OsFileLockSlot, 64> m_aosfilelockslot{};
    OsSpinWord m_pvSlotLock = nullptr;  // guards the search of a slot only

    // Asks for a lock of the range (F_WRLCK, F_UNLCK) without waiting: OS_STS_BUSY when somebody else has one.
    EOSSTS SetLock(short type, uint64_t offset, uint64_t length);

    // ---- The loaded library ----

    void* m_pvLibrary = nullptr;

    // ---- The console ----

    OsFileEditLine m_editline{};
    std::unique_ptr<COsThread> m_soundthread;  // owns the player's process

    // ---- The monitor ----

    std::shared_ptr<OsFileMonitor> m_monitor;

    EOSSTS MonitorStart(COsFile* owner, const char* label, const char* path, const char* filters,
                        OsFileMonitorCallback callback, void* context, uint32_t events);

    // ---- Codings of compressed blocks ----

    static EOSSTS PackBits(std::span<uint8_t> destination, std::span<const uint8_t> source, uint32_t* length);
    static EOSSTS UnpackBits(std::span<uint8_t> destination, std::span<const uint8_t> source, uint32_t* length);
    static EOSSTS MoveToFront(std::span<uint8_t> destination, std::span<const uint8_t> source);
    static EOSSTS UnmoveToFront(std::span<uint8_t> destination, std::span<const uint8_t> source);
    static EOSSTS BWTTransform(std::span<uint8_t> destination, std::span<const uint8_t> source, uint32_t* index);
    static EOSSTS BWTUntransform(std::span<uint8_t> destination, std::span<const uint8_t> source, uint32_t index);

    // ---- Compression ----

    // One buffer as a stream of blocks. The method is OS_FILECOMPRESSION_BWT or OS_FILECOMPRESSION_PACKBITS; unreported
    // is how much of the file the progress doesn't count yet.
    static EOSSTS CompressChunk(std::span<uint8_t> destination, uint32_t* length, std::span<const uint8_t> source,
                                EOSFILECOMPRESSION method, std::span<uint8_t> work, OsFilePackageCallback callback,
                                OsFilePackageProgress* progress, uint64_t* unreported);
    static EOSSTS Decompress(std::span<uint8_t> destination, uint32_t* length, std::span<const uint8_t> stream,
                             std::span<uint8_t> work);
    // One file, appended to an open one. The progress counts it with the given size, or with its own.
    static EOSSTS Compress(COsFile& destination, uint64_t* written, const char* source, EOSFILECOMPRESSION mode,
                           OsFilePackageCallback callback, OsFilePackageProgress* progress,
                           const uint64_t* report = nullptr);
    // The compressed file that begins at the source's present position.
    static EOSSTS Decompress(const char* destination, uint64_t* written, COsFile& source, OsFilePackageCallback callback,
                             OsFilePackageProgress* progress);

    // ---- Packages ----

    static EOSSTS PackageAddDirectory(OsFilePackageDetails& details);  // what the current pattern finds
    static EOSSTS PackageAddFile(OsFilePackageData& data, const OsFileInfo& info);
    static EOSSTS PackageAddItem(OsFilePackageData& data, const OsFileInfo& info, bool image);
    static OsFilePackageItem* PackageAddItemGetSlot(OsFilePackageData& data);  // null when the list is full
    // Opens a file for packing: itself, a copy, or a note that it can't be had. The temporary file, if one was made, is
    // the caller's to delete.
    static EOSSTS PackageQvlogOpenFile(OsFilePackageData& data, const char* source, char* temporary, size_t size);
    static EOSSTS PackageQvlog(OsFilePackageData& data, const char* path);
};

// Fills everything of the record that the file system knows: size, type, access and times.
void OsFileInfoFromStat(OsFileInfo* info, const struct stat& status);

// For utimensat: a missing record leaves the entry's time alone.
timespec OsFileTimeSpec(const OsTimeRecord* record);

// Whether a listed name can be joined to its folder: in a shared one, a backslash would make several names of it.
bool OsFileIsOneName(const char* folder, const char* name);

// The path of an archive's item below a folder. False when it doesn't fit, or when the name leads out of the folder.
bool OsFileJoinItem(char* path, size_t size, const char* folder, const char* name);
