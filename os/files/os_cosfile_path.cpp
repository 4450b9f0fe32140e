// Edits and checks paths in buffers of the caller, mostly in place. Nearly all of the path
// functions end in PathNormalize, which joins runs of separators, so the later searches for a
// slash can rely on one kind. PathAbsolute turns a name into a full path and takes shared places,
// missing files, folders and pipes each by a way of their own. OsFileJoinItem puts an item's name
// below a folder and refuses names that climb out of it.
#define OS_UNIT "os_cosfile"

#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <climits>
#include <cstdlib>
#include <cstring>

#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/files/os_cosfile.h"
#include "os/files/os_cosfileimpl.h"
#include "os/files/os_sharedpath.h"

namespace {

// Every run of slashes and backslashes becomes one separator, also at the begin and at the end.
template <class Char>
void PathJoinSeparators(Char* path, Char separator)
{
    const auto isseparator = [](Char c) { return c == Char('/') || c == Char('\\'); };
    if (!path)
        return;
    // Text before the first separator stays as it is, and a path without one isn't written to at
    // all.
    while (*path && !isseparator(*path))
        ++path;
    if (!*path)
        return;
    Char* out = path;
    // Only the last separator of a run is written: "a//b\" becomes "a/b/". Reading in[1] stays
    // within the string, as it is at worst the end mark, and out never overtakes in, so the work
    // can be done in place.
    for (const Char* in = path; *in; ++in) {
        if (!isseparator(*in))
            *out++ = *in;
        else if (!isseparator(in[1]))
            *out++ = separator;
    }
    *out = Char(0);
}

// The canonical form of an existing path; false when there is none, or when it does not fit.
bool PathResolve(char* absolute, size_t size, const char* path)
{
    // The result is built in a local buffer, so path and absolute may be the same, and a failure
    // leaves absolute as it was. PathAbsolute relies on both.
    char resolved[PATH_MAX];
    if (!realpath(path, resolved) || strlen(resolved) >= size)
        return false;
    memcpy(absolute, resolved, strlen(resolved) + 1);
    return true;
}

// When the user has no entry, the path is left untouched.
void PathHome(char* path, size_t size)
{
    char buffer[4096];
    passwd entry;
    passwd* found = nullptr;
    if (getpwuid_r(getuid(), &entry, buffer, sizeof(buffer), &found) == 0 && found)
        COsString::SStrCpy(path, size, found->pw_dir);
}

}  // namespace

// On Linux a backslash may be part of a file name, but PathNormalize would make a separator of it,
// and the one name would then point into a subfolder. In a shared folder such names are therefore
// refused.
bool OsFileIsOneName(const char* folder, const char* name)
{
    if (!strchr(name, '\\') || !OsPathIsShared(folder))
        return true;
    OsLogError("name with a backslash passed over...<%s>", name);
    return false;
}

// On false the path may already hold the joined name, so the caller must not use it.
bool OsFileJoinItem(char* path, size_t size, const char* folder, const char* name)
{
    COsFile::PathSet(path, size, folder);
    COsFile::PathRemoveTrailingSlash(path);
    const size_t length = strlen(path);
    // Counts the slash between the two and the end mark: a folder of 10 and a name of 5 characters
    // need a size of at least 17.
    if (length + 1 + strlen(name) >= size) {
        OsLogError("name is too long...<%s>", name);
        return false;
    }
    COsFile::PathAppend(path, size, name);
    // The check comes after the joining, so it sees what is left once backslashes and a drive
    // letter are gone. It starts at the slash behind the folder, whose own parts aren't judged.
    // "b/../c" is refused, "..b" passes.
    for (const char* component = path + length; component; component = strchr(component, '/')) {
        ++component;
        if (strncmp(component, "..", 2) == 0 && (component[2] == '/' || component[2] == '\0')) {
            OsLogError("name leads out of the folder...<%s>", name);
            return false;
        }
    }
    return true;
}

void COsFile::PathNormalize(char* path, char separator)
{
    PathJoinSeparators(path, separator);
}

void COsFile::PathNormalize(wchar_t* path, wchar_t separator)
{
    PathJoinSeparators(path, separator);
}

// The path "/" becomes empty. OsFileJoinItem counts on that, as PathAppend puts a slash in front
// of the name again.
void COsFile::PathRemoveTrailingSlash(char* path)
{
    PathNormalize(path);
    if (const size_t length = path ? strlen(path) : 0; length && path[length - 1] == '/')
        path[length - 1] = '\0';
}

// A source that doesn't fit is not cut off; the path becomes empty instead.
void COsFile::PathSet(char* path, size_t size, const char* source)
{
    if (!path || !source) {
        OsLogSerious("null argument...%p %d", static_cast<void*>(path),
                     static_cast<int>(reinterpret_cast<intptr_t>(source)));
        return;
    }
    const size_t length = strlen(source);
    if (length >= size) {
        OsLogSerious("buffer overflow...%u <%s>", static_cast<unsigned>(size), source);
        if (size)
            path[0] = '\0';
        return;
    }
    // The source may overlap the path, hence memmove.
    memmove(path, source, length + 1);
    PathNormalize(path);
}

// The name points into the path, and the path isn't cut: the caller gets the folder as a length.
// Without a slash the length is 0 and the name is the whole path; "/a" also has the length 0.
void COsFile::PathSplit(char* path, size_t* folderlength, char** name)
{
    PathNormalize(path);
    char* const slash = path ? strrchr(path, '/') : nullptr;
    if (folderlength)
        *folderlength = slash ? slash - path : 0;
    if (name)
        *name = slash ? slash + 1 : path;
}

// A drive letter is dropped, so "/data" and "C:\x" give "/data/x". The slash is added without
// looking, because PathNormalize joins it with a neighbour.
void COsFile::PathAppend(char* path, size_t size, const char* component)
{
    COsString::SStrCat(path, size, "/");
    if (component && component[0] && component[1] == ':') {
        OsLogDebug("PathAppend stripping drive letter...<%s>", component);
        component += 2;
    }
    COsString::SStrCat(path, size, component);
    PathNormalize(path);
}

void COsFile::PathAppendDll(char* path, size_t size)
{
    if (!path) {
        OsLogSerious("a_szPath is null...");
        return;
    }
    if (!COsString::StrEndsWith(path, ".so", true))
        COsString::SStrCat(path, size, ".so");
    PathNormalize(path);
}

// Programs have no extension here, so the path is only normalized.
void COsFile::PathAppendExe(char* path, size_t size)
{
    if (!path) {
        OsLogSerious("a_szPath is null...");
        return;
    }
    PathNormalize(path);
}

// An empty path counts as success and leaves the destination unchanged.
EOSSTS COsFile::PathAbsolute(char* absolute, size_t size, const char* path)
{
    if (!absolute || !size) {
        OsLogError("a_szAbsolute is null...");
        return OS_STS_FAIL;
    }
    if (!path) {
        OsLogError("a_szName is null...");
        return OS_STS_FAIL;
    }
    if (!*path) {
        OsLogDebug("a_szName is empty...");
        return OS_STS_SUCCESS;
    }

    // The path may lie in the destination.
    char name[512] = "";
    if (strcmp(path, "~") == 0)
        PathHome(name, sizeof(name));
    else
        COsString::SStrCpy(name, sizeof(name), path);
    // This must come after the copy into name, or a path in the destination would be wiped before
    // it is read.
    memset(absolute, 0, size);

    if (strcmp(name, ".") == 0 || strcmp(name, "..") == 0) {
        if (PathResolve(absolute, size, name))
            return OS_STS_SUCCESS;
        OsLogError("realpath failed...");
        return OS_STS_FAIL;
    }

    struct stat info;
    // Shared paths go through OsPathStat instead of stat, and a refusal is told apart from a
    // missing file. A missing one is returned as it was given.
    if (OsPathIsShared(name)) {
        const bool exists = OsPathStat(name, &info) == 0;
        if (!exists && errno == kOsPathRefused)
            return OS_STS_FILE_ACCESSDENIED;
        return COsString::SStrCpy(absolute, size, exists ? OsPathTidy(name).c_str() : name) ? OS_STS_SUCCESS : OS_STS_FAIL;
    }
    // A file that doesn't exist yet is accepted when its path starts at the root; a relative one
    // is reported as not found.
    if (stat(name, &info) != 0) {
        if (name[0] != '/')
            return OS_STS_FILE_NOTFOUND;
        return COsString::SStrCpy(absolute, size, name) ? OS_STS_SUCCESS : OS_STS_FAIL;
    }
    if (S_ISDIR(info.st_mode)) {
        if (PathResolve(absolute, size, name))
            return OS_STS_SUCCESS;
        OsLogError("realpath failed...");
        return OS_STS_FAIL;
    }

    // Only the folder is resolved at first: a pipe keeps the name by which it was called.
    char folder[512] = ".";
    const char* last = name;
    // In "log/a.txt" the folder is "log"; in "/a" it stays "/", because the only slash is the
    // first character. Without a slash the current folder is used.
    if (char* const slash = strrchr(name, '/')) {
        last = slash + 1;
        COsString::SStrCpy(folder, sizeof(folder), "/");
        if (slash != name) {
            *slash = '\0';
            COsString::SStrCpy(folder, sizeof(folder), name);
        }
    }
    if (!PathResolve(absolute, size, folder))
        COsString::SStrCpy(absolute, size, "/tmp");
    // The root already ends in a slash, and a second one would give "//a".
    if (strcmp(absolute, "/") != 0)
        COsString::SStrCat(absolute, size, "/");
    if (!COsString::SStrCat(absolute, size, last)) {
        absolute[0] = '\0';
        return OS_STS_FAIL;
    }
    // Links in the last name are followed now, except for a pipe. If this fails, the joined path
    // stays as the result.
    if (!S_ISFIFO(info.st_mode))
        PathResolve(absolute, size, absolute);
    return OS_STS_SUCCESS;
}

int COsFile::PathRedirection(bool on)
{
    return 0;
}

// Each byte other than a letter, digit, '-' or '_' becomes '_', dots included: "a b.txt" gives
// "a_b_txt". A character of several bytes gives several underscores. On bad arguments or too
// little room nothing is written.
void COsFile::GetSafeFileName(char* safe, size_t size, const char* name)
{
    if (!safe || !size || !name) {
        OsLogError("GetSafeFileName failed (bad argument)...%p %u %p", static_cast<void*>(safe), static_cast<unsigned>(size),
                   static_cast<const void*>(name));
        return;
    }
    if (strlen(name) >= size) {
        OsLogError("GetSafeFileName failed (destination string is too short...%s", name);
        return;
    }
    const auto issafe = [](char c) {
        return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-' || c == '_';
    };
    for (; *name; ++name)
        *safe++ = issafe(*name) ? *name : '_';
    *safe = '\0';
}

// The current folder belongs to the whole process, so this changes how relative paths resolve in
// all threads.
EOSSTS COsFile::SetCurrentDir(const char* folder)
{
    if (!folder || !*folder) {
        OsLogError("a_szDirectory is NULL or empty...");
        return OS_STS_BADARG;
    }
    OsLogDebug("SetCurrentDir: <%s>", folder);
    return chdir(folder) == 0 ? OS_STS_SUCCESS : OS_STS_FAIL;
}

EOSSTS COsFile::GetCurrentDir(char* folder, size_t size)
{
    if (getcwd(folder, size))
        return OS_STS_SUCCESS;
    // ERANGE means that the buffer is too small for the path; a larger one may succeed.
    return errno == ERANGE ? OS_STS_LOWMEMORY : OS_STS_FAIL;
}
