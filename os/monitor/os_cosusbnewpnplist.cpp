#define OS_UNIT "os_cosusbnewpnplist"

#include "os/monitor/os_cosusbnewpnplist.h"

#include <poll.h>
#include <sys/eventfd.h>

#include <cstring>

#include "os/config/os_coscfg_ask.h"
#include "os/core/os_process.h"
#include "os/usb/os_cosusb.h"
#include "os/usb/os_cosusb_velmond.h"

namespace {

constexpr int kFollowOnlineTries = 4;
constexpr auto kFollowOnlinePause = std::chrono::milliseconds(500);
constexpr int kFollowServiceCheckMs = 1000;
constexpr int kFollowReadMs = 10000;
constexpr int kFollowPollReadMs = 5000;

// The service program doesn't find itself among the processes.
bool ServiceRuns(uint64_t* pid = nullptr)
{
    return OsIsServiceProgram() || COsUsb::IsVelmondRunning(pid);
}

// Opened for reading only: closing it after an open for writing is a change of the watched folder.
bool MarkerIsHeld()
{
    const std::string path = OsCfgPath(OS_PATH_WRITEABLE_FILE_VELMOND_ONLINE);
    if (!COsFile::Exists(path.c_str()))
        return false;
    COsFile marker;
    EOSSTS status = marker.Open(path.c_str(), OS_FILEOPEN_EXISTING, OS_FILEACCESS_READ, OS_FILESHARE_READWRITE);
    if (status == OS_STS_SUCCESS)
        status = marker.TestLock(0, 1);
    return status == OS_STS_FILE_INUSE || status == OS_STS_BUSY;
}

std::string WithoutWhiteSpace(std::string text)
{
    std::erase_if(text, [](char c) { return c == '\r' || c == '\n' || c == '\t' || c == ' '; });
    return text;
}

// For log lines.
int SumOf(const std::string& text)
{
    return COsMem::ChecksumInternet(text.data(), static_cast<int64_t>(text.size()));
}

}  // namespace

COsUsbNewPnpList::COsUsbNewPnpList()
    : m_listpath(OsCfgPath(OS_PATH_WRITEABLE_FILE_VELMOND_MODELDIR_PNPLIST)),
      m_eventspath(OsCfgPath(OS_PATH_WRITEABLE_FILE_VELMOND_MODELDIR_EVENTS)),
      m_lookagain(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK))
{
}

EOSSTS COsUsbNewPnpList::MonitorStart(Report report, void* argument)
{
    if (m_watch) {
        OsLogError("usbpnp>>> pnp.list file monitor is already running...");
        return OS_STS_FAIL;
    }
    m_report = report;
    m_argument = argument;
    m_stopping = m_deaf = false;
    m_watch.reset(OsNew<COsFile>());
    if (!m_watch || !m_lookagain) {
        OsLogError("usbpnp>>> OsMemNew failed...");
        return OS_STS_FAIL;
    }
    if (!WatchLists() || m_servicewatch.Start("monitorvel", MonitorVelLaunchpad, this) != OS_STS_SUCCESS) {
        OsLogError("usbpnp>>> MonitorStart failed...");
        MonitorStop();
        return OS_STS_FAIL;
    }
    return OS_STS_SUCCESS;
}

bool COsUsbNewPnpList::WatchLists()
{
    return m_watch->MonitorStart("COsUsbPnpList::MonitorStart(*.pnp.list/*.events)",
                                 OsCfgPath(OS_PATH_WRITEABLE_FOLDER_VELMOND_LISTS).c_str(), "", CallbackLaunchpad, this,
                                 OS_FILEMONITOR_START | OS_FILEMONITOR_WRITTEN) == OS_STS_SUCCESS;
}

void COsUsbNewPnpList::MonitorStop()
{
    {
        const std::lock_guard lock(m_pausing);
        m_stopping = true;
        m_stopped.notify_all();
    }
    eventfd_write(m_lookagain.Get(), 1);
    m_servicewatch.Stop(false, COsThread::kStopMs);
    if (m_watch)
        m_watch->MonitorStop();
    m_watch.reset();
    m_scanner.reset();
}

// False when the follower is being stopped.
bool COsUsbNewPnpList::Pause(std::chrono::milliseconds time)
{
    std::unique_lock lock(m_pausing);
    return !m_stopped.wait_for(lock, time, [this] { return m_stopping; });
}

// A service that starts writes its first lists before it takes the marker, and nothing tells of that.
bool COsUsbNewPnpList::IsServiceOnline()
{
    // Closing the marker there would drop the service's own lock on it.
    if (OsIsServiceProgram())
        return true;
    for (int tries = 0; ServiceRuns(); ++tries) {
        if (MarkerIsHeld())
            return true;
        if (tries == kFollowOnlineTries || !Pause(kFollowOnlinePause))
            break;
    }
    return false;
}

EOSSTS COsUsbNewPnpList::CallbackLaunchpad(void* watch)
{
    void* context = nullptr;
    EOSSTS status = OS_STS_SUCCESS;
    static_cast<COsFile*>(watch)->MonitorGetInfo(nullptr, nullptr, 0, &status, nullptr, &context, nullptr);
    auto* const follower = static_cast<COsUsbNewPnpList*>(context);
    if (!follower)
        return OS_STS_SUCCESS;
    follower->Callback();
    if (status != OS_STS_SUCCESS) {
        follower->m_deaf = true;
        eventfd_write(follower->m_lookagain.Get(), 1);
    }
    return OS_STS_SUCCESS;
}

void COsUsbNewPnpList::Callback()
{
    const bool online = IsServiceOnline();
    if (!Pause({}))
        return;
    const std::lock_guard lock(m_looking);
    if (!online) {
        ReportServiceGone();
        return;
    }
    const std::string list = WithoutWhiteSpace(OsUsbReadList(m_listpath, kFollowReadMs));
    if (std::exchange(m_list, list) != list) {
        eventfd_write(m_lookagain.Get(), 1);
        m_report(m_argument, nullptr);
    }
    if (!list.empty())
        LookAtEvents();
}

void COsUsbNewPnpList::ReportServiceGone()
{
    if (!std::exchange(m_list, "").empty())
        m_report(m_argument, nullptr);
}

void COsUsbNewPnpList::LookAtEvents()
{
    std::string event;
    if (const EOSSTS read = OsUsbReadList(m_eventspath, kFollowReadMs, event); read == OS_STS_SUCCESS)
        OsLogDebug("event>>> event=<%s> (curr=%d/prev=%d)", event.c_str(), SumOf(event), SumOf(m_event));
    else if (read != OS_STS_FILE_NOTFOUND)
        OsLogError("event>>> OsFileReadFile failed <%s> %d (curr=%d/prev=%d)", m_eventspath.c_str(), read, 0,
                   SumOf(m_event));
    if (std::exchange(m_event, event) != event && !event.empty())
        m_report(m_argument, event.c_str());
}

void* COsUsbNewPnpList::MonitorVelLaunchpad(void* thread)
{
    COsThread* const self = static_cast<COsThread*>(thread);
    static_cast<COsUsbNewPnpList*>(self->GetArg())->MonitorVel(self);
    return nullptr;
}

// A service that is killed leaves its lists as they are. So while they name a scanner this sleeps until the service's
// process ends; where that can't be waited for, it looks once a second. And it sees to the watch, which ends when somebody
// deletes the folder.
void COsUsbNewPnpList::MonitorVel(COsThread* thread)
{
    for (uint64_t ended = 0; thread->GetCommand() == OS_THREADCMD_RUN && Pause({});) {
        if (m_deaf.exchange(false)) {
            m_watch->MonitorStop();
            if (!WatchLists())
                m_deaf = true;
        }
        uint64_t pid = 0;
        const bool listed = LookAtService(&pid);
        const OsDescriptor service = pid && pid != ended ? OsWatchProcess(pid) : OsDescriptor();
        pollfd waits[] = {{m_lookagain.Get(), POLLIN, 0}, {service.Get(), POLLIN, 0}};
        poll(waits, std::size(waits), m_deaf || (listed && !service) ? kFollowServiceCheckMs : -1);
        if (waits[1].revents)
            ended = pid;
        eventfd_t calls = 0;
        eventfd_read(m_lookagain.Get(), &calls);
    }
}

// True while a list is known and its service lives.
bool COsUsbNewPnpList::LookAtService(uint64_t* pid)
{
    const std::lock_guard lock(m_looking);
    if (!m_list.empty() && !ServiceRuns(pid))
        ReportServiceGone();
    return !m_list.empty();
}

COsDeviceList* COsUsbNewPnpList::Poll()
{
    const std::string text = ServiceRuns() ? OsUsbReadList(m_listpath, kFollowPollReadMs) : "";
    const std::string list = WithoutWhiteSpace(text);
    if (std::exchange(m_polledlist, list) == list)
        return nullptr;

    COsDeviceList listed;
    if (!list.empty() && listed.Load(/*all=*/true, text.c_str()) != OS_STS_SUCCESS)
        return nullptr;
    const std::vector<OsUsbFind> scanners = listed.Entries();
    std::optional<OsUsbFind> arrived = scanners.empty() ? std::nullopt : std::optional(scanners.front());
    std::optional<OsUsbFind> departed = std::exchange(m_scanner, arrived);
    if (arrived && departed && memcmp(&*arrived, &*departed, sizeof(OsUsbFind)) == 0)
        return nullptr;

    COsDeviceList changes;
    if (departed) {
        departed->eosusbmonitoraction = OS_USBMONITORACTION_REMOVE;
        changes.LinkCreate(&*departed);
    }
    if (arrived) {
        arrived->eosusbmonitoraction = OS_USBMONITORACTION_ADD;
        changes.LinkCreate(&*arrived);
    }
    return COsDeviceList::GetSnapshot(&changes, nullptr);
}
