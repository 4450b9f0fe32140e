#include "os/core/os_lasting.h"

#include <atomic>

namespace {

constinit std::atomic<OsLastingObject*> s_lastingYoungest = nullptr;
constinit bool s_lastingExit = false;

}  // namespace

void OsLastingObject::Enlist()
{
    m_older = s_lastingYoungest.load();
    while (!s_lastingYoungest.compare_exchange_weak(m_older, this)) {
    }
}

// A function like Unloaded runs before the library's global objects are destroyed when that is due to dlclose, and after
// them when it is due to exit.
struct OsLastingEnd {
    ~OsLastingEnd() { s_lastingExit = true; }

    [[gnu::destructor]] static void Unloaded()
    {
        if (s_lastingExit)
            return;
        while (OsLastingObject* const object = s_lastingYoungest.load()) {
            s_lastingYoungest = object->m_older;
            object->m_destroy(object);
        }
    }
};

static OsLastingEnd s_lastingEnd;
