#define OS_UNIT "os_cosfile"

#include "os/files/os_sharedpath.h"

#include <fcntl.h>
#include <linux/openat2.h>
#include <sys/syscall.h>

#include <algorithm>
#include <atomic>
#include <climits>
#include <cstdio>
#include <cstring>
#include <deque>
#include <mutex>
#include <vector>

#include "os/core/os_habits.h"
#include "os/core/os_user.h"
#include "os/files/os_cosfile.h"

namespace {

constexpr int kWalkLinks = 40;
constexpr char kWalkStrange[] = "it is neither a file nor a folder";
constexpr char kWalkBorrowed[] = "the file has several names";
constexpr char kWalkPrivate[] = "it is a file that programs map";
constexpr int kWalkAttempts = 16;  // to create a name that others make and remove at the same time

// The list only grows, so readers need no lock.
char s_walkRoots[16][512];
std::atomic<size_t> s_walkRootCount{0};
std::mutex s_walkRootLock;

bool WalkIsRoot(std::string_view folder)
{
    return std::find(s_walkRoots, s_walkRoots + s_walkRootCount, folder) != s_walkRoots + s_walkRootCount;
}

// Takes the next name off a path; empty at its end.
std::string_view WalkNextName(std::string_view& rest, std::string_view separators = "/\\")
{
    const auto isseparator = [separators](char c) { return c == separators.front() || c == separators.back(); };
    while (!rest.empty()) {
        const std::string_view name(rest.begin(), std::find_if(rest.begin(), rest.end(), isseparator));
        rest.remove_prefix(std::min(name.size() + 1, rest.size()));
        if (!name.empty() && name != ".")
            return name;
    }
    return {};
}

void WalkAppend(std::string& path, std::string_view name)
{
    if (name == "..")
        path.erase(std::min(path.rfind('/'), path.size()));
    else
        path.append("/").append(name);
}

// The data folder in which a path lies, and the rest of the path. Empty for any other path.
std::string WalkFindRoot(std::string_view& rest)
{
    std::string folder;
    if (rest.starts_with('/'))
        for (std::string_view name; !(name = WalkNextName(rest)).empty();)
            if (WalkAppend(folder, name); WalkIsRoot(folder))
                return folder;
    return {};
}

void WalkRefuse(const char* why, const char* path, unsigned flags)
{
    if (!(flags & OS_PATHFLAG_QUIET))
        OsLogError("path refused, %s...<%s>", why, path);
    errno = kOsPathRefused;
}

// One walk from "/" down. It keeps each folder open, so ".." leads back the way that it came, whatever is moved meanwhile.
class PathWalk {
public:
    PathWalk(const char* path, unsigned flags) : m_path(path), m_flags(flags) {}

    bool Run(std::string_view root, std::string_view rest, OsDescriptor& folder, std::string& last)
    {
        for (std::string_view name; !(name = WalkNextName(rest)).empty();)
            m_steps.push_back({std::string(name), /*given=*/true});
        if (!Insert(root))
            return false;
        last = ".";
        while (!m_steps.empty()) {
            const Step step = std::move(m_steps.front());
            m_steps.pop_front();
            if (!(step.name == ".." ? Ascend(step) : Descend(step, last)))
                return false;
        }
        folder = std::move(m_folders.back());
        return true;
    }

private:
    struct Step {
        std::string name;
        bool given;  // by the caller, below the data folder; else it is that folder's or a trusted link's
    };

    bool Enter(OsDescriptor folder)
    {
        if (!folder)
            return false;
        m_folders.push_back(std::move(folder));
        return true;
    }

    // Goes on with a path that can be trusted. What follows can't lead above its end.
    bool Insert(std::string_view path)
    {
        const bool absolute = path.starts_with('/');
        auto next = m_steps.begin();
        for (std::string_view name; !(name = WalkNextName(path, "/")).empty();)
            next = m_steps.insert(next, {std::string(name), /*given=*/false}) + 1;
        m_depth = 0;
        return !absolute || Enter(OsDescriptor(open("/", O_PATH | O_CLOEXEC)));
    }

    bool Ascend(const Step& step)
    {
        if (!step.given)
            return Enter(OsDescriptor(openat(m_folders.back().Get(), "..", O_PATH | O_CLOEXEC)));
        if (m_depth-- == 0) {
            WalkRefuse("it leads out of the data folder", m_path, m_flags);
            return false;
        }
        m_folders.pop_back();
        return true;
    }

    bool Descend(const Step& step, std::string& last)
    {
        OsDescriptor entry(openat(m_folders.back().Get(), step.name.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
        struct stat status{};
        const bool link = entry && fstat(entry.Get(), &status) == 0 && S_ISLNK(status.st_mode);
        if (m_steps.empty() && (!link || m_flags & OS_PATHFLAG_ITSELF)) {
            last = step.name;
            return true;
        }
        if (link)
            return Follow(entry, status.st_uid);
        m_depth += step.given;
        return Enter(std::move(entry));
    }

    bool Follow(const OsDescriptor& link, uid_t owner)
    {
        const bool foreign = owner != 0 && owner != geteuid();
        if (foreign || ++m_links > kWalkLinks) {
            WalkRefuse(foreign ? "it holds another user's link" : "its links lead in a circle", m_path, m_flags);
            return false;
        }
        char target[PATH_MAX];
        const ssize_t length = readlinkat(link.Get(), "", target, sizeof target);
        return length > 0 && Insert({target, static_cast<size_t>(length)});
    }

    const char* m_path;
    unsigned m_flags;
    std::deque<Step> m_steps;
    std::vector<OsDescriptor> m_folders;
    int m_depth = 0;  // how many of the open folders a ".." of the caller's may leave
    int m_links = 0;
};

// Nearly every path has neither a link nor "..": the system walks such a one in a single call. False with ELOOP for others.
bool WalkAtOnce(std::string path, std::string_view rest, unsigned flags, OsDescriptor& folder, std::string& last)
{
    errno = ELOOP;
    for (std::string_view name; !(name = WalkNextName(rest)).empty(); WalkAppend(path, name))
        if (name == "..")
            return false;
    last = path.substr(path.rfind('/') + 1);
    path.resize(path.size() - last.size());
    open_how how = {.flags = O_PATH | O_DIRECTORY | O_CLOEXEC, .resolve = RESOLVE_NO_SYMLINKS};
    folder.Reset(static_cast<int>(syscall(SYS_openat2, AT_FDCWD, path.c_str(), &how, sizeof how)));
    if (!folder)
        return false;
    struct stat status;
    if (flags & OS_PATHFLAG_ITSELF || fstatat(folder.Get(), last.c_str(), &status, AT_SYMLINK_NOFOLLOW) != 0 ||
        !S_ISLNK(status.st_mode))
        return true;
    errno = ELOOP;
    return false;
}

// Creates exclusively, so that it is known whether the file is new.
void WalkOpen(const OsPathEnd& end, int openflags, mode_t mode, OsOpenedFile& file)
{
    for (int attempt = 0; attempt < kWalkAttempts; ++attempt) {
        if (!(openflags & O_EXCL)) {
            file.descriptor.Reset(openat(end.Folder(), end.Name(), openflags & ~O_CREAT));
            if (file || errno != ENOENT || !(openflags & O_CREAT))
                return;
        }
        file.descriptor.Reset(openat(end.Folder(), end.Name(), openflags | O_EXCL, mode));
        file.created = static_cast<bool>(file);
        if (file || errno != EEXIST || openflags & O_EXCL)
            return;
    }
    file.descriptor.Reset(openat(end.Folder(), end.Name(), openflags, mode));  // a link whose target is still missing
}

// What an open for writing does to a file once it is known to be the right one.
void WalkPrepare(OsOpenedFile& file, const struct stat& status, int openflags, bool stamps)
{
    if (stamps && S_ISREG(status.st_mode) && OsPathIsClosed(status.st_mode) && !(status.st_mode & kOsPathStamp))
        fchmod(file.Get(), (status.st_mode & ALLPERMS) | kOsPathStamp);
    if (openflags & O_TRUNC && !file.created && ftruncate(file.Get(), 0) != 0)
        file.descriptor.Reset();
}

// Somebody may have given the name to another file of its owner, which stands anywhere. The suite gives second names only to
// files that have the stamp.
bool WalkIsBorrowed(const struct stat& status)
{
    return S_ISREG(status.st_mode) && status.st_nlink > 1 && !(status.st_mode & (S_IWOTH | kOsPathStamp));
}

// Somebody gives such a file the name of a log or a list, and later its own again: whoever maps it must find none of that.
bool WalkIsMapped(const struct stat& status)
{
    return S_ISREG(status.st_mode) && status.st_mode & S_ISGID;
}

// Why nothing of that kind is opened in the place of a shared file; null when it is.
const char* WalkObjection(const struct stat& status, bool writes, bool stamps)
{
    if (!S_ISREG(status.st_mode) && !S_ISDIR(status.st_mode))
        return kWalkStrange;
    if (writes && WalkIsMapped(status))
        return kWalkPrivate;
    return stamps && WalkIsBorrowed(status) ? kWalkBorrowed : nullptr;
}

bool WalkIsPrivate(const struct stat& status)
{
    return status.st_mode == (S_IFREG | kOsPathPrivate) && status.st_uid == geteuid();
}

// The umask may take rights from a new file, and in a folder with the set-group-id bit it would lose its own at the first
// write: it belongs to the folder's group.
void WalkMakePrivate(const OsOpenedFile& file)
{
    struct stat status;
    if (fstat(file.Get(), &status) == 0 && WalkIsPrivate(status) && status.st_gid == getegid())
        return;
    if (fchown(file.Get(), static_cast<uid_t>(-1), getegid()) != 0 || fchmod(file.Get(), kOsPathPrivate) != 0)
        OsLogError("a private file can't get its mode...%d", errno);
}

}  // namespace

void OsPathAddSharedRoot(std::string_view folder)
{
    if (!folder.starts_with('/'))
        return;
    std::string root;
    for (std::string_view name; !(name = WalkNextName(folder)).empty();)
        WalkAppend(root, name);
    const std::lock_guard whole(s_walkRootLock);
    if (root.empty() || root.size() >= sizeof s_walkRoots[0] || WalkIsRoot(root) ||
        s_walkRootCount == std::size(s_walkRoots))
        return;
    root.copy(s_walkRoots[s_walkRootCount], root.size());
    ++s_walkRootCount;
}

bool OsPathIsShared(const char* path)
{
    std::string_view rest = path;
    return !WalkFindRoot(rest).empty();
}

bool OsPathLeadsToShared(const char* folder)
{
    const std::string start = OsPathTidy(folder) + "/";
    return *folder == '/' && std::any_of(s_walkRoots, s_walkRoots + s_walkRootCount,
                                         [&](std::string_view root) { return root.starts_with(start); });
}

bool OsPathIsRefused(const char* path)
{
    const int error = errno;
    const bool refused = !OsPathEnd(path, OS_PATHFLAG_QUIET) && errno == kOsPathRefused;
    errno = error;
    return refused;
}

std::string OsPathTidy(const char* path)
{
    std::string tidy;
    for (std::string_view rest = path, name; !(name = WalkNextName(rest)).empty();)
        WalkAppend(tidy, name);
    return tidy;
}

OsPathEnd::OsPathEnd(const char* path, unsigned flags)
{
    std::string_view rest = path;
    const std::string root = WalkFindRoot(rest);
    m_shared = !root.empty();
    if (!m_shared) {
        m_name = path;
        return;
    }
    const int error = errno;
    m_found = WalkAtOnce(root, rest, flags, m_folder, m_name) ||
              (errno != ENOENT && PathWalk(path, flags).Run(root, rest, m_folder, m_name));
    if (m_found)
        errno = error;
}

int OsPathEnd::Folder() const
{
    return m_shared ? m_folder.Get() : AT_FDCWD;
}

void OsOpenedFile::HandOver() const
{
    if (!created)
        return;
    OsGiveToUser(Get());
    if (shared)
        COsFile::SetAccessWorld(nullptr, Get());
}

OsOpenedFile OsPathOpen(const char* path, int openflags, mode_t mode, unsigned flags)
{
    OsOpenedFile file;
    const OsPathEnd end(path, flags | (openflags & (O_NOFOLLOW | O_EXCL) ? OS_PATHFLAG_ITSELF : OS_PATHFLAG_NONE));
    if (!end)
        return file;
    file.shared = end.IsShared();
    const bool writes = file.shared && (openflags & O_ACCMODE) != O_RDONLY;
    const bool stamps = writes && !(flags & OS_PATHFLAG_UNSTAMPED);
    const int walkflags = file.shared ? (openflags & ~O_TRUNC) | O_NOFOLLOW | O_NONBLOCK | O_NOCTTY : openflags;
    struct stat status;
    // What would be refused afterwards isn't even opened: the close wakes whoever watches the folder, and he tries again.
    if (writes && fstatat(end.Folder(), end.Name(), &status, AT_SYMLINK_NOFOLLOW) == 0 && !S_ISLNK(status.st_mode))
        if (const char* const objection = WalkObjection(status, writes, stamps)) {
            WalkRefuse(objection, path, flags);
            return file;
        }
    // The folder's owner can have a new file come out closed, whatever its mode shall be.
    WalkOpen(end, walkflags | O_CLOEXEC, mode | (stamps ? kOsPathStamp : 0), file);
    if (!file.shared || file.created || (!file && errno != ENXIO && errno != ELOOP))
        return file;

    const char* const objection =
        file && fstat(file.Get(), &status) == 0 ? WalkObjection(status, writes, stamps) : kWalkStrange;
    if (objection) {
        file.descriptor.Reset();
        WalkRefuse(objection, path, flags);
    } else {
        WalkPrepare(file, status, openflags, stamps);
    }
    return file;
}

OsOpenedFile OsPathOpenPrivate(const char* path, int openflags)
{
    OsOpenedFile file;
    const OsPathEnd end(path, OS_PATHFLAG_ITSELF);
    if (!end)
        return file;
    file.shared = end.IsShared();
    struct stat status;
    for (int attempt = 0; attempt < kWalkAttempts; ++attempt) {
        if (!(openflags & O_EXCL) && fstatat(end.Folder(), end.Name(), &status, AT_SYMLINK_NOFOLLOW) == 0 &&
            !WalkIsPrivate(status)) {
            OsLogDebug("not this user's own file...<%s>", path);
            errno = ENOENT;
            if (!(openflags & O_CREAT) ||
                unlinkat(end.Folder(), end.Name(), S_ISDIR(status.st_mode) ? AT_REMOVEDIR : 0) != 0)
                return file;
        }
        WalkOpen(end, (openflags & ~O_TRUNC) | O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK | O_NOCTTY, kOsPathPrivate, file);
        if (!file)
            return file;
        if (file.created) {
            WalkMakePrivate(file);
            return file;
        }
        if (fstat(file.Get(), &status) == 0 && WalkIsPrivate(status)) {
            WalkPrepare(file, status, openflags, /*stamps=*/false);
            return file;
        }
        file.descriptor.Reset();  // it was exchanged since the look at it
    }
    WalkRefuse("somebody keeps exchanging it", path, OS_PATHFLAG_NONE);
    return file;
}

int OsPathStat(const char* path, struct stat* status, unsigned flags)
{
    const OsPathEnd end(path, flags);
    if (!end)
        return -1;
    return fstatat(end.Folder(), end.Name(), status, end.IsShared() || flags & OS_PATHFLAG_ITSELF ? AT_SYMLINK_NOFOLLOW : 0);
}

bool OsPathIsReplaceable(const char* path)
{
    struct stat status;
    if (OsPathStat(path, &status) != 0 || S_ISREG(status.st_mode))
        return true;
    OsLogError("no regular file, it stays...<%s>", path);
    return false;
}

int OsPathUnlink(const char* path)
{
    const OsPathEnd end(path, OS_PATHFLAG_ITSELF);
    return end ? unlinkat(end.Folder(), end.Name(), 0) : -1;
}

static int PathRename(const char* from, const char* to, unsigned how)
{
    const OsPathEnd source(from, OS_PATHFLAG_ITSELF);
    if (!source)
        return -1;
    const OsPathEnd destination(to, OS_PATHFLAG_ITSELF);
    return destination ? renameat2(source.Folder(), source.Name(), destination.Folder(), destination.Name(), how) : -1;
}

int OsPathRename(const char* from, const char* to)
{
    return PathRename(from, to, 0);
}

int OsPathExchange(const char* one, const char* other)
{
    return PathRename(one, other, RENAME_EXCHANGE);
}

int OsPathLink(const char* existing, const char* name)
{
    const OsPathEnd source(existing, OS_PATHFLAG_ITSELF);
    if (!source)
        return -1;
    const OsPathEnd destination(name, OS_PATHFLAG_ITSELF);
    return destination ? linkat(source.Folder(), source.Name(), destination.Folder(), destination.Name(), 0) : -1;
}

int OsPathChmod(const char* path, const std::function<mode_t(mode_t)>& change)
{
    const OsOpenedFile file = OsPathOpen(path, O_PATH);
    struct stat status;
    if (!file || fstat(file.Get(), &status) != 0)
        return -1;
    const mode_t former = status.st_mode & ALLPERMS;
    mode_t mode = change(former);
    if (file.shared && !S_ISDIR(status.st_mode) && (status.st_nlink > 1 || WalkIsMapped(status))) {
        WalkRefuse(status.st_nlink > 1 ? kWalkBorrowed : kWalkPrivate, path, OS_PATHFLAG_NONE);
        return -1;
    }
    if (file.shared && S_ISREG(status.st_mode)) {
        mode &= former | S_IRWXU;
        if (OsPathIsClosed(mode))
            mode |= kOsPathStamp;  // somebody may have it open from before
    }
    return mode == former ? 0 : chmod(("/proc/self/fd/" + std::to_string(file.Get())).c_str(), mode);
}
