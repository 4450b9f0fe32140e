#pragma once
// The framework's list: items of one size, stored by value in pooled slots, guarded by one spin lock.
// A stored item keeps its address until it is removed.

#include <cstddef>
#include <cstdint>

#include "os/core/os_def.h"

// 0 when the stored item matches the key.
using OsLnkCompare = int (*)(const void* a_pvItem, const void* a_pvKey, uint64_t a_u64Size);
// Above 0 when the first item must follow the second.
using OsLnkSortCompare = int (*)(const void* a_pvA, const void* a_pvB);

// Compares byte by byte; -999 for a null pointer.
int OsLnkCompareCallback(const void* a_pvItem, const void* a_pvKey, uint64_t a_u64Size);

class COsLnkImpl;

class COsLnk {
public:
    COsLnk(uint32_t a_u32ItemSize, uint32_t a_u32ItemsPerChunk, OsLnkCompare a_compare = nullptr);
    ~COsLnk();
    COsLnk(const COsLnk&) = delete;
    COsLnk& operator=(const COsLnk&) = delete;

    // A null item stores zeros. Without a position the item goes to the end. The list is unlocked afterwards in any
    // case, so a positioned Add also gives back the lock that its caller held.
    bool Add(const void* a_pvItem, const void* a_pvAfterItem = nullptr, bool a_blNewHead = false);

    // Takes the lock, and leaves it held, only with the lock flag and no position: an insertion at a position runs
    // under the lock of the caller's own walk.
    void* AddAndLock(const void* a_pvItem, const void* a_pvAfterItem, bool a_blLock, bool a_blNewHead, bool a_blWarn);

    // With the lock flag the lock is held afterwards, also when the list is empty.
    void* GetFirstAndLock(const char* a_szFunction, const char* a_szFile, int a_iLine, bool a_blLock, bool a_blWarn);
    void* GetNext(const void* a_pvItem);
    // The lock is held afterwards only when an item is returned.
    void* FindAndLock(const char* a_szFunction, const char* a_szFile, int a_iLine, const void* a_pvKey);
    void Unlock();

    // The first item that matches the key, or everything.
    void Remove(const void* a_pvKey, bool a_blAll, bool a_blLock);
    // Moves contents, not slots: a pointer to an item then refers to whatever stands there.
    void Sort(OsLnkSortCompare a_compare, bool a_blLock);

    bool IsEmpty();
    uint32_t GetCount(bool a_blLock);

private:
    COsLnkImpl* m_poslnkimpl;
};

// Holds the list while its items are walked:
//     for (Entry& entry : OsLnkItems<Entry>(*m_poslnk, __func__, OS_UNIT, __LINE__))
// The body must not remove items, nor call anything that takes the list's lock.
template <class T>
class OsLnkItems {
public:
    OsLnkItems(COsLnk& list, const char* function, const char* unit, int line)
        : m_list(list), m_first(list.GetFirstAndLock(function, unit, line, true, true))
    {
    }
    ~OsLnkItems() { m_list.Unlock(); }
    OsLnkItems(const OsLnkItems&) = delete;
    OsLnkItems& operator=(const OsLnkItems&) = delete;

    class Iterator {
    public:
        Iterator(COsLnk& list, void* item) : m_list(list), m_item(item) {}
        T& operator*() const { return *static_cast<T*>(m_item); }
        Iterator& operator++()
        {
            m_item = m_list.GetNext(m_item);
            return *this;
        }
        bool operator!=(const Iterator& other) const { return m_item != other.m_item; }

    private:
        COsLnk& m_list;
        void* m_item;
    };
    Iterator begin() const { return Iterator(m_list, m_first); }
    Iterator end() const { return Iterator(m_list, nullptr); }

private:
    COsLnk& m_list;
    void* m_first;
};
