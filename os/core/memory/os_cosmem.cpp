// Hands out zeroed memory and takes it back, keeping a record of the blocks that stay with this
// process. Alloc picks a source (the registered foreign allocator, whole pages or the C heap),
// notes the type and final size, and stores both through m_posmemimpl. Free takes that record out
// again, and its type decides how the memory is released. Blocks whose level has
// OS_MEMLEVEL_NOTOWNER are counted as they pass, but Alloc makes no record for them. The settings
// queries and SetAccess read the same records, so they work only for a block that was recorded and
// not yet freed.
#define OS_UNIT "os_cosmem"
// Blocks: allocate, release, settings, handles of the foreign allocator.

#include "os/core/memory/os_cosmem.h"

#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "os/config/os_coscfg.h"
#include "os/core/memory/os_cosmemimpl.h"
#include "os/core/os_habits.h"

namespace {

// Added to each heap request and included in the recorded size: a request of 100 bytes shows as
// 164.
constexpr uint64_t kMemSpareBytes = 64;
// Compared with the size after the spare bytes are added, so a request of 960 bytes is the largest
// that still goes through malloc.
constexpr uint64_t kMemSmallBlock = 1024;
constexpr uint64_t kMemFreeArea = 0x40000000;
// Also keeps the result of ReportimageSize above 0, which its cache needs.
constexpr uint32_t kMemSmallestReport = 16384;

// The type is the index into the letters: 1 gives 'm', 3 gives 'v', 5 gives 'e'. Only a foreign
// block looks different once freed, 'd' instead of '.'; a type past the end of the letters falls
// back to '.'.
constexpr char MemTypeLetter(EOSMEMTYPE type, bool freed)
{
    return type == OS_MEMTYPE_DSM ? (freed ? 'd' : '.') : ".mgvfe"[type <= OS_MEMTYPE_EXTERNAL ? type : 0];
}

// The not-owner bit is masked out first, so a block of whole pages that is handed on still counts
// as virtual.
bool MemIsVirtual(int level)
{
    return (level & ~OS_MEMLEVEL_NOTOWNER) == OS_LOG_MEMORYVIRTUAL;
}

// The C library keeps small blocks at hand for malloc, but not for calloc; large ones calloc needn't clear itself.
void* MemHeapBlock(uint64_t size)
{
    if (size > kMemSmallBlock)
        return calloc(1, size);
    void* block = malloc(size);
    asm("" : "+r"(block));  // else the compiler makes a calloc of the pair
    return block ? memset(block, 0, size) : nullptr;
}

// The size goes in as requested and comes out as mapped, rounded up to whole pages: with pages of
// 4096 bytes, 5000 becomes 8192. Zero becomes one page, because mmap refuses an empty mapping. The
// caller must record the new size, since munmap and mprotect are later given it.
void* MemMapPages(uint64_t& size)
{
    const uint64_t page = COsMem::GetPageSize();
    // Keeps the rounding below from wrapping around to a tiny size.
    if (size > SIZE_MAX - page)
        return nullptr;
    size = std::max((size + page - 1) / page, uint64_t{1}) * page;
    // Anonymous pages arrive zeroed, so no memset is needed. With MAP_SHARED a forked child works
    // on the same pages, not on a copy.
    void* const block = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    return block == MAP_FAILED ? nullptr : block;
}

// Returns the allocator's handle, not the address that its lock function gives; whoever uses the
// block goes through Lock first. The allocator takes a 32-bit size, so a larger request fails here
// instead of being cut down.
void* MemForeignBlock(const COsMemImpl::Foreign& foreign, uint64_t size)
{
    const OsCancelOff whole;
    void* const handle = size <= UINT32_MAX ? foreign.allocate(static_cast<uint32_t>(size)) : nullptr;
    if (!handle)
        return nullptr;
    // The block can be touched only between lock and unlock, so the clearing happens here, before
    // the handle is given out.
    if (void* const block = foreign.lock(handle)) {
        memset(block, 0, size);
        foreign.unlock(handle);
    }
    return handle;
}

// A null name is printed as an empty text, since %s must not be given a null pointer.
void MemTraceAlloc(const char* unit, int line, int level, const char* action, const OsMemInfo& info,
                   const OsMemCounters& counters, const char* name)
{
    g_poslog->Message(unit, line, static_cast<EOSLOGFLAG>(level),
                      "mem>>> %c%s  AD:%p   SZ:%-9llu  AC:%-6d  FC:%-6d  CC:%-6d  CB:%-9llu  PB:%-9llu  FN:%s",
                      MemTypeLetter(info.type, false), action, info.address, static_cast<unsigned long long>(info.size),
                      counters.allocated, counters.freed, counters.current, static_cast<unsigned long long>(counters.bytes),
                      static_cast<unsigned long long>(counters.peak), name ? name : "");
}

}  // namespace

COsMem::COsMem(EOSMEMMETHOD a_eosmemmethod, int a_iDelete) : m_posmemimpl(nullptr)
{
    g_posmem = this;
    COsMemImpl::s_threadbuffers.fetch_add(1);
    // When memory runs out the object still comes into being, with m_posmemimpl left null. That is
    // why Alloc, Free and FreeNotOwner test the pointer before they do anything else.
    try {
        m_posmemimpl = new COsMemImpl(a_eosmemmethod, a_iDelete != 0);
    } catch (const std::bad_alloc&) {
        OsLogSerious("Well this ain't good...");
    }
}

COsMem::~COsMem()
{
    g_posmem = nullptr;  // first, so that nobody finds it half gone
    if (m_posmemimpl && m_posmemimpl->deletable)
        OsDelete(m_posmemimpl);
}

// ---- Allocate ----

void* COsMem::Alloc(size_t a_sizetBytes, const char* a_szFile, int a_iLine, EOSLOGFLAG a_eoslogflag, bool,
                    const char* a_szName)
{
    if (!m_posmemimpl) {
        OsLogError("mem>>> m_posmemimpl is null...");
        OsMemLogCaller(OS_LOG_SERIOUS, "mem>>> Error occurred here...");
        return nullptr;
    }
    // A request for nothing is reported but still served: the heap branch returns a block of 64
    // bytes, the virtual branch one page.
    if (!a_sizetBytes) {
        OsLogError("mem>>> a_sizetBytes is 0...");
        OsMemLogCaller(OS_LOG_SERIOUS, "mem>>> Error occurred here (we're going to keep going)...");
    }

    const bool passed = (a_eoslogflag & OS_MEMLEVEL_NOTOWNER) != 0;
    // One copy of the four functions serves the whole allocation, so allocate, lock and unlock
    // belong to the same set. For a block of our own the set stays empty, which sends it to the
    // branches below.
    const COsMemImpl::Foreign foreign = passed ? m_posmemimpl->GetForeign() : COsMemImpl::Foreign{};
    OsMemInfo info;
    info.size = a_sizetBytes;
    // The foreign allocator comes first: once it is registered, a not-owner block comes from it
    // even when the level asks for whole pages.
    if (foreign.allocate) {
        info.type = OS_MEMTYPE_DSM;
        info.address = MemForeignBlock(foreign, info.size);
    } else if (MemIsVirtual(a_eoslogflag)) {
        info.type = OS_MEMTYPE_VIRTUAL;
        info.address = MemMapPages(info.size);
    } else if (m_posmemimpl->method == OS_MEMMETHOD_MALLOC || m_posmemimpl->method == OS_MEMMETHOD_GLOBALALLOC) {
        // The cast holds because both methods have the same numbers as their memory types, 1 and
        // 2. Both use the same heap call and differ only in the type recorded.
        info.type = static_cast<EOSMEMTYPE>(m_posmemimpl->method);
        // If the spare bytes would overflow the size, the address stays null and the request ends
        // in the failure path below.
        if (info.size <= SIZE_MAX - kMemSpareBytes) {
            info.size += kMemSpareBytes;
            info.address = MemHeapBlock(info.size);
        }
    } else {
        OsLogSerious("mem>>> Unrecognized method...%d", m_posmemimpl->method);
    }
    // Taken after the branches, because they may have enlarged the size.
    info.view = info.size;

    // Each kind of failure arrives here, an unknown method included. The whole table and the
    // process's memory map are dumped before null is returned, to show what used up the memory.
    if (!info.address) {
        if (OsLogIsDebug())
            MemTraceAlloc(a_szFile, a_iLine, a_eoslogflag, "+ ", info, OsMemCounters{}, a_szName);
        OsMemLogCaller(OS_LOG_SERIOUS, "mem>>> Error occurred here...");
        Dump(nullptr);
        DumpSystem("ZorMemCrash.txt");
        return nullptr;
    }

    // Asked once, so that the counters are filled exactly when the line that prints them is
    // written, even if the log level changes in between.
    const bool traced = OsLogIsDebug();
    OsMemCounters counters;
    if (passed) {
        // The receiver owns the block from here on.
        OsMemCounters after;
        // Fills two sets of counters, one for the block's arrival and one for its departure. The
        // trace therefore shows a "+" line and a "-*" line at once, although the memory is still
        // in use by its receiver.
        m_posmemimpl->Pass(info.size, counters, after);
        if (traced) {
            MemTraceAlloc(a_szFile, a_iLine, a_eoslogflag, "+ ", info, counters, a_szName);
            MemTraceAlloc(a_szFile, a_iLine, a_eoslogflag, "-*", info, after, a_szName);
        }
        return info.address;
    }

    // A block that finds no slot in the table is reported, but the caller still gets it.
    if (m_posmemimpl->Add(info, nullptr, true, traced ? &counters : nullptr) != COsMemImpl::INTABLE) {
        OsLogSerious("mem>>> No free slots...");
        OsLogSerious("mem>>> memory manager failed to allocate...");
    }
    if (traced)
        MemTraceAlloc(a_szFile, a_iLine, a_eoslogflag, "+ ", info, counters, a_szName);
    return info.address;
}

void* COsMem::AllocNotOwner(size_t a_sizetBytes, const char* a_szFile, int a_iLine, EOSLOGFLAG a_eoslogflag, bool a_blLock,
                            const char* a_szName)
{
    // Adds nothing to the level: the block is treated as handed on only if the caller's level has
    // the OS_MEMLEVEL_NOTOWNER bit.
    return Alloc(a_sizetBytes, a_szFile, a_iLine, a_eoslogflag, a_blLock, a_szName);
}

// ---- Release ----

void COsMem::Free(const void* a_pvMem, const char* a_szFile, int a_iLine, EOSLOGFLAG a_eoslogflag, bool)
{
    if (!m_posmemimpl) {
        OsLogSerious("mem>>> m_posmemimpl is null...");
        return;
    }
    if (!a_pvMem) {
        OsLogSerious("mem>>> Attempt to free a NULL value...");
        OsMemLogCaller(OS_LOG_ERROR, "mem>>> The error occurred here...");
        return;
    }
    void* const block = const_cast<void*>(a_pvMem);
    const bool passed = (a_eoslogflag & OS_MEMLEVEL_NOTOWNER) != 0;
    // Without foreign functions a block from another module is plain C heap memory and was never
    // in the table, so it is freed without a lookup.
    if (passed && !m_posmemimpl->GetForeign().free) {
        OsLogDebug("mem>>> freeing value given to us by another DLL...%p", block);
        free(block);
        return;
    }

    const bool traced = OsLogIsDebug();
    OsMemInfo info;
    OsMemCounters counters;
    char name[COsMemImpl::kName];
    // The record goes before the memory does. The other way round, another thread could be given
    // the same address while the old record still stands.
    const COsMemImpl::Place place = m_posmemimpl->Take(block, info, name, traced ? &counters : nullptr);
    // Any place but the table is worth a message, but only NOWHERE ends the call; otherwise the
    // information that Take returned is used to go on.
    if (place != COsMemImpl::INTABLE) {
        OsLogSerious("mem>>> Can't find managed item...%p", block);
        OsMemLogCaller(OS_LOG_ERROR, "mem>>> The error occurred here...");
        if (place == COsMemImpl::NOWHERE)
            return;
    }
    if (traced)
        OsMemLogCaller(
            a_eoslogflag & 0xFFF, "mem>>> %c-%s AD:%p   SZ:%-llu  AC:%-6d  FC:%-6d  CC:%-6d  CB:%-9llu  PB:%-9llu  FN:%s",
            MemTypeLetter(info.type, true), passed ? "**" : "  ", block, static_cast<unsigned long long>(info.size),
            counters.allocated, counters.freed, counters.current, static_cast<unsigned long long>(counters.bytes),
            static_cast<unsigned long long>(counters.peak), name);
    // For a not-owner block only the bookkeeping ends here; its memory is left as it is.
    if (passed)
        return;

    // The recorded type decides, not the level that the caller passed, so a wrong level can't send
    // pages to free(). For pages, info.size is the rounded length from MemMapPages, which munmap
    // needs to remove them all.
    switch (info.type) {
    case OS_MEMTYPE_MALLOC:
    case OS_MEMTYPE_GLOBALALLOC: free(block); return;
    case OS_MEMTYPE_VIRTUAL: munmap(block, info.size); return;
    case OS_MEMTYPE_MEMORYMAP: OsMemCloseMappedFile(info, name); return;
    case OS_MEMTYPE_EXTERNAL: return;
    case OS_MEMTYPE_DSM:
        if (const OsMemNotOwnerFree release = m_posmemimpl->GetForeign().free)
            release(block);
        else
            OsLogSerious("m_pfnfree is null...");
        return;
    default:
        OsLogSerious("mem>>> Unrecognized eosmemtype...%d", info.type);
        OsMemLogCaller(OS_LOG_ERROR, "mem>>> The error occurred here...");
    }
}

void COsMem::FreeNotOwner(const void* a_pvMem, const char* a_szFile, int a_iLine, EOSLOGFLAG a_eoslogflag, bool)
{
    if (!m_posmemimpl) {
        OsLogSerious("mem>>> m_posmemimpl is null...");
        return;
    }
    if (OsLogIsDebug())
        OsMemLogCaller(a_eoslogflag, "mem>>> x   AD:%p ", a_pvMem);
    void* const block = const_cast<void*>(a_pvMem);
    // Must mirror the choice in Alloc: the foreign function if one is registered, else the C
    // library.
    if (const OsMemNotOwnerFree release = m_posmemimpl->GetForeign().free)
        release(block);
    else
        free(block);
}

// ---- Blocks of others, settings, access ----

EOSSTS COsMem::AddExternal(const void* a_pvMem, uint64_t a_u64Size)
{
    OS_MEM_FORWARD(OS_STS_FAIL);
    OsMemInfo info;
    // This type makes a later Free drop the record and leave the memory to its owner. The size is
    // recorded as given, without spare bytes.
    info.type = OS_MEMTYPE_EXTERNAL;
    info.address = const_cast<void*>(a_pvMem);
    info.size = info.view = a_u64Size;
    OsMemCounters counters;
    if (m_posmemimpl->Add(info, nullptr, false, &counters) != COsMemImpl::INTABLE) {
        OsLogSerious("mem>>> Manage failed...<%p>", a_pvMem);
        return OS_STS_FAIL;
    }
    OsLogDebugAt(OS_LOG_MEMORYVIRTUAL, "mem>>> e+   AD:%p   SZ:%-9llu  AC:%-6d  FC:%-6d  CC:%-6d  CB:%-9llu  PB:%-9llu",
                 a_pvMem, static_cast<unsigned long long>(a_u64Size), counters.allocated, counters.freed, counters.current,
                 static_cast<unsigned long long>(counters.bytes), static_cast<unsigned long long>(counters.peak));
    return OS_STS_SUCCESS;
}

// Leaves the name to the callers, which get it differently: the lookup by address has Find write
// it, the lookup by name copies the text it was asked for.
static void MemFillSettings(OsMemSettings& settings, int slot, const OsMemInfo& info)
{
    settings.slot = slot;
    settings.address = info.address;
    settings.type = info.type;
    settings.size = info.size;
    settings.offset = info.offset;
    settings.view = info.view;
}

EOSSTS COsMem::GetSettings(const void* a_pvMem, OsMemSettings* a_posmemsettings, bool a_blQuiet)
{
    OS_MEM_FORWARD(OS_STS_FAIL);
    // Past this test the structure is cleared before anything else can fail, so a caller never
    // sees values of an earlier query.
    if (!a_posmemsettings) {
        OsLogSerious("mem>>> a_posmemsettings is NULL...");
        return OS_STS_FAIL;
    }
    *a_posmemsettings = OsMemSettings{};
    if (!a_pvMem) {
        OsLogSerious("mem>>> a_pvMem is NULL...");
        return OS_STS_FAIL;
    }
    OsMemInfo info;
    // A negative slot means that the address isn't recorded.
    const int slot = m_posmemimpl->Find(a_pvMem, info, a_posmemsettings->name);
    if (slot < 0) {
        if (a_blQuiet)
            OsLogDebug("mem>>> Manage didn't find mapping (this is okay)...%p", a_pvMem);
        else
            OsLogSerious("mem>>> Manage didn't find mapping...%p", a_pvMem);
        return OS_STS_FAIL;
    }
    MemFillSettings(*a_posmemsettings, slot, info);
    return OS_STS_SUCCESS;
}

EOSSTS COsMem::GetSettingsByName(const char* a_szFile, OsMemSettings* a_posmemsettings, bool a_blQuiet)
{
    OS_MEM_FORWARD(OS_STS_FAIL);
    if (!a_posmemsettings) {
        OsLogSerious("mem>>> a_posmemsettings is NULL...");
        return OS_STS_FAIL;
    }
    *a_posmemsettings = OsMemSettings{};
    if (!a_szFile) {
        OsLogSerious("mem>>> a_szFile is NULL...");
        return OS_STS_FAIL;
    }
    OsMemInfo info;
    // An empty name counts as a miss without a search.
    const int slot = *a_szFile ? m_posmemimpl->Find(a_szFile, info) : -1;
    if (slot < 0) {
        if (a_blQuiet)
            OsLogDebug("mem>>> Manage didn't find mapping (this is okay)...<%s>", a_szFile);
        else
            OsLogSerious("mem>>> Manage didn't find mapping...<%s>", a_szFile);
        return OS_STS_FAIL;
    }
    // The name that follows is cut to 511 characters. stpncpy returns the place where its text
    // ended, and the closing zero goes there.
    MemFillSettings(*a_posmemsettings, slot, info);
    *stpncpy(a_posmemsettings->name, a_szFile, sizeof(a_posmemsettings->name) - 1) = 0;
    return OS_STS_SUCCESS;
}

EOSSTS COsMem::SetAccess(void* a_pvMem, EOSMEMACCESS a_eosmemaccess)
{
    OS_MEM_FORWARD(OS_STS_FAIL);
    if (a_eosmemaccess != OS_MEMACCESS_READONLY && a_eosmemaccess != OS_MEMACCESS_READWRITE) {
        OsLogSerious("mem>>> Unrecognized a_eosmemaccess...%d", a_eosmemaccess);
        return OS_STS_FAIL;
    }
    OsMemInfo info;
    if (m_posmemimpl->Find(a_pvMem, info) < 0) {
        OsLogSerious("mem>>> SetAccess on unmanaged handle...");
        return OS_STS_FAIL;
    }
    // mprotect works on whole pages. A heap block shares its pages with neighbours, whose access
    // would change too, so only blocks from MemMapPages qualify.
    if (info.type != OS_MEMTYPE_VIRTUAL) {
        OsLogSerious("mem>>> Unrecognized memtype...%d", info.type);
        return OS_STS_FAIL;
    }
    const int access = a_eosmemaccess == OS_MEMACCESS_READONLY ? PROT_READ : PROT_READ | PROT_WRITE;
    // Uses the recorded start and length, so the access changes for the whole block.
    if (mprotect(info.address, info.size, access) != 0) {
        OsLogSerious("mem>>> mprotect failed...");
        return OS_STS_FAIL;
    }
    return OS_STS_SUCCESS;
}

// ---- The foreign allocator ----

void* COsMem::Lock(void* a_handle)
{
    OS_MEM_FORWARD(nullptr);
    if (!a_handle) {
        OsLogSerious("mem>>> a_handle is null...");
        return nullptr;
    }
    const OsMemNotOwnerLock lock = m_posmemimpl->GetForeign().lock;
    return lock ? lock(a_handle) : a_handle;
}

void COsMem::Unlock(void* a_handle)
{
    OS_MEM_FORWARD();
    if (!a_handle) {
        OsLogSerious("mem>>> a_handle is null...");
        return;
    }
    // Without a registered function, Lock returned the handle itself and there is nothing to undo.
    if (const OsMemNotOwnerUnlock unlock = m_posmemimpl->GetForeign().unlock)
        unlock(a_handle);
}

EOSSTS COsMem::RegisterNotOwnerFunctions(OsMemNotOwnerAllocate a_allocate, OsMemNotOwnerFree a_free,
                                         OsMemNotOwnerLock a_lock, OsMemNotOwnerUnlock a_unlock)
{
    OS_MEM_FORWARD(OS_STS_FAIL);
    // All four or none: a block from one allocator can't be locked or released by another.
    if (!a_allocate || !a_free || !a_lock || !a_unlock) {
        OsLogError("mem>>> null argument...");
        return OS_STS_FAIL;
    }
    // Only the settings 1 and 2 put the functions to use. Any other value, or text that atoi reads
    // as 0, clears a set registered earlier. The caller gets success in both cases and can't tell
    // them apart.
    const int wanted = atoi(OsCfgSetting(OS_CFGTAG_FORCEUSEGLOBALALLOC));
    if (wanted == 1 || wanted == 2) {
        OsLogDebug("mem>>> using DSM...");
        m_posmemimpl->SetForeign({a_allocate, a_free, a_lock, a_unlock});
    } else {
        OsLogDebug("mem>>> not using DSM (using GlobalAlloc)...");
        m_posmemimpl->SetForeign({});
    }
    return OS_STS_SUCCESS;
}

// ---- Facts and odds ----

uint32_t COsMem::GetPageSize()
{
    // The system is asked once; the language makes this first initialization safe between threads.
    static const uint32_t page = static_cast<uint32_t>(sysconf(_SC_PAGESIZE));
    return page;
}

uint32_t COsMem::ReportimageSize()
{
    // 0 means not known yet, which no real result can be. Threads that arrive together may each
    // work out the size; relaxed order is enough because no other data depends on it.
    static std::atomic<uint32_t> s_size{0};
    if (const uint32_t size = s_size.load(std::memory_order_relaxed))
        return size;
    const char* const value = COsCfg::SysConstGetValue("ReportImageSize", "32768");
    const int wanted = value ? atoi(value) : 0;
    // Negative values become 0 before the cast, else -1 would turn into more than four billion. A
    // setting of 8000 gives 16384, one of 50000 stays as it is.
    const uint32_t size = std::max(static_cast<uint32_t>(std::max(wanted, 0)), kMemSmallestReport);
    // Without a configuration the constants can't have been read yet.
    if (g_poscfg)
        s_size.store(size, std::memory_order_relaxed);
    OsLogDebug("reportimagesize set to...%d", static_cast<int>(size));
    return size;
}

// A fixed answer, not a measurement: one area of 1 GiB, with the other entries zero.
EOSSTS COsMem::GetFreeContiguousList(OsMemList* a_posmemlist)
{
    if (!a_posmemlist) {
        OsLogSerious("mem>>> a_posmemlist is null...");
        return OS_STS_FAIL;
    }
    *a_posmemlist = {1, {kMemFreeArea}};
    return OS_STS_SUCCESS;
}

// Looks at no memory: the result is 1 in every case, and the debug bit only adds a log line.
int COsMem::Validate(const char* a_szFile, int a_iLine)
{
    if (g_poslog && g_poslog->GetDebugLevel() & 0x200)
        OsMemLogCaller(OS_LOG_DEBUG, "mem>>> if validation worked, you'd see a message here...");
    return 1;
}

// The result is a token of a single byte, not memory of the size asked for, so nothing may be
// stored there on the strength of that size. It isn't recorded either, and goes back through
// ReleaseVirtualMemory, not Free.
void* COsMem::ReserveVirtualMemory(uint64_t a_u64Size)
{
    if (!a_u64Size) {
        OsLogSerious("a_u64Size is 0...");
        return nullptr;
    }
    return malloc(1);
}

void COsMem::ReleaseVirtualMemory(void* a_pvMem)
{
    free(a_pvMem);
}

void COsMem::CleanRam() {}
