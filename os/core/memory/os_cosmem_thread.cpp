#define OS_UNIT "os_cosmem"
// Buffers that each thread has for itself, found by name.

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <mutex>

#include "os/core/memory/os_cosmemimpl.h"
#include "os/core/text/os_cosstring.h"
#include "os/core/threads/os_costhread.h"

namespace {

constexpr uint64_t kThreadSpareBytes = 64;

// One thread at a time releases buffers: another one that has looked up the same buffer would release whatever has its
// address by then.
std::mutex s_threadReleasing;

// What the calling thread remembers of its buffers, so that the usual call asks neither table nor lock.
struct ThreadRemembered {
    uint64_t generation;  // of COsMemImpl::s_threadbuffers
    char name[48];
    void* address;
    uint64_t size;
};
constexpr int kThreadRemembered = 4;
thread_local ThreadRemembered s_threadRemembered[kThreadRemembered];
thread_local int s_threadNext;

void* ThreadRecall(const char* name, uint64_t bytes)
{
    const uint64_t generation = COsMemImpl::s_threadbuffers.load(std::memory_order_acquire);
    for (const ThreadRemembered& entry : s_threadRemembered)
        if (entry.generation == generation && entry.size >= bytes + kThreadSpareBytes && !strcmp(entry.name, name))
            return entry.address;
    return nullptr;
}

void ThreadRemember(uint64_t generation, const char* name, const OsMemInfo& info)
{
    if (strlen(name) >= sizeof(ThreadRemembered::name))
        return;
    ThreadRemembered& entry = s_threadRemembered[s_threadNext++ % kThreadRemembered];
    entry.generation = generation;
    strcpy(entry.name, name);
    entry.address = info.address;
    entry.size = info.size;
}

}  // namespace

void* COsMem::ThreadSafeAlloc(const char* a_szName, uint64_t a_u64Bytes, const char* a_szFile, int a_iLine,
                              EOSLOGFLAG a_eoslogflag)
{
    const OsCancelOff whole;
    OS_MEM_FORWARD(nullptr);
    const char* refusal = nullptr;
    if (!a_szName || !*a_szName)
        refusal = "mem>>> a_szName is null or an empty string...";
    else if (!a_u64Bytes || a_u64Bytes > SIZE_MAX / 2)
        refusal = "mem>>> a_u64Bytes is 0...";
    else if (a_eoslogflag != OS_LOG_MEMORY && a_eoslogflag != OS_LOG_MEMORYVIRTUAL)
        refusal = "mem>>> a_eoslogflag must be normal or virtual...";
    else if (strchr(a_szName, ':'))
        refusal = "mem>>> thread-safe names can't have colons in them...";
    if (refusal) {
        OsLogSerious("%s", refusal);
        OsMemLogCaller(OS_LOG_ERROR, "mem>>> Error occurred here...");
        return nullptr;
    }
    if (void* const known = ThreadRecall(a_szName, a_u64Bytes))
        return known;

    char key[COsMemImpl::kName];
    if (COsString::SStrPrintf(key, sizeof(key), ":%s:%llx:", a_szName, COsThread::GetThreadId()) < 0)
        return nullptr;
    uint64_t generation = COsMemImpl::s_threadbuffers.load(std::memory_order_acquire);
    OsMemInfo old;
    if (m_posmemimpl->Find(key, old) >= 0 && old.size >= a_u64Bytes + kThreadSpareBytes) {
        ThreadRemember(generation, a_szName, old);
        return old.address;
    }

    // Every scan has new threads. Those that have ended leave their buffers to them, or the table would be full one day.
    if (!old.address)
        ThreadSafeFree(nullptr, a_szFile, a_iLine, a_eoslogflag);
    void* const block = Alloc(a_u64Bytes + kThreadSpareBytes, a_szFile, a_iLine, a_eoslogflag, true, key);
    if (!block) {
        OsLogSerious("Alloc failed...");
        return nullptr;
    }
    if (old.address)
        memcpy(block, old.address, old.size);
    if (!m_posmemimpl->SetThreadKey(block, key)) {
        // Untracked, the next call would not find it and allocate again, without end.
        OsLogSerious("Manage failed while trying to grow thread-safe memory...");
        Free(block, a_szFile, a_iLine, a_eoslogflag, true);
        return nullptr;
    }
    if (old.address) {
        const std::lock_guard one(s_threadReleasing);
        Free(old.address, a_szFile, a_iLine, a_eoslogflag, true);
    }

    generation = COsMemImpl::s_threadbuffers.load(std::memory_order_acquire);
    OsMemInfo info;
    if (m_posmemimpl->Find(block, info) >= 0)
        ThreadRemember(generation, a_szName, info);
    return block;
}

void COsMem::ThreadSafeFree(const char* a_szName, const char* a_szFile, int a_iLine, EOSLOGFLAG a_eoslogflag)
{
    const OsCancelOff whole;
    OS_MEM_FORWARD();
    if (a_szName && strchr(a_szName, ':')) {
        OsLogSerious("mem>>> thread-safe names can't have colons in them...");
        OsMemLogCaller(OS_LOG_ERROR, "mem>>> Error occurred here...");
        return;
    }
    char prefix[COsMemImpl::kName] = {};
    if (a_szName && *a_szName && COsString::SStrPrintf(prefix, sizeof(prefix), ":%s:", a_szName) < 0)
        return;

    const std::lock_guard one(s_threadReleasing);
    void* block = nullptr;
    char key[COsMemImpl::kName];
    for (int slot = -1; (slot = m_posmemimpl->NextThreadBuffer(slot + 1, block, key)) >= 0;) {
        const char* const id = strchr(key + 1, ':');
        const unsigned long long thread = id ? strtoull(id + 1, nullptr, 16) : 0;
        if ((*prefix && !strncmp(key, prefix, strlen(prefix))) || (thread && !COsThread::IsThreadRunning(thread)))
            Free(block, a_szFile, a_iLine, a_eoslogflag, true);
    }
}
