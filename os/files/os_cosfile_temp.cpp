// Serves temporary names and folders, a checksum over a folder tree, a list of processes that hold
// given files, and the filling in of folder placeholders. GetFolderSignature walks the tree with a
// stack of searches and shares its memory of the last folder between threads under a spin lock.
// FilesInUse runs lsof and picks matching lines from its output. LoadFolders must run before
// LoadFoldersFillIn, which takes its texts from the table that the former fills.
#define OS_UNIT "os_cosfile"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <string>
#include <vector>

#include "os/config/os_coscfg.h"
#include "os/config/os_coscfg_text.h"
#include "os/core/os_guards.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/files/os_cosfile.h"
#include "os/files/os_sharedpath.h"

namespace {

constexpr int kTempAttempts = 10;
constexpr size_t kTempSignatureLevels = 30;
constexpr double kTempSignatureFreshSeconds = 0.1;
constexpr size_t kTempInUseEntries = 256;  // the last one stays empty
constexpr size_t kTempInUseOutput = 1024 * 1024;

// The folder whose signature was computed last.
struct TempSignatureMemory {
    OsSpinWord lock;
    char folder[512];
    bool valid;
    long long tick;
};
TempSignatureMemory s_tempsignature;

// What takes the place of "@@@SYSTEMROOT@@@" and the like in texts from other systems.
struct TempFolder {
    const char* name;
    bool always;
    const char* variable;  // in the environment, with its default; else a path of the configuration
    const char* value;
    EOSPATH kind;
};
// A variable that isn't null means the environment, otherwise kind selects the path. The closing
// "@@@" keeps APPDATA from matching inside APPDATALOCAL, so no order is needed for the replacing.
constexpr TempFolder kTempFolders[] = {
    {"@@@SYSTEMROOT@@@", true, "systemroot", "C:\\Windows", {}},
    {"@@@PROGRAMFILES@@@", true, "programfiles", "C:\\Program Files", {}},
    {"@@@PROGRAMFILESX86@@@", true, "programfilesx86", "C:\\Program Files (x86)", {}},
    {"@@@PROGRAMDATA@@@", false, nullptr, nullptr, OS_PATH_WRITEABLE_FOLDER_LEGACY},
    {"@@@APPDATA@@@", false, nullptr, nullptr, OS_PATH_WRITEABLE_FOLDER_ROOT},
    {"@@@APPDATALOCAL@@@", false, nullptr, nullptr, OS_PATH_WRITEABLE_FOLDER_LOCAL},
    {"@@@APPDATAROAMING@@@", false, nullptr, nullptr, OS_PATH_WRITEABLE_FOLDER_ROAMING},
};
// Goes by the same index as kTempFolders.
char s_aszTempFolders[std::size(kTempFolders)][256];

// A name stands in a line as a field of its own, behind the process.
const char* TempFindFile(const char* line, const char* const* files)
{
    for (; *files && **files; ++files)
        for (const char* found = strstr(line, *files); found; found = strstr(found + 1, *files))
            if (found - line >= 2 && (found[-1] == ' ' || found[-1] == '\t'))
                return found;
    return nullptr;
}

}  // namespace

// Finds an unused name by creating a file and deleting it at once. The caller gets only the name
// and has to create the file itself.
EOSSTS COsFile::GetTempName(const char* folder, char* name, const char* prefix, size_t size)
{
    if (!folder) {
        OsLogError("a_szTempDir is NULL...");
        return OS_STS_BADARG;
    }
    if (!name) {
        OsLogError("a_szTempName is NULL...");
        return OS_STS_BADARG;
    }
    if (!prefix) {
        OsLogError("a_szTempPrefix is NULL...");
        return OS_STS_BADARG;
    }
    const bool separated = !*folder || strchr("/\\", folder[strlen(folder) - 1]);
    const std::string pattern = std::string(folder) + (separated ? "" : "/") + prefix + "XXXXXX";
    // Only a refusal ends the call here; other trouble with the folder shows when the file is
    // created.
    if (!OsPathEnd(pattern.c_str()) && errno == kOsPathRefused)
        return OS_STS_FILE_ACCESSDENIED;
    for (int attempt = 0; attempt < kTempAttempts; ++attempt) {
        // mkostemp writes over the X's, so each attempt needs a fresh copy of the pattern.
        std::string path = pattern;
        if (const OsDescriptor file(mkostemp(path.data(), O_CLOEXEC)); file) {
            OsPathUnlink(path.c_str());
            return COsString::SStrCpy(name, size, path.c_str()) ? OS_STS_SUCCESS : OS_STS_FAIL;
        }
        OsLogError("mkstemp failed, retrying...<%s>", pattern.c_str());
        COsTime::Sleep(0, OS_UNIT, __LINE__);
    }
    OsLogError("mkstemp failed...");
    return OS_STS_FAIL;
}

// Builds a path in the log folder from the time and the suffix. At 09:30:05 and 7 milliseconds the
// name starts with "0930050007"; without the time it is the suffix alone.
EOSSTS COsFile::GetLogTempName(const char* suffix, char* name, size_t size, bool time, bool milliseconds)
{
    char text[16] = "";
    OsTimeRecord now;
    if (time && COsTime::GetLocalTime(&now) == OS_STS_SUCCESS) {
        if (milliseconds)
            COsString::SStrPrintf(text, sizeof(text), "%.2d%.2d%.2d%.4d", now.hour, now.minute, now.second, now.millisecond);
        else
            COsString::SStrPrintf(text, sizeof(text), "%.2d%.2d%.2d", now.hour, now.minute, now.second);
    }
    PathSet(name, size, OsCfgSetting(OS_CFGTAG_LOGDIRECTORY));
    PathAppend(name, size, text);
    COsString::SStrCat(name, size, suffix);
    return OS_STS_SUCCESS;
}

EOSSTS COsFile::GetTempDir(char* folder, size_t size)
{
    if (!folder) {
        OsLogError("a_szTempDir is null...");
        return OS_STS_BADARG;
    }
    PathSet(folder, size, OsCfgSetting(OS_CFGTAG_TMPDIRECTORY));
    // Each run of the services has a folder of its own.
    if (*folder && !Exists(folder))
        Create(folder);
    return OS_STS_SUCCESS;
}

// Takes the system's folder, not the one from the configuration that GetTempDir uses.
EOSSTS COsFile::GetTempDirFromOs(char* folder, size_t size)
{
    COsCfg::GetEnv("TMPDIR", "/tmp", size, folder);
    return OS_STS_SUCCESS;
}

// Computes a checksum over number, name, size and time of change of the entries in a tree; the
// contents of files aren't read. The order of the listing counts as well, since the entries are
// numbered.
EOSSTS COsFile::GetFolderSignature(const char* folder, uint32_t* signature, EOSFILEREDIRECTION redirection, bool optimize)
{
    if (!folder || !*folder || !signature) {
        OsLogError("bad argument...");
        return OS_STS_BADARG;
    }
    *signature = 0;
    if (optimize) {
        // The lock is held only for looking up and storing, not during the walk.
        const OsSpinGuard memory(s_tempsignature.lock);
        if (s_tempsignature.valid && strcmp(s_tempsignature.folder, folder) == 0 &&
            OsTimeGetPerformanceDiff(s_tempsignature.tick) <= kTempSignatureFreshSeconds) {
            // Each hit renews the time, so a folder that is asked for again and again stays fresh.
            s_tempsignature.tick = OsTimeGetPerformanceTick();
            return OS_STS_SUCCESS;
        }
        // Nothing is remembered until the walk has succeeded, so a failure can't pass for a fresh
        // result.
        s_tempsignature.valid = false;
    }

    OsFileInfo root;
    if (GetFileInfo(folder, &root, redirection) != OS_STS_SUCCESS) {
        OsLogError("file not found...<%s>", folder);
        return OS_STS_FILE_NOTFOUND;
    }
    if (root.eosfiletype != OS_FILETYPE_FOLDER) {
        OsLogError("not a folder...<%s>", folder);
        return OS_STS_BADARG;
    }

    // One search for each level of the tree.
    std::vector<std::unique_ptr<OsFileInfo>> levels;
    EOSSTS found = OS_STS_SUCCESS;
    const auto descend = [&](const char* path) {
        levels.push_back(std::make_unique<OsFileInfo>());
        found = FindFirst((std::string(path) + "/*").c_str(), levels.back().get(), redirection);
    };
    // A folder without entries keeps this start value as its signature.
    uint32_t sum = UINT32_MAX;
    int count = 0;
    for (descend(folder); !levels.empty();) {
        OsFileInfo& entry = *levels.back();
        // The level is at its end or couldn't be listed. It is closed, and the search one level up
        // goes on behind the folder just left.
        if (found != OS_STS_SUCCESS) {
            FindClose(&entry);
            levels.pop_back();
            if (!levels.empty())
                found = FindNext(levels.back().get());
            continue;
        }
        if (strcmp(entry.szName, ".") != 0 && strcmp(entry.szName, "..") != 0) {
            char modified[32] = "";
            COsTime::GetStringTime(&entry.ostimerecordModified, modified, sizeof(modified));
            // The first entry, "a.txt" with 12 bytes, gives "1a.txt12" and its time. The previous
            // sum is the start of the next, and a folder is added before its contents.
            const std::string text = std::to_string(++count) + entry.szName + std::to_string(entry.u64Size) + modified;
            sum = COsMem::Checksum32Fast(text.data(), text.size(), true, sum);
            if (entry.eosfiletype == OS_FILETYPE_FOLDER) {
                // A folder found on the 30th level ends the whole walk, and the signature covers
                // what was read up to there.
                if (levels.size() >= kTempSignatureLevels)
                    break;
                descend(entry.szPath);
                continue;
            }
        }
        found = FindNext(&entry);
    }
    // After a complete walk the stack is empty; this closes the searches that the limit on levels
    // left open.
    for (const auto& level : levels)
        FindClose(level.get());
    *signature = sum;

    // A longer name isn't remembered, so the strcpy below fits.
    if (optimize && strlen(folder) < sizeof(s_tempsignature.folder)) {
        const OsSpinGuard memory(s_tempsignature.lock);
        strcpy(s_tempsignature.folder, folder);
        s_tempsignature.tick = OsTimeGetPerformanceTick();
        s_tempsignature.valid = true;
    }
    return OS_STS_SUCCESS;
}

// On success the caller owns the list, also when no file was asked for or none is in use. It holds
// at most 255 entries.
EOSSTS COsFile::FilesInUse(const char* const* files, OsFileAndProcess** list, bool oneperprocess, bool unused1, bool unused2)
{
    if (!files || !list) {
        OsLogError("null argument...");
        return OS_STS_BADARG;
    }
    *list = static_cast<OsFileAndProcess*>(OsAlloc(kTempInUseEntries * sizeof(OsFileAndProcess)));
    if (!*list) {
        OsLogError("OsMemAlloc failed...");
        return OS_STS_LOWMEMORY;
    }
    if (!*files || !**files)
        return OS_STS_SUCCESS;
    // The options keep user ids, ports and addresses as numbers, which spares lsof the lookup of
    // names.
    const char* const command[] = {"lsof", "-l", "-P", "-n", nullptr};
    std::string output(kTempInUseOutput, '\0');
    if (OsCfgReadProgram(command, output.data(), output.size(), /*errors=*/true) <= 0)
        OsLogError("fread failed...");

    OsFileAndProcess* const begin = *list;
    OsFileAndProcess* end = begin;
    char* state = nullptr;
    for (char* line = strtok_r(output.data(), "\r\n", &state); line && end < begin + kTempInUseEntries - 1;
         line = strtok_r(nullptr, "\r\n", &state)) {
        const char* const file = TempFindFile(line, files);
        if (!file)
            continue;
        // The path is copied before strtok_r, which writes end marks into the same line and could
        // cut it at a blank.
        const std::string path(file, strnlen(file, sizeof(end->szFile) - 1));
        char* field = nullptr;
        const char* const process = strtok_r(line, "\t ", &field);
        const char* const number = strtok_r(nullptr, "\t ", &field);
        char* rest = nullptr;
        // A line such as "bash 123 ..." gives the process and its number. A second field that
        // isn't a number, as in the heading, gives 0 or leaves a rest, and the line is passed
        // over. Without a second field rest stays null, but the test for 0 comes first.
        const long long pid = number ? strtoll(number, &rest, 10) : 0;
        if (pid == 0 || *rest)
            continue;
        // The first matching file of a process is kept, later ones are dropped.
        if (oneperprocess && std::any_of(begin, end, [pid](const OsFileAndProcess& one) { return one.i64Pid == pid; }))
            continue;
        snprintf(end->szProcess, sizeof(end->szProcess), "%s", process);
        snprintf(end->szFile, sizeof(end->szFile), "%s", path.c_str());
        end->i64Pid = pid;
        ++end;
    }
    qsort(begin, end - begin, sizeof(*begin), CompareOsFileAndProcess);
    return OS_STS_SUCCESS;
}

// Compares the raw bytes of whole entries, so the order follows their layout in memory.
int COsFile::CompareOsFileAndProcess(const void* first, const void* second)
{
    return memcmp(first, second, sizeof(OsFileAndProcess));
}

void COsFile::LoadFolders()
{
    // The first folder serves as the mark that the table is filled; its default isn't empty.
    if (s_aszTempFolders[0][0])
        return;
    for (size_t i = 0; i < std::size(kTempFolders); ++i) {
        const TempFolder& folder = kTempFolders[i];
        char* const path = s_aszTempFolders[i];
        if (folder.variable)
            COsCfg::GetEnv(folder.variable, folder.value, sizeof(s_aszTempFolders[i]), path);
        else
            COsCfg::GetPath(path, sizeof(s_aszTempFolders[i]), folder.kind);
    }
}

// Without all, only the entries marked always are replaced. With the default folder,
// "@@@SYSTEMROOT@@@\Temp" becomes "C:\Windows\Temp". Before LoadFolders the table is empty, and
// the placeholders would be replaced by nothing.
void COsFile::LoadFoldersFillIn(char* text, size_t size, bool all)
{
    for (size_t i = 0; i < std::size(kTempFolders); ++i)
        if (all || kTempFolders[i].always)
            COsString::SStrReplace(text, size, kTempFolders[i].name, s_aszTempFolders[i], true);
}
