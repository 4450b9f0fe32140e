#define OS_UNIT "os_costhread"
#include "os/core/os_childstate.h"

#include <sys/wait.h>

#include <cerrno>

#include "os/core/os_guards.h"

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
