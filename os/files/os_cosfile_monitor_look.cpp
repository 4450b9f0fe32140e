#define OS_UNIT "os_cosfile"
// A monitor for which the system has no watch left: its thread compares what it sees with what it saw.

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>

#include <memory>
#include <string_view>

#include "os/core/os_habits.h"
#include "os/files/os_cosfilemonitor.h"
#include "os/files/os_sharedpath.h"

bool OsFileMonitor::LookInstead(const char* limit)
{
    OsLogError("no watch is left, so it looks every two seconds; raise fs.inotify.max_user_%s...<%s>", limit,
               m_path.c_str());
    m_watch.Reset();
    return See();
}

bool OsFileMonitor::See()
{
    m_seen.clear();
    struct stat status;
    const auto note = [&](const char* name) {
        m_seen[name] = {status.st_ino, status.st_size, status.st_mtim.tv_sec, status.st_mtim.tv_nsec};
    };
    if (m_filters.empty()) {
        if (OsPathStat(m_path.c_str(), &status) != 0)
            return false;
        note("");
        return true;
    }
    OsOpenedFile folder = OsPathOpen(m_path.c_str(), O_RDONLY | O_DIRECTORY);
    const std::unique_ptr<DIR, int (*)(DIR*)> list(folder ? fdopendir(folder.Get()) : nullptr, closedir);
    if (!list)
        return false;
    folder.descriptor.Release();
    while (const dirent* const entry = readdir(list.get())) {
        const std::string_view name = entry->d_name;
        if (name != "." && name != ".." && IsWanted(entry->d_name, true) &&
            fstatat(dirfd(list.get()), entry->d_name, &status, AT_SYMLINK_NOFOLLOW) == 0)
            note(entry->d_name);
    }
    return true;
}

// What was moved there counts as created and written.
const char* OsFileMonitor::Look()
{
    const std::map<std::string, Sight> former = std::move(m_seen);
    if (!See())
        return "_wstat";
    const auto report = [this](uint32_t event, const std::string& name) {
        if ((m_events & event) && !m_stopped)
            Report(event, name.c_str());
    };
    for (const auto& [name, sight] : former)
        if (!m_seen.contains(name))
            report(OS_FILEMONITOR_DELETED, name);
    for (const auto& [name, sight] : m_seen) {
        const auto known = former.find(name);
        const bool isnew = known == former.end() || known->second.inode != sight.inode;
        if (isnew && !m_filters.empty())
            report(OS_FILEMONITOR_CREATED, name);
        if (isnew || known->second != sight)
            report(OS_FILEMONITOR_WRITTEN, name);
    }
    return nullptr;
}
