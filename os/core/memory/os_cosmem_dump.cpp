#define OS_UNIT "os_cosmem"
// Reports for when memory runs out.

#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <string>

#include "os/config/os_coscfg.h"
#include "os/core/memory/os_cosmemimpl.h"
#include "os/core/os_costime.h"
#include "os/core/os_process.h"
#include "os/core/text/os_cosstring.h"
#include "os/files/os_cosfile.h"
#include "os/files/os_sharedpath.h"

namespace {

constexpr const char* kDumpTypeNames[] = {"undefined", "malloc",   "globalalloc", "virtual",
                                          "memorymap", "external", "dsm",         "last"};

// Writes the process's memory map into the open file.
int DumpRunPmap(int file)
{
    char pid[16];
    snprintf(pid, sizeof(pid), "%d", getpid());
    const char* const arguments[] = {"pmap", pid, nullptr};

    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_adddup2(&actions, file, STDOUT_FILENO);
    pid_t child = 0;
    const int error = OsStartProgram(child, arguments, &actions);
    posix_spawn_file_actions_destroy(&actions);
    while (!error && waitpid(child, nullptr, 0) < 0 && errno == EINTR) {
    }
    return error;
}

// Empty without a log folder.
std::string DumpPath(const char* file)
{
    const char* const folder = OsCfgSetting(OS_CFGTAG_LOGDIRECTORY);
    if (!*folder)
        return {};
    OsTimeRecord now{};
    COsTime::GetLocalTime(&now);
    char stamp[32];
    COsString::SStrPrintf(stamp, sizeof(stamp), "_%02d%02d%02d%03d", now.hour, now.minute, now.second, now.millisecond);

    std::string name = file && *file ? file : "ZorMem.txt";
    const size_t dot = name.rfind('.');
    name.insert(dot == std::string::npos ? name.size() : dot, stamp);
    char path[512] = {};
    COsFile::PathSet(path, sizeof(path), folder);
    COsFile::PathAppend(path, sizeof(path), name.c_str());
    return path;
}

}  // namespace

void COsMem::Dump(const void* a_pvMem)
{
    const OsCancelOff whole;
    OS_MEM_FORWARD();
    if (!OsLogIsDebug())
        return;
    OsLogDebug("mem>>> OsMemDump begin...");
    for (const COsMemImpl::Row& row : m_posmemimpl->Copy(a_pvMem)) {
        const OsMemInfo& info = row.info;
        OsLogDebug("mem>>> %04d %12s %p(%p) s:%llu o:%llu v:%u f:%p <%s>", row.slot, kDumpTypeNames[info.type], info.address,
                   info.address, static_cast<unsigned long long>(info.size), static_cast<unsigned long long>(info.offset),
                   static_cast<unsigned>(info.view),
                   reinterpret_cast<void*>(static_cast<intptr_t>(info.file < 0 ? 0 : info.file)), row.name);
    }
    OsLogDebug("mem>>> OsMemDump end...");
}

void COsMem::DumpSystem(const char* a_szFile)
{
    // The report itself allocates; when that fails too, it must not start another one.
    thread_local bool s_dumping = false;
    if (s_dumping)
        return;
    const OsCancelOff whole;
    s_dumping = true;
    struct Done {
        ~Done() { s_dumping = false; }
    } const done;

    try {
        const std::string path = DumpPath(a_szFile);
        if (path.empty()) {
            OsLogError("mem>>> error creating...<%s>", a_szFile ? a_szFile : "");
            return;
        }
        const OsOpenedFile file = OsPathOpen(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC);
        if (!file) {
            OsLogError("mem>>> error creating...<%s>", path.c_str());
            return;
        }
        file.HandOver();
        const int error = DumpRunPmap(file.Get());
        OsLogDebug("system: pmap %d > \"%s\" (%s)", getpid(), path.c_str(), strerror(error));
    } catch (const std::bad_alloc&) {
        OsLogError("mem>>> OsMemNew failed...<%s>", a_szFile ? a_szFile : "");
    }
}
