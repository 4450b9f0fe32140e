#define OS_UNIT "os_cosmem"
// The table of live blocks.

#include <cstdlib>
#include <cstring>
#include <new>

#include "os/core/memory/os_cosmemimpl.h"

COsMemImpl::COsMemImpl(EOSMEMMETHOD a_method, bool a_delete)
    : method(a_method), deletable(a_delete), m_names(static_cast<char (*)[kName]>(calloc(kSlots, kName)))
{
    if (!m_names)
        throw std::bad_alloc();
    for (int at = 0; at < kSlots; ++at)
        m_free[at] = static_cast<uint16_t>(kSlots - 1 - at);
}

COsMemImpl::~COsMemImpl()
{
    free(m_names);
}

// ---- Under the lock ----

void COsMemImpl::CopyName(int a_slot, char* a_name) const
{
    if (HasName(m_infos[a_slot]))
        memcpy(a_name, m_names[a_slot], kName);
    else
        *a_name = 0;
}

int COsMemImpl::Lookup(const void* a_address, unsigned& a_at) const
{
    for (a_at = Hash(a_address); m_hash[a_at]; a_at = (a_at + 1) % kHashSize)
        if (m_infos[m_hash[a_at] - 1].address == a_address)
            return m_hash[a_at] - 1;
    return -1;
}

void COsMemImpl::Enter(int a_slot)
{
    unsigned at = Hash(m_infos[a_slot].address);
    while (m_hash[at])
        at = (at + 1) % kHashSize;
    m_hash[at] = static_cast<uint16_t>(a_slot + 1);
}

void COsMemImpl::Leave(unsigned a_at)
{
    unsigned hole = a_at;
    m_hash[hole] = 0;
    // Close the gap, so that probing never needs marks of removed entries.
    for (unsigned at = (hole + 1) % kHashSize; m_hash[at]; at = (at + 1) % kHashSize) {
        const unsigned home = Hash(m_infos[m_hash[at] - 1].address);
        if ((at - home) % kHashSize < (at - hole) % kHashSize)
            continue;
        m_hash[hole] = m_hash[at];
        m_hash[at] = 0;
        hole = at;
    }
}

void COsMemImpl::Release(int a_slot)
{
    OsMemInfo& info = m_infos[a_slot];
    if (info.flags & OS_MEMINFO_THREAD)
        s_threadbuffers.fetch_add(1, std::memory_order_release);
    if (HasName(info))
        m_names[a_slot][0] = 0;
    info.address = nullptr;
    info.flags = 0;
    info.type = OS_MEMTYPE_UNDEFINED;
    m_free[m_freeslots++] = static_cast<uint16_t>(a_slot);
}

void COsMemImpl::CountFree(uint64_t a_size)
{
    ++m_counters.freed;
    --m_counters.current;
    m_counters.bytes -= a_size;
}

// ---- Operations ----

COsMemImpl::Place COsMemImpl::Add(const OsMemInfo& a_info, const char* a_name, bool a_outside, OsMemCounters* a_counters)
{
    const OsSpinGuard guard(m_lock);
    if (!m_freeslots) {
        if (!a_outside)
            return NOWHERE;
        try {
            m_outside.push_back(a_info);
        } catch (const std::bad_alloc&) {
            return NOWHERE;
        }
    }
    ++m_counters.allocated;
    ++m_counters.current;
    m_counters.bytes += a_info.size;
    if (m_counters.bytes > m_counters.peak)
        m_counters.peak = m_counters.bytes;
    if (a_counters)
        *a_counters = m_counters;
    if (!m_freeslots)
        return OUTSIDE;

    const int slot = m_free[--m_freeslots];
    if (slot >= m_used)
        m_used = slot + 1;
    m_infos[slot] = a_info;
    if (a_name)
        *stpncpy(m_names[slot], a_name, kName - 1) = 0;
    Enter(slot);
    return INTABLE;
}

void COsMemImpl::Pass(uint64_t a_size, OsMemCounters& a_before, OsMemCounters& a_after)
{
    const OsSpinGuard guard(m_lock);
    ++m_counters.allocated;
    ++m_counters.current;
    m_counters.bytes += a_size;
    if (m_counters.bytes > m_counters.peak)
        m_counters.peak = m_counters.bytes;
    a_before = m_counters;
    CountFree(a_size);
    a_after = m_counters;
}

COsMemImpl::Place COsMemImpl::Take(const void* a_address, OsMemInfo& a_info, char (&a_name)[kName],
                                   OsMemCounters* a_counters)
{
    const OsSpinGuard guard(m_lock);
    unsigned at = 0;
    if (const int slot = Lookup(a_address, at); slot >= 0) {
        a_info = m_infos[slot];
        CopyName(slot, a_name);
        Leave(at);
        Release(slot);
        CountFree(a_info.size);
        if (a_counters)
            *a_counters = m_counters;
        return INTABLE;
    }
    *a_name = 0;
    for (OsMemInfo& info : m_outside) {
        if (info.address != a_address)
            continue;
        a_info = info;
        info = m_outside.back();
        m_outside.pop_back();
        CountFree(a_info.size);
        if (a_counters)
            *a_counters = m_counters;
        return OUTSIDE;
    }
    return NOWHERE;
}

int COsMemImpl::Find(const void* a_address, OsMemInfo& a_info, char* a_name)
{
    const OsSpinGuard guard(m_lock);
    unsigned at = 0;
    const int slot = Lookup(a_address, at);
    if (slot < 0)
        return slot;
    a_info = m_infos[slot];
    if (a_name)
        CopyName(slot, a_name);
    return slot;
}

int COsMemImpl::Find(const char* a_name, OsMemInfo& a_info)
{
    const OsSpinGuard guard(m_lock);
    for (int slot = 0; slot < m_used; ++slot) {
        if (!HasName(m_infos[slot]) || strcmp(m_names[slot], a_name) != 0)
            continue;
        a_info = m_infos[slot];
        return slot;
    }
    return -1;
}

void COsMemImpl::SetFlag(const void* a_address, uint32_t a_flag, bool a_set)
{
    const OsSpinGuard guard(m_lock);
    unsigned at = 0;
    if (const int slot = Lookup(a_address, at); slot >= 0)
        m_infos[slot].flags = a_set ? m_infos[slot].flags | a_flag : m_infos[slot].flags & ~a_flag;
}

bool COsMemImpl::SetThreadKey(const void* a_address, const char* a_key)
{
    const OsSpinGuard guard(m_lock);
    unsigned at = 0;
    const int slot = Lookup(a_address, at);
    if (slot < 0)
        return false;
    m_infos[slot].flags |= OS_MEMINFO_THREAD;
    *stpncpy(m_names[slot], a_key, kName - 1) = 0;
    return true;
}

int COsMemImpl::NextThreadBuffer(int a_slot, void*& a_address, char (&a_key)[kName])
{
    const OsSpinGuard guard(m_lock);
    for (int slot = a_slot; slot < m_used; ++slot) {
        if (!(m_infos[slot].flags & OS_MEMINFO_THREAD))
            continue;
        a_address = m_infos[slot].address;
        CopyName(slot, a_key);
        return slot;
    }
    return -1;
}

int COsMemImpl::Lift(const void* a_address, OsMemInfo& a_info, char (&a_name)[kName])
{
    const OsSpinGuard guard(m_lock);
    unsigned at = 0;
    const int slot = Lookup(a_address, at);
    if (slot < 0)
        return slot;
    Leave(at);
    a_info = m_infos[slot];
    CopyName(slot, a_name);
    return slot;
}

void COsMemImpl::Drop(int a_slot, const OsMemInfo& a_info)
{
    const OsSpinGuard guard(m_lock);
    m_counters.bytes += a_info.size - m_infos[a_slot].size;
    m_infos[a_slot] = a_info;
    Enter(a_slot);
}

void COsMemImpl::Discard(int a_slot)
{
    const OsSpinGuard guard(m_lock);
    CountFree(m_infos[a_slot].size);
    Release(a_slot);
}

std::vector<COsMemImpl::Row> COsMemImpl::Copy(const void* a_address)
{
    std::vector<Row> rows;
    try {
        // Room first: nothing may be allocated for long under the lock.
        rows.resize(a_address ? 1 : kSlots);
    } catch (const std::bad_alloc&) {
        return rows;
    }
    size_t count = 0;
    {
        const OsSpinGuard guard(m_lock);
        for (int slot = 0; slot < m_used && count < rows.size(); ++slot) {
            if (!m_infos[slot].address || (a_address && m_infos[slot].address != a_address))
                continue;
            rows[count].slot = slot;
            rows[count].info = m_infos[slot];
            CopyName(slot, rows[count].name);
            ++count;
        }
    }
    rows.resize(count);
    return rows;
}

COsMemImpl::Foreign COsMemImpl::GetForeign()
{
    const OsSpinGuard guard(m_lock);
    return m_foreign;
}

void COsMemImpl::SetForeign(const Foreign& a_foreign)
{
    const OsSpinGuard guard(m_lock);
    m_foreign = a_foreign;
}
