#pragma once
// Accounts of the machine, and files that the suite's root processes make for somebody else.

#include <sys/types.h>

#include <optional>
#include <string>
#include <vector>

#include "os/core/os_environment.h"

struct OsUserAccount {
    uid_t user;
    gid_t group;
    std::string home;
};

// Nothing when there is no such name.
std::optional<OsUserAccount> OsFindUserAccount(const char* name);
std::string OsFindUserName(uid_t user);  // empty when nobody has that id
// For a part of a file's name: a directory service's accounts may be called COMPANY\name.
std::string OsUserFileName(std::string name);
std::vector<gid_t> OsFindUserGroups(const char* name, const OsUserAccount& account);
// What tells a program that root starts for him where he is at home, and where his desktop's services are reached.
OsVariables OsUserVariables(const char* name, const OsUserAccount& account);

// Whether files of that account are no stranger's: root's, this process's, or in a root process the logged-in user's.
bool OsIsOwnAccount(uid_t user);

// A root process works for the logged-in user, who must be able to use and remove what it creates: hands the open file
// or folder to him. Does nothing in other processes; a failure is ignored.
void OsGiveToUser(int descriptor);

// Whom a root process works for. found is false when he has no account, as while a directory service is silent: then nothing
// may be done for him, least of all as root.
struct OsServedUser {
    std::string name;                      // empty: nobody
    std::optional<OsUserAccount> account;  // none in other processes, and when root works for himself or for nobody
    bool found = true;
};
OsServedUser OsFindServedUser();

// While this lives, the calling thread works for the user of that name instead. No name changes nothing.
class OsWorkingFor {
public:
    explicit OsWorkingFor(const char* name);
    ~OsWorkingFor();
    OsWorkingFor(const OsWorkingFor&) = delete;
    OsWorkingFor& operator=(const OsWorkingFor&) = delete;

private:
    const char* const m_former;
};

// While it lives, this thread of a root process reaches only the files that the logged-in user can: for a path that he has
// chosen. Does nothing in other processes. False when he can't be found: then open nothing.
class OsWithUsersRights {
public:
    OsWithUsersRights();
    ~OsWithUsersRights();
    OsWithUsersRights(const OsWithUsersRights&) = delete;
    OsWithUsersRights& operator=(const OsWithUsersRights&) = delete;

    explicit operator bool() const { return m_found; }

private:
    bool m_found;
    std::optional<std::vector<gid_t>> m_groups;  // the thread's own, while it has the user's
};
