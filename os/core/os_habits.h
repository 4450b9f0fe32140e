#pragma once
// What every operation of the suite does the same way, written once: logging with the unit's name, tracked memory,
// traced objects, and the test for a missing implementation.
//
// Each .cpp names its log unit before its first include:   #define OS_UNIT "os_coscfg"

#include <memory>
#include <new>
#include <string_view>
#include <utility>

#include "os/core/log/os_coslog.h"
#include "os/core/memory/os_cosmem.h"
#include "os/core/os_def.h"

// The arguments are evaluated only when there is a log.
#define OsLogAt(level, ...)                                                                    \
    do {                                                                                       \
        if (g_poslog)                                                                          \
            g_poslog->Message(OS_UNIT, __LINE__, static_cast<EOSLOGFLAG>(level), __VA_ARGS__); \
    } while (0)
#define OsLogError(...) OsLogAt(OS_LOG_ERROR, __VA_ARGS__)
#define OsLogSerious(...) OsLogAt(OS_LOG_SERIOUS, __VA_ARGS__)
#define OsLogProgress(...) OsLogAt(OS_LOG_PROGRESS, __VA_ARGS__)

// True when details are wanted; build costly texts only behind it.
inline bool OsLogIsDebug()
{
    return g_poslog && g_poslog->GetDebugLevel() != 0;
}
#define OsLogDebugAt(level, ...)         \
    do {                                 \
        if (OsLogIsDebug())              \
            OsLogAt(level, __VA_ARGS__); \
    } while (0)
#define OsLogDebug(...) OsLogDebugAt(OS_LOG_DEBUG, __VA_ARGS__)

// The place of a call, handed to what allocates or creates on its behalf.
struct OsPlace {
    const char* unit;
    int line;

    void* Alloc(size_t size, EOSLOGFLAG level = OS_LOG_MEMORY) const
    {
        return g_posmem ? g_posmem->Alloc(size, unit, line, level, true, nullptr) : nullptr;
    }

    void Free(const void* block, EOSLOGFLAG level = OS_LOG_MEMORY) const
    {
        if (g_posmem && block)
            g_posmem->Free(block, unit, line, level, true);
    }

    // Creates an object and traces it. Null, with nothing thrown, when that fails.
    template <class T, class... Args>
    T* New(Args&&... args) const
    {
        T* object = nullptr;
        try {
            object = new T(std::forward<Args>(args)...);
        } catch (const std::exception&) {
            object = nullptr;
        }
        if (OsLogIsDebug()) {
            constexpr std::string_view name = TypeName<T>();
            g_poslog->Message(unit, line, OS_LOG_DEBUG, "mem>>> addr:%p  size:%7d  new %.*s",
                              static_cast<const void*>(object), static_cast<int>(sizeof(T)), static_cast<int>(name.size()),
                              name.data());
        }
        return object;
    }

    // Deletes an object and clears the pointer first, so that nobody finds it half gone.
    template <class T>
    void Delete(T*& object) const
    {
        T* const gone = object;
        object = nullptr;
        if (!gone)
            return;
        if (OsLogIsDebug())
            g_poslog->Message(unit, line, OS_LOG_DEBUG, "mem>>> addr:%p delete-object", static_cast<const void*>(gone));
        delete gone;
    }

private:
    template <class T>
    static constexpr std::string_view TypeName()
    {
        constexpr std::string_view text = __PRETTY_FUNCTION__;
        constexpr size_t begin = text.find("T = ") + 4;
        return text.substr(begin, text.find_first_of(";]", begin) - begin);
    }
};

#define OS_HERE (OsPlace{OS_UNIT, __LINE__})
#define OsAlloc(size) OS_HERE.Alloc(size)
#define OsFree(block) OS_HERE.Free(block)
#define OsNew OS_HERE.New        // OsNew<CDevDevice>(arguments...)
#define OsDelete OS_HERE.Delete  // OsDelete(m_pdevdevice): deletes and clears

// Owns one block of the tracked allocator.
template <class T>
class OsPtr {
public:
    OsPtr() = default;
    explicit OsPtr(void* block) : m_block(static_cast<T*>(block)) {}
    OsPtr(OsPtr&& other) noexcept : m_block(std::exchange(other.m_block, nullptr)) {}
    OsPtr& operator=(OsPtr&& other) noexcept
    {
        std::swap(m_block, other.m_block);
        return *this;
    }
    ~OsPtr() { OsPlace{"os_habits", __LINE__}.Free(m_block); }

    T* get() const { return m_block; }
    T* release() { return std::exchange(m_block, nullptr); }
    T& operator[](size_t index) const { return m_block[index]; }
    T* operator->() const { return m_block; }
    explicit operator bool() const { return m_block != nullptr; }

private:
    T* m_block = nullptr;
};

// First line of a public operation that forwards to its implementation:
//     OS_FORWARD(m_posfileimpl, OS_STS_FAIL);
//     return m_posfileimpl->Read(...);
#define OS_FORWARD(impl, ...)                  \
    do {                                       \
        if (!(impl)) {                         \
            OsLogSerious(#impl " is null..."); \
            return __VA_ARGS__;                \
        }                                      \
    } while (0)
