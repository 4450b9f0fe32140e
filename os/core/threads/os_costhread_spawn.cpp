#define OS_UNIT "os_costhread"
// Starting programs: as a child of this process, with or without pipes, or detached from it.

#include <fcntl.h>
#include <linux/keyctl.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <climits>
#include <cstring>

#include "os/config/os_coscfg.h"
#include "os/core/os_costime.h"
#include "os/core/os_habits.h"
#include "os/core/os_process.h"
#include "os/core/os_user.h"
#include "os/core/threads/os_costhreadimpl.h"
#include "os/files/os_sharedpath.h"

static constexpr const char* kSpawnTerminal = "/usr/bin/gnome-terminal";
static constexpr size_t kSpawnArguments = 15;

// The null-terminated form that the system takes. It points into the texts.
static std::vector<char*> SpawnVector(std::vector<std::string>& texts)
{
    std::vector<char*> pointers;
    for (std::string& text : texts)
        pointers.push_back(text.data());
    pointers.push_back(nullptr);
    return pointers;
}

// A program that was installed without any rights gets them, but not from root for somebody else. Any other that can't be
// run is refused.
static bool SpawnIsExecutable(const std::string& path, const char* program, bool forother)
{
    struct stat info;
    if (stat(path.c_str(), &info) != 0) {
        OsLogError("Spawn: file not found...<%s> <%s>", path.c_str(), program);
        return false;
    }
    if (info.st_mode & 0555)
        return true;
    if (!forother && info.st_mode == S_IFREG &&
        OsPathChmod(path.c_str(), [](mode_t mode) { return mode ? mode : 0755; }) == 0)
        return true;
    OsLogError("Spawn: can't execute...<%s> <%s> 0%o", path.c_str(), program, info.st_mode);
    return false;
}

// The system lets the parent go on a moment before the new program has its command line; a search by name would miss it.
static bool SpawnAwaitCommandLine(pid_t pid)
{
    const std::string path = "/proc/" + std::to_string(pid) + "/cmdline";
    const auto limit = std::chrono::steady_clock::now() + std::chrono::seconds(1);
    do {
        char first;
        const OsDescriptor file(open(path.c_str(), O_RDONLY | O_CLOEXEC));
        if (!file || read(file.Get(), &first, 1) != 0 || !OsGetProcessFacts(static_cast<unsigned long>(pid)).lives)
            return true;
        usleep(100);
    } while (std::chrono::steady_clock::now() < limit);
    return false;
}

static void SpawnSetVariable(std::vector<std::string>& environment, const std::string& name, const std::string& value)
{
    std::erase_if(environment, [&](const std::string& entry) { return entry.starts_with(name + "="); });
    environment.push_back(name + "=" + value);
}

EOSSTS OsChildProcess::Spawn(int flags, const char* program, const std::vector<std::string>& arguments)
{
    const OsCancelOff whole;
    const OsVariables own = std::exchange(m_variables, {});
    const bool inherits = std::exchange(m_inherits, true);
    ReapLeft();
    if (ProcessId()) {
        OsLogError("Spawn: This object already has something spawned...");
        return OS_STS_FAIL;
    }
    m_lines.clear();
    m_exitcode = 0;

    const bool pipes = flags & OS_SPAWNFLAGS_STDIO;
    const bool detached = (flags & OS_SPAWNFLAGS_DETACH) && !pipes;
    const OsServedUser served = detached && flags & OS_SPAWNFLAGS_LOGGEDINUSER ? OsFindServedUser() : OsServedUser();
    if (!served.found)
        return OS_STS_FAIL;

    const bool interminal = flags & OS_SPAWNFLAGS_TERMINAL;
    const std::string path = interminal ? kSpawnTerminal : program;
    if (!SpawnIsExecutable(path, program, served.account.has_value()))
        return OS_STS_FAIL;

    std::vector<std::string> texts = {path};
    if (interminal) {
        texts.push_back("-x");
        texts.push_back((program[0] == '.' || program[0] == '/' ? "" : "./") + std::string(program));
    }
    for (const std::string& argument : arguments)
        if (texts.size() <= kSpawnArguments)
            texts.push_back(argument);

    // Only a copy changes: other threads, also those of the host program, may be reading the environment.
    std::vector<std::string> variables;
    if (inherits) {
        variables = OsCfgCopyEnvironment();
        for (const auto& [name, value] : OsCfgArgumentsForChild())
            SpawnSetVariable(variables, name, value);
    }
    if (served.account)
        for (const auto& [name, value] : OsUserVariables(served.name.c_str(), *served.account))
            SpawnSetVariable(variables, name, value);
    for (const auto& [name, value] : own)
        SpawnSetVariable(variables, name, value);
    const size_t folderlength = path.find_last_of('/');
    const bool searches = (flags & OS_SPAWNFLAGS_ALTSEARCH) && folderlength != std::string::npos;
    const std::string searchfolder = searches ? path.substr(0, folderlength) : "";
    if (searches)
        SpawnSetVariable(variables, "LD_LIBRARY_PATH", searchfolder);

    if (pipes && !OpenPipes()) {
        OsLogError("Spawn: pipe failed...<%s> <%s>", path.c_str(), program);
        return OS_STS_FAIL;
    }

    if (OsLogIsDebug()) {
        OsLogDebug("Spawn: a_lSpawnFlags...0x%08x", static_cast<unsigned int>(flags));
        OsLogDebug("Spawn: alt search......%s", searchfolder.c_str());
        OsLogDebugAt(OS_LOG_PROGRESS, "Spawn: a_szProgram.....%s", program);
        OsLogDebug("Spawn: a_szArg[0]......%s", path.c_str());
        for (size_t index = 1; index <= texts.size(); ++index)
            OsLogDebug("Spawn: aszArgs[%u]......%s", static_cast<unsigned int>(index),
                       index < texts.size() ? texts[index].c_str() : "--");
    }
    const std::vector<char*> argv = SpawnVector(texts);
    const std::vector<char*> envp = SpawnVector(variables);
    const EOSSTS status = detached ? SpawnDetached(served, path, argv.data(), envp.data())
                                   : SpawnOrdinary(path, argv.data(), envp.data(), pipes);
    if (status != OS_STS_SUCCESS)
        return status;
    if (!SpawnAwaitCommandLine(m_pid))
        OsLogError("Spawn: Timeout waiting for process to be created...<%s> <%s>", path.c_str(), program);
    OsLogDebug("Spawn: m_szProcPid.../proc/%llu", RecordedProcessId());
    m_starttime = OsGetProcessFacts(static_cast<unsigned long>(m_pid)).starttime;
    OsLogDebug("Spawn: <%s> <%s>, pid=%llu", path.c_str(), program, RecordedProcessId());
    return OS_STS_SUCCESS;
}

static bool SpawnPipe(OsDescriptor& readend, OsDescriptor& writeend, int flags)
{
    int ends[2];
    if (pipe2(ends, O_CLOEXEC | flags) != 0)
        return false;
    readend.Reset(ends[0]);
    writeend.Reset(ends[1]);
    // In a program without standard streams the ends may get their numbers, and overwrite each other in the child.
    for (OsDescriptor* end : {&readend, &writeend})
        if (end->Get() <= STDERR_FILENO)
            end->Reset(fcntl(end->Get(), F_DUPFD_CLOEXEC, STDERR_FILENO + 1));
    return readend && writeend;
}

bool OsChildProcess::OpenPipes()
{
    const std::lock_guard lock(m_pipes);
    return SpawnPipe(m_inputread, m_input, 0) && SpawnPipe(m_output, m_outputwrite, 0) &&
           SpawnPipe(m_cancel, m_cancelwrite, O_NONBLOCK);
}

EOSSTS OsChildProcess::SpawnOrdinary(const std::string& path, char* const* arguments, char* const* environment, bool pipes)
{
    posix_spawn_file_actions_t streams;
    posix_spawn_file_actions_init(&streams);
    if (pipes) {
        posix_spawn_file_actions_adddup2(&streams, m_inputread.Get(), STDIN_FILENO);
        posix_spawn_file_actions_adddup2(&streams, m_outputwrite.Get(), STDOUT_FILENO);
        posix_spawn_file_actions_adddup2(&streams, m_outputwrite.Get(), STDERR_FILENO);
    }
    pid_t pid = 0;
    const int error = posix_spawnp(&pid, path.c_str(), &streams, nullptr, arguments, environment);
    posix_spawn_file_actions_destroy(&streams);
    m_outputwrite.Reset();
    if (error != 0) {
        errno = error;
        OsLogError("posix_spawnp failed...<%s>", path.c_str());
        return OS_STS_FAIL;
    }
    m_pid = pid;
    return OS_STS_SUCCESS;
}

// ---- Detached programs ----

// Everything that the forked processes need. Between fork and exec they may call only what is safe in a signal handler:
// another thread may have held any lock at the moment of the fork. That goes for the locks of preloaded libraries too, which
// wrap the calls on descriptors and the exit, and for the lock of the list of threads, all of which the C library gives the
// new user: these calls go straight to the kernel.
struct SpawnDetachPlan {
    const char* path;
    char* const* arguments;
    char* const* environment;
    int report;  // where the forked processes tell how it went; the exec closes it
    bool changesuser = false;
    uid_t user = 0;
    std::string login;  // the same as a text
    gid_t group = 0;
    std::vector<gid_t> groups;
    std::vector<std::string> controlgroups;  // see COsThread::SpawnAddGroup
};

enum SpawnDetachStep : int { kDetachStarted, kDetachSession, kDetachFork, kDetachGroup, kDetachUser, kDetachExec };

struct SpawnDetachReport {
    SpawnDetachStep step;
    int error;
    pid_t pid;
};

static void SpawnDetachTell(const SpawnDetachPlan& plan, SpawnDetachStep step, pid_t pid = 0)
{
    const SpawnDetachReport report = {step, errno, pid};
    while (syscall(SYS_write, plan.report, &report, sizeof report) < 0 && errno == EINTR) {
    }
}

[[noreturn]] static void SpawnDetachExit(int status)
{
    for (;;)
        syscall(SYS_exit_group, status);
}

[[noreturn]] static void SpawnDetachFail(const SpawnDetachPlan& plan, SpawnDetachStep step)
{
    SpawnDetachTell(plan, step);
    SpawnDetachExit(1);
}

static bool SpawnDetachWrite(const char* path, std::string_view text)
{
    const long file = syscall(SYS_openat, AT_FDCWD, path, O_WRONLY | O_CLOEXEC);
    return file >= 0 && syscall(SYS_write, file, text.data(), text.size()) == static_cast<long>(text.size());
}

// The user may have his program load a library, which takes what is left of root's session: the folder, also when those
// above it are closed to him, the keys, the login that the system's audit goes by, and the control group, which tells who
// sits at the desk.
static bool SpawnDetachLeaveSession(const SpawnDetachPlan& plan)
{
    SpawnDetachWrite("/proc/self/loginuid", plan.login);
    for (const std::string& members : plan.controlgroups)
        if (SpawnDetachWrite(members.c_str(), "0"))
            break;
    if (syscall(SYS_chdir, "/") != 0)
        return false;
    // As root, whose quota no user can use up. A system that has no keys, or lets nobody use them, has none to take.
    return syscall(SYS_keyctl, KEYCTL_JOIN_SESSION_KEYRING, nullptr) >= 0 || errno == ENOSYS || errno == EPERM;
}

[[noreturn]] static void SpawnDetachProgram(const SpawnDetachPlan& plan)
{
    // The program shall learn how its own children end.
    signal(SIGCHLD, SIG_DFL);
    if (plan.changesuser) {
        if (syscall(SYS_setgroups, plan.groups.size(), plan.groups.data()) != 0 || syscall(SYS_setgid, plan.group) != 0)
            SpawnDetachFail(plan, kDetachGroup);
        if (!SpawnDetachLeaveSession(plan) || syscall(SYS_setuid, plan.user) != 0)
            SpawnDetachFail(plan, kDetachUser);
        // A keyring of his own, with his keys in it, as at his login. Where he has no room for it, root's new one stays.
        syscall(SYS_keyctl, KEYCTL_JOIN_SESSION_KEYRING, nullptr);
        syscall(SYS_keyctl, KEYCTL_LINK, KEY_SPEC_USER_KEYRING, KEY_SPEC_SESSION_KEYRING);
    }
    execve(plan.path, plan.arguments, plan.environment);
    SpawnDetachFail(plan, kDetachExec);
}

// All but the report. The program outlives this one, which may be a server with thousands of them.
static void SpawnDetachCloseDescriptors(const SpawnDetachPlan& plan)
{
    constexpr int kFirst = STDERR_FILENO + 1;
    if ((plan.report == kFirst || syscall(SYS_close_range, kFirst, plan.report - 1, 0) == 0) &&
        syscall(SYS_close_range, plan.report + 1, UINT_MAX, 0) == 0)
        return;
    constexpr int kDescriptors = 256;  // a kernel without that call
    for (int descriptor = kFirst; descriptor < kDescriptors; ++descriptor)
        if (descriptor != plan.report)
            syscall(SYS_close, descriptor);
}

[[noreturn]] static void SpawnDetachIntermediate(const SpawnDetachPlan& plan)
{
    SpawnDetachCloseDescriptors(plan);
    const long in = syscall(SYS_openat, AT_FDCWD, "/dev/null", O_RDONLY | O_CLOEXEC);
    const long out = syscall(SYS_openat, AT_FDCWD, "/dev/null", O_WRONLY | O_CLOEXEC);
    syscall(SYS_dup2, in, STDIN_FILENO);
    syscall(SYS_dup2, out, STDOUT_FILENO);
    syscall(SYS_dup2, out, STDERR_FILENO);
    signal(SIGCHLD, SIG_IGN);
    signal(SIGHUP, SIG_IGN);
    if (setsid() < 0)
        SpawnDetachTell(plan, kDetachSession);

    const pid_t pid = _Fork();
    if (pid < 0)
        SpawnDetachFail(plan, kDetachFork);
    if (pid == 0)
        SpawnDetachProgram(plan);
    SpawnDetachTell(plan, kDetachStarted, pid);
    SpawnDetachExit(0);
}

static void SpawnLogDetachFailure(const SpawnDetachReport& report, const char* path)
{
    errno = report.error;
    switch (report.step) {
    case kDetachGroup: OsLogError("Spawn: nope...<%s>", path); break;
    case kDetachUser: OsLogError("Spawn: nope nope...<%s>", path); break;
    case kDetachExec: OsLogError("Spawn: execve failed...<%s>", path); break;
    default: OsLogError("Spawn: fork failed...<%s>", path); break;
    }
}

static void SpawnWritePid(pid_t pid)
{
    const std::string path = OsCfgSetting(OS_CFGTAG_LOGDIRECTORY) + std::string("/spawnpid");
    if (const OsOpenedFile file = OsPathOpen(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_NOFOLLOW))
        dprintf(file.Get(), "%d", pid);
}

EOSSTS OsChildProcess::SpawnDetached(const OsServedUser& user, const std::string& path, char* const* arguments,
                                     char* const* environment)
{
    OsLogDebug("Spawn: detaching...");
    OsDescriptor reports;
    OsDescriptor reportend;
    if (!SpawnPipe(reports, reportend, 0)) {
        OsLogError("Spawn: pipe failed...<%s> <%s>", path.c_str(), path.c_str());
        return OS_STS_FAIL;
    }
    SpawnDetachPlan plan = {path.c_str(), arguments, environment, reportend.Get()};
    plan.controlgroups = std::exchange(m_groups, {});
    if (user.account) {
        plan.groups = OsFindUserGroups(user.name.c_str(), *user.account);
        plan.changesuser = true;
        plan.user = user.account->user;
        plan.login = std::to_string(plan.user);
        plan.group = user.account->group;
    }

    const pid_t intermediate = _Fork();
    if (intermediate < 0) {
        OsLogError("Spawn: fork failed...<%s>", path.c_str());
        return OS_STS_FAIL;
    }
    if (intermediate == 0)
        SpawnDetachIntermediate(plan);
    reportend.Reset();

    // The pipe ends when the program runs or has failed to. A control group may be frozen by its user: then it runs later.
    constexpr int kFrozenMs = 5000;
    EOSSTS status = OS_STS_FAIL;
    SpawnDetachReport report;
    for (;;) {
        pollfd news = {reports.Get(), POLLIN, 0};
        const int ready = poll(&news, 1, status == OS_STS_SUCCESS && !plan.controlgroups.empty() ? kFrozenMs : -1);
        if (ready == 0)
            break;
        const ssize_t count = ready < 0 ? ready : read(reports.Get(), &report, sizeof report);
        if (count < 0 && errno == EINTR)
            continue;
        if (count != sizeof report)
            break;
        if (report.step == kDetachSession) {
            OsLogError("Spawn: setsid failed...<%s>", path.c_str());
            continue;
        }
        if (report.step != kDetachStarted) {
            SpawnLogDetachFailure(report, path.c_str());
            m_pid = 0;
            status = OS_STS_FAIL;
            break;
        }
        m_pid = report.pid;
        SpawnWritePid(report.pid);
        status = OS_STS_SUCCESS;
    }
    while (waitpid(intermediate, nullptr, 0) < 0 && errno == EINTR) {
    }
    return status;
}
