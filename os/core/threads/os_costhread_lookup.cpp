#define OS_UNIT "os_costhread"
// Questions about other processes, answered from the folders of /proc.

#include <dirent.h>
#include <fcntl.h>
#include <signal.h>
#include <strings.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <string>
#include <vector>

#include "os/core/os_costime.h"
#include "os/core/os_guards.h"
#include "os/core/os_habits.h"
#include "os/core/os_process.h"
#include "os/core/os_user.h"
#include "os/core/threads/os_costhread.h"

static std::string LookupReadFile(const std::string& path, size_t limit)
{
    const OsCancelOff whole;
    const OsDescriptor file(open(path.c_str(), O_RDONLY | O_CLOEXEC));
    std::string text(limit, '\0');
    const ssize_t count = file ? read(file.Get(), text.data(), limit) : 0;
    text.resize(count > 0 ? static_cast<size_t>(count) : 0);
    return text;
}

bool COsThread::IsProcessRunning(unsigned long a_ulPid, bool a_blCountReaped, bool)
{
    const auto pid = static_cast<unsigned long long>(a_ulPid);
    int status = 0;
    switch (a_ulPid <= INT_MAX ? OsLookAtChild(static_cast<pid_t>(a_ulPid), &status) : OsChildState::NotOurs) {
    case OsChildState::Failed: OsLogError("waitpid failed...pid=%llu stat_loc=%d", pid, status); return false;
    case OsChildState::Ended: OsLogDebug("process has exited...pid=%llu stat_loc=%d", pid, status); return a_blCountReaped;
    case OsChildState::NotOurs:
    case OsChildState::Running: break;
    }
    if (OsGetProcessFacts(a_ulPid).lives)
        return true;
    OsLogDebug("process not found...%llu", pid);
    return false;
}

bool COsThread::KillProcess(unsigned long a_ulPid, int a_iMs, int a_iSignal)
{
    constexpr int kLookMs = 100;
    // 0 and what would be negative mean groups of processes, ourselves included.
    if (a_ulPid == 0 || a_ulPid > INT_MAX || kill(static_cast<pid_t>(a_ulPid), a_iSignal) != 0)
        return false;
    for (int waited = 0; IsProcessRunning(a_ulPid); waited += kLookMs) {
        if (waited >= a_iMs)
            return false;
        COsTime::Sleep(kLookMs, OS_UNIT, __LINE__);
    }
    return true;
}

static bool LookupIsTraced()
{
    constexpr int kFindProcess = 0x8000;
    return OsLogIsDebug() && (g_poslog->GetDebugLevel() & kFindProcess);
}
#define LookupTrace(...)                        \
    do {                                        \
        if (LookupIsTraced())                   \
            OsLogAt(OS_LOG_DEBUG, __VA_ARGS__); \
    } while (0)

static std::string LookupBaseName(const std::string& path)
{
    return path.substr(path.find_last_of('/') + 1);
}

// A user's name, or a number as text.
static bool LookupUser(const char* name, uid_t& user)
{
    if (const std::optional<OsUserAccount> account = OsFindUserAccount(name)) {
        user = account->user;
        return true;
    }
    char* end = nullptr;
    user = static_cast<uid_t>(strtoul(name, &end, 10));
    return end != name && !*end;
}

static std::vector<std::string> LookupSplitNames(const char* names)
{
    constexpr size_t kNames = 4;
    std::vector<std::string> list;
    for (const char* begin = names; begin && list.size() < kNames;) {
        const char* const end = strchr(begin, '|');
        list.emplace_back(begin, end ? static_cast<size_t>(end - begin) : strlen(begin));
        begin = end ? end + 1 : nullptr;
    }
    return list;
}

EOSSTS COsThread::FindProcessByName(const char* a_szNames, bool a_blUnused, unsigned long* a_pulPids, int a_iMaxPids,
                                    const char* a_szUser, bool a_blIgnoreSelf, EOSSTS a_eosstsNotFound)
{
    constexpr size_t kCommandLine = 511;
    LookupTrace("FindProcessByName>>> args <%s> %d %p %d <%s> %d %d", a_szNames ? a_szNames : "", a_blUnused,
                static_cast<void*>(a_pulPids), a_iMaxPids, a_szUser ? a_szUser : "", a_blIgnoreSelf, a_eosstsNotFound);
    if (!a_szNames || !a_szNames[0]) {
        OsLogSerious("a_szName is null...");
        return OS_STS_FAIL;
    }
    const int room = a_pulPids ? a_iMaxPids : 0;
    for (int index = 0; index < room; ++index)
        a_pulPids[index] = 0;
    const std::vector<std::string> names = LookupSplitNames(a_szNames);
    const bool ispath = strpbrk(a_szNames, "/\\") != nullptr;
    for (size_t index = 0; index < names.size(); ++index)
        LookupTrace("basename[%d] <%s>", static_cast<int>(index), names[index].c_str());

    uid_t user = 0;
    const bool isforuser = a_szUser && a_szUser[0];
    if (isforuser && !LookupUser(a_szUser, user))
        return a_eosstsNotFound;
    const OsCancelOff whole;
    const std::unique_ptr<DIR, int (*)(DIR*)> processes(opendir("/proc"), closedir);
    if (!processes) {
        OsLogSerious("popen failed...");
        return OS_STS_FAIL;
    }

    LookupTrace("process cmd <%s>", "/proc");
    int found = 0;
    while (const dirent* const entry = readdir(processes.get())) {
        char* end = nullptr;
        const unsigned long pid = strtoul(entry->d_name, &end, 10);
        if (!pid || *end)
            continue;
        const auto ullpid = static_cast<unsigned long long>(pid);
        const std::string folder = std::string("/proc/") + entry->d_name;
        LookupTrace("checking process id <%llu>", ullpid);
        if (a_blIgnoreSelf && pid == GetProcessId()) {
            LookupTrace("ignoring self");
            continue;
        }
        // The folder belongs to the process's effective user.
        struct stat info;
        if (isforuser && (stat(folder.c_str(), &info) != 0 || info.st_uid != user))
            continue;
        errno = 0;
        std::string program = LookupReadFile(folder + "/cmdline", kCommandLine).c_str();
        if (program.empty()) {
            if (const int error = errno)
                LookupTrace("unable to get path <%llu> <%d>", ullpid, error);
            else
                LookupTrace("command line was empty <%llu>", ullpid);
            continue;
        }
        LookupTrace("process path <%s>", program.c_str());
        if (!ispath) {
            LookupTrace("ignoring path, so strip path <%s>", program.c_str());
            program = LookupBaseName(program);
        }
        for (const std::string& name : names) {
            LookupTrace("checking <%s>", name.c_str());
            if (name.empty() || strcasecmp(name.c_str(), program.c_str()) != 0)
                continue;
            LookupTrace("found <%llu> <%s>", ullpid, program.c_str());
            if (found < room)
                a_pulPids[found] = pid;
            ++found;
            break;
        }
    }
    return found ? OS_STS_SUCCESS : a_eosstsNotFound;
}

#undef LookupTrace

long long COsThread::GetProcessStartTime(unsigned long a_ulPid, long long* a_pllUnused)
{
    if (a_pllUnused)
        *a_pllUnused = 0;
    const long long ticks = OsGetProcessFacts(a_ulPid ? a_ulPid : static_cast<unsigned long>(GetProcessId())).starttime;
    const std::string system = LookupReadFile("/proc/stat", 1 << 20);
    const size_t boot = system.find("\nbtime ");
    if (ticks == 0 || boot == std::string::npos)
        return 0;
    return strtoll(system.c_str() + boot + 7, nullptr, 10) + ticks / sysconf(_SC_CLK_TCK);
}
