#define OS_UNIT "scannerentry"
// The module's one entry point: a task document in, a reply document out. The reply stays until the thread's next call.

#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <thread>

#include "os/config/os_coscfg.h"
#include "os/config/os_services.h"
#include "os/core/os_habits.h"
#include "os/xml/os_cosxmltask.h"
#include "sim/device/scanner.h"
#include "sim/device/wire.h"

namespace {

// What lives from interfaceopen to interfaceclose. Calls that are under way keep it alive.
struct Module {
    std::string Do(const Element& command, std::string& reports);

    Scanner scanner;
    std::unique_ptr<WireScanner> wire;  // takes the scanner's place
    std::mutex lock;
    std::map<std::thread::id, std::string> replies;
};

std::string Module::Do(const Element& command, std::string& reports)
{
    if (command.name == "interfaceopen" && !wire && command.Get("devicetype") != "flatbed" &&
        COsCfg::GetEnvLong("ZOR_SIMWIRE", 0))
        wire = std::make_unique<WireScanner>();
    if (wire)
        return wire->Do(command, reports);
    ScriptLog(scanner.ScriptName(command), command.text);
    return scanner.Do(command, reports);
}

// On the heap, so that a process may end without closing the module.
std::mutex g_modulelock;
std::shared_ptr<Module>* g_module = nullptr;

std::shared_ptr<Module> FindModule(bool open)
{
    const std::lock_guard lock(g_modulelock);
    if (!g_module && open) {
        OsServicesStart(nullptr, 0);
        g_module = new std::shared_ptr<Module>(std::make_shared<Module>());
    }
    return g_module ? *g_module : nullptr;
}

// The caller has let go of the module.
void CloseModule()
{
    const std::lock_guard lock(g_modulelock);
    if (!g_module)
        return;
    delete std::exchange(g_module, nullptr);
    OsServicesStop();
}

}  // namespace

extern "C" [[gnu::visibility("default")]] const char* ScannerEntry(const char* task)
{
    // Before the services run there is no reader of XML either.
    const bool opens = task && std::string_view(task).find("<interfaceopen>") != std::string_view::npos;
    std::shared_ptr<Module> module = FindModule(opens);
    if (!task || !module)
        return COsXmlTask::ReportStatusFail();

    Element document;
    if (!document.Parse(task) || document.children.empty())
        return COsXmlTask::ReportStatusFail();
    const Element& command = document.children.front();
    std::string reports;
    const std::string status = module->Do(command, reports);
    if (command.name == "interfaceclose") {
        module.reset();
        CloseModule();
        return COsXmlTask::ReportStatusSuccess();
    }

    const std::lock_guard lock(module->lock);
    std::string& kept = module->replies[std::this_thread::get_id()];
    kept = Reply(task, status, reports);
    return kept.c_str();
}
