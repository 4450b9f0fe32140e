// Routes data tasks to one CDevDataEntry that lives from interfaceopen to interfaceclose. Open and
// close change the pointer under the exclusive lock and other tasks use it under the shared one,
// so it can't be deleted while Process runs. The entry's replies are copied before the lock goes.
#define OS_UNIT "drv_dataentry"

#include <shared_mutex>

#include "drv/drv_cdevdataentry.h"
#include "drv/drv_driverentry.h"
#include "drv/drv_entry.h"
#include "drv/drv_services.h"
#include "drv/drv_text.h"
#include "os/core/os_habits.h"
#include "os/core/os_lasting.h"
#include "os/xml/os_cosxmltask.h"

namespace {

// Commands run side by side; the open and the close wait for them.
std::shared_mutex s_dataLock;
CDevDataEntry* s_dataEntry = nullptr;  // it holds the services
OsLasting<DrvReplies> s_dataReplies;

const char* DataOpen(const char* task)
{
    const std::unique_lock lock(s_dataLock);
    // A second open is an ordinary task for the entry and acquires nothing, so a single close
    // still balances the services.
    if (s_dataEntry)
        return s_dataReplies->Keep(s_dataEntry->Process(task).c_str());
    if (!DrvServicesAcquire(task))
        return COsXmlTask::ReportStatusFail();
    s_dataEntry = OsNew<CDevDataEntry>(task);
    if (s_dataEntry)
        return s_dataReplies->Keep(s_dataEntry->Answer(task, "success").c_str());
    // Must happen here, because DataClose fails before its own release when there is no entry.
    DrvServicesRelease();
    return COsXmlTask::ReportStatusFail();
}

const char* DataClose()
{
    const std::unique_lock lock(s_dataLock);
    if (!s_dataEntry)
        return COsXmlTask::ReportStatusFail();
    OsDelete(s_dataEntry);
    DrvServicesRelease();
    return COsXmlTask::ReportStatusSuccess();
}

const char* DataEnter(const char* task)
{
    // A task with a second command neither opens nor closes.
    const std::string_view name = DrvCountCommands(task) == 1 ? DrvCommandOf(task) : "";
    if (name == "interfaceopen")
        return DataOpen(task);
    if (name == "interfaceclose")
        return DataClose();
    const std::shared_lock lock(s_dataLock);
    return s_dataEntry ? s_dataReplies->Keep(s_dataEntry->Process(task).c_str()) : COsXmlTask::ReportStatusFail();
}

}  // namespace

extern "C" const char* DataEntry(const char* task)
{
    return DrvEnter(DataEnter, task);
}
