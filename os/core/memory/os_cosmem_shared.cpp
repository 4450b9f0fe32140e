#define OS_UNIT "os_cosmem"
// Files mapped into memory. All file work happens outside the table's lock.

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "os/config/os_coscfg.h"
#include "os/core/memory/os_cosmemimpl.h"
#include "os/core/os_user.h"
#include "os/files/os_cosfile.h"
#include "os/files/os_sharedpath.h"

namespace {

constexpr uint64_t kSharedCutUnit = 65536;
constexpr uint64_t kSharedCopyWindow = 0x1000000;
constexpr const char* kSharedModeNames[] = {
    "OS_SHAREDMODE_UNDEFINED",           "OS_SHAREDMODE_MAPFILEASNEEDED", "OS_SHAREDMODE_MAPFILEALL",
    "OS_SHAREDMODE_MAPPAGEFILEASNEEDED", "OS_SHAREDMODE_MAPPAGEFILEALL",  "OS_SHAREDMODE_LAST",
};

struct SharedKind {
    const char* mode;  // as the messages show it
    int flags;
};
constexpr SharedKind kSharedKinds[] = {
    {nullptr, 0},   {"w+", O_RDWR | O_CREAT | O_TRUNC},  {"w+", O_RDWR | O_CREAT | O_TRUNC},
    {"r+", O_RDWR}, {"a+", O_RDWR | O_CREAT | O_APPEND}, {"w+", O_RDWR | O_CREAT | O_TRUNC},
};

void SharedLogMode(const char* what, EOSSHAREDMODE mode)
{
    if (mode >= OS_SHAREDMODE_UNDEFINED && mode <= OS_SHAREDMODE_LAST)
        OsLogDebug("mem>>> %s is %s", what, kSharedModeNames[mode]);
    else
        OsLogDebug("mem>>> %s is unknown...%d", what, mode);
}

// The length from a view's first page to its end.
uint64_t SharedSpan(const OsMemInfo& info)
{
    const uint64_t page = COsMem::GetPageSize();
    return info.view ? reinterpret_cast<uintptr_t>(info.address) % page + info.view : page;
}

void* SharedFirstPage(const OsMemInfo& info)
{
    return static_cast<char*>(info.address) - reinterpret_cast<uintptr_t>(info.address) % COsMem::GetPageSize();
}

uint64_t SharedFileSize(int file)
{
    struct stat status{};
    return fstat(file, &status) == 0 ? static_cast<uint64_t>(status.st_size) : 0;
}

// Touching a hole in a mapped file ends the process when the disk is full. So its room is taken beforehand, where the file
// system can do that. False without room.
bool SharedReserve(const OsMemInfo& info, uint64_t first, uint64_t length)
{
    if (info.flags & (OS_MEMINFO_READONLY | OS_MEMINFO_PRIVATE))
        return true;
    const auto start = static_cast<off_t>(first);
    while (fallocate(info.file, FALLOC_FL_KEEP_SIZE, start, static_cast<off_t>(length)) != 0)
        if (errno != EINTR)
            return errno != ENOSPC && errno != EDQUOT;
    return true;
}

// Maps the record's view and sets its address. Touching a page behind the end of the file would end the process, so
// those pages are anonymous and read as zeros.
bool SharedMapView(OsMemInfo& info)
{
    const uint64_t page = COsMem::GetPageSize();
    const uint64_t remainder = info.offset % page;
    const uint64_t first = info.offset - remainder;
    const uint64_t span = (remainder + info.view + page - 1) / page * page;
    const uint64_t size = SharedFileSize(info.file);
    const uint64_t backed = size > first ? std::min((size - first + page - 1) / page * page, span) : 0;
    const int access = info.flags & OS_MEMINFO_READONLY ? PROT_READ : PROT_READ | PROT_WRITE;
    const int sharing = info.flags & OS_MEMINFO_PRIVATE ? MAP_PRIVATE : MAP_SHARED;

    if (backed && !SharedReserve(info, first, backed))
        return false;
    void* base = nullptr;
    if (backed < span) {
        base = mmap(nullptr, span, access, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
        if (base != MAP_FAILED && backed &&
            mmap(base, backed, access, sharing | MAP_FIXED, info.file, static_cast<off_t>(first)) == MAP_FAILED) {
            munmap(base, span);
            base = MAP_FAILED;
        }
    } else {
        base = mmap(nullptr, span, access, sharing, info.file, static_cast<off_t>(first));
    }
    if (base == MAP_FAILED)
        return false;
    info.address = static_cast<char*>(base) + remainder;
    return true;
}

// Names the caller, if it is known.
bool SharedIsNull(const void* a_pvMem, const char* a_szFile, int a_iLine)
{
    if (a_pvMem)
        return false;
    OsLogSerious("mem>>> a_pvMem is NULL...");
    if (a_szFile)
        OsMemLogCaller(OS_LOG_ERROR, "mem>>> Error occurred here...");
    return true;
}

bool SharedLockFile(int file, short type)
{
    struct flock lock{};
    lock.l_type = type;
    lock.l_whence = SEEK_SET;
    lock.l_len = 1;
    return fcntl(file, F_SETLK, &lock) == 0;
}

// Closing also gives back the lock.
void SharedCloseFile(const OsMemInfo& info, const char* path)
{
    if (info.flags & OS_MEMINFO_TEMPORARY) {
        if (!(info.flags & OS_MEMINFO_UNLINKED))
            OsPathUnlink(path);
    } else if (info.flags & OS_MEMINFO_CUT && SharedFileSize(info.file) > info.size &&
               ftruncate(info.file, static_cast<off_t>(info.size)) != 0) {
        OsLogSerious("mem>>> ftruncate64 failed...%llu <%s>", static_cast<unsigned long long>(info.size), path);
    }
    close(info.file);
}

// What SharedAlloc was asked for.
struct SharedRequest {
    EOSSHAREDALLOC kind;
    const char* path;
    uint64_t bytes;
    int64_t view;
    EOSSHAREDLOCK lock;
    int flags;
};

// What the table remembers of a request.
int SharedInfoFlags(const SharedRequest& request)
{
    int flags = 0;
    if (request.kind == OS_SHAREDALLOC_OPEN && request.flags & OS_SHAREDFLAG_READONLY)
        flags |= OS_MEMINFO_READONLY;
    if (request.flags & OS_SHAREDFLAG_PRIVATE)
        flags |= OS_MEMINFO_PRIVATE;
    if (request.kind == OS_SHAREDALLOC_TEMPORARY || request.kind == OS_SHAREDALLOC_PAGEFILE)
        flags |= OS_MEMINFO_TEMPORARY;
    if (request.flags & OS_SHAREDFLAG_CUTONFREE)
        flags |= OS_MEMINFO_CUT;
    return flags;
}

// Opens, sizes, locks and maps the file. On failure the record's file may still be open.
EOSSTS SharedOpenFile(const SharedRequest& request, OsMemInfo& info)
{
    struct stat status{};
    const bool existed = OsPathStat(request.path, &status) == 0;
    const bool open = request.kind == OS_SHAREDALLOC_OPEN;
    if (request.kind < OS_SHAREDALLOC_CREATE || request.kind > OS_SHAREDALLOC_PAGEFILE) {
        OsLogSerious("mem>>> Unrecognized a_eossharedalloc...<%d>", request.kind);
        return OS_STS_FAIL;
    }
    if (open && !existed)
        return OS_STS_FAIL;

    const bool readonly = info.flags & OS_MEMINFO_READONLY;
    const SharedKind kind = readonly ? SharedKind{"r", O_RDONLY} : kSharedKinds[request.kind];
    const bool ownuser = request.flags & OS_SHAREDFLAG_OWNUSER;
    int flags = kind.flags;
    mode_t mode = 0666;
    // Who can cut off a mapped file ends the process: in a shared folder none that others may write is used again.
    if (!ownuser && flags & O_TRUNC && OsPathIsShared(request.path)) {
        const bool isours = existed && status.st_uid == geteuid() && !(status.st_mode & (S_IWGRP | S_IWOTH));
        if (existed && !isours)
            OsPathUnlink(request.path);
        flags |= isours ? 0 : O_EXCL;
        mode = 0644;
    }
    OsOpenedFile file = ownuser ? OsPathOpenPrivate(request.path, flags) : OsPathOpen(request.path, flags, mode);
    info.file = file.descriptor.Release();
    if (info.file < 0) {
        OsLogSerious("mem>>> fopen64 failed...<%s> <%s>", request.path, kind.mode);
        return OS_STS_FAIL;
    }
    if (!(kind.flags & O_TRUNC))
        fstat(info.file, &status);
    if (file.created && !ownuser)
        OsGiveToUser(info.file);
    if (request.flags & OS_SHAREDFLAG_UNLINK) {
        OsPathUnlink(request.path);
        info.flags |= OS_MEMINFO_UNLINKED;
    }

    info.size = request.bytes;
    if (open) {
        if (!status.st_size) {
            OsLogSerious("mem>>> attempt to open a 0-length shared memory file...<%s>", request.path);
            return OS_STS_NODATA;
        }
        if (!info.size)
            info.size = static_cast<uint64_t>(status.st_size);
    }
    const bool resize = kind.flags & O_TRUNC || (open && !readonly && request.flags & OS_SHAREDFLAG_RESIZE);
    if (resize && ftruncate(info.file, static_cast<off_t>(info.size)) != 0) {
        OsLogSerious("mem>>> ftruncate64 failed...<%s>", request.path);
        return OS_STS_FAIL;
    }

    if (request.lock < OS_SHAREDLOCK_NONE || request.lock > OS_SHAREDLOCK_LOCKIFNEW) {
        OsLogSerious("mem>>> Unrecognized a_eossharedlock...<%d>", request.lock);
        return OS_STS_FAIL;
    }
    const bool lock = request.lock == OS_SHAREDLOCK_LOCK || (request.lock == OS_SHAREDLOCK_LOCKIFNEW && !existed);
    if (lock && SharedLockFile(info.file, F_WRLCK))
        info.flags |= OS_MEMINFO_LOCKED;

    const uint64_t first = info.offset - info.offset % COsMem::GetPageSize();
    if (request.view > 0)
        info.view = std::min(static_cast<uint64_t>(request.view), info.size);
    else
        info.view = static_cast<uint64_t>(status.st_size) > first ? static_cast<uint64_t>(status.st_size) - first : 0;
    if (info.view && SharedMapView(info))
        return OS_STS_SUCCESS;
    OsLogSerious("mem>>> mmap64 failed...<%s> o=%llu v=%d ro=%d f=0x%x %d", request.path,
                 static_cast<unsigned long long>(first), static_cast<int>(info.view), readonly, request.flags, info.file);
    return OS_STS_FAIL;
}

}  // namespace

void OsMemCloseMappedFile(const OsMemInfo& a_info, const char* a_path)
{
    const OsCancelOff whole;
    void* const first = SharedFirstPage(a_info);
    const uint64_t span = SharedSpan(a_info);
    // What nobody will read again needn't be written to the disk.
    if (a_info.flags & (OS_MEMINFO_READONLY | OS_MEMINFO_PRIVATE | OS_MEMINFO_TEMPORARY))
        madvise(first, span, MADV_DONTNEED);
    else
        msync(first, span, MS_ASYNC | MS_INVALIDATE);
    if (munmap(first, span) != 0)
        OsLogSerious("munmap failed...%p -> %p v=%u", a_info.address, first, static_cast<unsigned>(a_info.view));
    SharedCloseFile(a_info, a_path);
}

// ---- Allocate ----

void* COsMem::SharedAlloc(EOSSHAREDALLOC a_eossharedalloc, const char* a_szPath, uint64_t a_u64Bytes, uint64_t a_u64Offset,
                          int64_t a_i64View, EOSSHAREDLOCK a_eossharedlock, int a_iFlags, const char* a_szFile, int a_iLine,
                          EOSSTS* a_peossts)
{
    const OsCancelOff whole;
    if (a_peossts)
        *a_peossts = OS_STS_FAIL;
    if (!m_posmemimpl) {
        OsLogSerious("mem>>> m_posmemimpl is null...");
        OsMemLogCaller(OS_LOG_ERROR, "mem>>> Error occurred here...");
        return nullptr;
    }
    const bool open = a_eossharedalloc == OS_SHAREDALLOC_OPEN;
    if (!open && !a_u64Bytes && a_i64View <= 0) {
        OsLogSerious("mem>>> a_u64Bytes and a_sizetView can only be 0 and -1 for OS_SHAREDALLOC_OPEN...");
        OsMemLogCaller(OS_LOG_ERROR, "mem>>> Error occurred here...");
        return nullptr;
    }

    const int forced = atoi(OsCfgSetting(OS_CFGTAG_FORCEMEMORYMAP));
    const EOSSHAREDMODE mode = DecideSharedMode(forced);
    const bool pagefile = !(a_iFlags & OS_SHAREDFLAG_NOPAGEFILE) &&
                          (forced & 2 || mode == OS_SHAREDMODE_MAPPAGEFILEASNEEDED || mode == OS_SHAREDMODE_MAPPAGEFILEALL);

    SharedRequest request{a_eossharedalloc, a_szPath, a_u64Bytes, a_i64View, a_eossharedlock, a_iFlags};
    if (a_eossharedalloc == OS_SHAREDALLOC_PAGEFILE && pagefile)
        request.flags |= OS_SHAREDFLAG_UNLINK;
    if (!open && a_eossharedalloc != OS_SHAREDALLOC_APPEND && a_i64View <= 0)
        request.view = static_cast<int64_t>(a_u64Bytes);

    OsMemInfo info;
    info.type = OS_MEMTYPE_MEMORYMAP;
    info.offset = a_u64Offset;
    info.flags = SharedInfoFlags(request);

    EOSSTS status = OS_STS_FAIL;
    if (a_szPath && strlen(a_szPath) < COsMemImpl::kName)
        status = SharedOpenFile(request, info);
    else
        OsLogSerious("mem>>> We need a bit of code here...");

    OsMemCounters counters;
    if (status == OS_STS_SUCCESS && m_posmemimpl->Add(info, a_szPath, false, &counters) != COsMemImpl::INTABLE) {
        OsLogSerious("mem>>> Manage failed...<%s>", a_szPath);
        munmap(SharedFirstPage(info), SharedSpan(info));
        status = OS_STS_FAIL;
    }
    if (status != OS_STS_SUCCESS) {
        OsMemLogCaller(OS_LOG_ERROR, "mem>>> Error occurred here...");
        if (info.file >= 0) {
            info.flags &= ~OS_MEMINFO_CUT;
            SharedCloseFile(info, a_szPath);
        }
        if (!(a_iFlags & OS_SHAREDFLAG_QUIET)) {
            Dump(nullptr);
            DumpSystem("ZorMemCrash.txt");
        }
        if (a_peossts)
            *a_peossts = status;
        return nullptr;
    }

    if (OsLogIsDebug())
        OsMemLogCaller(
            OS_LOG_MEMORYVIRTUAL, "mem>>> f+   AD:%p   SZ:%-9llu  AC:%-6d  FC:%-6d  CC:%-6d  CB:%-9llu  PB:%-9llu %s",
            info.address, static_cast<unsigned long long>(info.size), counters.allocated, counters.freed, counters.current,
            static_cast<unsigned long long>(counters.bytes), static_cast<unsigned long long>(counters.peak), a_szPath);
    if (a_peossts)
        *a_peossts = OS_STS_SUCCESS;
    return info.address;
}

EOSSHAREDMODE COsMem::DecideSharedMode(int a_iForced)
{
    EOSSHAREDMODE mode = m_posmemimpl->sharedmode;
    if (mode != OS_SHAREDMODE_UNDEFINED)
        return mode;
    const uint32_t windows = g_poscfg ? COsCfg::InfoGetLong(OS_CFGINFO_RESERVED8, 0, false) : 0;
    mode = a_iForced      ? static_cast<EOSSHAREDMODE>(a_iForced)
           : windows == 7 ? OS_SHAREDMODE_MAPFILEASNEEDED
                          : OS_SHAREDMODE_MAPPAGEFILEASNEEDED;
    if (!g_poscfg)
        return mode;  // nobody could have forced another one yet
    m_posmemimpl->sharedmode = mode;
    if (OsLogIsDebug()) {
        OsLogDebug("mem>>> ForceMemoryMap=%d Platform=%d Windows=%d", a_iForced,
                   static_cast<int>(COsCfg::InfoGetLong(OS_CFGINFO_OS_PLATFORM, 0, false)), static_cast<int>(windows));
        SharedLogMode("shared mode", mode);
    }
    return mode;
}

// ---- Move the view ----

void* COsMem::SharedRemap(const void* a_pvMem, uint64_t a_u64Offset, uint64_t a_u64View, const char* a_szFile, int a_iLine,
                          bool, int64_t a_i64Length)
{
    const OsCancelOff whole;
    OS_MEM_FORWARD(nullptr);
    OsMemInfo info;
    if (!FindShared(a_pvMem, info, a_szFile, a_iLine))
        return nullptr;
    const uint64_t size = a_i64Length > 0 ? std::min(static_cast<uint64_t>(a_i64Length), info.size) : info.size;
    if (a_u64Offset >= (a_u64View ? size : info.size)) {
        OsLogSerious("mem>>> The offset is larger than the file...");
        OsMemLogCaller(OS_LOG_ERROR, "mem>>> Error occurred here...");
        return nullptr;
    }

    char path[COsMemImpl::kName];
    const int slot = m_posmemimpl->Lift(a_pvMem, info, path);
    if (slot < 0)
        return nullptr;
    if (munmap(SharedFirstPage(info), SharedSpan(info)) != 0)
        OsLogSerious("mem>>> munmap failed...");
    if (size < info.size) {
        const uint64_t cut = (size + kSharedCutUnit - 1) / kSharedCutUnit * kSharedCutUnit;
        if (cut < SharedFileSize(info.file) && ftruncate(info.file, static_cast<off_t>(cut)) != 0)
            OsLogDebug("ftruncate64 failed...");
        info.size = size;
    }

    // Without a length only the first page stays mapped, as a handle to the file.
    info.offset = a_u64View ? a_u64Offset : 0;
    info.view = a_u64View ? std::min(a_u64View, size - a_u64Offset) : GetPageSize();
    if (!SharedMapView(info)) {
        OsLogSerious("mem>>> mmap64 failed...<%s>", path);
        OsMemLogCaller(OS_LOG_ERROR, "mem>>> Error occurred here...");
        SharedCloseFile(info, path);
        m_posmemimpl->Discard(slot);
        return nullptr;
    }
    if (!a_u64View)
        info.view = 0;
    m_posmemimpl->Drop(slot, info);
    if (OsLogIsDebug())
        OsMemLogCaller(OS_LOG_MEMORYVIRTUAL, "mem>>> remap: %p --> %p %9llu %9d %s", a_pvMem, info.address,
                       static_cast<unsigned long long>(a_u64Offset), static_cast<int>(a_u64View),
                       *path ? path : "(null file)");
    return info.address;
}

// ---- The lock on the first byte ----

bool COsMem::FindShared(const void* a_pvMem, OsMemInfo& a_info, const char* a_szFile, int a_iLine)
{
    if (m_posmemimpl->Find(a_pvMem, a_info) < 0)
        OsLogSerious("mem>>> Manage didn't find mapping...");
    else if (a_info.type != OS_MEMTYPE_MEMORYMAP)
        OsLogSerious("mem>>> This isn't a memory mapped pointer...");
    else
        return true;
    if (a_szFile)
        OsMemLogCaller(OS_LOG_ERROR, "mem>>> Error occurred here...");
    return false;
}

EOSSTS COsMem::SharedLock(const void* a_pvMem, const char* a_szFile, int a_iLine)
{
    const OsCancelOff whole;
    OS_MEM_FORWARD(OS_STS_FAIL);
    if (SharedIsNull(a_pvMem, a_szFile, a_iLine))
        return OS_STS_FAIL;
    OsMemInfo info;
    if (!FindShared(a_pvMem, info, a_szFile, a_iLine))
        return OS_STS_UNLOCKED;
    if (info.flags & OS_MEMINFO_LOCKED)
        return OS_STS_LOCKED;
    if (!SharedLockFile(info.file, F_WRLCK))
        return OS_STS_UNLOCKED;
    m_posmemimpl->SetFlag(a_pvMem, OS_MEMINFO_LOCKED, true);
    return OS_STS_LOCKED;
}

EOSSTS COsMem::SharedUnlock(const void* a_pvMem, const char* a_szFile, int a_iLine)
{
    const OsCancelOff whole;
    OS_MEM_FORWARD(OS_STS_FAIL);
    if (SharedIsNull(a_pvMem, a_szFile, a_iLine))
        return OS_STS_FAIL;
    OsMemInfo info;
    if (FindShared(a_pvMem, info, a_szFile, a_iLine) && info.flags & OS_MEMINFO_LOCKED) {
        SharedLockFile(info.file, F_UNLCK);
        m_posmemimpl->SetFlag(a_pvMem, OS_MEMINFO_LOCKED, false);
    }
    return OS_STS_UNLOCKED;
}

EOSSTS COsMem::SharedTestLock(const void* a_pvMem, const char* a_szFile, int a_iLine)
{
    const OsCancelOff whole;
    OS_MEM_FORWARD(OS_STS_FAIL);
    if (SharedIsNull(a_pvMem, a_szFile, a_iLine))
        return OS_STS_FAIL;
    OsMemInfo info;
    return FindShared(a_pvMem, info, a_szFile, a_iLine) && info.flags & OS_MEMINFO_LOCKED ? OS_STS_LOCKED : OS_STS_UNLOCKED;
}

// ---- Write back, copy, mode ----

EOSSTS COsMem::SharedFlush(const void* a_pvMem)
{
    const OsCancelOff whole;
    OS_MEM_FORWARD(OS_STS_FAIL);
    if (SharedIsNull(a_pvMem, nullptr, 0))
        return OS_STS_FAIL;
    OsMemInfo info;
    if (FindShared(a_pvMem, info, nullptr, 0) &&
        !(info.flags & (OS_MEMINFO_READONLY | OS_MEMINFO_PRIVATE | OS_MEMINFO_TEMPORARY)))
        msync(SharedFirstPage(info), SharedSpan(info), MS_SYNC);
    return OS_STS_SUCCESS;
}

EOSSTS COsMem::SharedSync(const void* a_pvMem)
{
    const OsCancelOff whole;
    OS_MEM_FORWARD(OS_STS_FAIL);
    if (SharedIsNull(a_pvMem, nullptr, 0))
        return OS_STS_FAIL;
    OsMemInfo info;
    if (!FindShared(a_pvMem, info, nullptr, 0))
        return OS_STS_SUCCESS;
    const int result = msync(SharedFirstPage(info), SharedSpan(info), MS_SYNC | MS_INVALIDATE);
    const int error = result ? errno : 0;
    const OsOpenedFile report = OsPathOpen("error", O_RDWR | O_CREAT | O_TRUNC | O_NOFOLLOW);
    if (!report)
        return OS_STS_SUCCESS;
    if (report.created) {
        OsGiveToUser(report.Get());
        COsFile::SetAccessWorld(nullptr, report.Get());
    }
    dprintf(report.Get(), ">>> %d %d %s\r\n", result, error, strerror(error));
    return OS_STS_SUCCESS;
}

EOSSTS COsMem::SharedCopy(const char* a_szSource, const char* a_szDestination, bool a_blTemporary, void** a_ppvMem)
{
    const OsCancelOff whole;
    OS_MEM_FORWARD(OS_STS_FAIL);
    if (a_ppvMem)
        *a_ppvMem = nullptr;
    void* source = SharedAlloc(OS_SHAREDALLOC_OPEN, a_szSource, 0, 0, kSharedCopyWindow, OS_SHAREDLOCK_NONE,
                               OS_SHAREDFLAG_READONLY, OS_UNIT, __LINE__);
    if (!source) {
        OsLogError("OsMemSharedAllocReadonlyScan...<%s>", a_szSource ? a_szSource : "");
        return OS_STS_FAIL;
    }
    OsMemInfo info;
    m_posmemimpl->Find(source, info);
    void* destination = SharedAlloc(a_blTemporary ? OS_SHAREDALLOC_TEMPORARY : OS_SHAREDALLOC_CREATE, a_szDestination,
                                    info.size, 0, kSharedCopyWindow, OS_SHAREDLOCK_NONE, 0, OS_UNIT, __LINE__);
    if (!destination) {
        OsLogError("OsMemSharedAllocReadonlyScan...<%s>", a_szDestination ? a_szDestination : "");
        OsFree(source);
        return OS_STS_FAIL;
    }

    bool copied = true;
    for (uint64_t at = 0; copied && at < info.size; at += kSharedCopyWindow) {
        const uint64_t window = std::min(kSharedCopyWindow, info.size - at);
        void* const from = SharedRemap(source, at, window, OS_UNIT, __LINE__, true);
        void* const to = SharedRemap(destination, at, window, OS_UNIT, __LINE__, true);
        copied = from && to;
        // A view that could not be mapped is gone; the other one still has to be released.
        source = from;
        destination = to;
        if (copied)
            memcpy(to, from, window);
        else
            OsLogError("OsMemSharedRemap failed...");
    }
    if (source)
        OsFree(source);
    if (!copied) {
        if (destination)
            OsFree(destination);
        COsFile::Delete(a_szDestination, OS_FILETYPE_FILE);
        return OS_STS_FAIL;
    }
    if (a_ppvMem)
        *a_ppvMem = SharedRemap(destination, 0, 0, OS_UNIT, __LINE__, true);
    else
        OsFree(destination);
    return OS_STS_SUCCESS;
}

EOSSHAREDMODE COsMem::SetSharedMode(EOSSHAREDMODE a_eossharedmode)
{
    OS_MEM_FORWARD(OS_SHAREDMODE_UNDEFINED);
    SharedLogMode("new shared mode", a_eossharedmode);
    return m_posmemimpl->sharedmode.exchange(a_eossharedmode);
}

EOSSTS COsMem::SharedSetMode(EOSSHAREDMODE a_eossharedmode, const char*, int)
{
    if (!m_posmemimpl)
        return OS_STS_FAIL;
    m_posmemimpl->sharedmode = a_eossharedmode;
    return OS_STS_SUCCESS;
}
