#pragma once
// Everybody may write below the suite's data folders, and so put a link or a pipe in the place of any name there. These
// functions stand in for the system's own. They walk such a path, a *shared* one, by descriptors:
//
// - a backslash separates as a slash does;
// - ".." never leads above the data folder;
// - a link is followed only when it belongs to root or to the process's own user;
// - only folders and regular files are opened, and without waiting;
// - a file that others can't write is written only under its one name: a second one may be anybody's link to it;
// - a file that others can't write gets the stamp when it is opened for writing, or is given such a mode;
// - a private file is written only by those who map it;
// - a name gives nobody more rights: another file may have it by now.
//
// Any other path goes to the system as it is. Failures are -1 with errno; every thread may call.

#include <sys/stat.h>

#include <cerrno>
#include <functional>
#include <string>
#include <string_view>

#include "os/core/os_def.h"
#include "os/core/os_guards.h"

// The errno of a path that breaks one of these rules. It comes with a line in the log.
inline constexpr int kOsPathRefused = ELOOP;

// The status of the failure that errno tells: "access denied" for a refused path.
inline EOSSTS OsPathFailure(EOSSTS otherwise)
{
    return errno == kOsPathRefused ? OS_STS_FILE_ACCESSDENIED : otherwise;
}

// A closed file passes for its owner's own wording (os_trustedfile.h). But anybody can give it the name of a log or a list,
// and so have the suite write a text of his into it. The stamp tells such files: a bit that changes nobody's rights.
inline constexpr mode_t kOsPathStamp = S_ISVTX;
// The mode of a file that holds locks or is mapped. Its content may not even come from somebody who had it open before it
// was closed to him, so it is made with this mode. The set-group-id bit proves that: it means nothing here, only the owner
// can give it, and the suite gives it to no other file.
inline constexpr mode_t kOsPathPrivate = S_IRUSR | S_IWUSR | kOsPathStamp | S_ISGID;
// No program, and only its owner can write it.
inline bool OsPathIsClosed(mode_t mode)
{
    return !(mode & (S_IWGRP | S_IWOTH | S_IXUSR));
}

// The configuration names each data folder as soon as it has worked it out.
void OsPathAddSharedRoot(std::string_view folder);
bool OsPathIsShared(const char* path);
bool OsPathLeadsToShared(const char* folder);  // a data folder lies below it
bool OsPathIsRefused(const char* path);        // without a line in the log

enum EOSPATHFLAG : unsigned {
    OS_PATHFLAG_NONE = 0,
    OS_PATHFLAG_ITSELF = 1,     // a link at the end is meant itself
    OS_PATHFLAG_QUIET = 2,      // no line in the log: for the log's own file, and where a lock forbids one
    OS_PATHFLAG_UNSTAMPED = 4,  // for the writer of trusted files
};

// Where a path ends: a folder and a name in it, for the system's "at" functions.
class OsPathEnd {
public:
    explicit OsPathEnd(const char* path, unsigned flags = OS_PATHFLAG_NONE);

    explicit operator bool() const { return m_found; }  // else errno tells why not
    bool IsShared() const { return m_shared; }          // then follow no link at the name: it may be a new one by now
    int Folder() const;
    const char* Name() const { return m_name.c_str(); }

private:
    OsDescriptor m_folder;
    std::string m_name;
    bool m_shared = false;
    bool m_found = true;
};

// A file that an open gave. Only what the call has created may get other rights or another owner.
struct OsOpenedFile {
    OsDescriptor descriptor;  // close-on-exec
    bool created = false;
    bool shared = false;

    explicit operator bool() const { return static_cast<bool>(descriptor); }
    int Get() const { return descriptor.Get(); }
    // A new file goes to the logged-in user, and a new shared one is opened to everybody.
    void HandOver() const;
};

OsOpenedFile OsPathOpen(const char* path, int openflags, mode_t mode = 0666, unsigned flags = OS_PATHFLAG_NONE);
// A private file of the process's own user. Whatever else has the name counts as missing, and gives way to a new file when
// O_CREAT asks for one.
OsOpenedFile OsPathOpenPrivate(const char* path, int openflags);

int OsPathStat(const char* path, struct stat* status, unsigned flags = OS_PATHFLAG_NONE);
// Whether a new file may take the place of what stands there. It may not for a pipe or a device; that gets a line in the
// log.
bool OsPathIsReplaceable(const char* path);
int OsPathUnlink(const char* path);
int OsPathRename(const char* from, const char* to);
// Each gets the other's name, in one step. EINVAL where the file system can't do that.
int OsPathExchange(const char* one, const char* other);
int OsPathLink(const char* existing, const char* name);
// Gives a file the mode that is made of its present one. A shared file with several names is refused: another of them may
// stand anywhere.
int OsPathChmod(const char* path, const std::function<mode_t(mode_t)>& change);

// A shared path without "." and "..". Its links stay in it, so that each use looks at them again.
std::string OsPathTidy(const char* path);
