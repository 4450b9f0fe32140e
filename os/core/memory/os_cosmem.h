#pragma once
// Tracked memory, files mapped as shared memory, and stateless helpers on byte buffers.
//
// Every block is recorded with its size and traced in the log as a "mem>>>" line. Allocate through the macros of
// os_habits.h (OsAlloc, OsFree, OsPtr); call g_posmem directly only for what they don't cover. Blocks and mapped files
// are both released with Free.

#include <cstddef>
#include <cstdint>

#include "os/core/os_def.h"

enum EOSMEMMETHOD : int32_t {
    OS_MEMMETHOD_MALLOC = 1,
    OS_MEMMETHOD_GLOBALALLOC = 2,
};

enum EOSMEMACCESS : int32_t {
    OS_MEMACCESS_READONLY = 1,
    OS_MEMACCESS_READWRITE = 2,
};

enum EOSMEMTYPE : int32_t {
    OS_MEMTYPE_UNDEFINED = 0,
    OS_MEMTYPE_MALLOC = 1,
    OS_MEMTYPE_GLOBALALLOC = 2,
    OS_MEMTYPE_VIRTUAL = 3,    // whole pages, whose access can be changed
    OS_MEMTYPE_MEMORYMAP = 4,  // a mapped file
    OS_MEMTYPE_EXTERNAL = 5,   // registered, not owned
    OS_MEMTYPE_DSM = 6,        // from the foreign allocator
    OS_MEMTYPE_LAST = 7,
};

// How a file is mapped; decided at the first SharedAlloc of the process.
enum EOSSHAREDMODE : int32_t {
    OS_SHAREDMODE_UNDEFINED = 0,
    OS_SHAREDMODE_MAPFILEASNEEDED = 1,
    OS_SHAREDMODE_MAPFILEALL = 2,
    OS_SHAREDMODE_MAPPAGEFILEASNEEDED = 3,
    OS_SHAREDMODE_MAPPAGEFILEALL = 4,
    OS_SHAREDMODE_LAST = 5,
};

// What SharedAlloc does with the file.
enum EOSSHAREDALLOC : int32_t {
    OS_SHAREDALLOC_CREATE = 1,     // empties an existing one
    OS_SHAREDALLOC_TEMPORARY = 2,  // as CREATE; deleted when the block is released
    OS_SHAREDALLOC_OPEN = 3,       // an existing, non-empty file
    OS_SHAREDALLOC_APPEND = 4,     // opened or created, never resized
    OS_SHAREDALLOC_PAGEFILE = 5,   // as TEMPORARY; may vanish from its folder at once
};

enum EOSSHAREDLOCK : int32_t {
    OS_SHAREDLOCK_NONE = 1,
    OS_SHAREDLOCK_LOCK = 2,
    OS_SHAREDLOCK_LOCKIFNEW = 3,  // only when the file did not exist before
};

// Flags of SharedAlloc; other bits have no effect.
enum EOSSHAREDFLAG : int32_t {
    OS_SHAREDFLAG_NOPAGEFILE = 0x4,
    OS_SHAREDFLAG_READONLY = 0x10,    // with OPEN
    OS_SHAREDFLAG_RESIZE = 0x20,      // with OPEN for writing: bring the file to the requested size
    OS_SHAREDFLAG_PRIVATE = 0x40,     // copy on write
    OS_SHAREDFLAG_CUTONFREE = 0x80,   // cut the file to its logical length when the block is released
    OS_SHAREDFLAG_UNLINK = 0x800,     // remove the file from its folder right after opening
    OS_SHAREDFLAG_QUIET = 0x1000,     // a failure writes no memory dump
    OS_SHAREDFLAG_OWNUSER = 0x10000,  // a file that no other user can write; anybody else's counts as missing
};

// The level word of Alloc and Free: OS_LOG_MEMORY for heap blocks, OS_LOG_MEMORYVIRTUAL for whole pages; this bit marks
// a block that another module takes over or handed to us.
constexpr int OS_MEMLEVEL_NOTOWNER = 0x8000;

struct OsMemSettings {
    int32_t slot;
    void* address;
    EOSMEMTYPE type;
    uint64_t size;    // heap blocks: with 64 spare bytes; mapped files: the file's logical length
    uint64_t offset;  // of a mapped view in its file
    uint64_t view;    // length of the mapped view; else the block's size
    char name[512];   // path of a mapped file, key of a thread's buffer
};

struct OsMemList {
    int32_t count;
    uint64_t size[16];  // of each free contiguous area
};

// The functions through which blocks pass to and from another module.
using OsMemNotOwnerAllocate = void* (*)(uint32_t a_u32Size);
using OsMemNotOwnerFree = void (*)(void* a_handle);
using OsMemNotOwnerLock = void* (*)(void* a_handle);
using OsMemNotOwnerUnlock = void (*)(void* a_handle);

class COsMemImpl;
struct OsMemInfo;

// For every thread. A block may be released by another thread than the one that made it.
class COsMem {
public:
    // Publishes itself as g_posmem first of all; the destructor clears it. With the delete flag off, the implementation
    // outlives the object. Blocks that are still recorded are never released.
    COsMem(EOSMEMMETHOD a_eosmemmethod, int a_iDelete);
    ~COsMem();
    COsMem(const COsMem&) = delete;
    COsMem& operator=(const COsMem&) = delete;

    // A zeroed block, or null; the name only shows in the trace. The lock is taken whatever the flag says, here and in
    // the other operations that have one.
    void* Alloc(size_t a_sizetBytes, const char* a_szFile, int a_iLine, EOSLOGFLAG a_eoslogflag, bool a_blLock,
                const char* a_szName = nullptr);
    void* AllocNotOwner(size_t a_sizetBytes, const char* a_szFile, int a_iLine, EOSLOGFLAG a_eoslogflag, bool a_blLock,
                        const char* a_szName = nullptr);
    void Free(const void* a_pvMem, const char* a_szFile, int a_iLine, EOSLOGFLAG a_eoslogflag, bool a_blLock);
    // For a block that another module allocated; the table isn't asked.
    void FreeNotOwner(const void* a_pvMem, const char* a_szFile, int a_iLine, EOSLOGFLAG a_eoslogflag, bool a_blLock);

    // The calling thread's own buffer of that name (without ':'), grown when needed with its content kept. A thread's
    // buffers are released some time after its end.
    void* ThreadSafeAlloc(const char* a_szName, uint64_t a_u64Bytes, const char* a_szFile, int a_iLine,
                          EOSLOGFLAG a_eoslogflag);
    // Releases every thread's buffer of that name (may be null), and all buffers of ended threads.
    void ThreadSafeFree(const char* a_szName, const char* a_szFile, int a_iLine, EOSLOGFLAG a_eoslogflag);

    // Records a block that somebody else owns.
    EOSSTS AddExternal(const void* a_pvMem, uint64_t a_u64Size);
    // By address, or by the exact name of a mapped file. Quiet: a miss is only a detail line.
    EOSSTS GetSettings(const void* a_pvMem, OsMemSettings* a_posmemsettings, bool a_blQuiet);
    EOSSTS GetSettingsByName(const char* a_szFile, OsMemSettings* a_posmemsettings, bool a_blQuiet);
    // A view or a path? Say which: cast a view to const void*, and ask GetSettingsByName for a path.
    EOSSTS GetSettings(const char* a_szViewOrPath, OsMemSettings* a_posmemsettings, bool a_blQuiet) = delete;

    // For blocks of whole pages only.
    EOSSTS SetAccess(void* a_pvMem, EOSMEMACCESS a_eosmemaccess);

    // Handles of the foreign functions; without any, a handle is its own pointer.
    void* Lock(void* a_handle);
    void Unlock(void* a_handle);
    EOSSTS RegisterNotOwnerFunctions(OsMemNotOwnerAllocate a_allocate, OsMemNotOwnerFree a_free, OsMemNotOwnerLock a_lock,
                                     OsMemNotOwnerUnlock a_unlock);

    // The table (null: all of it) to the log; the process's memory map to a file in the log folder.
    void Dump(const void* a_pvMem);
    void DumpSystem(const char* a_szFile);

    static uint32_t GetPageSize();
    static uint32_t ReportimageSize();  // bytes of an image report's buffer
    static EOSSTS GetFreeContiguousList(OsMemList* a_posmemlist);
    static int Validate(const char* a_szFile, int a_iLine);
    static void* ReserveVirtualMemory(uint64_t a_u64Size);
    static void ReleaseVirtualMemory(void* a_pvMem);
    static void CleanRam();

    // Files as memory. Null when it fails; the status is then 1, or OS_STS_NODATA for an empty file opened with OPEN.
    // Size: the file's logical length (0 with OPEN: as it is). View: bytes to map from the offset (0 or less: all).
    // Bytes behind the end of the file read as zeros.
    void* SharedAlloc(EOSSHAREDALLOC a_eossharedalloc, const char* a_szPath, uint64_t a_u64Bytes, uint64_t a_u64Offset,
                      int64_t a_i64View, EOSSHAREDLOCK a_eossharedlock, int a_iFlags, const char* a_szFile, int a_iLine,
                      EOSSTS* a_peossts = nullptr);
    // Moves the view over its file. The old pointer is gone then, also when the new view can't be mapped: null, and the
    // file is closed. Only an offset behind the file's end leaves all as it was. A length above 0 shortens the file.
    void* SharedRemap(const void* a_pvMem, uint64_t a_u64Offset, uint64_t a_u64View, const char* a_szFile, int a_iLine,
                      bool a_blLock, int64_t a_i64Length = -1);
    // OS_STS_LOCKED or OS_STS_UNLOCKED: whether this process holds the lock on the file's first byte.
    EOSSTS SharedLock(const void* a_pvMem, const char* a_szFile, int a_iLine);
    EOSSTS SharedUnlock(const void* a_pvMem, const char* a_szFile, int a_iLine);
    EOSSTS SharedTestLock(const void* a_pvMem, const char* a_szFile, int a_iLine);
    EOSSTS SharedFlush(const void* a_pvMem);
    EOSSTS SharedSync(const void* a_pvMem);
    // With an output pointer, a view of the copy's first page that the caller releases.
    EOSSTS SharedCopy(const char* a_szSource, const char* a_szDestination, bool a_blTemporary, void** a_ppvMem);
    EOSSHAREDMODE SetSharedMode(EOSSHAREDMODE a_eossharedmode);  // the previous one
    EOSSTS SharedSetMode(EOSSHAREDMODE a_eossharedmode, const char* a_szFile, int a_iLine);

    // Encodings. They clear the destination first, so what fits with room to spare is a terminated text; only
    // ConvertFromBase64 may fill it to the last byte.
    static EOSSTS ConvertToBase64(void* a_pvDst, int a_iDstSize, int* a_piDstLength, const void* a_pvSrc, int a_iSrcLength,
                                  bool a_blUrl);
    static EOSSTS ConvertFromBase64(void* a_pvDst, int a_iDstSize, int* a_piDstLength, const void* a_pvSrc,
                                    int a_iSrcLength);
    static EOSSTS ConvertToUri(void* a_pvDst, int a_iDstSize, int* a_piDstLength, const void* a_pvSrc, int a_iSrcLength);
    static EOSSTS ConvertFromUri(void* a_pvDst, int a_iDstSize, int* a_piDstLength, const void* a_pvSrc, int a_iSrcLength);

    // Bits count from a byte's most significant one.
    static EOSSTS SetBits(void* a_pvMem, int a_iSize, int a_iFirstBit, int a_iBits, bool a_blValue);
    static EOSSTS CpyBits(void* a_pvDst, int a_iDstSize, int a_iDstFirstBit, const void* a_pvSrc, int a_iSrcSize,
                          int a_iSrcFirstBit, int a_iBits);
    static EOSSTS DisplayBits(const void* a_pvMem, int a_iSize, int a_iFirstBit, int a_iBits, bool a_blRuler);

    static uint32_t Checksum32Fast(const void* a_pvMem, size_t a_sizetLength, bool a_blContinue = false,
                                   uint32_t a_u32Previous = 0);  // CRC-32
    static int32_t Checksum32(const void* a_pvMem, size_t a_sizetLength, int32_t* a_pi32Sum);
    static uint16_t ChecksumInternet(const void* a_pvMem, int64_t a_i64Length);

    static void Swab(void* a_pvDst, const void* a_pvSrc, size_t a_sizetLength);  // exchanges the bytes of each pair
    // The offset, counted from start, of a pattern that lies between start and end; -1 without one.
    static int64_t Find(const void* a_pvMem, int64_t a_i64Start, int64_t a_i64End, const void* a_pvPattern,
                        int64_t a_i64PatternLength);

    // Scrambles and restores a text in place. Two NULs follow the text, and there is room for two more bytes.
    static void HashString(char* a_szText);
    static void UnhashString(char* a_szText);

private:
    EOSSHAREDMODE DecideSharedMode(int a_iForced);
    bool FindShared(const void* a_pvMem, OsMemInfo& a_info, const char* a_szFile, int a_iLine);

    COsMemImpl* m_posmemimpl;
};
