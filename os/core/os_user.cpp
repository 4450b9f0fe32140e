#include "os/core/os_user.h"

#include <pwd.h>
#include <unistd.h>

#include <cerrno>

#include "os/config/os_coscfg.h"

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

void OsGiveToUser(int descriptor)
{
    if (geteuid() != 0)
        return;
    const std::optional<OsUserAccount> account =
        OsFindUserAccount(t_userWorkedFor ? t_userWorkedFor : COsCfg::GetUsername());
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
