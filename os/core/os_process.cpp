#define OS_UNIT "os_costhread"
#include "os/core/os_process.h"

#include <fcntl.h>
#include <sys/syscall.h>
#include <sys/wait.h>

#include <cerrno>
#include <cstdio>
#include <cstring>

#include "os/core/os_environment.h"

OsChildState OsLookAtChild(pid_t pid, int* status)
{
    const OsCancelOff whole;
    siginfo_t info{};
    if (waitid(P_PID, static_cast<id_t>(pid), &info, WNOHANG | WEXITED | WNOWAIT) != 0)
        return errno == ECHILD ? OsChildState::NotOurs : OsChildState::Failed;
    if (info.si_pid == 0)
        return OsChildState::Running;
    if (status)
        *status = info.si_code == CLD_EXITED ? (info.si_status & 0xff) << 8
                                             : info.si_status | (info.si_code == CLD_DUMPED ? 0x80 : 0);
    return OsChildState::Ended;
}

OsProcessFacts OsGetProcessFacts(unsigned long pid)
{
    const OsCancelOff whole;
    char text[2048];
    snprintf(text, sizeof text, "/proc/%lu/stat", pid);
    const OsDescriptor file(open(text, O_RDONLY | O_CLOEXEC));
    const ssize_t count = file ? read(file.Get(), text, sizeof text - 1) : 0;
    text[count > 0 ? count : 0] = '\0';

    // The fields follow the program's name, which may hold blanks and brackets itself.
    const char* const fields = strrchr(text, ')');
    char state = 0;
    long threads = 0;
    OsProcessFacts facts;
    if (!fields || sscanf(fields + 1, " %c %*d %*d %*d %*d %*d %*u %*u %*u %*u %*u %*u %*u %*d %*d %*d %*d %ld %*d %lld",
                          &state, &threads, &facts.starttime) != 3)
        return {};
    // A first thread that has ended looks the same as long as others run.
    facts.lives = (state != 'Z' && state != 'X') || threads > 1;
    return facts;
}

int OsStartProgram(pid_t& child, const char* const* arguments, const posix_spawn_file_actions_t* actions,
                   const posix_spawnattr_t* attributes)
{
    const OsEnvironmentLock lock;
    return posix_spawnp(&child, arguments[0], actions, attributes, const_cast<char* const*>(arguments), environ);
}

OsDescriptor OsWatchProcess(unsigned long pid)
{
    return OsDescriptor(static_cast<int>(syscall(SYS_pidfd_open, pid, 0)));
}
