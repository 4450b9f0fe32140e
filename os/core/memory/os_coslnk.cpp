#define OS_UNIT "os_coslnk"

#include "os/core/memory/os_coslnk.h"

#include <algorithm>
#include <cstring>

#include <pthread.h>

#include "os/core/os_habits.h"
#include "os/core/threads/os_cossync.h"

int OsLnkCompareCallback(const void* a_pvItem, const void* a_pvKey, uint64_t a_u64Size)
{
    if (!a_pvItem || !a_pvKey)
        return -999;
    const int order = memcmp(a_pvItem, a_pvKey, a_u64Size);
    return (order > 0) - (order < 0);
}

// Stands in front of each item. A free slot is all zero, its item too.
struct LnkSlot {
    LnkSlot* next;
    uint64_t inUse;
};
static_assert(sizeof(LnkSlot) == 16);

struct LnkChunk {
    char* slots;
    uint32_t used;
};

namespace {

void* LnkItem(LnkSlot* slot)
{
    return slot ? slot + 1 : nullptr;
}

LnkSlot* LnkSlotOf(const void* item)
{
    return const_cast<LnkSlot*>(static_cast<const LnkSlot*>(item)) - 1;
}

// Merges the two sorted runs [from, middle) and [middle, to) into the target. Equal items keep their order.
void LnkMerge(LnkSlot** from, LnkSlot** middle, LnkSlot** to, LnkSlot** target, OsLnkSortCompare compare)
{
    LnkSlot** left = from;
    LnkSlot** right = middle;
    if (middle == to || compare(LnkItem(middle[-1]), LnkItem(*middle)) <= 0) {
        std::copy(from, to, target);
        return;
    }
    while (left < middle && right < to)
        *target++ = compare(LnkItem(*left), LnkItem(*right)) > 0 ? *right++ : *left++;
    std::copy(right, to, std::copy(left, middle, target));
}

}  // namespace

class COsLnkImpl {
public:
    COsLnkImpl(uint32_t itemSize, uint32_t itemsPerChunk, OsLnkCompare compare);
    ~COsLnkImpl();

    void Lock();
    void Unlock();
    bool IsLocked() const;
    void RecordHolder(const char* function, const char* file, int line);

    LnkSlot* Insert(const void* item, const void* after, bool newHead);
    LnkSlot* Find(const void* key, LnkSlot** previous = nullptr);
    void RemoveAll();
    void RemoveSlot(LnkSlot* slot, LnkSlot* previous);
    void SortItems(OsLnkSortCompare compare);

    LnkSlot* m_head = nullptr;
    uint32_t m_count = 0;

private:
    LnkSlot* SlotAt(const LnkChunk& chunk, uint32_t index) const;
    LnkChunk* ChunkOf(const LnkSlot* slot);
    LnkSlot* TakeFreeSlot();
    bool AddChunk();
    void ReleaseEmptyChunk();

    uint32_t m_itemSize = 0;  // 0: a list that stores nothing
    uint32_t m_itemsPerChunk = 0;
    size_t m_slotSize = 0;
    OsLnkCompare m_compare = nullptr;

    LnkSlot* m_tail = nullptr;
    LnkChunk* m_chunks = nullptr;
    uint32_t m_chunkCount = 0;
    uint32_t m_emptyChunks = 0;  // those without an item
    uint64_t m_firstFree = 0;    // no slot below this running index is free

    OsSpinWord m_lock = 0;
    // Who walks the list, for a look from the debugger. The texts are the caller's literals.
    const char* m_holderFunction = nullptr;
    const char* m_holderFile = nullptr;
    int m_holderLine = 0;
    pthread_t m_holderThread = 0;
};

COsLnkImpl::COsLnkImpl(uint32_t itemSize, uint32_t itemsPerChunk, OsLnkCompare compare)
{
    if (itemSize == 0 || itemsPerChunk == 0) {
        OsLogSerious("size is == 0, or chunk is < 32, or we didn't get a compare function...");
        return;
    }
    m_itemSize = itemSize;
    m_itemsPerChunk = itemsPerChunk;
    // Whole multiples of 16, so that each item is aligned for whatever it holds.
    m_slotSize = (sizeof(LnkSlot) + itemSize + 15) & ~size_t{15};
    m_compare = compare ? compare : OsLnkCompareCallback;
}

COsLnkImpl::~COsLnkImpl()
{
    Lock();
    for (uint32_t i = 0; i < m_chunkCount; ++i)
        OsFree(m_chunks[i].slots);
    OsFree(m_chunks);
    Unlock();
}

void COsLnkImpl::Lock()
{
    COsSync::SpinLock(&m_lock);
}

void COsLnkImpl::Unlock()
{
    m_holderFunction = nullptr;
    m_holderFile = nullptr;
    m_holderLine = 0;
    m_holderThread = 0;
    COsSync::SpinUnlock(&m_lock);
}

bool COsLnkImpl::IsLocked() const
{
    return __atomic_load_n(&m_lock, __ATOMIC_RELAXED) != 0;
}

void COsLnkImpl::RecordHolder(const char* function, const char* file, int line)
{
    m_holderFunction = function;
    m_holderFile = file;
    m_holderLine = line;
    m_holderThread = pthread_self();
}

LnkSlot* COsLnkImpl::SlotAt(const LnkChunk& chunk, uint32_t index) const
{
    return reinterpret_cast<LnkSlot*>(chunk.slots + index * m_slotSize);
}

LnkChunk* COsLnkImpl::ChunkOf(const LnkSlot* slot)
{
    const uintptr_t address = reinterpret_cast<uintptr_t>(slot);
    for (uint32_t i = 0; i < m_chunkCount; ++i)
        if (address - reinterpret_cast<uintptr_t>(m_chunks[i].slots) < m_itemsPerChunk * m_slotSize)
            return &m_chunks[i];
    return nullptr;
}

bool COsLnkImpl::AddChunk()
{
    OsPtr<LnkChunk> table(OsAlloc((m_chunkCount + 1) * sizeof(LnkChunk)));
    char* const slots = table ? static_cast<char*>(OsAlloc(m_itemsPerChunk * m_slotSize)) : nullptr;
    if (!slots) {
        OsLogSerious("OsMemAlloc failed...");
        return false;
    }
    std::copy_n(m_chunks, m_chunkCount, table.get());
    table[m_chunkCount] = {slots, 0};
    OsFree(m_chunks);
    m_chunks = table.release();
    ++m_chunkCount;
    ++m_emptyChunks;
    return true;
}

// The free slot with the lowest running index.
LnkSlot* COsLnkImpl::TakeFreeSlot()
{
    if (m_itemSize == 0)
        return nullptr;
    if (m_count == uint64_t{m_chunkCount} * m_itemsPerChunk && !AddChunk())
        return nullptr;
    for (;; ++m_firstFree) {
        LnkChunk& chunk = m_chunks[m_firstFree / m_itemsPerChunk];
        LnkSlot* const slot = SlotAt(chunk, m_firstFree % m_itemsPerChunk);
        if (slot->inUse)
            continue;
        if (chunk.used++ == 0)
            --m_emptyChunks;
        ++m_firstFree;
        return slot;
    }
}

LnkSlot* COsLnkImpl::Insert(const void* item, const void* after, bool newHead)
{
    LnkSlot* const slot = TakeFreeSlot();
    if (!slot)
        return nullptr;
    if (item)
        memcpy(LnkItem(slot), item, m_itemSize);
    slot->inUse = 1;
    ++m_count;

    if (!m_head) {
        m_head = m_tail = slot;
        return slot;
    }
    if (newHead) {
        slot->next = m_head;
        m_head = slot;
        return slot;
    }
    // An item that isn't ours counts as the last one.
    LnkSlot* before = m_tail;
    if (after && ChunkOf(LnkSlotOf(after)) && LnkSlotOf(after)->inUse)
        before = LnkSlotOf(after);
    slot->next = before->next;
    before->next = slot;
    if (before == m_tail)
        m_tail = slot;
    return slot;
}

LnkSlot* COsLnkImpl::Find(const void* key, LnkSlot** previous)
{
    LnkSlot* before = nullptr;
    for (LnkSlot* slot = m_head; slot; before = slot, slot = slot->next) {
        if (m_compare(LnkItem(slot), key, m_itemSize) != 0)
            continue;
        if (previous)
            *previous = before;
        return slot;
    }
    return nullptr;
}

void COsLnkImpl::RemoveAll()
{
    for (uint32_t i = 0; i < m_chunkCount; ++i) {
        if (m_chunks[i].used)
            memset(m_chunks[i].slots, 0, m_itemsPerChunk * m_slotSize);
        m_chunks[i].used = 0;
    }
    m_emptyChunks = m_chunkCount;
    m_firstFree = 0;
    m_head = m_tail = nullptr;
    m_count = 0;
}

void COsLnkImpl::RemoveSlot(LnkSlot* slot, LnkSlot* previous)
{
    (previous ? previous->next : m_head) = slot->next;
    if (slot == m_tail)
        m_tail = previous;
    memset(slot, 0, m_slotSize);
    --m_count;

    LnkChunk* const chunk = ChunkOf(slot);
    const uint64_t index =
        (chunk - m_chunks) * uint64_t{m_itemsPerChunk} + (reinterpret_cast<char*>(slot) - chunk->slots) / m_slotSize;
    m_firstFree = std::min(m_firstFree, index);
    if (--chunk->used == 0)
        ++m_emptyChunks;
    ReleaseEmptyChunk();
}

// Gives one wholly free chunk back, unless the others then have hardly any room for the next items.
void COsLnkImpl::ReleaseEmptyChunk()
{
    constexpr uint64_t kRoomToKeep = 2;
    const uint64_t slotsOfOthers = (m_chunkCount - 1) * uint64_t{m_itemsPerChunk};
    if (m_chunkCount < 2 || m_emptyChunks == 0 || slotsOfOthers - m_count <= kRoomToKeep)
        return;

    LnkChunk* const table = static_cast<LnkChunk*>(OsAlloc((m_chunkCount - 1) * sizeof(LnkChunk)));
    if (!table) {
        OsLogError("OsMemAlloc failed...");
        return;
    }
    LnkChunk* const end = m_chunks + m_chunkCount;
    LnkChunk* const empty = std::find_if(m_chunks, end, [](const LnkChunk& chunk) { return chunk.used == 0; });
    std::copy(empty + 1, end, std::copy(m_chunks, empty, table));
    m_firstFree = std::min(m_firstFree, (empty - m_chunks) * uint64_t{m_itemsPerChunk});
    OsFree(empty->slots);
    OsFree(m_chunks);
    m_chunks = table;
    --m_chunkCount;
    --m_emptyChunks;
}

void COsLnkImpl::SortItems(OsLnkSortCompare compare)
{
    if (m_count < 2 || !compare)
        return;
    // First the order of the slots, by merging ever longer runs; then the contents move, each once.
    OsPtr<LnkSlot*> order(OsAlloc(m_count * sizeof(LnkSlot*)));
    OsPtr<LnkSlot*> other(OsAlloc(m_count * sizeof(LnkSlot*)));
    OsPtr<char> sorted(OsAlloc(size_t{m_count} * m_itemSize));
    if (!order || !other || !sorted) {
        OsLogError("OsMemAlloc failed...");
        return;
    }
    LnkSlot** end = order.get();
    for (LnkSlot* slot = m_head; slot; slot = slot->next)
        *end++ = slot;
    for (size_t run = 1; run < m_count; run *= 2) {
        for (size_t from = 0; from < m_count; from += 2 * run) {
            const size_t middle = std::min<size_t>(from + run, m_count);
            const size_t to = std::min<size_t>(middle + run, m_count);
            LnkMerge(&order[from], &order[middle], &order[to], &other[from], compare);
        }
        std::swap(order, other);
    }

    char* item = sorted.get();
    for (uint32_t i = 0; i < m_count; ++i, item += m_itemSize)
        memcpy(item, LnkItem(order[i]), m_itemSize);
    item = sorted.get();
    for (LnkSlot* slot = m_head; slot; slot = slot->next, item += m_itemSize)
        memcpy(LnkItem(slot), item, m_itemSize);
}

// ---- the public face ----

COsLnk::COsLnk(uint32_t a_u32ItemSize, uint32_t a_u32ItemsPerChunk, OsLnkCompare a_compare)
    : m_poslnkimpl(OsNew<COsLnkImpl>(a_u32ItemSize, a_u32ItemsPerChunk, a_compare))
{
}

COsLnk::~COsLnk()
{
    OsDelete(m_poslnkimpl);
}

bool COsLnk::Add(const void* a_pvItem, const void* a_pvAfterItem, bool a_blNewHead)
{
    OS_FORWARD(m_poslnkimpl, false);
    const bool stored = AddAndLock(a_pvItem, a_pvAfterItem, true, a_blNewHead, true) != nullptr;
    m_poslnkimpl->Unlock();
    return stored;
}

void* COsLnk::AddAndLock(const void* a_pvItem, const void* a_pvAfterItem, bool a_blLock, bool a_blNewHead, bool a_blWarn)
{
    OS_FORWARD(m_poslnkimpl, nullptr);
    if (!a_pvAfterItem && !a_blNewHead) {
        if (a_blLock)
            m_poslnkimpl->Lock();
        else if (a_blWarn && !m_poslnkimpl->IsLocked())
            OsLogError("AddAndLock: a_pvAfterItem or a_blNewHead set on an unlocked list!!!");
    }
    LnkSlot* const slot = m_poslnkimpl->Insert(a_pvItem, a_pvAfterItem, a_blNewHead);
    if (!slot)
        OsLogSerious("poslnk is null...");
    return LnkItem(slot);
}

void* COsLnk::GetFirstAndLock(const char* a_szFunction, const char* a_szFile, int a_iLine, bool a_blLock, bool a_blWarn)
{
    OS_FORWARD(m_poslnkimpl, nullptr);
    if (!a_szFunction || !a_szFunction[0] || !a_szFile || !a_szFile[0] || a_iLine == 0) {
        OsLogError("null argument...<%s> <%s> %d", a_szFunction ? a_szFunction : "", a_szFile ? a_szFile : "", a_iLine);
        return nullptr;
    }
    if (a_blLock)
        m_poslnkimpl->Lock();
    else if (a_blWarn && !m_poslnkimpl->IsLocked())
        OsLogError("somebody forgot to lock...<%s> <%s> %d", a_szFunction, a_szFile, a_iLine);
    if (!m_poslnkimpl->m_head)
        return nullptr;
    m_poslnkimpl->RecordHolder(a_szFunction, a_szFile, a_iLine);
    return LnkItem(m_poslnkimpl->m_head);
}

void* COsLnk::GetNext(const void* a_pvItem)
{
    OS_FORWARD(m_poslnkimpl, nullptr);
    if (!a_pvItem || !m_poslnkimpl->m_head)
        return nullptr;
    return LnkItem(LnkSlotOf(a_pvItem)->next);
}

void* COsLnk::FindAndLock(const char* a_szFunction, const char* a_szFile, int a_iLine, const void* a_pvKey)
{
    OS_FORWARD(m_poslnkimpl, nullptr);
    m_poslnkimpl->Lock();
    if (LnkSlot* const slot = a_pvKey ? m_poslnkimpl->Find(a_pvKey) : nullptr) {
        m_poslnkimpl->RecordHolder(a_szFunction, a_szFile, a_iLine);
        return LnkItem(slot);
    }
    m_poslnkimpl->Unlock();
    return nullptr;
}

void COsLnk::Unlock()
{
    OS_FORWARD(m_poslnkimpl);
    m_poslnkimpl->Unlock();
}

void COsLnk::Remove(const void* a_pvKey, bool a_blAll, bool a_blLock)
{
    OS_FORWARD(m_poslnkimpl);
    if (a_blLock)
        m_poslnkimpl->Lock();
    LnkSlot* previous = nullptr;
    if (a_blAll)
        m_poslnkimpl->RemoveAll();
    else if (LnkSlot* const slot = a_pvKey ? m_poslnkimpl->Find(a_pvKey, &previous) : nullptr)
        m_poslnkimpl->RemoveSlot(slot, previous);
    if (a_blLock)
        m_poslnkimpl->Unlock();
}

void COsLnk::Sort(OsLnkSortCompare a_compare, bool a_blLock)
{
    OS_FORWARD(m_poslnkimpl);
    if (a_blLock)
        m_poslnkimpl->Lock();
    m_poslnkimpl->SortItems(a_compare);
    if (a_blLock)
        m_poslnkimpl->Unlock();
}

bool COsLnk::IsEmpty()
{
    OS_FORWARD(m_poslnkimpl, true);
    m_poslnkimpl->Lock();
    const bool empty = !m_poslnkimpl->m_head;
    m_poslnkimpl->Unlock();
    return empty;
}

uint32_t COsLnk::GetCount(bool a_blLock)
{
    OS_FORWARD(m_poslnkimpl, 0);
    if (!a_blLock)
        return m_poslnkimpl->m_count;
    m_poslnkimpl->Lock();
    const uint32_t count = m_poslnkimpl->m_count;
    m_poslnkimpl->Unlock();
    return count;
}
