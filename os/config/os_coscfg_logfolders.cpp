#define OS_UNIT "os_coscfg"
// Tidies the run folders ("log." and a time stamp) below the log root. A process marks its own by a lock on the file
// log.lock for as long as it lives; of the others only the newest groups stay.

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <string>
#include <vector>

#include <strings.h>

#include "os/config/os_coscfgimpl.h"
#include "os/core/log/os_coslogcollector.h"
#include "os/core/os_costime.h"
#include "os/core/os_habits.h"
#include "os/core/threads/os_costhread.h"
#include "os/files/os_cosfile.h"

namespace {

// Runs that began so close to the newest of their group belong to it.
constexpr int64_t kGroupSeconds = 1800;
// A run folder this young may belong to a process that hasn't locked it yet. Names tell whole minutes.
constexpr int64_t kStartingSeconds = 120;

struct LogFolder {
    std::string strPath;
    int64_t i64Time;
};

// "log.202512312359..." is a time in UTC.
int64_t LogFolderTime(const std::string& name)
{
    int year = 0, month = 0, day = 0, hour = 0, minute = 0;
    sscanf(name.c_str() + name.rfind('.') + 1, "%4d%2d%2d%2d%2d", &year, &month, &day, &hour, &minute);
    OsTimeRecord record{};
    record.year = static_cast<uint16_t>(year);
    record.month = static_cast<uint16_t>(month);
    record.day = static_cast<uint16_t>(day);
    record.hour = static_cast<uint16_t>(hour);
    record.minute = static_cast<uint16_t>(minute);
    time_t seconds = 0;
    return COsTime::ConvertSystemToTimet(&record, &seconds) == OS_STS_SUCCESS ? seconds : 0;
}

std::vector<LogFolder> LogFolders(const std::filesystem::path& root)
{
    // Not a directory_iterator: without memory that ends the program.
    std::vector<LogFolder> folders;
    OsFileInfo entry{};
    EOSSTS found = COsFile::FindFirst((root / "log.*").c_str(), &entry);
    for (; found == OS_STS_SUCCESS; found = COsFile::FindNext(&entry))
        if (entry.eosfiletype == OS_FILETYPE_FOLDER && !entry.u8Link)
            folders.push_back({entry.szPath, LogFolderTime(entry.szName)});
    COsFile::FindClose(&entry);
    return folders;
}

// How many of the folders, newest first, stay.
size_t LogFoldersToKeep(const std::vector<LogFolder>& folders, long groups)
{
    long group = 0;
    for (size_t index = 0, newest = 0; index < folders.size(); ++index) {
        if (folders[index].i64Time + kGroupSeconds >= folders[newest].i64Time)
            continue;
        if (++group >= groups)
            return index;
        newest = index;
    }
    return folders.size();
}

}  // namespace

void COsCfgImpl::ManageLogDirectories(const char* folder, COsThread* thread)
{
    auto stopped = [thread] { return thread && thread->GetCommand() != OS_THREADCMD_RUN; };
    auto isrun = [](const std::filesystem::path& path) { return path.filename().string().starts_with("log."); };
    std::filesystem::path run = folder && folder[0] ? folder : Get(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_LOGDIRECTORY);
    if (!isrun(run))
        run = run.parent_path();  // a library logs in a folder of its own inside the run's
    if (!isrun(run))
        return;

    MarkRunFolder(run);
    const long groups = strtol(Get(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_LOGBACKUP), nullptr, 0);
    if (groups == -1)
        return;
    std::filesystem::path root = run.parent_path();
    if (root.filename().string().find("log.") != std::string::npos)
        root = root.parent_path();

    const int64_t now = COsTime::GetTimeStamp();
    for (const LogFolder& old : LogFolders(root)) {
        if (stopped())
            return;
        if (now - old.i64Time >= kStartingSeconds && !COsFile::Exists((old.strPath + "/log.lock").c_str()))
            COsFile::DeleteFolderIfEmptyRecursive(old.strPath.c_str());
    }

    std::vector<LogFolder> folders = LogFolders(root);
    std::sort(folders.begin(), folders.end(),
              [](const LogFolder& first, const LogFolder& second) { return first.strPath > second.strPath; });
    for (size_t index = LogFoldersToKeep(folders, groups); index < folders.size(); ++index) {
        if (stopped())
            return;
        COsFile held;
        if (held.Open((folders[index].strPath + "/log.lock").c_str(), OS_FILEOPEN_EXISTING, OS_FILEACCESS_READWRITE,
                      OS_FILESHARE_EXCLUSIVE) == OS_STS_FILE_INUSE)
            continue;
        held.Close();
        COsFile::DeleteRun(folders[index].strPath.c_str());
    }
}

// The mark stays until the configuration goes. A folder that has one, ours or another process's, needs no second.
void COsCfgImpl::MarkRunFolder(const std::string& run)
{
    COsFile* lock = OsNew<COsFile>();
    if (lock && lock->Open((run + "/log.lock").c_str(), OS_FILEOPEN_TEMPORARY, OS_FILEACCESS_READWRITE,
                           OS_FILESHARE_EXCLUSIVE) == OS_STS_SUCCESS) {
        const std::lock_guard whole(m_mutexLogLocks);
        m_logLocks.push_back(lock);
    } else {
        OsDelete(lock);
    }
}

// Gives up the marks on run folders, and the folders themselves when nothing was written.
void COsCfgImpl::ReleaseLogLocks()
{
    const std::lock_guard whole(m_mutexLogLocks);
    for (COsFile* lock : m_logLocks) {
        char name[512] = "";
        lock->GetName(name, sizeof(name));
        OsDelete(lock);
        if (char* const slash = strrchr(name, '/')) {
            *slash = '\0';
            COsFile::DeleteFolderIfEmptyRecursive(name);
        }
    }
    m_logLocks.clear();
}

// Only the process at the top tidies, and none whose lines go to a collector.
void COsCfgImpl::StartManageLogDirectories()
{
    char port[32];
    long long pid = 0;
    if (COsLogCollector::SpawnLogCollectorDataGet(port, sizeof(port), &pid))
        return;
    char clean[16];
    COsCfg::GetEnv("ZOR_CLEANLOGFOLDERS", "1", sizeof(clean), clean);
    if (clean[0] != '1' || !s_blTopMostApplication || COsCfg::IsWia())
        return;
    memcpy(m_pvalues->m_szManagedLogDirectory, m_pvalues->m_szLogDirectory, sizeof(m_pvalues->m_szLogDirectory));
    m_pvalues->m_posthreadManageLogDirectories = OsNew<COsThread>();
    if (m_pvalues->m_posthreadManageLogDirectories)
        m_pvalues->m_posthreadManageLogDirectories->Start("managelogdirectories", ManageLogDirectoriesLaunchpad, this);
}

void COsCfgImpl::StopManageLogDirectories(bool wait)
{
    COsThread*& thread = m_pvalues->m_posthreadManageLogDirectories;
    while (thread && wait && thread->GetStatus() == 2)
        COsTime::Sleep(10, OS_UNIT, __LINE__);
    OsDelete(thread);
}

void* COsCfgImpl::ManageLogDirectoriesLaunchpad(void* thread)
{
    auto* const posthread = static_cast<COsThread*>(thread);
    auto* const cfg = static_cast<COsCfgImpl*>(posthread->GetArg());
    cfg->ManageLogDirectories(cfg->m_pvalues->m_szManagedLogDirectory, posthread);
    return nullptr;
}

void* ManageLogDirectoriesLaunchpad(void* thread)
{
    const std::string folder = static_cast<const char*>(static_cast<COsThread*>(thread)->GetArg());
    if (g_poscfg)
        g_poscfg->ManageLogDirectories(folder.c_str());
    return nullptr;
}
