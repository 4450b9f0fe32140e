#define OS_UNIT "vel_services"

#include "apps/velmond/vel_services.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <optional>
#include <sstream>

#include "os/config/os_coscfg.h"
#include "os/config/os_coscfg_ask.h"
#include "os/config/os_coscfg_text.h"
#include "os/core/os_guards.h"
#include "os/core/os_habits.h"
#include "os/core/os_user.h"
#include "os/core/threads/os_costhread.h"

namespace {

constexpr char kServiceHandedOver[] = "ZOR_FORMERSERVICE";  // and the user's number; the group comes first
constexpr char kServiceSeparator = '\x1f';
constexpr char kServiceLog[] = "ZOR_OSSERVICESARGUMENTS";  // that of the application that had started it

// What /proc/PROCESS/NAME holds: texts that each end with a zero byte.
std::vector<std::string> ServiceTexts(const std::string& process, const char* name)
{
    std::ifstream file("/proc/" + process + "/" + name, std::ios::binary);
    std::vector<std::string> texts;
    for (std::string text; std::getline(file, text, '\0');)
        texts.push_back(text);
    return texts;
}

// The program that it runs; empty where only root would see it, and when it has ended.
std::string ServiceProgram(const std::string& process)
{
    std::error_code error;
    return std::filesystem::read_symlink("/proc/" + process + "/exe", error).string();
}

// A program that was replaced has a word behind its path.
bool ServiceIsInstalledAs(const std::string& program)
{
    std::error_code error;
    return program.starts_with(
        std::filesystem::weakly_canonical(OsCfgPath(OS_PATH_READABLE_FILE_VELMONDEXE), error).string());
}

// Anybody can give another program our name. Whose program can't be seen counts.
bool ServiceIsOurs(pid_t process)
{
    const std::string program = ServiceProgram(std::to_string(process));
    return program.empty() || ServiceIsInstalledAs(program);
}

// Those of a container, and of the computer on which we are installed into a system's image, have another "/". Only root
// sees it of a stranger's process: for others it counts.
bool ServiceIsOfThisSystem(pid_t process)
{
    struct stat ours, its;
    return stat(("/proc/" + std::to_string(process) + "/root").c_str(), &its) != 0 || stat("/", &ours) != 0 ||
           (its.st_dev == ours.st_dev && its.st_ino == ours.st_ino);
}

// The folder of a process may be root's while the process isn't. The first line holds a name that the process has chosen.
// Nothing when it has ended.
std::optional<uid_t> ServiceUser(const std::string& process)
{
    constexpr std::string_view kUser = "Uid:";
    std::ifstream status("/proc/" + process + "/status");
    for (std::string line; std::getline(status, line);)
        if (line.starts_with(kUser))
            return static_cast<uid_t>(strtoul(line.c_str() + kUser.size(), nullptr, 10));
    return std::nullopt;
}

std::string ServiceGroup(const std::string& process)
{
    std::ifstream groups("/proc/" + process + "/cgroup");
    for (std::string group; std::getline(groups, group);)
        if (group.starts_with("0::"))
            return "/sys/fs/cgroup" + group.substr(3) + "/cgroup.procs";
    return "";
}

}  // namespace

bool VelIsService(const std::vector<std::string>& arguments)
{
    return std::ranges::any_of(arguments, [](const std::string& argument) { return OsCfgIsSame(argument, "-d"); });
}

std::vector<pid_t> VelFindServices()
{
    // A terminal server has one for each of its users, and anybody can give any number of processes our name.
    std::vector<unsigned long> found(256);
    EOSSTS status;
    while ((status = COsThread::FindProcessByName(OsCfgPath(OS_PATH_READABLE_FILE_VELMONDEXE).c_str(), false, found.data(),
                                                  static_cast<int>(found.size()), nullptr, /*a_blIgnoreSelf=*/true,
                                                  OS_STS_ENDOFLIST)) == OS_STS_SUCCESS &&
           found.back())
        found.resize(2 * found.size());
    if (status != OS_STS_SUCCESS && status != OS_STS_ENDOFLIST)
        OsLogError("unable to get process list: %d", status);
    std::vector<pid_t> services;
    for (const unsigned long process : found) {
        const auto pid = static_cast<pid_t>(process);
        if (pid && VelIsService(ServiceTexts(std::to_string(pid), "cmdline")) && ServiceIsOurs(pid) &&
            ServiceIsOfThisSystem(pid))
            services.push_back(pid);
    }
    return services;
}

std::vector<std::string> VelVariablesOf(pid_t process)
{
    return ServiceTexts(std::to_string(process), "environ");
}

void VelFormerServices::Note()
{
    for (const pid_t pid : VelFindServices()) {
        // A folder that is held open never becomes that of a stranger's process which gets the same number. But its process
        // may start a program that the system lets become somebody else, with the same variables: the program comes last.
        const OsDescriptor folder(open(("/proc/" + std::to_string(pid)).c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
        const std::string process = "self/fd/" + std::to_string(folder.Get());
        const std::optional<uid_t> user = ServiceUser(process);
        Former former = {ServiceTexts(process, "environ"), ServiceGroup(process)};
        if (user && (geteuid() == 0 || geteuid() == *user) &&  // whom we can start it for
            ServiceIsInstalledAs(ServiceProgram(process)))
            m_former.try_emplace(*user, std::move(former));
    }
}

bool VelFormerServices::Restore()
{
    const std::string program = OsCfgPath(OS_PATH_READABLE_FILE_VELMONDEXE);
    bool restored = false;
    for (const auto& [user, former] : m_former) {
        if (user == 0)
            continue;
        const std::string name = OsFindUserName(user);
        if (name.empty()) {
            OsLogError("no account found of the user whose service was stopped, so it isn't started again...%u", user);
            m_complete = false;
            continue;
        }
        OsLogDebug("start again for: %s", name.c_str());
        COsThread service;
        service.SpawnClearEnv();
        for (const std::string& variable : former.variables)
            if (const size_t end = variable.find('='); end != std::string::npos && !variable.starts_with(kServiceLog))
                service.SpawnSetEnv(variable.substr(0, end).c_str(), variable.c_str() + end + 1);
        service.SpawnSetEnv("ZOR_DISABLEDESKTOPCHECK", "1");
        // Else it would count as a part of the administrator's session, which systemd may clear when he logs out. The group
        // of the former service is gone with it where its desktop had made one for it alone: then it joins the user's
        // systemd, or that of the computer.
        const std::string id = std::to_string(user);
        for (const std::string& group :
             {former.group,
              "/sys/fs/cgroup/user.slice/user-" + id + ".slice/user@" + id + ".service/init.scope/cgroup.procs",
              std::string("/sys/fs/cgroup/init.scope/cgroup.procs")})
            service.SpawnAddGroup(group.c_str());
        const OsWorkingFor him(name.c_str());
        if (service.Spawn(OS_SPAWNFLAGS_DETACH | OS_SPAWNFLAGS_LOGGEDINUSER, program.c_str(), program.c_str(), "-d",
                          nullptr) != OS_STS_SUCCESS) {
            m_complete = false;
            continue;
        }
        restored = true;
    }
    return restored && !m_former.contains(0);
}

void VelFormerServices::HandOver(COsThread& child) const
{
    constexpr size_t kMost = 64 * 1024;  // of a user's; the system starts no program with a variable of 128 KiB
    for (const auto& [user, former] : m_former) {
        std::string text = former.group;
        for (const std::string& variable : former.variables)
            if (text.size() + variable.size() < kMost)
                text += kServiceSeparator + variable;
        child.SpawnSetEnv((kServiceHandedOver + std::to_string(user)).c_str(), text.c_str());
    }
}

void VelFormerServices::TakeOver()
{
    for (const std::string& entry : OsCfgCopyEnvironment()) {
        if (!entry.starts_with(kServiceHandedOver))
            continue;
        std::istringstream texts(entry.substr(strlen(kServiceHandedOver)));
        uid_t user = 0;
        Former former;
        texts >> user;
        texts.ignore();  // the equals sign
        std::getline(texts, former.group, kServiceSeparator);
        for (std::string variable; std::getline(texts, variable, kServiceSeparator);)
            former.variables.push_back(variable);
        m_former.try_emplace(user, former);
    }
    OsCfgEnvRemove(kServiceHandedOver);  // what we start is one user's, and no business of another
}
