#define OS_UNIT "zuvorare"
// The library's one entry point. The reply stays until the next call, whoever makes that.

#include <mutex>
#include <string>
#include <string_view>

#include "os/config/os_services.h"
#include "os/xml/os_cosxmltask.h"
#include "sim/ziriv/processor.h"

const char* g_szOsXml =
    "<arguments><uniquename>ziriv</uniquename><entity>utility</entity><loglevel>0</loglevel></arguments>";

namespace {

// On the heap, so that a process may end without closing the library.
struct Library {
    Processor processor{"ziriv", [](Picture& picture) { picture.TurnOver(); }};
    std::string reply;
};
std::mutex g_librarylock;
Library* g_library = nullptr;

}  // namespace

extern "C" [[gnu::visibility("default")]] const char* ZuvOrare(const char* task)
{
    const std::lock_guard lock(g_librarylock);
    if (task && !g_library && std::string_view(task).find("<interfaceopen>") != std::string_view::npos) {
        OsServicesStart(nullptr, 0);
        g_library = new Library;
    }
    if (!task || !g_library)
        return COsXmlTask::ReportStatusFail();
    g_library->reply = g_library->processor.Answer(task);
    if (std::string_view(task).find("<interfaceclose>") == std::string_view::npos)
        return g_library->reply.c_str();
    delete std::exchange(g_library, nullptr);
    OsServicesStop();
    return COsXmlTask::ReportStatusSuccess();
}
