#define OS_UNIT "os_cosfile"

#include <fcntl.h>
#include <poll.h>
#include <sys/inotify.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/files/os_cosfileimpl.h"
#include "os/files/os_cosfilemonitor.h"
#include "os/files/os_sharedpath.h"
#include "os/files/os_sharedtext.h"

namespace {

constexpr size_t kMonitorFilterText = 255;
constexpr size_t kMonitorFilters = 32;
constexpr int kMonitorStopMs = 5000;
constexpr int kMonitorLookMs = 2000;

// What the system tells of an entry, in the order in which a record's bits are reported.
constexpr struct {
    uint32_t change;
    uint32_t event;
} kMonitorChanges[] = {
    {IN_CLOSE_WRITE, OS_FILEMONITOR_WRITTEN}, {IN_MOVED_FROM, OS_FILEMONITOR_MOVEDFROM},
    {IN_MOVED_TO, OS_FILEMONITOR_MOVEDTO},    {IN_CREATE, OS_FILEMONITOR_CREATED},
    {IN_DELETE, OS_FILEMONITOR_DELETED},      {IN_IGNORED, OS_FILEMONITOR_WRITTEN},
};
constexpr uint32_t kMonitorWatched = IN_CLOSE_WRITE | IN_MOVED_FROM | IN_MOVED_TO | IN_CREATE | IN_DELETE;

bool MonitorChecksum(const std::string& path, uint16_t& checksum)
{
    char* text = nullptr;
    size_t size = 0;
    if (OsReadSharedText(path.c_str(), &text, /*quiet=*/true, 0, &size) != OS_STS_SUCCESS)
        return false;
    const OsPtr<char> owner(text);
    checksum = COsMem::ChecksumInternet(text, static_cast<int64_t>(size));
    return true;
}

void MonitorFreeSnapshot(OsFileSnapshot*& list)
{
    while (OsFileSnapshot* const gone = list) {
        list = gone->pNext;
        OsFree(gone);
    }
}

}  // namespace

OsFileMonitor::OsFileMonitor(COsFile* owner, const char* label, const char* path, OsFileMonitorCallback callback,
                             void* context, uint32_t events)
    : m_owner(owner), m_label(label ? label : ""), m_path(path), m_callback(callback), m_context(context), m_events(events)
{
}

void OsFileMonitor::SetFilters(const char* filters)
{
    std::string text(filters ? filters : "");
    text.resize(std::min(text.size(), kMonitorFilterText));
    char* state = nullptr;
    for (const char* filter = strtok_r(text.data(), ";", &state); filter && m_filters.size() < kMonitorFilters;
         filter = strtok_r(nullptr, ";", &state))
        m_filters.push_back(filter);
    if (m_filters.empty())
        m_filters.push_back("*");
}

bool OsFileMonitor::IsWanted(const char* name, bool ignorecase) const
{
    return m_filters.empty() || std::any_of(m_filters.begin(), m_filters.end(), [&](const std::string& filter) {
               return COsString::StrWildCmp(filter.c_str(), name, ignorecase) == 0;
           });
}

// Snapshots compare lower-case names: filters are written so.
template <class Function>
void OsFileMonitor::ForEachFile(Function function) const
{
    const auto info = std::make_unique<OsFileInfo>();
    for (EOSSTS found = COsFile::FindFirst((m_path + "/*").c_str(), info.get()); found == OS_STS_SUCCESS;
         found = COsFile::FindNext(info.get()))
        if (info->eosfiletype == OS_FILETYPE_FILE && IsWanted(info->szLowername, false))
            function(info->szPath);
    COsFile::FindClose(info.get());
}

EOSSTS OsFileMonitor::Start()
{
    int ends[2];
    if (pipe2(ends, O_CLOEXEC | O_NONBLOCK) != 0) {
        OsLogError("monitor>>> pipe failed...<%s>", m_path.c_str());
        return OS_STS_FAIL;
    }
    m_wakeread.Reset(ends[0]);
    m_wakewrite.Reset(ends[1]);
    // Watched from here on: what changes while the owner takes its first look is reported afterwards.
    m_watch.Reset(inotify_init1(IN_CLOEXEC | IN_NONBLOCK));
    if (m_watch ? !Watch() : errno != EMFILE || !LookInstead("instances")) {
        OsLogError("monitor>>> watch failed...<%s>", m_path.c_str());
        return OS_STS_FAIL;
    }
    if (!m_filters.empty())
        ForEachFile([this](const char* path) {
            if (uint16_t checksum; MonitorChecksum(path, checksum))
                m_snapshot.push_back({path, OS_FILESNAPSHOT_UNCHANGED, checksum, false});
        });

    m_thread.reset(OsNew<COsThread>());
    if (!m_thread) {
        OsLogSerious("OsMemNew failed...<%s>", m_path.c_str());
        return OS_STS_FAIL;
    }
    m_starting = true;
    Report(OS_FILEMONITOR_START, "");
    m_starting = false;
    if (m_stopped)
        return OS_STS_CANCEL;

    const std::string name =
        m_filters.empty() ? "monitorfile-" + m_path.substr(m_path.rfind('/') + 1) : "monitorfolder-" + m_label;
    const EOSSTS started = m_thread->Start(name.c_str(), ThreadProc, this);
    OsLogDebug("file>>> <%s> %llu", m_label.c_str(), COsThread::GetThreadId());
    return started;
}

bool OsFileMonitor::Stop()
{
    m_stopped = true;
    if (write(m_wakewrite.Get(), "", 1) != 1)
        errno = 0;  // the pipe is full: it wakes the thread already
    if (!m_thread)
        return true;
    if (m_thread->GetId() == COsThread::GetThreadId() && !m_ended) {
        OsLogError("MonitorStop, same thread, monitor...");
        return false;
    }
    if (m_thread->ThreadWait(kMonitorStopMs) == OS_STS_TIMEOUT) {
        OsLogError("file>>> timeout waiting for monitor thread to exit...");
        m_thread->Stop(true, COsThread::kStopMs);
    }
    m_thread.reset();
    return true;
}

void* OsFileMonitor::ThreadProc(void* thread)
{
    // Its owner may be deleted by a callback.
    const auto self = static_cast<OsFileMonitor*>(static_cast<COsThread*>(thread)->GetArg())->shared_from_this();
    struct Ending {
        OsFileMonitor& monitor;
        ~Ending() { monitor.m_ended = true; }
    } const ending = {*self};
    self->Run();
    return nullptr;
}

void OsFileMonitor::Run()
{
    OsLogDebug("file>>> COsFileImpl::Monitor: %llu %s", COsThread::GetThreadId(), m_path.c_str());
    OsLogDebug("monitor>>> begin...<%s>", m_path.c_str());
    const char* failure = nullptr;
    while (!failure) {
        pollfd waits[] = {{m_wakeread.Get(), POLLIN, 0}, {m_watch.Get(), POLLIN, 0}};
        const int ready = poll(waits, std::size(waits), m_watch ? -1 : kMonitorLookMs);
        if (m_stopped || (ready > 0 && waits[0].revents)) {
            OsLogDebug("monitor>>> end...<%s>", m_path.c_str());
            return;
        }
        if (ready < 0 && errno != EINTR)
            failure = "poll";
        else if (ready > 0)
            failure = HandleChanges();
        else if (ready == 0)
            failure = Look();
    }
    if (m_stopped)
        return;
    OsLogError("monitor>>> %s failed...<%s>", failure, m_path.c_str());
    m_status = OS_STS_FILE_NOTFOUND;
    if (m_callback)
        m_callback(m_owner);
}

bool OsFileMonitor::Watch()
{
    if (!OsPathEnd(m_path.c_str()))
        return false;
    return inotify_add_watch(m_watch.Get(), m_path.c_str(), kMonitorWatched) >= 0 ||
           (errno == ENOSPC && LookInstead("watches"));
}

// Reports what has happened; a text when the watch can't go on.
const char* OsFileMonitor::HandleChanges()
{
    alignas(inotify_event) char records[17408];
    const ssize_t size = read(m_watch.Get(), records, sizeof(records));
    if (size < 0)
        return errno == EAGAIN || errno == EINTR ? nullptr : "read";
    if (access(m_path.c_str(), F_OK) != 0)
        return "_wstat";

    for (const char* next = records; next < records + size && !m_stopped;) {
        const auto* const record = reinterpret_cast<const inotify_event*>(next);
        next += sizeof(inotify_event) + record->len;
        // The watch belongs to the file, not to its name, under which somebody may have put a new one.
        if ((record->mask & IN_IGNORED) && !Watch())
            return "_wstat";
        const char* const name = record->len ? record->name : "";
        if (!IsWanted(name, true))
            continue;
        for (const auto& [change, event] : kMonitorChanges)
            if ((record->mask & change) && (m_events & event) && !m_stopped)
                Report(event, name);
    }
    return nullptr;
}

void OsFileMonitor::Report(uint32_t kind, const char* name)
{
    const std::lock_guard one(m_reporting);
    m_event = {};
    m_event.u32Event = kind;
    if (kind != OS_FILEMONITOR_START) {
        COsString::SStrCpy(m_event.szName, sizeof(m_event.szName), name);
        COsString::SStrCpy(m_event.szPath, sizeof(m_event.szPath), (m_path + "/" + name).c_str());
    }
    if (m_callback)
        m_callback(m_owner);
}

void OsFileMonitor::GetInfo(bool* starting, char* path, size_t size, EOSSTS* status, OsFileMonitorCallback* callback,
                            void** context, OsFileMonitorEvent* event) const
{
    if (starting)
        *starting = m_starting;
    if (path)
        COsString::SStrCpy(path, size, m_path.c_str());
    if (status)
        *status = m_status;
    if (callback)
        *callback = m_callback;
    if (context)
        *context = m_context;
    if (event)
        *event = m_event;
}

bool OsFileMonitor::SnapshotCompare(OsFileSnapshot** copy)
{
    if (m_filters.empty())
        return true;
    const std::lock_guard lock(m_snapshotmutex);
    bool changed = false;
    for (Snapshot& entry : m_snapshot)
        entry.seen = false;
    ForEachFile([&](const char* path) {
        if (!*path)
            OsLogError("empty filename...");
        const auto known =
            std::find_if(m_snapshot.begin(), m_snapshot.end(), [path](const Snapshot& entry) { return entry.path == path; });
        uint16_t checksum = 0;
        const bool read = MonitorChecksum(path, checksum);
        if (known == m_snapshot.end()) {
            if (read)
                m_snapshot.push_back({path, OS_FILESNAPSHOT_ADDED, checksum, true});
            changed |= read;
            return;
        }
        known->seen = true;
        const bool back = known->state == OS_FILESNAPSHOT_DELETED;
        known->state = back ? OS_FILESNAPSHOT_ADDED : OS_FILESNAPSHOT_UNCHANGED;
        if (read && checksum != std::exchange(known->checksum, checksum) && !back)
            known->state = OS_FILESNAPSHOT_CHANGED;
        changed |= known->state != OS_FILESNAPSHOT_UNCHANGED;
    });
    for (Snapshot& entry : m_snapshot)
        if (!entry.seen && entry.state != OS_FILESNAPSHOT_DELETED) {
            entry.state = OS_FILESNAPSHOT_DELETED;
            changed = true;
        }
    if (!copy)
        return changed;

    MonitorFreeSnapshot(*copy);
    for (const Snapshot& entry : m_snapshot) {
        auto* const item = static_cast<OsFileSnapshot*>(OsAlloc(sizeof(OsFileSnapshot)));
        if (!item) {
            OsLogSerious("OsMemNew filed...");
            return false;
        }
        COsString::SStrCpy(item->szPath, sizeof(item->szPath), entry.path.c_str());
        item->u32State = entry.state;
        item->u16Checksum = entry.checksum;
        item->u8Seen = entry.seen;
        *copy = item;
        copy = &item->pNext;
    }
    ForgetDeleted();
    return changed;
}

void OsFileMonitor::SnapshotForgetDeleted()
{
    const std::lock_guard lock(m_snapshotmutex);
    ForgetDeleted();
}

void OsFileMonitor::ForgetDeleted()
{
    std::erase_if(m_snapshot, [](const Snapshot& entry) { return entry.state == OS_FILESNAPSHOT_DELETED; });
}

// ---- COsFile ----

EOSSTS COsFile::MonitorStart(const char* label, const char* path, OsFileMonitorCallback callback, void* context,
                             uint32_t events)
{
    OS_FORWARD(m_posfileimpl, OS_STS_FAIL);
    return m_posfileimpl->MonitorStart(this, label, path, nullptr, callback, context, events);
}

EOSSTS COsFile::MonitorStart(const char* label, const char* folder, const char* filters, OsFileMonitorCallback callback,
                             void* context, uint32_t events)
{
    OS_FORWARD(m_posfileimpl, OS_STS_FAIL);
    const auto shown = [](const char* text) { return text ? text : "(null)"; };
    OsLogDebug("MonitorStart: name-<%s> folder-<%s> filter-<%s>", shown(label), shown(folder), shown(filters));
    return m_posfileimpl->MonitorStart(this, label, folder, filters ? filters : "", callback, context, events);
}

// Without filters the path is a file's.
EOSSTS COsFileImpl::MonitorStart(COsFile* owner, const char* label, const char* path, const char* filters,
                                 OsFileMonitorCallback callback, void* context, uint32_t events)
{
    if (m_monitor && m_monitor->IsEnded()) {
        m_monitor->Stop();
        m_monitor.reset();
    }
    if (m_monitor) {
        if (path && m_monitor->Path() == path) {
            OsLogDebug("Object is already in use (but this is okay in this instance)...<%s>", path);
            return OS_STS_SUCCESS;
        }
        OsLogSerious("Object is already in use...<%s> <%s>", m_monitor->Path().c_str(), path ? path : "(null)");
        return OS_STS_FAIL;
    }
    OsFileInfo info = {};
    const bool found = COsFile::GetFileInfo(path, &info) == OS_STS_SUCCESS;
    if (!found || (info.eosfiletype == OS_FILETYPE_FOLDER) != (filters != nullptr)) {
        OsLogError("File not found or not a %s...<%s> <%d>", filters ? "folder" : "file", path ? path : "(null)",
                   info.eosfiletype);
        return OS_STS_FILE_NOTFOUND;
    }

    const auto monitor = std::make_shared<OsFileMonitor>(owner, label, path, callback, context, events);
    if (filters)
        monitor->SetFilters(filters);
    m_monitor = monitor;  // the first call asks for its details
    const EOSSTS started = monitor->Start();
    if (started != OS_STS_SUCCESS && m_monitor == monitor)
        m_monitor.reset();
    return started;
}

void COsFile::MonitorStop()
{
    OS_FORWARD(m_posfileimpl, );
    if (!m_posfileimpl->m_monitor)
        return;
    OsLogDebug("file>>> COsFileImpl::MonitorStop: <%s>", m_posfileimpl->m_monitor->Path().c_str());
    if (m_posfileimpl->m_monitor->Stop())
        m_posfileimpl->m_monitor.reset();
}

EOSSTS COsFile::MonitorGetInfo(bool* starting, char* path, size_t size, EOSSTS* status, OsFileMonitorCallback* callback,
                               void** context, OsFileMonitorEvent* event)
{
    OS_FORWARD(m_posfileimpl, OS_STS_FAIL);
    const std::shared_ptr<OsFileMonitor> monitor = m_posfileimpl->m_monitor
                                                       ? m_posfileimpl->m_monitor
                                                       : std::make_shared<OsFileMonitor>(this, "", "", nullptr, nullptr, 0);
    monitor->GetInfo(starting, path, size, status, callback, context, event);
    return OS_STS_SUCCESS;
}

bool COsFile::SnapshotCompare(OsFileSnapshot** copy)
{
    OS_FORWARD(m_posfileimpl, false);
    return !m_posfileimpl->m_monitor || m_posfileimpl->m_monitor->SnapshotCompare(copy);
}

void COsFile::SnapshotClean(OsFileSnapshot** copy)
{
    OS_FORWARD(m_posfileimpl, );
    if (copy)
        MonitorFreeSnapshot(*copy);
    if (m_posfileimpl->m_monitor)
        m_posfileimpl->m_monitor->SnapshotForgetDeleted();
}
