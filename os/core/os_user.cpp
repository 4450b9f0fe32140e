#define OS_UNIT "os_user"
#include "os/core/os_user.h"

#include <grp.h>
#include <pwd.h>
#include <sys/fsuid.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "os/config/os_coscfg.h"
#include "os/core/os_habits.h"

static thread_local const char* t_userWorkedFor = nullptr;

std::optional<OsUserAccount> OsFindUserAccount(const char* name)
{
    char texts[16384];
    passwd entry{};
    passwd* found = nullptr;
    if (!name || !*name || getpwnam_r(name, &entry, texts, sizeof texts, &found) != 0 || !found)
        return std::nullopt;
    return OsUserAccount{found->pw_uid, found->pw_gid, found->pw_dir};
}

std::string OsFindUserName(uid_t user)
{
    char texts[16384];
    passwd entry{};
    passwd* found = nullptr;
    return getpwuid_r(user, &entry, texts, sizeof texts, &found) == 0 && found ? found->pw_name : "";
}

std::string OsUserFileName(std::string name)
{
    std::ranges::replace_if(name, [](char c) { return c == '\\' || c == '/'; }, '-');
    return name;
}

std::vector<gid_t> OsFindUserGroups(const char* name, const OsUserAccount& account)
{
    int count = 64;
    std::vector<gid_t> groups(static_cast<size_t>(count));
    while (getgrouplist(name, account.group, groups.data(), &count) < 0)
        groups.resize(static_cast<size_t>(count));
    groups.resize(static_cast<size_t>(count));
    return groups;
}

OsVariables OsUserVariables(const char* name, const OsUserAccount& account)
{
    OsVariables variables = {{"HOME", account.home}, {"USER", name}, {"LOGNAME", name}};
    const std::string runtime = "/run/user/" + std::to_string(account.user);
    if (access(runtime.c_str(), F_OK) == 0)
        variables.emplace_back("XDG_RUNTIME_DIR", runtime);
    if (access((runtime + "/bus").c_str(), F_OK) == 0)
        variables.emplace_back("DBUS_SESSION_BUS_ADDRESS", "unix:path=" + runtime + "/bus");
    return variables;
}

// Whom a root process works for.
static const char* UserWorkedFor()
{
    return t_userWorkedFor ? t_userWorkedFor : COsCfg::GetUsername();
}

static std::optional<OsUserAccount> UserOfRoot()
{
    return geteuid() == 0 ? OsFindUserAccount(UserWorkedFor()) : std::nullopt;
}

OsServedUser OsFindServedUser()
{
    if (getuid() != 0 && geteuid() != 0)
        return {};
    OsServedUser served = {UserWorkedFor(), std::nullopt};
    served.account = OsFindUserAccount(served.name.c_str());
    served.found = served.name.empty() || served.account;
    if (served.account && served.account->user == 0)
        served.account.reset();
    if (!served.found)
        OsLogError("no account found of the user whom this is for, so do nothing for him...<%s>", served.name.c_str());
    return served;
}

bool OsIsOwnAccount(uid_t user)
{
    if (user == 0 || user == geteuid())
        return true;
    const std::optional<OsUserAccount> account = UserOfRoot();
    return account && account->user == user;
}

// Of this thread alone; the library's setgroups would change all of them.
static void UserSetFileRights(uid_t user, gid_t group, const std::vector<gid_t>& groups)
{
    syscall(SYS_setgroups, groups.size(), groups.data());
    setfsgid(group);
    setfsuid(user);
}

OsWithUsersRights::OsWithUsersRights()
{
    const OsServedUser served = OsFindServedUser();
    m_found = served.found;
    if (!served.account)
        return;
    m_groups.emplace(static_cast<size_t>(getgroups(0, nullptr)));
    if (getgroups(static_cast<int>(m_groups->size()), m_groups->data()) < 0)
        m_groups->clear();
    UserSetFileRights(served.account->user, served.account->group, OsFindUserGroups(served.name.c_str(), *served.account));
}

OsWithUsersRights::~OsWithUsersRights()
{
    if (m_groups)
        UserSetFileRights(geteuid(), getegid(), *m_groups);
}

void OsGiveToUser(int descriptor)
{
    const std::optional<OsUserAccount> account = UserOfRoot();
    if (account && fchown(descriptor, account->user, account->group) != 0)
        errno = 0;
}

OsWorkingFor::OsWorkingFor(const char* name) : m_former(t_userWorkedFor)
{
    if (name && *name)
        t_userWorkedFor = name;
}

OsWorkingFor::~OsWorkingFor()
{
    t_userWorkedFor = m_former;
}
