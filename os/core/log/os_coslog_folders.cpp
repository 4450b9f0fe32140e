// Does two separate jobs on folders. DeleteLogFolders walks down from a root and removes run
// folders that are neither young, nor in use, nor this process's own. CopyRoamingToLocal first
// checks that local user folders are really the active ones and then hands over to LogMoveRoaming,
// which moves either one model with the program folders or everything. For one model, copying and
// removing are two different calls; for everything, a single call can do both.
#define OS_UNIT "os_coslog"

// Old run folders, and the move of per-user data from the roaming to the local brand folder.

#include <cstring>
#include <string>

#include <strings.h>

#include "os/config/os_coscfg.h"
#include "os/core/log/os_coslog.h"
#include "os/core/log/os_coslogimpl.h"
#include "os/core/os_costime.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/files/os_cosfile.h"

namespace {

// Folders of programs that keep data for each user.
constexpr const char* kLogProgramFolders[] = {"velmond", "vecfgmgr", "tarnix", "nestra", "mervo", "fendral"};

// Looks at the last part of the path: "/tmp/log.12" is a run folder, "/tmp/catalog.1" isn't.
// Without a slash rfind gives npos, and adding 1 makes that 0.
bool LogIsRunFolder(const std::string& path)
{
    return path.compare(path.rfind('/') + 1, 4, "log.") == 0;
}

// The folder of this process's own run; empty when it logs elsewhere.
std::string LogOwnRunFolder()
{
    char file[512] = "";
    if (g_poslog)
        g_poslog->GetFilename(file, sizeof file);
    std::string path = file;
    // Drops one part at a time from the end: "/tmp/log.7/out/x.log" becomes "/tmp/log.7/out", then
    // "/tmp/log.7", and stops there. Without a run folder above it, the path shrinks to nothing.
    while (!path.empty() && !LogIsRunFolder(path))
        path.resize(path.find('/') == std::string::npos ? 0 : path.rfind('/'));
    return path;
}

bool LogRunIsYoung(const std::string& folder, int hours)
{
    OsFileInfo log{};
    OsTimeRecord now{};
    // With hours below 1 no run is young, and neither is a folder without a log file. Both may
    // then be deleted, unless they are in use.
    if (hours < 1 || COsFile::GetFileInfo((folder + "/*.log").c_str(), &log) != OS_STS_SUCCESS)
        return false;
    COsTime::GetSystemTime(&now);
    // The difference is in milliseconds: for 24 hours the limit is 86,400,000. The long long
    // factor keeps the product from overflowing an int.
    return COsTime::GetDifference(&now, &log.ostimerecordModified) < hours * 3600000LL;
}

bool LogRunIsInUse(const std::string& folder)
{
    const std::string path = folder + "/log.lock";
    if (!COsFile::Exists(path.c_str()))
        return false;
    COsFile lock;
    // A run counts as in use when its lock file can't be had exclusively. Any other reason for the
    // failure, such as missing rights, also keeps the folder.
    return lock.Open(path.c_str(), OS_FILEOPEN_TEMPORARY, OS_FILEACCESS_READWRITE, OS_FILESHARE_EXCLUSIVE) != OS_STS_SUCCESS;
}

// Each level takes a descriptor, and somebody may have nested thousands.
void LogDeleteRuns(const std::string& root, int hours, const std::string& own, int levels = 8)
{
    OsFileInfo entry{};
    for (EOSSTS sts = COsFile::FindFirst((root + "/*").c_str(), &entry); sts == OS_STS_SUCCESS;
         sts = COsFile::FindNext(&entry)) {
        // Copied because the next FindNext overwrites the entry.
        const std::string name = entry.szName;
        const std::string path = root + "/" + name;
        // Leading dots cover "." and "..", which would make the walk circle or climb. Links are
        // left out so that it can't leave the root.
        if (name.starts_with('.') || entry.eosfiletype != OS_FILETYPE_FOLDER || entry.u8Link)
            continue;
        // Compares only as many characters as the own folder has, so paths below it are spared as
        // well. Folders above it are shorter, don't match and are still searched.
        if (!own.empty() && strncasecmp(path.c_str(), own.c_str(), own.size()) == 0)
            continue;
        const bool isrun = name.starts_with("log.");
        // Run folders are judged as a whole and never searched. With 8 levels the root and seven
        // levels of folders below it are listed; an ordinary folder on the last one is left alone.
        if (!isrun && levels > 1)
            LogDeleteRuns(path, hours, own, levels - 1);
        else if (isrun && !LogRunIsYoung(path, hours) && !LogRunIsInUse(path))
            COsFile::DeleteRun(path.c_str());
    }
    COsFile::FindClose(&entry);
}

std::string LogBrandFolder(EOSPATH kind, const char* model = nullptr)
{
    char path[512] = "";
    COsCfg::GetPath(path, sizeof path, kind, model ? "XMODELDIRX" : nullptr, model);
    return path;
}

bool LogSysConstIs(const char* key, const char* otherwise, const char* value)
{
    return strcasecmp(COsCfg::SysConstGetValue(key, otherwise), value) == 0;
}

// One call of CopyRoamingToLocal. Its steps answer false when they failed, which ends the call.
class LogRoamingMove {
public:
    // The two folders are taken without a slash at the end, since the methods add one before each
    // name.
    LogRoamingMove(std::string local, std::string roaming, bool overwrite, bool removeRoaming)
        : m_local(std::move(local)), m_roaming(std::move(roaming)), m_overwrite(overwrite), m_remove(removeRoaming)
    {
    }

    void Model(const std::string& model) const;
    void Everything() const;

private:
    bool Folder(const std::string& name, bool program) const;
    bool CopyFolder(const std::string& from, const std::string& to) const;
    bool DeleteFolder(const std::string& path) const;
    void File(const std::string& local) const;
    void DeleteFiles(const std::string& localFolder, const std::string& model) const;
    std::string Counterpart(const std::string& local) const;

    const std::string m_local;
    const std::string m_roaming;
    const bool m_overwrite;
    const bool m_remove;
};

std::string LogRoamingMove::Counterpart(const std::string& local) const
{
    // With "/l/b" as local and "/r/b" as roaming folder, "/l/b/lists" becomes "/r/b/lists". A path
    // outside the local folder has no counterpart and gives an empty string.
    return local.starts_with(m_local) ? m_roaming + local.substr(m_local.size()) : std::string();
}

bool LogRoamingMove::CopyFolder(const std::string& from, const std::string& to) const
{
    // An existing target folder is fine; only a folder that is missing and can't be created is a
    // failure.
    if (!COsFile::Exists(to.c_str()) && COsFile::Create(to.c_str()) != OS_STS_SUCCESS) {
        OsLogDebug("CopyRoamingToLocal: OsFileCreateDirectory failed...<%s>", to.c_str());
        return false;
    }
    if (COsFile::CopyDirectory(from.c_str(), to.c_str(), /*recursive=*/true, /*callback=*/nullptr, /*context=*/nullptr,
                               /*keeptimes=*/false, m_overwrite) != OS_STS_SUCCESS) {
        OsLogDebug("CopyRoamingToLocal: CopyDirectory failed...<%s> <%s>", from.c_str(), to.c_str());
        return false;
    }
    return true;
}

bool LogRoamingMove::DeleteFolder(const std::string& path) const
{
    OsLogDebug("CopyRoamingToLocal: delete <%s>", path.c_str());
    if (COsFile::Delete(path.c_str(), OS_FILETYPE_FOLDER, true) == OS_STS_SUCCESS)
        return true;
    OsLogDebug("CopyRoamingToLocal: OsFileDeleteFolderForce failed...<%s>", path.c_str());
    return false;
}

// The folder of a model or of a program.
bool LogRoamingMove::Folder(const std::string& name, bool program) const
{
    const std::string local = m_local + "/" + name;
    const std::string roaming = m_roaming + "/" + name;
    if (program)
        OsLogDebug("CopyRoamingToLocal: check <%s> --> <%s>", roaming.c_str(), local.c_str());
    // When removing, nothing is copied. The roaming folder goes only if a local one exists, so
    // data that was never copied over isn't lost. That nothing had to be deleted counts as
    // success.
    if (m_remove)
        return !COsFile::Exists(local.c_str()) || !COsFile::Exists(roaming.c_str()) || DeleteFolder(roaming);
    // Having no roaming data is success too, otherwise the first program without any would stop
    // Model.
    if (!COsFile::Exists(roaming.c_str())) {
        OsLogDebug("CopyRoamingToLocal: no roaming to copy...<%s>", roaming.c_str());
        return true;
    }
    if (program)
        OsLogDebug("CopyRoamingToLocal: copy <%s> --> <%s>", roaming.c_str(), local.c_str());
    return CopyFolder(roaming, local);
}

// Copies one file unless a local one is already there and overwriting is off. A failed copy is
// logged with its status but doesn't end the call, unlike a failure in Folder.
void LogRoamingMove::File(const std::string& local) const
{
    const std::string roaming = Counterpart(local);
    OsLogDebug("CopyRoamingToLocal: check <%s> --> <%s>", roaming.c_str(), local.c_str());
    if (!COsFile::Exists(roaming.c_str()) || (COsFile::Exists(local.c_str()) && !m_overwrite))
        return;
    const EOSSTS sts = COsFile::Copy(roaming.c_str(), local.c_str());
    OsLogDebug("CopyRoamingToLocal: copied %d <%s> --> <%s>", sts, roaming.c_str(), local.c_str());
}

void LogRoamingMove::DeleteFiles(const std::string& localFolder, const std::string& model) const
{
    const std::string folder = Counterpart(localFolder);
    // Without this test the pattern for a model "abc" would be "/abc.*", in the root of the file
    // system.
    if (folder.empty())
        return;
    const std::string pattern = folder + "/" + model + ".*";
    OsLogDebug("CopyRoamingToLocal: delete <%s>", pattern.c_str());
    COsFile::Delete(pattern.c_str(), OS_FILETYPE_FILE, false, true);
}

// The model's folder comes first, then its single files, then the folders of the programs. The
// first folder that fails ends the call, so the roaming root is touched only when all before it
// went well.
void LogRoamingMove::Model(const std::string& model) const
{
    if (!Folder(model, false))
        return;
    if (m_remove) {
        DeleteFiles(LogBrandFolder(OS_PATH_WRITEABLE_FOLDER_VELMOND_FILTERS), model);
        DeleteFiles(LogBrandFolder(OS_PATH_WRITEABLE_FOLDER_VELMOND_LISTS), model);
    } else {
        std::string file = LogBrandFolder(OS_PATH_WRITEABLE_FILE_VELMOND_XMODELDIRX_BUTTONS, model.c_str());
        File(file);
        // The second file has the same path with another ending: "x.buttons" becomes "x.filter".
        // Without that ending only the first is copied.
        if (const size_t ending = file.rfind(".buttons"); ending != std::string::npos)
            File(file.replace(ending, strlen(".buttons"), ".filter"));
    }
    for (const char* const program : kLogProgramFolders)
        if (!Folder(program, true))
            return;
    // Removes only what is empty, so data of other models keeps the roaming folder alive.
    if (m_remove)
        COsFile::DeleteFolderIfEmptyRecursive(m_roaming.c_str());
}

void LogRoamingMove::Everything() const
{
    if (!COsFile::Exists(m_roaming.c_str()))
        OsLogDebug("CopyRoamingToLocal: roaming not found...<%s>", m_roaming.c_str());
    else if (CopyFolder(m_roaming, m_local) && m_remove)
        DeleteFolder(m_roaming);
}

}  // namespace

void LogMoveRoaming(const std::string& local, const std::string& roaming, const char* model, bool overwrite,
                    bool removeroaming)
{
    const LogRoamingMove move(local, roaming, overwrite, removeroaming);
    if (model && *model)
        move.Model(model);
    else
        move.Everything();
}

void COsLog::DeleteLogFolders(const char* a_szRoot, int a_iHours)
{
    OsFileInfo root{};
    if (!a_szRoot || COsFile::GetFileInfo(a_szRoot, &root) != OS_STS_SUCCESS || root.eosfiletype != OS_FILETYPE_FOLDER)
        return;
    // Only below folders of the suite, whatever the brand.
    const char* const brand = COsCfg::GetBrandCompanyNameShortForPath();
    // An empty brand has to be excluded: strcasestr finds an empty string in every root, and the
    // restriction would be gone.
    if (strcasestr(a_szRoot, "pilvo") || (brand && *brand && strcasestr(a_szRoot, brand)))
        LogDeleteRuns(a_szRoot, a_iHours, LogOwnRunFolder());
}

void COsLog::CopyRoamingToLocal(const char* a_szModelFolder, bool a_blOverwrite, bool a_blRemoveRoaming)
{
    OsLogDebug("CopyRoamingToLocal: (%s,%d,%d)", a_szModelFolder ? a_szModelFolder : "(null)", a_blOverwrite,
               a_blRemoveRoaming);
    // The fallbacks decide for a system without these constants: the first test then passes, the
    // second doesn't, and nothing is moved.
    if (!LogSysConstIs("UseLocalOrRoaming", "local", "local") || !LogSysConstIs("UseUsersFolder", "no", "yes")) {
        OsLogDebug("CopyRoamingToLocal: skipped, because not local or not using user's folders...");
        return;
    }
    // While the paths know no folders of single users, all of these are one, and the call ends here.
    const std::string local = LogBrandFolder(OS_PATH_WRITEABLE_FOLDER_BRAND_LOCAL);
    const std::string roaming = LogBrandFolder(OS_PATH_WRITEABLE_FOLDER_BRAND_ROAMING);
    // Compares without regard to case, so two spellings of one folder count as the same.
    const auto same = [](const std::string& a, const std::string& b) { return strcasecmp(a.c_str(), b.c_str()) == 0; };
    if (same(LogBrandFolder(OS_PATH_WRITEABLE_FOLDER_BRAND_LEGACY), local)) {
        OsLogDebug("CopyRoamingToLocal: skipped, because we're using the legacy folder...");
        return;
    }
    // If both were one folder, a call that removes roaming data would delete the data in use.
    if (same(local, roaming)) {
        OsLogDebug("CopyRoamingToLocal: skipped, because local and roaming are the same...");
        return;
    }
    // Here the programs work with the roaming folder, so it must be neither copied away nor
    // removed.
    if (!same(LogBrandFolder(OS_PATH_WRITEABLE_FOLDER_BRAND_LOCALORROAMING), local)) {
        OsLogDebug("CopyRoamingToLocal: skipped, because roaming is the active folder...");
        return;
    }
    LogMoveRoaming(local, roaming, a_szModelFolder, a_blOverwrite, a_blRemoveRoaming);
}
