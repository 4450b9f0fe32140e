// Creates, deletes, copies, moves and links files and folders and sets their access and times. The
// COsFile methods check their arguments and leave the work to the helpers above them: Create makes
// one folder after the other with FolderMake, Delete ends in FolderRemove, and CopyDirectory runs
// a FolderCopy, which comes back to COsFile::Copy for each file. Trees are walked through open
// folders: FolderEntries gives names together with the descriptor they belong to, so that a step
// acts on the folder that was read and not on whatever its path leads to by then. Many failures
// are told apart by errno, so the order of calls around them matters.
#define OS_UNIT "os_cosfile"

#include <dirent.h>
#include <fcntl.h>
#include <strings.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <string>
#include <vector>

#include "os/config/os_coscfg.h"
#include "os/core/os_environment.h"
#include "os/core/os_habits.h"
#include "os/core/os_user.h"
#include "os/core/text/os_cosstring.h"
#include "os/files/os_cosfile.h"
#include "os/files/os_cosfileimpl.h"
#include "os/files/os_sharedpath.h"

namespace {

constexpr size_t kFolderCopyChunk = 256 * 1024;

bool FolderIsDots(const char* name)
{
    return strcmp(name, ".") == 0 || strcmp(name, "..") == 0;
}

bool FolderIsFolder(const char* path)
{
    struct stat status;
    return OsPathStat(path, &status) == 0 && S_ISDIR(status.st_mode);
}

// The entries of a folder as they are, links without a target among them. A symbolic link is not followed, unless the
// caller says so: what is below it may be anybody's.
class FolderEntries {
public:
    // With AT_FDCWD the name is a path and goes through OsPathOpen; otherwise it is an entry of
    // the open folder parent.
    FolderEntries(int parent, const char* name, bool follow = false)
    {
        const int flags = O_RDONLY | O_DIRECTORY | O_CLOEXEC | (follow ? 0 : O_NOFOLLOW);
        m_folder = parent == AT_FDCWD ? OsPathOpen(name, flags).descriptor : OsDescriptor(openat(parent, name, flags));
        // fdopendir takes the descriptor only when it succeeds. After a failure m_folder still
        // owns and closes it.
        if (m_folder && (m_stream = fdopendir(m_folder.Get())))
            m_folder.Release();
    }
    ~FolderEntries()
    {
        const OsCancelOff whole;
        if (m_stream)
            closedir(m_stream);
    }
    FolderEntries(const FolderEntries&) = delete;
    FolderEntries& operator=(const FolderEntries&) = delete;

    explicit operator bool() const { return m_stream != nullptr; }
    // Needs an open stream, so the object has to be tested first. The descriptor belongs to the
    // stream and must not be closed.
    int Descriptor() const { return dirfd(m_stream); }

    // The next name but "." and "..", with the entry's own mode; null at the end.
    const char* Next(mode_t& mode)
    {
        // The name lies in the stream's own memory and holds only until the next call. An entry
        // that vanishes before it is looked up is passed over.
        while (const dirent* const entry = readdir(m_stream)) {
            struct stat status;
            if (FolderIsDots(entry->d_name) || fstatat(Descriptor(), entry->d_name, &status, AT_SYMLINK_NOFOLLOW) != 0)
                continue;
            mode = status.st_mode;
            return entry->d_name;
        }
        return nullptr;
    }

private:
    OsDescriptor m_folder;
    DIR* m_stream = nullptr;
};

// Removes one entry, a folder with everything in it. Symbolic links are removed, never followed. The path is for the log.
EOSSTS FolderRemove(int parent, const char* name, mode_t mode, bool recursive, bool force, const std::string& path)
{
    // The mode is the entry's own, so a link to a folder takes this branch and its target stays.
    if (!S_ISDIR(mode)) {
        const bool other = S_ISFIFO(mode) || S_ISBLK(mode) || S_ISSOCK(mode);
        // Pipes, block devices and sockets go only by force.
        if (other && !force)
            return OS_STS_FAIL;
        if (unlinkat(parent, name, 0) == 0)
            return OS_STS_SUCCESS;
        OsLogDebug("DeleteFile failed...%s", path.c_str());
        return OS_STS_FAIL;
    }
    if (recursive) {
        // If the folder can't be opened, the loop is skipped and the removal below decides: it
        // still works for an empty one.
        FolderEntries entries(parent, name);
        mode_t childmode;
        // The first failure ends the work; what was removed before it stays removed.
        while (const char* child = entries ? entries.Next(childmode) : nullptr)
            if (const EOSSTS removed = FolderRemove(entries.Descriptor(), child, childmode, true, force, path + "/" + child))
                return removed;
    }
    if (unlinkat(parent, name, AT_REMOVEDIR) == 0)
        return OS_STS_SUCCESS;
    OsLogDebug("RemoveDirectory failed...%s", path.c_str());
    return OS_STS_FAIL;
}

// Everything in the folder of a run, or only its empty folders; then the folder itself, unless something is left. Somebody
// may have nested thousands of folders there, each of which would take a descriptor: what lies deeper than a run's own files
// stays.
bool FolderRemoveRun(int parent, const char* name, bool onlyempty, int levels = 8)
{
    {
        // The block closes this folder before it is removed itself.
        FolderEntries entries(parent, name);
        mode_t mode;
        // The count falls by one with each folder on the way down: the run's folder has 8, those
        // in it 7. At 1 the folders inside are left alone, which limits a run to eight open
        // folders at a time.
        while (const char* child = entries ? entries.Next(mode) : nullptr)
            if (S_ISDIR(mode) && levels > 1)
                FolderRemoveRun(entries.Descriptor(), child, onlyempty, levels - 1);
            else if (!S_ISDIR(mode) && !onlyempty)
                unlinkat(entries.Descriptor(), child, 0);
    }
    // Failures inside need no report of their own: what is left over makes this removal fail, up
    // to the top.
    return unlinkat(parent, name, AT_REMOVEDIR) == 0;
}

// True for a tree of nothing but folders.
bool FolderHoldsNoFiles(int parent, const char* name, bool follow)
{
    FolderEntries entries(parent, name, follow);
    // A folder that can't be read may hold files, so it doesn't pass as empty.
    if (!entries)
        return false;
    mode_t mode;
    // Only the top folder may be a link. A link inside has its own mode, which isn't a folder's,
    // and counts as a file.
    while (const char* child = entries.Next(mode))
        if (!S_ISDIR(mode) || !FolderHoldsNoFiles(entries.Descriptor(), child, false))
            return false;
    return true;
}

std::string FolderWithoutSlashes(const char* path)
{
    std::string folder(path);
    // "/a/b//" becomes "/a/b". For "/" nothing is found, npos + 1 is 0 and the text becomes empty,
    // which FolderIsProtected refuses.
    folder.erase(folder.find_last_not_of("/\\") + 1);
    return folder;
}

// Folders that no caller can mean to delete, among them those that a path from another system names.
bool FolderIsProtected(const std::string& folder)
{
    const size_t slash = folder.find_last_of("/\\");
    // Without a slash the whole text is the last part; "/a/.." gives "..", which could lead out of
    // the folder that is meant.
    const std::string last = folder.substr(slash == std::string::npos ? 0 : slash + 1);
    if (folder.empty() || last == "." || last == ".." || folder.find_first_of("*?") != std::string::npos)
        return true;
    // Only these folders themselves are refused, not what lies below them.
    for (const char* whole : {"/opt", "/usr", "/var", "\\opt", "\\usr", "\\var"})
        if (folder == whole)
            return true;
    // Compares the end, so that the drive's letter doesn't matter: "C:" and "C:\Windows" are both
    // refused.
    for (const char* end : {":", ":\\Windows", ":\\Users"})
        if (COsString::StrEndsWith(folder.c_str(), end, true))
            return true;
    return false;
}

// The file that ZOR_TRACE_COSFILE_CREATE names gets a line for each folder that exists already.
void FolderTraceExisting(const char* folder)
{
    // The variable is read once, at the first call; a later change has no effect.
    static const struct Trace {
        char path[512];
        Trace() : path()
        {
            // A name that doesn't fit is dropped and leaves the trace off. A shorter one keeps a
            // zero from path() behind it.
            if (const std::string named = OsCfgEnvText("ZOR_TRACE_COSFILE_CREATE"); named.size() < sizeof(path))
                named.copy(path, named.size());
        }
    } trace;
    if (!trace.path[0])
        return;
    const OsOpenedFile file = OsPathOpen(trace.path, O_WRONLY | O_CREAT | O_APPEND);
    if (!file)
        return;
    file.HandOver();
    dprintf(file.Get(), "exists: %15.15s %15.15s %s\r\n", "", "", folder);
}

// Everybody may write below the data folders, and needs those on the way there; elsewhere, as in a user's home, his umask
// decides.
EOSSTS FolderMake(const char* folder)
{
    // Its sticky bit tells the new folder from one that somebody gives the name before it gets its owner and its mode.
    const OsPathEnd end(folder, OS_PATHFLAG_ITSELF);
    if (!end || mkdirat(end.Folder(), end.Name(), 0777 | S_ISVTX) != 0) {
        // Kept, because FolderIsFolder makes calls of its own that may change errno.
        const int error = errno;
        // Somebody else may have made the folder since the caller looked, and the leading folders
        // of a path usually exist already. Both are a success.
        if (FolderIsFolder(folder))
            return OS_STS_SUCCESS;
        if (errno == kOsPathRefused)
            return OS_STS_FILE_ACCESSDENIED;
        return error == ENOENT ? OS_STS_FILE_NOTFOUND : error == EACCES ? OS_STS_FILE_ACCESSDENIED : OS_STS_FAIL;
    }
    struct stat status;
    // Opened without following a link, so that owner and mode go to the folder just made. When it
    // can't be opened or has lost the bit, it stays as it is.
    if (const OsDescriptor made(openat(end.Folder(), end.Name(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
        made && fstat(made.Get(), &status) == 0 && status.st_mode & S_ISVTX) {
        OsGiveToUser(made.Get());
        const bool everybodys = OsPathIsShared(folder) || OsPathLeadsToShared(folder);
        // A shared folder gets 0777 whatever the umask is. Elsewhere only the sticky bit goes:
        // with a umask of 022 the folder is made as 1755 and ends as 0755.
        if (fchmod(made.Get(), everybodys ? 0777 : status.st_mode & ALLPERMS & ~S_ISVTX) != 0)
            OsLogDebug("fchmod failed...%d <%s>", errno, folder);
    }
    return OS_STS_SUCCESS;
}

// ---- Copies ----

bool FolderCopyBytes(int source, int destination)
{
    // Without memory the copy fails by its result, not by an exception.
    const std::unique_ptr<char[]> buffer(new (std::nothrow) char[kFolderCopyChunk]);
    if (!buffer)
        return false;
    for (;;) {
        ssize_t count = read(source, buffer.get(), kFolderCopyChunk);
        if (count < 0 && errno == EINTR)
            continue;
        // 0 is the end of the source and a success, a negative count is an error.
        if (count <= 0)
            return count == 0;
        // write may take less than it is offered. If it takes 100000 of 262144 bytes, the next
        // round offers the other 162144.
        for (const char* rest = buffer.get(); count > 0;) {
            const ssize_t written = write(destination, rest, count);
            if (written < 0 && errno == EINTR)
                continue;
            if (written <= 0)
                return false;
            rest += written;
            count -= written;
        }
    }
}

void FolderLogCopyFailed(const char* source, const char* destination, int error)
{
    if (error)
        OsLogDebug("CopyFile failed... (%d)", error);
    else
        OsLogDebug("CopyFile failed...");
    OsLogDebug("src: %s", source);
    OsLogDebug("dst: %s", destination);
}

// A shared file has got its mode when it was made, and one that was there before keeps its own.
void FolderKeepTimes(const OsOpenedFile& copy, const struct stat& source, mode_t mode, const char* path)
{
    // The time of the last change is used for the access too, in whole seconds.
    const timespec modified = {source.st_mtim.tv_sec, 0};
    const timespec times[] = {modified, modified};
    if (futimens(copy.Get(), times) != 0)
        OsLogDebug("CopyFile failed setting time attributes...%d <%s>", errno, path);
    if (!copy.shared && fchmod(copy.Get(), mode) != 0)
        OsLogDebug("chmod failed...%d <%s>", errno, path);
}

// Device and inode name a folder whatever path or link leads to it, which a comparison of paths
// can't do.
struct FolderIdentity {
    dev_t device;
    ino_t inode;
    bool operator==(const FolderIdentity&) const = default;
};

FolderIdentity FolderIdentityOf(const char* folder)
{
    // Stays zero for a folder that can't be looked up, such as a destination that isn't there yet.
    struct stat status = {};
    OsPathStat(folder, &status);
    return {status.st_dev, status.st_ino};
}

// One copy of a folder's tree.
class FolderCopy {
public:
    // The destination is kept as the top of the whole copy; the folder in hand is passed to Run.
    FolderCopy(const std::string& destination, bool recursive, OsFileCopyDirectoryCallback callback, void* context,
               bool keeptimes, bool overwrite)
        : m_destination(destination), m_recursive(recursive), m_callback(callback), m_context(context),
          m_keeptimes(keeptimes), m_overwrite(overwrite)
    {
    }

    EOSSTS Run(const char* source, const char* destination)
    {
        EOSSTS result = OS_STS_SUCCESS;
        bool created = false;
        // Without a callback even an empty folder is made. With one, the destination appears only
        // when a first file is accepted.
        if (!m_callback)
            CreateDestination(destination, created, result);

        // Entered before the search, so that a link below that leads back here is recognised;
        // taken out again at the end, so that the list holds only the current way down.
        m_busy.push_back(FolderIdentityOf(source));
        const auto info = std::make_unique<OsFileInfo>();
        EOSSTS found = COsFile::FindFirst((std::string(source) + "/*").c_str(), info.get());
        // Even an empty folder has "." and "..", so a search that finds nothing in an existing one
        // has failed.
        if (found != OS_STS_SUCCESS && result == OS_STS_SUCCESS && COsFile::Exists(source))
            result = found;  // it can't be read
        for (; found == OS_STS_SUCCESS; found = COsFile::FindNext(info.get())) {
            // "." and ".." would copy the folder into itself and its parent along with it.
            if (FolderIsDots(info->szName))
                continue;
            const std::string target = std::string(destination) + "/" + info->szName;
            EOSSTS copied = OS_STS_SUCCESS;
            // Anything that is neither folder nor file, a pipe or a socket for example, is left
            // out without an error.
            if (info->eosfiletype == OS_FILETYPE_FOLDER)
                copied = m_recursive ? CopyFolder(*info, target) : OS_STS_SUCCESS;
            else if (info->eosfiletype == OS_FILETYPE_FILE)
                copied = CopyFile(*info, target, destination, created, result);
            // Only the first failure is reported, but the copy goes on with the other entries.
            if (result == OS_STS_SUCCESS)
                result = copied;
        }
        COsFile::FindClose(info.get());
        m_busy.pop_back();
        return result;
    }

private:
    EOSSTS Ask(const OsFileInfo& info, bool folder)
    {
        // A folder is asked about with a null name and its path, a file with both.
        OsFileCopyDirectoryInfo question = {sizeof(question), 0, folder ? nullptr : info.szName, info.szPath, m_context};
        return m_callback ? m_callback(&question) : OS_STS_SUCCESS;
    }

    static void CreateDestination(const char* destination, bool& created, EOSSTS& result)
    {
        // Tried once for each folder. A failure is put into the result here, and the files that
        // follow don't try again.
        if (std::exchange(created, true))
            return;
        const EOSSTS made = COsFile::Create(destination);
        if (made == OS_STS_SUCCESS || made == OS_STS_FILE_ALREADYEXISTS)
            return;
        OsLogError("OsFileCreateDirectory failed...<%s>", destination);
        if (result == OS_STS_SUCCESS)
            result = made;
    }

    EOSSTS CopyFolder(const OsFileInfo& info, const std::string& target)
    {
        // Neither the destination nor a folder that is being copied (a link may lead back to it) is copied once more.
        const FolderIdentity folder = FolderIdentityOf(info.szPath);
        if (folder == FolderIdentityOf(m_destination.c_str()) ||
            std::find(m_busy.begin(), m_busy.end(), folder) != m_busy.end())
            return OS_STS_SUCCESS;
        // The callback steers the copy: success copies the folder and goes on asking, cancel
        // leaves it out, and the end of the list copies everything below it without further
        // questions.
        const EOSSTS answer = Ask(info, true);
        switch (answer) {
        case OS_STS_SUCCESS: return Run(info.szPath, target.c_str());
        case OS_STS_CANCEL: return OS_STS_SUCCESS;
        case OS_STS_ENDOFLIST: {
            FolderCopy rest(m_destination, /*recursive=*/true, /*callback=*/nullptr, /*context=*/nullptr,
                            /*keeptimes=*/false, m_overwrite);
            // The inner copy must know the folders above it too, or a link back to one of them
            // would start the copy again.
            rest.m_busy = m_busy;
            return rest.Run(info.szPath, target.c_str());
        }
        default: OsLogSerious("Unexpected callback status: %d", answer); return answer;
        }
    }

    EOSSTS CopyFile(const OsFileInfo& info, const std::string& target, const char* destination, bool& created,
                    EOSSTS& result)
    {
        EOSSTS copied = Ask(info, false);
        if (copied == OS_STS_CANCEL)
            return OS_STS_SUCCESS;
        // The end of the list has a meaning for folders only; for a file it is an error like any
        // other unknown answer.
        if (copied != OS_STS_SUCCESS) {
            OsLogSerious("Unexpected callback status: %d", copied);
        } else {
            CreateDestination(destination, created, result);
            // A target that exists and may not be overwritten is left alone and counts as copied,
            // since the status is still the callback's success.
            if (m_overwrite || !COsFile::Exists(target.c_str()))
                copied = COsFile::Copy(info.szPath, target.c_str(), m_keeptimes);
        }
        if (copied != OS_STS_SUCCESS)
            OsLogError("OsFileCopy failed...<%s> <%s>", info.szPath, target.c_str());
        return copied;
    }

    std::string m_destination;  // of the whole copy
    bool m_recursive;
    OsFileCopyDirectoryCallback m_callback;
    void* m_context;
    bool m_keeptimes;
    bool m_overwrite;
    std::vector<FolderIdentity> m_busy;  // the folders from the source down to the current one
};

}  // namespace

EOSSTS COsFile::Create(const char* folder, const void* reserved)
{
    if (!folder) {
        OsLogError("a_szDirectory is NULL...");
        return OS_STS_FAIL;
    }
    const bool exists = FolderIsFolder(folder);
    // Nothing is made then, but a missing folder is reported as a success, so that callers go on.
    if (COsCfg::DisableCreateDirectory())
        return exists ? OS_STS_FILE_ALREADYEXISTS : OS_STS_SUCCESS;
    // An existing folder has a status of its own. A caller that only needs the folder has to
    // accept both, as CreateDestination does.
    if (exists) {
        FolderTraceExisting(folder);
        return OS_STS_FILE_ALREADYEXISTS;
    }

    OsLogDebug("Creating directory...<%s>", folder);
    char path[512] = "";
    PathSet(path, sizeof(path), folder);
    // The root and leading "." or ".." need no making. Only the start of the search moves;
    // FolderMake still gets the path from its beginning, so ".a/b" keeps its dot.
    char* component = path + strspn(path, "./");
    // A path of nothing but dots and slashes exists already; an empty one is an error.
    if (!*component)
        return *path ? OS_STS_FILE_ALREADYEXISTS : OS_STS_FAIL;
    // Each slash in turn ends the path for a moment: "/var/log/x" makes "/var", then "/var/log".
    // Folders that exist are a success for FolderMake.
    for (char* slash; (slash = strchr(component, '/')) != nullptr; component = slash + 1) {
        *slash = '\0';
        const EOSSTS made = FolderMake(path);
        *slash = '/';
        if (made != OS_STS_SUCCESS)
            return made;
    }
    // The last folder. After a slash at the end nothing is left, as the loop has made it already.
    const EOSSTS made = *component ? FolderMake(path) : OS_STS_SUCCESS;
    // Folders on the way that existed have left an error behind.
    if (made == OS_STS_SUCCESS)
        errno = 0;
    return made;
}

EOSSTS COsFile::Delete(const char* path, EOSFILETYPE type, EOSBOOL recursive, bool pattern, bool force)
{
    if (!path || !*path) {
        OsLogError("a_szFilename is null or empty...");
        return OS_STS_BADARG;
    }
    // A pattern without a wildcard is a plain name. As with a real pattern, success is reported
    // whether or not something was deleted.
    if (pattern && !strpbrk(path, "*?")) {
        Delete(path, type, recursive, false, force);
        return OS_STS_SUCCESS;
    }
    if (pattern) {
        const char* const slash = strrchr(path, '/');
        // "/tmp/a*" is searched in "/tmp". For "/a*" the length would be 0, so at least the slash
        // is kept; without a slash it is the current folder.
        const std::string folder = slash ? std::string(path, std::max<size_t>(slash - path, 1)) : ".";
        FolderEntries entries(AT_FDCWD, folder.c_str(), true);
        mode_t mode;
        // Goes back through Delete without the pattern, so each match is checked for its type, and
        // those of another type stay.
        while (const char* name = entries ? entries.Next(mode) : nullptr)
            if (COsString::StrWildCmp(slash ? slash + 1 : path, name) == 0 && OsFileIsOneName(folder.c_str(), name))
                Delete((folder + "/" + name).c_str(), type, recursive, false, force);
        return OS_STS_SUCCESS;
    }
    // Keeps a forgotten pattern flag from being taken for a name. A '?' isn't refused and stands
    // for itself.
    if (strchr(path, '*')) {
        OsLogDebug("we don't support deleting with wildcards...");
        return OS_STS_BADARG;
    }
    OsLogDebug("Delete: <%s> %d %d", path, type, recursive);

    // A link counts as what it leads to, one without a target as a file. With a slash behind it, the system would follow
    // it in any case.
    std::string name(path);
    name.erase(name.find_last_not_of('/') + 1);
    // The path was nothing but slashes: the root is never deleted.
    if (name.empty())
        return OS_STS_FAIL;
    struct stat self;
    struct stat target;
    const OsPathEnd end(name.c_str(), OS_PATHFLAG_ITSELF);
    if (!end || fstatat(end.Folder(), end.Name(), &self, AT_SYMLINK_NOFOLLOW) != 0)
        return OsPathFailure(OS_STS_SUCCESS);
    // The next statement reads the errno of this call, so no other call may come between them.
    const bool leads = S_ISLNK(self.st_mode) && OsPathStat(name.c_str(), &target, OS_PATHFLAG_QUIET) == 0;
    // What another user has planted goes, whatever it stands for.
    const bool planted = end.IsShared() && (S_ISLNK(self.st_mode) ? !leads && errno == kOsPathRefused
                                                                  : S_ISFIFO(self.st_mode) || S_ISSOCK(self.st_mode));
    // The type that is compared is the target's, while FolderRemove below gets the entry's own
    // mode. A link to a folder is thus deleted as a folder, but only the link goes.
    OsFileInfo info = {};
    OsFileInfoFromStat(&info, leads ? target : self);
    if (type == OS_FILETYPE_UNDEFINED || (type != info.eosfiletype && !planted))
        return OS_STS_FAIL;
    return FolderRemove(end.Folder(), end.Name(), self.st_mode, recursive, force || end.IsShared(), name);
}

EOSSTS COsFile::DeleteFolderIfEmpty(const char* folder, bool testonly)
{
    // A null folder becomes an empty text, which is protected and so refused.
    const std::string path = folder ? FolderWithoutSlashes(folder) : "";
    if (FolderIsProtected(path))
        return OS_STS_FILE_ACCESSDENIED;
    if (!Exists(path.c_str()))
        return OS_STS_SUCCESS;
    // Empty means that no files are in it at any depth; folders inside don't count, and the
    // deletion below takes them along.
    if (!FolderIsFolder(path.c_str()) || !FolderHoldsNoFiles(AT_FDCWD, path.c_str(), true))
        return OS_STS_FILE_ACCESSDENIED;
    return testonly ? OS_STS_SUCCESS : Delete(path.c_str(), OS_FILETYPE_FOLDER, true);
}

EOSSTS COsFile::DeleteRun(const char* folder, bool onlyempty)
{
    if (!folder || !Exists(folder))
        return OS_STS_SUCCESS;
    const std::string path = FolderWithoutSlashes(folder);
    const OsPathEnd end(path.c_str(), OS_PATHFLAG_ITSELF);
    // The order matters: nothing is removed before the path is known not to be protected and its
    // parent is open.
    const bool deleted = !FolderIsProtected(path) && end && FolderRemoveRun(end.Folder(), end.Name(), onlyempty);
    return deleted ? OS_STS_SUCCESS : OS_STS_FILE_INUSE;
}

EOSSTS COsFile::DeleteFolderIfEmptyRecursive(const char* folder, bool testonly)
{
    // The test doesn't look inside: whatever exists is reported as in use, and only a missing
    // folder as a success.
    if (testonly)
        return folder && Exists(folder) ? OS_STS_FILE_INUSE : OS_STS_SUCCESS;
    return DeleteRun(folder, /*onlyempty=*/true);
}

EOSSTS COsFile::Copy(const char* source, const char* destination, bool keeptimes, bool unused)
{
    if (!source) {
        OsLogError("a_szFilename is null...");
        return OS_STS_BADARG;
    }
    if (!destination) {
        OsLogError("a_szNewFilename is NULL...");
        return OS_STS_BADARG;
    }

    // Only a regular file is sure to end; the other end of a pipe isn't waited for.
    const OsOpenedFile from = OsPathOpen(source, O_RDONLY | O_NONBLOCK);
    struct stat status;
    if (!from || fstat(from.Get(), &status) != 0 || !S_ISREG(status.st_mode)) {
        const EOSSTS failure = from ? OS_STS_FAIL : OsPathFailure(OS_STS_FAIL);
        FolderLogCopyFailed(source, destination, 0);
        return failure;
    }
    struct stat existing;
    // Source and destination are the same file, perhaps by a link. Opening the destination would
    // cut it to nothing before it is read.
    if (OsPathStat(destination, &existing, OS_PATHFLAG_QUIET) == 0 && existing.st_dev == status.st_dev &&
        existing.st_ino == status.st_ino)
        return OS_STS_SUCCESS;

    // What its owner has closed stays so in a copy: somebody may have given it the name of something that everybody reads.
    const bool closed = from.shared && !(status.st_mode & 0077);
    // The old file goes, so that its mode and whoever has it open don't matter. O_EXCL then makes
    // the opening fail if the name is taken again in between.
    if (closed)
        OsPathUnlink(destination);
    // A closed file gets 0600, a copy that keeps times the rights of its source. For the others
    // 0666 is only the request, as for any new file.
    const mode_t mode = closed ? 0600 : keeptimes ? status.st_mode & 0777 : 0666;
    OsOpenedFile to = OsPathOpen(destination, O_WRONLY | O_CREAT | (closed ? O_EXCL : O_TRUNC), mode);
    if (!to) {
        // Kept before the log is written, which may change errno.
        const int error = errno;
        FolderLogCopyFailed(source, destination, error);
        if (error == EACCES || error == kOsPathRefused)
            return OS_STS_FILE_ACCESSDENIED;
        // ETXTBSY means that the destination is a program that is running.
        return error == ETXTBSY ? OS_STS_FILE_INUSE : OS_STS_FAIL;
    }
    if (!closed)
        to.HandOver();
    else if (fchown(to.Get(), status.st_uid, status.st_gid) != 0)
        errno = 0;  // only root can
    // Noted for the failure below: half a copy is deleted, but not a device that the caller has
    // named as the destination.
    const bool regular = fstat(to.Get(), &existing) == 0 && S_ISREG(existing.st_mode);
    const bool copied = FolderCopyBytes(from.Get(), to.Get());
    // After the last byte, since each write would set the time of the change anew.
    if (copied && keeptimes)
        FolderKeepTimes(to, status, mode, destination);
    // Some write errors show only when the file is closed, so its result counts. Release keeps the
    // destructor from closing it twice, and standing first it also closes after a failed copy.
    if (close(to.descriptor.Release()) != 0 || !copied) {
        FolderLogCopyFailed(source, destination, 0);
        if (regular)
            Delete(destination, OS_FILETYPE_FILE);
        return OS_STS_FAIL;
    }
    return OS_STS_SUCCESS;
}

EOSSTS COsFile::CopyDirectory(const char* source, const char* destination, bool recursive,
                              OsFileCopyDirectoryCallback callback, void* context, bool keeptimes, bool overwrite)
{
    if (!source || !destination) {
        OsLogError("a_szFilename is null...");
        return OS_STS_BADARG;
    }
    // Without recursive the files directly in the source are copied and its folders left out.
    return FolderCopy(destination, recursive, callback, context, keeptimes, overwrite).Run(source, destination);
}

EOSSTS COsFile::Move(const char* from, const char* to)
{
    if (!from) {
        OsLogError("a_szFilename is null...");
        return OS_STS_BADARG;
    }
    if (!to) {
        OsLogError("a_szNewFilename is NULL...");
        return OS_STS_BADARG;
    }
    // There is no copy as a second way: when the rename isn't possible, the move fails.
    if (OsPathRename(from, to) == 0)
        return OS_STS_SUCCESS;
    OsLogError("rename failed...");
    return OsPathFailure(OS_STS_FAIL);
}

EOSSTS COsFile::SetFileAccess(const char* path, EOSFILEACCESS access, bool recursive, int depth)
{
    if (!path) {
        OsLogError("a_szFilename is null...");
        return OS_STS_BADARG;
    }
    const std::string name = FolderWithoutSlashes(path);
    if (!Exists(name.c_str())) {
        OsLogError("Can't find file to set its access: %s", path);
        return OS_STS_FILE_NOTFOUND;
    }
    // What is inside comes first: 0444 takes the right to enter from the folder, and its entries
    // couldn't be reached any more. Their results are ignored; the status returned is that of the
    // path itself.
    if (recursive && FolderIsFolder(name.c_str())) {
        FolderEntries entries(AT_FDCWD, name.c_str(), true);
        mode_t mode;
        while (const char* child = entries ? entries.Next(mode) : nullptr)
            if (!S_ISLNK(mode) && OsFileIsOneName(name.c_str(), child))  // a link's target may lie outside the tree
                SetFileAccess((name + "/" + child).c_str(), access, true, depth + 1);
    }
    if (access != OS_FILEACCESS_READ && access != OS_FILEACCESS_READWRITE) {
        OsLogDebug("Invalid file access for SetFileAccess: %d", access);
        return OS_STS_BADARG;
    }
    // The former mode doesn't matter, and files and folders get the same: 0444 for reading, 0770
    // for reading and writing.
    const auto change = [access](mode_t) -> mode_t { return access == OS_FILEACCESS_READ ? 0444 : 0770; };
    return OsPathChmod(name.c_str(), change) == 0 ? OS_STS_SUCCESS : OsPathFailure(OS_STS_FAIL);
}

EOSSTS COsFile::SetAccess(const char* path, EOSFILEACCESS access)
{
    return COsCfg::SetAccess(path, access);
}

int COsFile::SetAccessWorld(const char* path, int descriptor)
{
    // Gives the group and the others what the owner has. 0600 becomes 0666 and 0400 becomes 0444;
    // with the owner's execute bit the others get no right to write, so 0700 becomes 0755.
    const auto change = [](mode_t former) {
        const mode_t rights = former & 0600;
        const mode_t shared = rights | rights >> 3 | rights >> 6;
        // Others may look into a folder and run a program, but write to neither.
        const mode_t mode = former & 0100 ? rights | 0111 | (shared & 0044) : shared;
        // A mode that already has all these bits stays, even with more of them: 0777 isn't lowered
        // to 0755.
        return (former & mode) == mode ? former : mode;
    };
    // The path goes first; the descriptor is used only when the path is null or empty.
    if (path && *path)
        return OsPathChmod(path, change);
    struct stat status;
    if (const int failed = fstat(descriptor, &status))
        return failed;
    // The stamp goes from a file that is open to others, and from a program.
    const mode_t former = status.st_mode & ALLPERMS;
    mode_t mode = change(former);
    if (S_ISREG(status.st_mode))
        mode = OsPathIsClosed(mode) ? mode | (former & kOsPathStamp) : mode & ~kOsPathStamp;
    // Without a change fchmod isn't called, which would fail for a file of another user even if
    // its mode is right.
    return mode == former ? 0 : fchmod(descriptor, mode);
}

EOSSTS COsFile::SetFileTimes(const char* path, const OsTimeRecord* accessed, const OsTimeRecord* modified)
{
    OsFileInfo info;
    if (const EOSSTS known = GetFileInfo(path, &info)) {
        OsLogError("OsFileGetFileInfo failed...");
        return known;
    }
    // In the order of utimensat: first the access, then the change.
    const timespec times[] = {OsFileTimeSpec(accessed), OsFileTimeSpec(modified)};
    // Who may write to a shared file that isn't his own goes without, as with an open file.
    const OsPathEnd end(info.szPath);
    if (end && (utimensat(end.Folder(), end.Name(), times, end.IsShared() ? AT_SYMLINK_NOFOLLOW : 0) == 0 ||
                faccessat(end.Folder(), end.Name(), R_OK | W_OK, 0) == 0))
        return OS_STS_SUCCESS;
    OsLogError("Open failed...%d %d <%s>", OS_STS_FILE_ACCESSDENIED, info.eosfiletype, path);
    return OS_STS_FAIL;
}

EOSSTS COsFile::GetLink(const char* link, char* target, size_t size)
{
    // Follows the link, so one whose target is missing is reported as not found.
    if (!Exists(link))
        return OS_STS_FILE_NOTFOUND;
    // Checked before size - 1 is formed, which would wrap round for 0.
    if (!target || !size)
        return OS_STS_BADARG;
    const OsPathEnd end(link, OS_PATHFLAG_ITSELF);
    // readlinkat writes no terminator, so a byte is kept for it. A target that doesn't fit is cut
    // without an error.
    const ssize_t length = end ? readlinkat(end.Folder(), end.Name(), target, size - 1) : -1;
    if (length < 0)
        return OS_STS_FAIL;
    target[length] = '\0';
    return OS_STS_SUCCESS;
}

EOSSTS COsFile::CreateLink(const char* target, const char* link, const char* description, const char* iconfile,
                           int iconindex, const char* folder, int hotkey, int window, bool forceunique,
                           bool createlinkfolder, bool hard, const char* parameters)
{
    // A null pointer must not reach "%s".
    const auto shown = [](const char* text) { return text ? text : "(null)"; };
    OsLogDebug("CreateLink: file..........<%s>", shown(target));
    OsLogDebug("CreateLink: link..........<%s>", shown(link));
    OsLogDebug("CreateLink: description...<%s>", shown(description));
    OsLogDebug("CreateLink: iconfile......<%s>", shown(iconfile));
    // The description, the icon, the folder, the hotkey, the window, forceunique and the
    // parameters are only logged; they have no effect on the link.
    OsLogDebug("CreateLink: iconindex.....%d", iconindex);
    OsLogDebug("CreateLink: directory.....<%s>", shown(folder));
    OsLogDebug("CreateLink: hotkey........%d", hotkey);
    OsLogDebug("CreateLink: window........%d", window);
    OsLogDebug("CreateLink: forceunique...%d", forceunique);
    OsLogDebug("CreateLink: linkpath......%d", createlinkfolder);
    OsLogDebug("CreateLink: hard..........%d", hard);
    OsLogDebug("CreateLink: params........<%s>", shown(parameters));
    if (!target || !Exists(target)) {
        OsLogError("CreateLink: file not found...<%s>", shown(target));
        return OS_STS_FILE_NOTFOUND;
    }
    if (!link)
        return OS_STS_FAIL;

    const char* const slash = strrchr(link, '/');
    // "/a/b" gives "/a". It is empty for a name without a slash and for one directly below the
    // root, where no folder has to be made.
    const std::string linkfolder(link, slash ? slash - link : 0);
    if (!linkfolder.empty() && !Exists(linkfolder.c_str()) && createlinkfolder) {
        OsLogError("CreateLink: creating the link path...<%s>", linkfolder.c_str());
        // A failure is only logged, as the making of the link below shows whether it matters.
        if (Create(linkfolder.c_str()) != OS_STS_SUCCESS)
            OsLogError("CreateLink: OsFileCreateDirectory failed...<%s>", linkfolder.c_str());
    }
    // symlinkat doesn't replace an existing name, so a former file has to go. The type keeps a
    // real folder of that name from being deleted.
    if (!hard)
        Delete(link, OS_FILETYPE_FILE);
    const OsPathEnd end(link, OS_PATHFLAG_ITSELF);
    if (end && (hard ? OsPathLink(target, link) : symlinkat(target, end.Folder(), end.Name())) == 0)
        return OS_STS_SUCCESS;
    return errno == EACCES ? OS_STS_FILE_ACCESSDENIED : OsPathFailure(OS_STS_FAIL);
}
