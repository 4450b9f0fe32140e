#define OS_UNIT "vel_cdesktopmode"

#include "apps/velmond/vel_cdesktopmode.h"

#include <poll.h>
#include <signal.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <optional>

#include "apps/velmond/vel_cconsolemode.h"
#include "apps/velmond/vel_cprojectinstaller.h"
#include "apps/velmond/vel_cvelmond.h"
#include "apps/velmond/vel_display.h"
#include "apps/velmond/vel_services.h"
#include "os/config/os_coscfg_ask.h"
#include "os/core/os_habits.h"
#include "os/core/os_user.h"

namespace {

constexpr int kDesktopPatienceSeconds = 10;

int s_desktopSignalled = -1;  // see SignalDescriptor
std::atomic<int> s_desktopSignal;
std::atomic<bool> s_desktopRuns;

void DesktopOnSignal(int signal)
{
    const int error = errno;
    s_desktopSignal = signal;
    eventfd_write(s_desktopSignalled, 1);
    errno = error;
}

bool DesktopIsAdmitted(std::string& other)
{
    char unchecked[512] = "";
    COsCfg::GetEnv("ZOR_DISABLEDESKTOPCHECK", "", sizeof unchecked, unchecked);
    return *unchecked || CBackgroundProcess::IsActiveUser(other);
}

}  // namespace

// A handler, because ignored signals would stay ignored in the programs that buttons start.
void CDesktopMode::CatchSignals()
{
    s_desktopSignalled = eventfd(0, EFD_CLOEXEC);
    struct sigaction action{};
    action.sa_handler = DesktopOnSignal;
    action.sa_flags = SA_RESTART;
    for (const int signal : {SIGHUP, SIGINT, SIGTERM})
        sigaction(signal, &action, nullptr);
    // Where it is ignored, every child seems to end well.
    signal(SIGCHLD, SIG_DFL);
    // The application that started us may have blocked them.
    sigset_t none;
    sigemptyset(&none);
    pthread_sigmask(SIG_SETMASK, &none, nullptr);
}

int CDesktopMode::SignalDescriptor()
{
    return s_desktopRuns ? s_desktopSignalled : -1;
}

bool CDesktopMode::AwaitSignal(int ms)
{
    pollfd signalled = {s_desktopSignalled, POLLIN, 0};
    int ready;
    while ((ready = poll(&signalled, 1, ms)) < 0 && errno == EINTR) {
    }
    return ready > 0;
}

void CDesktopMode::GoHome()
{
    const std::optional<OsUserAccount> account = OsFindUserAccount(CVelmond::GetUsername());
    if ((!account || chdir(account->home.c_str()) != 0) && chdir("/") != 0)
        OsLogError("chdir failed...%d", errno);
}

int CDesktopMode::Run(EINTERFACELOADTYPE type)
{
    const char* const user = CVelmond::GetUsername();
    s_desktopRuns = true;
    std::string other;
    const bool admitted = DesktopIsAdmitted(other);
    if (AwaitSignal(0))
        return kAppSuccess;
    if (!admitted) {
        OsLogError("Cannot run desktop mode for: %s (%s)", user,
                   other.empty() ? "not logged in" : (other + " is logged in, too").c_str());
        return kAppUnsupported;
    }
    std::unique_ptr<VelInstance> instance = VelClaimInstance();
    if (!instance) {
        OsLogDebug("Desktop mode already running for: %s", user);
        return kAppSuccess;
    }
    CBackgroundProcess& worker = *CVelmond::GetBackgroundProcess();
    worker.SetInstanceEvent(std::move(instance));
    if (type == VEL_LOADTYPE_DESKTOP && !Stop(/*all=*/false, kDesktopPatienceSeconds))
        OsLogError("***Unable to stop other Desktops");

    CVelmond::LookAtSessionFirst();
    GoHome();
    VelForgetStrangersDisplay();
    OsLogDebug("start desktop for: %s", user);
    if (const int result = worker.Start(type))
        return result;
    OsLogDebug("desktop started - wait for it to end");
    AwaitSignal(-1);
    OsLogDebug("signal from wait: %d", s_desktopSignal.load());
    OsLogDebug("desktop ended");
    // A library that hangs, or waits for a lock that somebody keeps, ends with the process.
    if (!CConsoleMode::StopWorker(worker, kDesktopPatienceSeconds * 1000)) {
        OsLogError("***the worker doesn't end, so end without it");
        _exit(kAppSuccess);
    }
    return kAppSuccess;
}

int CDesktopMode::DesktopRunning(bool log)
{
    const std::vector<pid_t> services = VelFindServices();
    const int pid = services.empty() ? 0 : services.front();
    if (log && pid)
        OsLogDebug("Found another one running: %d", pid);
    return pid;
}

bool CDesktopMode::Stop(bool all, int seconds)
{
    using Clock = std::chrono::steady_clock;
    constexpr int kLookMs = 100;
    int seen = DesktopRunning(true);
    if (!seen) {
        OsLogDebug("nothing is running");
        return true;
    }
    OsLogDebug("%s", all ? "stop all desktops" : "stop all other desktops, but not us");
    const auto ask = [all] {
        if (CInterProcess::Send(VEL_IPCMODE_DESKTOP, all ? VEL_IPCDESTINATION_ALL : VEL_IPCDESTINATION_ALLBUTUS,
                                VEL_IPCACTION_STOP, CVelmond::GetUsername()))
            return;
        // The disk is full, or somebody keeps the file locked, as anybody can.
        OsLogError("unable to issue stop command to desktops");
        for (const pid_t pid : VelFindServices())
            kill(pid, SIGTERM);
    };
    ask();

    const Clock::time_point begin = Clock::now();
    for (long told = 0; const int pid = DesktopRunning(false); COsTime::Sleep(kLookMs, OS_UNIT, __LINE__)) {
        if (pid != std::exchange(seen, pid))
            OsLogDebug("Found another one running: %d", pid);
        const long waited = std::chrono::duration_cast<std::chrono::seconds>(Clock::now() - begin).count();
        if (waited >= std::max(seconds, kDesktopPatienceSeconds)) {
            OsLogDebug("waited too long, so kill any remaining");
            if (StopViaKill())
                break;
            OsLogError("waited too long, so give up");
            return false;
        }
        if (waited > std::exchange(told, waited)) {
            OsLogDebug("waiting: %d", pid);
            ask();  // one that was just starting has heard nothing
        }
    }
    OsLogDebug("all others are stopped");
    return true;
}

// Only those that are there: anybody can start one after the other, for ever.
bool CDesktopMode::StopViaKill()
{
    constexpr int kEndMs = 5000;
    const std::vector<pid_t> services = VelFindServices();
    for (const pid_t pid : services) {
        OsLogDebug("Killing process: %d", pid);
        kill(pid, SIGKILL);
    }
    bool killed = true;
    for (const pid_t pid : services) {
        const auto process = static_cast<unsigned long>(pid);
        if (!COsThread::KillProcess(process, kEndMs, /*signal=*/0) && COsThread::IsProcessRunning(process)) {
            OsLogError("Couldn't kill process %d", pid);
            killed = false;
        }
    }
    OsLogDebug("all desktop processes killed: %d", killed);
    return killed;
}
