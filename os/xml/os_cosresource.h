#pragma once
// Reads the container of named read-only blobs that every deliverable carries in its own file.

#include <cstddef>
#include <cstdint>

#include "os/core/os_def.h"

enum EOSRESOURCETYPE : int32_t {
    OS_RESOURCETYPE_DATA = 1,  // what every reader passes
    OS_RESOURCETYPE_ICON = 2,
};

// What kind of executable a file is.
enum EOSCFGOSPLATFORM : int32_t {
    OS_CFGOSPLATFORM_UNKNOWN = 0,
    OS_CFGOSPLATFORM_WINDOWS = 1,
    OS_CFGOSPLATFORM_MAC = 2,
    OS_CFGOSPLATFORM_LINUX = 3,
};

// Stands for the calling module's own file.
inline constexpr char OS_RESOURCE_LOCAL[] = "OsResourceGetLocal";

// One entry of a container's directory. The directory is its last 64 entries; the 64th describes the container.
struct OsResourceEntry {
    char szName[32];
    uint64_t u64Offset;
    uint64_t u64Size;
    uint64_t u64Flags;
};
static_assert(sizeof(OsResourceEntry) == 56);

struct OsResourceFooter {
    OsResourceEntry aentry[64];
};
static_assert(sizeof(OsResourceFooter) == 3584);

class COsResourceImpl;

// One open resource, and beside it one list of names. One thread at a time.
class COsResource {
public:
    COsResource();
    ~COsResource();
    COsResource(const COsResource&) = delete;
    COsResource& operator=(const COsResource&) = delete;

    // Names are compared without regard to case. OS_STS_NODATA when the file has no such resource.
    EOSSTS Open(const char* a_szFile, const char* a_szResourceName,
                EOSRESOURCETYPE a_eosresourcetype = OS_RESOURCETYPE_DATA);
    void* GetPointer();  // until Close; not terminated: copy with the size
    uint64_t GetSize();
    uint64_t GetOffset();  // in the file
    void Close();

    // Lists the names in the container's order. All out arguments may be null. With start, end, copy and size all
    // given they receive the container itself; free the copy with COsMem::Free.
    EOSSTS FindFirst(const char* a_szFile, char* a_szName, size_t a_sizetName, uint64_t* a_pu64Start, uint64_t* a_pu64End,
                     void** a_ppvCopy, uint64_t* a_pu64Size, EOSCFGOSPLATFORM* a_peoscfgosplatform,
                     const char** a_pszProcessor, const char** a_pszPlacement,
                     EOSRESOURCETYPE a_eosresourcetype = OS_RESOURCETYPE_DATA);
    EOSSTS FindNext(char* a_szName, size_t a_sizetName);
    void FindClose();

    // The file's version as dotted text, from its resource "VERSION" or "VERSIONSIMPLE".
    static EOSSTS GetVersion(const char* a_szFile, char* a_szVersion, size_t a_sizetVersion,
                             const char* a_szResourceName = "VERSION", bool a_blNoFallback = false);
    // The version of a .NET assembly, which has no such resource.
    static EOSSTS GetVersionInfo(const char* a_szFile, char* a_szVersion, size_t a_sizetVersion, bool a_blFlag = false);
    static EOSCFGOSPLATFORM GetFileType(const char* a_szFile, const char** a_pszProcessor, bool a_blLogUnknown);
    static EOSSTS GetVersionFileDescription(const char* a_szFile, char* a_szDescription, size_t a_sizetDescription);
    static int CheckVersion(const char* a_szVersion, bool a_blFlag1, bool a_blFlag2);

    // ---- For developers' tools ----

    // Adds or replaces a resource, or removes it with the size 0; the container is then appended to the file. With a place
    // for the size this is UpdateDump, with the switch UpdateSwitchToElf.
    static EOSSTS Update(const char* a_szFile, const char* a_szResourceName, EOSRESOURCETYPE a_eosresourcetype,
                         uint64_t a_u64Size, void* a_pvData, bool a_blUnused = false, uint64_t* a_pu64Size = nullptr,
                         bool a_blSwitchToElf = false, bool a_blAbsolute = false);
    // Copies a resource; OS_STS_LOWMEMORY, with its size, when it doesn't fit.
    static EOSSTS UpdateDump(const char* a_szFile, const char* a_szResourceName, uint64_t a_u64Room, void* a_pvData,
                             uint64_t* a_pu64Size);
    static EOSSTS UpdateRemoveResource(const char* a_szFile);  // the whole container
    static EOSSTS UpdateSwitchToElf(const char* a_szFile);     // an appended container becomes a section
    // Removes the container's section, or makes it of the file "resource.txt" in the same folder.
    static EOSSTS UpdateObjCopy(EOSCFGOSPLATFORM a_eoscfgosplatform, const char* a_szFile, bool a_blAdd);
    static EOSSTS Dump(const char* a_szFile, const char* a_szResourceName, const char* a_szOutput, bool a_blUnused = false,
                       EOSRESOURCETYPE a_eosresourcetype = OS_RESOURCETYPE_DATA);
    // These check the icon, and refuse it.
    static EOSSTS UpdateIcon(const char* a_szFile, const void* a_pvIcon, uint64_t a_u64Size);
    static EOSSTS UpdateIconOne(const char* a_szFile, const void* a_pvIcon, uint64_t a_u64Size, unsigned a_uImage);
    static EOSSTS UpdateIconGetIds(const char* a_szFile);

private:
    COsResourceImpl* m_posresourceimpl;
};

// Frees what was remembered of the files read; for the services stop.
void OsResourceCleanupStatic();
