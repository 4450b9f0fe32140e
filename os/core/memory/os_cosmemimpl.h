#pragma once
// The table behind COsMem. Its lock is held for table work only: nothing below it logs, touches a file, or allocates
// tracked memory. So messages are written, and blocks released, after it.
//
// A cancelled thread must not leave anything half done. Operations that touch files run with cancellation off; allocate
// and release of plain blocks hold no cancellation point (the log keeps its own away), and save the time.

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "os/core/memory/os_cosmem.h"
#include "os/core/os_guards.h"
#include "os/core/os_habits.h"

// Every failure is logged twice: with its cause where it was found, and at the caller's place.
#define OsMemLogCaller(level, ...)                                                             \
    do {                                                                                       \
        if (g_poslog)                                                                          \
            g_poslog->Message(a_szFile, a_iLine, static_cast<EOSLOGFLAG>(level), __VA_ARGS__); \
    } while (0)

#define OS_MEM_FORWARD(...)                                 \
    do {                                                    \
        if (!m_posmemimpl) {                                \
            OsLogSerious("mem>>> m_posmemimpl is null..."); \
            return __VA_ARGS__;                             \
        }                                                   \
    } while (0)

struct alignas(64) OsMemInfo {  // one cache line
    EOSMEMTYPE type = OS_MEMTYPE_UNDEFINED;
    uint32_t flags = 0;
    void* address = nullptr;
    uint64_t size = 0;
    uint64_t offset = 0;
    uint64_t view = 0;
    int file = -1;  // of a mapped file; open as long as it is mapped
};

// Flags of a record.
constexpr uint32_t OS_MEMINFO_LOCKED = 0x1;  // this process holds the file's one-byte lock
constexpr uint32_t OS_MEMINFO_READONLY = 0x4;
constexpr uint32_t OS_MEMINFO_PRIVATE = 0x8;
constexpr uint32_t OS_MEMINFO_TEMPORARY = 0x10;  // the file goes with the block
constexpr uint32_t OS_MEMINFO_CUT = 0x80;        // cut the file to its logical length at the end
constexpr uint32_t OS_MEMINFO_UNLINKED = 0x100;  // the file's name is gone already
constexpr uint32_t OS_MEMINFO_THREAD = 0x10000;  // a thread's named buffer

struct OsMemCounters {
    int32_t allocated = 0;  // AC, ever
    int32_t freed = 0;      // FC, ever
    int32_t current = 0;    // CC
    uint64_t bytes = 0;     // CB
    uint64_t peak = 0;      // PB
};

// What the release of a mapped file does once its record is gone.
void OsMemCloseMappedFile(const OsMemInfo& a_info, const char* a_path);

class COsMemImpl {
public:
    static constexpr int kSlots = 2048;
    static constexpr size_t kName = 512;

    COsMemImpl(EOSMEMMETHOD a_method, bool a_delete);  // throws when there is no memory for the names
    ~COsMemImpl();
    COsMemImpl(const COsMemImpl&) = delete;
    COsMemImpl& operator=(const COsMemImpl&) = delete;

    enum Place { NOWHERE, INTABLE, OUTSIDE };  // OUTSIDE: the table was full when the block was made

    // Counters are copied out only when the caller wants them for a trace: the copy would cost a tenth of the call.

    // Counts a new block and records it. Without a free slot the block is remembered outside, if outside is allowed,
    // else neither counted nor recorded.
    Place Add(const OsMemInfo& a_info, const char* a_name, bool a_outside, OsMemCounters* a_counters);
    // Counts a block that leaves at once, to another module.
    void Pass(uint64_t a_size, OsMemCounters& a_before, OsMemCounters& a_after);
    // Removes a block and counts it.
    Place Take(const void* a_address, OsMemInfo& a_info, char (&a_name)[kName], OsMemCounters* a_counters);

    // The slot, or -1.
    int Find(const void* a_address, OsMemInfo& a_info, char* a_name = nullptr);
    int Find(const char* a_name, OsMemInfo& a_info);
    void SetFlag(const void* a_address, uint32_t a_flag, bool a_set);
    bool SetThreadKey(const void* a_address, const char* a_key);

    // A mapped view that moves: from Lift to Drop the record keeps its slot, but no address finds it, since another
    // thread may be given the same one meanwhile.
    int Lift(const void* a_address, OsMemInfo& a_info, char (&a_name)[kName]);
    void Drop(int a_slot, const OsMemInfo& a_info);
    void Discard(int a_slot);

    struct Row {
        int slot;
        OsMemInfo info;
        char name[kName];
    };
    // Rows of all live blocks, or of one.
    std::vector<Row> Copy(const void* a_address);
    // The slot of the first thread's buffer from the given slot on, with its key; -1 without one.
    int NextThreadBuffer(int a_slot, void*& a_address, char (&a_key)[kName]);

    const EOSMEMMETHOD method;
    const bool deletable;
    std::atomic<EOSSHAREDMODE> sharedmode{OS_SHAREDMODE_UNDEFINED};

    struct Foreign {
        OsMemNotOwnerAllocate allocate = nullptr;
        OsMemNotOwnerFree free = nullptr;
        OsMemNotOwnerLock lock = nullptr;
        OsMemNotOwnerUnlock unlock = nullptr;
    };
    Foreign GetForeign();
    void SetForeign(const Foreign& a_foreign);

    // Changes whenever a thread's buffer may have gone: what threads remember of theirs is then void.
    static inline std::atomic<uint64_t> s_threadbuffers{1};

private:
    static constexpr unsigned kHashBits = 13;
    static constexpr unsigned kHashSize = 1u << kHashBits;

    static unsigned Hash(const void* a_address)
    {
        return static_cast<unsigned>((reinterpret_cast<uintptr_t>(a_address) >> 4) * 0x9E3779B97F4A7C15u >>
                                     (64 - kHashBits));
    }
    static bool HasName(const OsMemInfo& a_info)
    {
        return a_info.type == OS_MEMTYPE_MEMORYMAP || a_info.flags & OS_MEMINFO_THREAD;
    }
    void CopyName(int a_slot, char* a_name) const;
    int Lookup(const void* a_address, unsigned& a_at) const;  // with its place in m_hash
    void Enter(int a_slot);
    void Leave(unsigned a_at);
    void Release(int a_slot);
    void CountFree(uint64_t a_size);

    OsSpinWord m_lock = nullptr;
    OsMemCounters m_counters;
    int m_freeslots = kSlots;      // entries of m_free
    int m_used = 0;                // slots below it were used at some time
    uint16_t m_free[kSlots];       // a stack, so that few slots stay warm
    uint16_t m_hash[kHashSize]{};  // slot + 1, by address; linear probing
    OsMemInfo m_infos[kSlots];
    char (*m_names)[kName];  // pages that no name was ever written to take no memory
    std::vector<OsMemInfo> m_outside;
    Foreign m_foreign;
};
