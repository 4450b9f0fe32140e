#pragma once
// Global and static objects that outlive the end of the process. `exit` destroys those of a library before the program's own
// when these are older, and other threads go on meanwhile: whatever a call or a thread may touch by then must still stand.

#include <memory>
#include <new>
#include <utility>

class OsLastingObject {
public:
    OsLastingObject(const OsLastingObject&) = delete;
    OsLastingObject& operator=(const OsLastingObject&) = delete;

protected:
    explicit OsLastingObject(void (*destroy)(OsLastingObject*)) : m_destroy(destroy) {}
    ~OsLastingObject() = default;
    void Enlist();

private:
    friend struct OsLastingEnd;

    void (*const m_destroy)(OsLastingObject*);
    OsLastingObject* m_older = nullptr;
};

// Instead of `std::string s_text;` a `OsLasting<std::string> s_text;`, to be used like a pointer. Only dlclose destroys it.
template <class T>
class OsLasting : OsLastingObject {
public:
    template <class... Arguments>
    explicit OsLasting(Arguments&&... arguments)
        : OsLastingObject([](OsLastingObject* object) { std::destroy_at(static_cast<OsLasting*>(object)->Get()); })
    {
        new (m_room) T(std::forward<Arguments>(arguments)...);
        Enlist();
    }

    T& operator*() { return *Get(); }
    T* operator->() { return Get(); }

private:
    T* Get() { return std::launder(reinterpret_cast<T*>(m_room)); }

    alignas(T) unsigned char m_room[sizeof(T)];
};
