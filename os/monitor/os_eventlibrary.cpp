#define OS_UNIT m_unit

#include "os/monitor/os_eventlibrary.h"

#include "os/config/os_coscfg_text.h"
#include "os/core/os_habits.h"
#include "os/xml/os_foreign.h"

EOSSTS OsEventLibrary::Load(const std::string& path)
{
    Free();
    if (const EOSSTS status = m_file.SharedLibraryLoad(path.c_str(), OS_FILEOPEN_CREATE)) {
        OsLogError("SharedLibraryLoad failed...%d <%s>", status, path.c_str());
        return status;
    }
    m_entry = reinterpret_cast<decltype(m_entry)>(m_file.SharedLibraryGetProc("DeviceEvent"));
    if (m_entry)
        return OS_STS_SUCCESS;
    OsLogError("SharedLibraryGetProc failed...<%s>", path.c_str());
    Free();
    return OS_STS_FAIL;
}

void OsEventLibrary::Free()
{
    m_entry = nullptr;
    m_nexttask = 1;
    m_file.SharedLibraryFree();
}

const char* OsEventLibrary::Pass(const char* task)
{
    return OsCallForeign(m_entry, task, [this] { OsLogError("DeviceEvent crashed..."); });
}

std::string OsEventLibrary::Send(const std::string& command, const Arguments& arguments)
{
    constexpr uint32_t kTaskSize = 65536;
    COsXmlTask task(nullptr, kTaskSize);
    task.StartTask(m_nexttask++, 0, nullptr, nullptr);
    task.StartCommand(command.c_str(), 1);
    if (arguments)
        arguments(task);
    task.FinalizeCommand(command.c_str());
    task.FinalizeTask();
    // Without an argument that was refused, the task would mean something else.
    const char* const reply = IsLoaded() && !task.IsError(true) ? Pass(task.GetTaskBuffer()) : nullptr;
    return reply ? reply : "";
}

std::string OsEventLibrary::StatusOf(const std::string& reply)
{
    return OsCfgLower(OsCfgElement(reply.c_str(), "status"));
}
