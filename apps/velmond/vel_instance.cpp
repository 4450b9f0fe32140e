#define OS_UNIT "vel_instance"

#include "apps/velmond/vel_instance.h"

#include <fcntl.h>
#include <grp.h>
#include <linux/close_range.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <climits>
#include <filesystem>

#include "apps/velmond/vel_cdesktopmode.h"
#include "apps/velmond/vel_cinterprocess.h"
#include "apps/velmond/vel_cprojectinstaller.h"
#include "apps/velmond/vel_cvelmond.h"
#include "apps/velmond/vel_display.h"
#include "os/config/os_coscfg_ask.h"
#include "os/core/os_habits.h"
#include "os/core/os_user.h"
#include "os/files/os_cosfile.h"

bool VelBecomeUser(char* const* arguments)
{
    constexpr unsigned kFirst = STDERR_FILENO + 1;
    const OsServedUser served = OsFindServedUser();
    if (!served.found || !served.account)
        return served.found;
    const std::vector<gid_t> groups = OsFindUserGroups(served.name.c_str(), *served.account);
    std::error_code error;
    const std::string program = std::filesystem::read_symlink("/proc/self/exe", error);
    if (setgroups(groups.size(), groups.data()) != 0 || setgid(served.account->group) != 0 ||
        setuid(served.account->user) != 0)
        return false;
    for (const auto& [name, value] : OsUserVariables(served.name.c_str(), *served.account))
        COsCfg::SetEnv(name.c_str(), value.c_str());
    syscall(SYS_close_range, kFirst, UINT_MAX, CLOSE_RANGE_CLOEXEC);
    execv(program.c_str(), arguments);
    return false;
}

namespace {

// One byte of the file, for as long as the process lives.
struct flock InstanceLock()
{
    struct flock range = {};
    range.l_type = F_WRLCK;
    range.l_whence = SEEK_SET;
    range.l_len = 1;
    return range;
}

bool InstanceTakeLock(int file)
{
    struct flock range = InstanceLock();
    return fcntl(file, F_SETLK, &range) == 0;
}

// The process that is this user's instance, or 0.
pid_t InstanceHolder(int file)
{
    struct flock range = InstanceLock();
    return fcntl(file, F_GETLK, &range) == 0 && range.l_type != F_UNLCK ? range.l_pid : 0;
}

// Whether the other one has ended, for us.
bool InstanceGivesWay(int file)
{
    constexpr int kLookMs = 50;
    constexpr int kAskMs = 1000;  // again and again: while it starts, it hears nothing
    constexpr int kPatienceMs = 20000;
    if (!VelHasDisplay(getpid()))
        return false;
    for (int waited = 0; waited < kPatienceMs; waited += kLookMs) {
        const pid_t other = InstanceHolder(file);
        if (!other)
            return true;
        if (VelHasDisplay(other))
            return false;
        if (waited % kAskMs == 0) {
            OsLogDebug("the other instance has no display, so take its place");
            CInterProcess::Send(VEL_IPCMODE_DESKTOP, VEL_IPCDESTINATION_SPECIFICUSER, VEL_IPCACTION_STOP,
                                CVelmond::GetUsername());
        }
        if (CDesktopMode::AwaitSignal(kLookMs))
            return false;
    }
    OsLogError("the other instance doesn't end");
    return false;
}

}  // namespace

std::unique_ptr<VelInstance> VelClaimInstance()
{
    const std::string name =
        CProjectInstaller::GetScannerServiceName() + "#singleinstance" + OsUserFileName(CVelmond::GetUsername());
    const std::string folder = OsCfgPath(OS_PATH_WRITEABLE_FOLDER_VELMOND);
    COsFile::Create(folder.c_str());
    auto instance = std::make_unique<VelInstance>();
    instance->lock = OsPathOpenPrivate((folder + "/" + name + ".lock").c_str(), O_RDWR | O_CREAT);
    const int file = instance->lock.Get();
    bool locked = instance->lock && InstanceTakeLock(file);
    if (instance->lock && !locked && (errno == EAGAIN || errno == EACCES)) {
        locked = InstanceGivesWay(file) && InstanceTakeLock(file);
        if (!locked)
            return nullptr;
    }
    // Who has the lock makes the event anew: the old one may have outlived a restart, after which others have its numbers.
    if (!locked) {
        OsLogError("no lock, so ask the event...%d <%s>", errno, name.c_str());
        if (instance->event.EventOpen(name.c_str(), /*a_blReportMissing=*/false) == OS_STS_SUCCESS)
            return nullptr;
    }
    if (const EOSSTS status =
            instance->event.EventCreate(name.c_str(), nullptr, /*a_blFresh=*/locked, /*a_blReportMissing=*/false))
        OsLogError("EventCreate failed...%d", status);
    return instance;
}
