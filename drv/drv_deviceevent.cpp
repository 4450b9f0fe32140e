// Loads the device-event library on interfaceopen, passes tasks through and drops it on
// interfaceclose or after an open that it doesn't answer with success. One mutex is held for the
// whole call, so tasks run one after another.
#define OS_UNIT "drv_driverentry"

#include <mutex>
#include <string>

#include "drv/drv_driverentry.h"
#include "drv/drv_entry.h"
#include "drv/drv_services.h"
#include "drv/drv_text.h"
#include "os/config/os_coscfg_ask.h"
#include "os/core/os_habits.h"
#include "os/core/os_lasting.h"
#include "os/monitor/os_eventlibrary.h"
#include "os/xml/os_cosxmltask.h"

namespace {

std::mutex s_relayLock;
OsEventLibrary* s_relayLibrary = nullptr;  // between open and close; it holds the services
OsLasting<std::string> s_relayLastReply;   // outlives the library and the services

const char* RelayPass(const char* task)
{
    const char* const reply = s_relayLibrary->Pass(task);
    return reply ? reply : COsXmlTask::ReportStatusFail();
}

// The reply may lie in the library's memory, so it is copied before the library is deleted, and
// the copy is what goes out.
const char* RelayEnd(const char* reply)
{
    *s_relayLastReply = reply;
    OsDelete(s_relayLibrary);
    DrvServicesRelease();
    return s_relayLastReply->c_str();
}

const char* RelayOpen(const char* task)
{
    if (!DrvServicesAcquire(task))
        return COsXmlTask::ReportStatusFail();
    s_relayLibrary = OsNew<OsEventLibrary>(OS_UNIT);
    // A failed load also ends in RelayEnd, as the services are already acquired by now.
    if (!s_relayLibrary || s_relayLibrary->Load(OsCfgPath(OS_PATH_READABLE_FILE_MODELDIR_DEVICEEVENTDLL)) != OS_STS_SUCCESS)
        return RelayEnd(COsXmlTask::ReportStatusFail());
    const char* const reply = RelayPass(task);
    return OsEventLibrary::StatusOf(reply) == "success" ? reply : RelayEnd(reply);
}

const char* RelayEnter(const char* task)
{
    const std::string_view command = DrvCommandOf(task);
    const std::lock_guard lock(s_relayLock);
    if (!s_relayLibrary)
        return command == "interfaceopen" ? RelayOpen(task) : COsXmlTask::ReportStatusFail();
    // The library sees the close first and is then dropped, whatever it answered. A second
    // interfaceopen is merely passed on.
    return command == "interfaceclose" ? RelayEnd(RelayPass(task)) : RelayPass(task);
}

}  // namespace

extern "C" const char* DeviceEvent(const char* task)
{
    return DrvEnter(RelayEnter, task);
}
