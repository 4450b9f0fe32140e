// Wraps the commands of the entry points, turning unusable tasks and exceptions into a fail reply,
// and keeps one reply per thread.
#define OS_UNIT "drv_driverentry"

#include "drv/drv_entry.h"

#include <cxxabi.h>

#include "drv/drv_services.h"
#include "os/core/os_guards.h"
#include "os/core/os_habits.h"
#include "os/xml/os_cosxmltask.h"

DrvShared g_drvshared;

const char* DrvReplies::Keep(const char* reply)
{
    const std::lock_guard lock(m_lock);
    // Map nodes don't move, so this pointer survives other threads adding their replies.
    return (m_replies[std::this_thread::get_id()] = reply).c_str();
}

const char* DrvEnter(const char* (*run)(const char* task), const char* task)
{
    if (!task || !task[0] || DrvServicesAreOfAnotherProcess())
        return COsXmlTask::ReportStatusFail();
    const OsPlainLocale plain;
    try {
        // Thread cancellation arrives as this exception and must go on; swallowing it would abort
        // the process.
        return run(task);
    } catch (const abi::__forced_unwind&) {
        throw;
    } catch (...) {
        OsLogSerious("A command ended with an exception...");
        return COsXmlTask::ReportStatusFail();
    }
}
