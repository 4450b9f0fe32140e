#pragma once
// Packages: the list of what goes into one, and the records of the package format.

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "os/files/os_cosfile.h"

// ---- The list ----

struct OsFilePackageItem {
    std::string source;  // empty for a folder that exists only in the package
    std::string name;    // in the package
    uint64_t size;
    EOSFILETYPE type;
    EOSFILEACCESS access;
    bool remove;  // delete the source once it is packed
    bool image;
};

struct OsFilePackageData {
    static constexpr size_t kMaxItems = 100 * 2048;

    bool images = false;  // take images too
    bool stamps = false;  // and what belongs to the user's stamps
    bool recurse = false;
    bool remove = false;
    bool readable = false;  // leave out the rest, in place of failing
    // What isn't the user's in such a folder. His own files may lie in a folder of another's, so the two don't share a
    // limit.
    int filesofothers = 0;
    int foldersofothers = 0;
    int depth = 0;        // below the folder that is added
    std::string pattern;  // what is being added
    std::string prefix;   // in front of its name in the package
    std::vector<OsFilePackageItem> items;
    OsFilePackageCallback callback = nullptr;
    OsFilePackageProgress progress = {};
    COsFile file;  // being packed
};

// Folders whose contents go into a bundle of their own, inside the bundle of everything else. The part of the path up to
// such a folder; empty for a path that has none.
std::string OsFilePackageSpecialFolder(const std::string& path);

// Asks the callback, if there is one, whether to go on.
EOSSTS OsFilePackageReport(OsFilePackageData& data);

// ---- The format, little-endian: a header, then the items, each followed by its compressed file ----

constexpr char OS_FILEPACKAGE_TAG[] = "ZORPKG01";

struct OsFilePackageHeader {
    char au8Tag[8];
    uint32_t u32OsFilePackageHeader;  // length of this record
    uint32_t u32OsFilePackageChunk;   // and of the next one
    uint64_t u64TotalOriginalBytes;
};
static_assert(sizeof(OsFilePackageHeader) == 24);

struct OsFilePackageChunk {
    uint64_t u64Size;  // of the data that follow
    char szFilename[256];
    uint32_t u32OsFileType;
    uint32_t u32OsFileAccess;
    OsTimeRecord ostimerecordAccessed;
    OsTimeRecord ostimerecordModified;
};
static_assert(sizeof(OsFilePackageChunk) == 304);

// Writes the header at the file's begin, and leaves the position behind it.
EOSSTS OsFilePackageWriteHeader(COsFile& package, const char* path, uint64_t total);

// Appends the items of a list, a folder as a record only.
EOSSTS OsFilePackageWriteItems(OsFilePackageData& data, COsFile& package, EOSFILECOMPRESSION compression);
