// Looks up single names and wildcard patterns and describes what it finds in an OsFileInfo. That
// structure is also the state of a search: pvSearch holds the open folder, szPattern the pattern,
// and szPath the folder with the current name behind it. FindFirst starts a search, FindNext
// continues it, and FindClose must end one that is left before its last entry, or the folder stays
// open. A single name opens no folder, so FindNext has nothing more to give for it. Exists and
// GetFileInfo are built on the same steps.
#define OS_UNIT "os_cosfile"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/files/os_cosfile.h"
#include "os/files/os_cosfileimpl.h"
#include "os/files/os_sharedpath.h"

namespace {

constexpr int kFindDebugBit = 0x8000;  // of the debug mask: log missing single files too

bool FindHasWildcard(const char* path)
{
    // Decides between a search and a single lookup. Brackets are ordinary characters here.
    return strpbrk(path, "*?") != nullptr;
}

// The lower-case name too. Only ASCII letters: the names are UTF-8.
bool FindSetName(OsFileInfo* info, const char* name)
{
    // A name that doesn't fit with its terminator is refused, not cut. szLowername takes as many
    // bytes, so it must not be the smaller one.
    if (strlen(name) >= sizeof(info->szName))
        return false;
    strcpy(info->szName, name);
    char* out = info->szLowername;
    // "Größe.TXT" becomes "größe.txt"; the bytes of the other letters lie outside the range and
    // stay as they are.
    for (; *name; ++name)
        *out++ = *name >= 'A' && *name <= 'Z' ? *name + ('a' - 'A') : *name;
    *out = '\0';
    return true;
}

// The next matching entry of the folder whose path ends at folderlength. One that can't be looked up, such as a link
// without a target or a file that was removed meanwhile, is passed over.
EOSSTS FindNextEntry(OsFileInfo* info, size_t folderlength)
{
    DIR* const folder = static_cast<DIR*>(info->pvSearch);
    while (const dirent* const entry = readdir(folder)) {
        const char* const name = entry->d_name;
        // An empty pattern takes every name; StrWildCmp gives 0 for a match.
        if (info->szPattern[0] && COsString::StrWildCmp(info->szPattern, name) != 0)
            continue;
        // Joined as it is: a name may hold a colon, and outside the shared folders a backslash.
        info->szPath[folderlength] = '\0';
        if (!OsFileIsOneName(info->szPath, name))
            continue;
        // Counts the folder, the '/' and the name: 10 + 1 + 5 is 16, which needs 17 bytes with the
        // terminator.
        if (folderlength + 1 + strlen(name) >= sizeof(info->szPath) || !FindSetName(info, name)) {
            OsLogDebug("name is too long...<%s>", name);
            continue;
        }
        info->szPath[folderlength] = '/';
        strcpy(info->szPath + folderlength + 1, name);

        struct stat status;
        // Looks at the entry itself, so that a link can be told from its target.
        const bool known = fstatat(dirfd(folder), name, &status, AT_SYMLINK_NOFOLLOW) == 0;
        info->u8Link = known && S_ISLNK(status.st_mode);
        // For a link the second call replaces the status with the target's, so size, type and
        // times describe what the link leads to.
        if (!known || (info->u8Link && OsPathStat(info->szPath, &status) != 0)) {
            OsLogDebug("stat failed...<%s>", info->szPath);
            continue;
        }
        OsFileInfoFromStat(info, status);
        return OS_STS_SUCCESS;
    }
    // Cleared when the folder is closed at its end, so that a further FindNext finds nothing and
    // FindClose doesn't close it again.
    info->pvSearch = nullptr;
    closedir(folder);
    return OS_STS_FILE_NOTFOUND;
}

// Whatever isn't refused counts as missing.
EOSSTS FindFailure(EOSSTS status)
{
    return status == OS_STS_FILE_ACCESSDENIED ? status : OS_STS_FILE_NOTFOUND;
}

EOSSTS FindFirstByPattern(const char* path, OsFileInfo* info)
{
    char folder[512] = ".";
    const char* pattern = path;
    // "/a/b*.txt" gives the folder "/a" and the pattern "b*.txt". Wildcards work in the last part
    // only; in the folder they are ordinary characters.
    if (const char* const slash = strrchr(path, '/')) {
        pattern = slash + 1;
        if (static_cast<size_t>(slash - path) >= sizeof(folder))
            return OS_STS_FILE_NOTFOUND;
        memcpy(folder, path, slash - path);
        folder[slash - path] = '\0';
        // For "/x*" the part before the slash is empty, which would not name the root.
        if (slash == path)
            strcpy(folder, "/");
    }
    if (const EOSSTS failed = COsFile::PathAbsolute(info->szPath, sizeof(info->szPath), folder)) {
        OsLogDebug("OsFilePathAbsolute failed...<%s>", folder);
        return FindFailure(failed);
    }
    COsString::SStrCpy(info->szPattern, sizeof(info->szPattern), pattern);
    OsOpenedFile opened = OsPathOpen(info->szPath, O_RDONLY | O_DIRECTORY);
    info->pvSearch = opened ? fdopendir(opened.Get()) : nullptr;
    if (!info->pvSearch) {
        OsLogDebug("opendir failed...<%s>", info->szPath);
        return OS_STS_FILE_NOTFOUND;
    }
    // The stream owns the descriptor from here on. Not earlier: if fdopendir fails, the opened
    // file still has to close it.
    opened.descriptor.Release();
    const size_t length = strlen(info->szPath);
    const EOSSTS found = FindNextEntry(info, length == 1 ? 0 : length);  // below "/" there is no further '/'
    if (found != OS_STS_SUCCESS)
        OsLogDebug("readdir failed...<%s>", path);
    return found;
}

EOSSTS FindSingle(const char* path, OsFileInfo* info)
{
    const char* const slash = strrchr(path, '/');
    struct stat status;
    // The name is the last part of the path as the caller wrote it.
    if (!FindSetName(info, slash ? slash + 1 : path))
        return OS_STS_FILE_NOTFOUND;
    // Asks about the path itself, while the later call follows a link and delivers the target's
    // data.
    info->u8Link = OsPathStat(path, &status, OS_PATHFLAG_ITSELF | OS_PATHFLAG_QUIET) == 0 && S_ISLNK(status.st_mode);
    if (const EOSSTS failed = COsFile::PathAbsolute(info->szPath, sizeof(info->szPath), path)) {
        if (g_poslog && (g_poslog->GetDebugLevel() & kFindDebugBit))
            OsLogDebug("OsFilePathAbsolute failed...<%s>", path);
        return FindFailure(failed);
    }
    if (OsPathStat(info->szPath, &status) != 0)
        return OS_STS_FILE_NOTFOUND;
    OsFileInfoFromStat(info, status);
    return OS_STS_SUCCESS;
}

}  // namespace

void OsFileInfoFromStat(OsFileInfo* info, const struct stat& status)
{
    info->u64Size = status.st_size;
    // Character devices count as files; only pipes, block devices and sockets are something else.
    // COsFile::Delete compares its type with this result.
    info->eosfiletype = S_ISDIR(status.st_mode) ? OS_FILETYPE_FOLDER
                        : S_ISFIFO(status.st_mode) || S_ISBLK(status.st_mode) || S_ISSOCK(status.st_mode) ? OS_FILETYPE_OTHER
                                                                                                          : OS_FILETYPE_FILE;
    // Any write bit is enough, the owner's, the group's or the others': 0644 is writable, 0444
    // isn't. It doesn't tell whether this process may write.
    info->eosfileaccess = status.st_mode & 0222 ? OS_FILEACCESS_READWRITE : OS_FILEACCESS_READ;
    COsTime::ConvertTimetToSystem(status.st_atime, &info->ostimerecordAccessed);
    COsTime::ConvertTimetToSystem(status.st_mtime, &info->ostimerecordModified);
}

EOSSTS COsFile::FindFirst(const char* path, OsFileInfo* info, EOSFILEREDIRECTION redirection)
{
    if (!path) {
        OsLogError("a_szFilename is null...");
        return OS_STS_BADARG;
    }
    if (!info) {
        OsLogError("a_posfileinfo is NULL...");
        return OS_STS_BADARG;
    }
    // Only clears and doesn't close, because a fresh structure may hold anything. A search still
    // running in it has to be closed by the caller first.
    FindClear(info);
    const EOSSTS found = FindHasWildcard(path) ? FindFirstByPattern(path, info) : FindSingle(path, info);
    // Lookups that fail on the way leave an errno that says nothing about the result.
    errno = 0;
    return found;
}

EOSSTS COsFile::FindNext(OsFileInfo* info)
{
    if (!info) {
        OsLogError("a_posfileinfo is NULL...");
        return OS_STS_BADARG;
    }
    if (!info->pvSearch)
        return OS_STS_FILE_NOTFOUND;
    // An entry's name has no slash, so the last one ends the folder: 4 for "/tmp/a", and 0 for an
    // entry of the root.
    const char* const slash = strrchr(info->szPath, '/');
    const EOSSTS found = FindNextEntry(info, slash ? slash - info->szPath : 0);
    errno = 0;
    return found;
}

EOSSTS COsFile::FindClose(OsFileInfo* info)
{
    if (!info) {
        OsLogError("a_posfileinfo is NULL...");
        return OS_STS_BADARG;
    }
    // Null after a single lookup, a failed start or the end of a search, so closing is allowed in
    // those cases too.
    if (info->pvSearch)
        closedir(static_cast<DIR*>(info->pvSearch));
    FindClear(info);
    return OS_STS_SUCCESS;
}

void COsFile::FindClear(OsFileInfo* info)
{
    if (info)
        *info = {};
}

bool COsFile::Exists(const char* path, EOSFILEREDIRECTION redirection)
{
    if (!path) {
        OsLogError("a_szFilename is null...");
        return false;
    }
    if (!FindHasWildcard(path)) {
        struct stat status;
        // A path too long for an OsFileInfo counts as missing, as FindFirst couldn't deliver it.
        // Links are followed, so one without a target doesn't exist.
        const bool found = strlen(path) < sizeof(OsFileInfo::szPath) && OsPathStat(path, &status) == 0;
        errno = 0;
        return found;
    }
    OsFileInfo info;
    const bool found = FindFirst(path, &info, redirection) == OS_STS_SUCCESS;
    // A match leaves the folder open.
    FindClose(&info);
    return found;
}

EOSSTS COsFile::GetFileInfo(const char* path, OsFileInfo* info, EOSFILEREDIRECTION redirection)
{
    if (!path || !*path)
        return OS_STS_FILE_NOTFOUND;
    // Tells a path that is refused from one that isn't there; Exists gives false for both.
    if (!Exists(path, redirection))
        return OsPathIsRefused(path) ? OS_STS_FILE_ACCESSDENIED : OS_STS_FILE_NOTFOUND;
    OsFileInfo found;
    const EOSSTS status = FindFirst(path, &found, redirection);
    if (status != OS_STS_SUCCESS) {
        OsLogError("OsFileFindFirst failed...%d", status);
    } else if (info) {
        *info = found;
        // The copy must not keep the stream, which FindClose closes right after.
        info->pvSearch = nullptr;
    }
    FindClose(&found);
    return status;
}
