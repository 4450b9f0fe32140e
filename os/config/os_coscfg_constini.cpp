#define OS_UNIT "os_coscfg"
// Writes the installation's own constants files from the older ones in the data folders. Only an administrator can
// change what comes out: it lies beside the programs.

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "os/config/os_coscfg.h"
#include "os/config/os_coscfg_models.h"
#include "os/config/os_coscfg_text.h"
#include "os/config/os_coscfgimpl.h"
#include "os/core/os_habits.h"
#include "os/core/threads/os_costhread.h"
#include "os/files/os_cosfile.h"

namespace {

constexpr size_t kIniMaxDepth = 16;
constexpr size_t kIniSize = 1 << 20;
// Programs of the suite that read the constants of the models they work with.
constexpr const char* kIniPrograms[] = {"dunmere", "halvik", "qrx"};

std::string IniPath(EOSPATH kind, const char* model = nullptr)
{
    char path[512];
    COsCfg::GetPath(path, sizeof path, kind, model ? "XMODELDIRX" : nullptr, model);
    return path;
}

std::string IniTargetFolder()
{
    return IniPath(OS_PATH_READABLE_FOLDER_BRAND) + "/common/const";
}

bool IniExists(const std::string& path)
{
    return COsFile::Exists(path.c_str());
}

bool IniIsFolder(const std::string& path)
{
    std::error_code error;
    return std::filesystem::is_directory(path, error);
}

std::string IniTrim(std::string_view text, size_t most)
{
    return std::string(OsCfgTrim(text).substr(0, most));
}

std::string IniNameOf(const std::string& path)
{
    return path.substr(path.find_last_of("/\\") + 1);
}

std::string IniFolderOf(const std::string& path)
{
    return path.substr(0, path.find_last_of("/\\"));
}

void IniFlushAll()
{
    if (g_poscfg)
        g_poscfg->ProfileFlush(/*file=*/nullptr, /*lock=*/true, /*debug=*/false);
}

// Where the older files lie. Data folders of a user are walked only when they are others than the common ones.
std::vector<std::string> IniRoots(const char* replacement)
{
    std::vector<std::string> roots;
    for (const EOSPATH kind : {OS_PATH_WRITEABLE_FOLDER_BRAND_LEGACY, OS_PATH_WRITEABLE_FOLDER_BRAND_USER}) {
        std::string root = IniPath(kind);
        if (replacement && *replacement)
            root = IniFolderOf(root) + "/" + replacement;
        if (roots.empty() || !OsCfgIsSame(root, roots.front()))
            roots.push_back(root);
    }
    return roots;
}

// One run over a folder of older files. The names of the folders on the way become the prefix of the sections.
class IniGenerator {
public:
    IniGenerator(const char* owner, const std::string& target, bool force) : m_owner(owner), m_target(target), m_force(force)
    {
    }

    void Walk(const std::string& folder)
    {
        m_chain.push_back(IniNameOf(folder));
        for (const std::string& name : OsCfgListFolder(folder)) {
            const std::string path = folder + "/" + name;
            if (IniIsFolder(path)) {
                if (name[0] == '.' || name.starts_with("log."))
                    continue;
                WriteEmptyTarget(path);
                if (m_chain.size() < kIniMaxDepth)
                    Walk(path);
            } else if (OsCfgIsSame(name, "const.ini") ||
                       (OsCfgIsSame(name, "const.ini.txt") && !IniExists(folder + "/const.ini"))) {
                TakeFile(path);
                GeneratePrograms(IniNameOf(IniFolderOf(folder)));
            } else if (OsCfgIsSame(name, "const.ini.txt")) {
                WriteEmptyTarget(path);
            }
        }
        m_chain.pop_back();
    }

private:
    std::string Prefix() const
    {
        std::string prefix;
        for (const char* const host : {"vecfgmgr", "bexley"})
            if (strncasecmp(m_chain.front().c_str(), (std::string(host) + "-").c_str(), strlen(host) + 1) == 0)
                prefix = std::string(host) + ".";
        for (const std::string& name : m_chain)
            prefix += name + ".";
        return prefix;
    }

    // Switches that somebody left on for a test don't become constants.
    static std::string Settle(const std::string& key, const std::string& value)
    {
        for (const char* const off : {"debug", "debugwiaentry"})
            if (OsCfgIsSame(key, off))
                return "0";
        for (const char* const off : {"simulation", "devsave", "appsave"})
            if (OsCfgIsSame(key, off))
                return "false";
        return value;
    }

    void TakeFile(const std::string& path)
    {
        std::string text(kIniSize, '\0');
        bool own = false;
        if (OsCfgReadText(path.c_str(), text.data(), text.size(), &own) < 0) {
            OsLogError("OsFileReadFile failed...%d <%s>", OS_STS_FAIL, path.c_str());
            return;
        }
        const std::string prefix = Prefix();
        std::string section;
        char* state = nullptr;
        for (const char* line = strtok_r(text.data(), "\r\n", &state); line; line = strtok_r(nullptr, "\r\n", &state)) {
            const std::string entry = IniTrim(line, 511);
            if (entry.empty() || entry[0] == ';')
                continue;
            if (entry[0] == '[') {
                section = OsCfgLower(IniTrim(std::string_view(entry).substr(1, entry.find(']') - 1), 63));
                continue;
            }
            const size_t equals = entry.find('=');
            if (equals == std::string::npos || section.empty())
                continue;
            const std::string key = IniTrim(std::string_view(entry).substr(0, equals), 63);
            const std::string value = IniTrim(std::string_view(entry).substr(equals + 1), 511);
            if (!own && OsCfgNeedsOwnFile(key)) {
                OsLogError("%s not trusted (check the file's owner and mode)...<%s>", key.c_str(), path.c_str());
                continue;
            }
            if (g_poscfg && !key.empty())
                g_poscfg->ProfileSet(m_target.c_str(), (prefix + section).c_str(), key.c_str(), Settle(key, value).c_str(),
                                     false);
        }
        IniFlushAll();
    }

    void GeneratePrograms(const std::string& model)
    {
        // A program's own files don't ask for those of the programs again.
        for (const char* const program : kIniPrograms)
            if (m_owner == program)
                return;
        if (m_owner == "velmond")
            return;
        const std::string config = OsCfgReadDeviceConfig(IniPath(OS_PATH_READABLE_FILE_XMODELDIRX_DEVICEDLL, model.c_str()));
        if (config.empty())
            return;
        for (const char* const program : kIniPrograms)
            COsCfg::GenerateProtectedConstiniModeldir(program, m_force, false, nullptr);
        if (config.find("<velmond>true</velmond>") == std::string::npos)
            COsCfg::GenerateProtectedConstiniModeldir("velmond", m_force, false, nullptr);
    }

    // A model's folder that holds a folder of the same name ("/m1/m1") stands for a program without constants so far.
    void WriteEmptyTarget(std::string path) const
    {
        if (IniExists(m_target))
            return;
        std::vector<std::string> removed{"\\const.ini.txt", "/const.ini.txt", "\\const.ini", "/const.ini"};
        for (const EOSPATH kind : {OS_PATH_WRITEABLE_FOLDER_BRAND_LEGACY, OS_PATH_WRITEABLE_FOLDER_BRAND_LOCAL,
                                   OS_PATH_WRITEABLE_FOLDER_BRAND_ROAMING})
            removed.push_back(IniPath(kind));
        for (const std::string& text : removed)
            if (const size_t at = text.empty() ? std::string::npos : path.find(text); at != std::string::npos)
                path.erase(at, text.size());
        const size_t slash = path.rfind('/');
        if (slash != std::string::npos && slash > 0 && path.starts_with(path.substr(slash)))
            COsFile::WriteFile(m_target.c_str(), "");
    }

    const std::string m_owner;
    const std::string m_target;
    const bool m_force;
    std::vector<std::string> m_chain;
};

EOSSTS IniRefuseUser()
{
    OsLogError("process must be elevated to run this function...");
    return OS_STS_FILE_ACCESSDENIED;
}

bool IniIsProtected()
{
    if (OsCfgSysConstIsYes("UseProtectedConstIni"))
        return true;
    OsLogDebug("UseProtectedConstIni is not set to yes, so we won't be generating *_const.ini or *_debug.ini files...");
    return false;
}

void IniHelpSubfolders(const std::string& owner, const std::string& folder, bool force, bool deletemode)
{
    for (const std::string& name : OsCfgListFolder(folder))
        if (name[0] != '.' && IniIsFolder(folder + "/" + name))
            COsCfg::GenerateProtectedConstiniModeldirHelper(owner.c_str(), (folder + "/" + name).c_str(), force, deletemode);
}

}  // namespace

EOSSTS COsCfg::GenerateProtectedConstiniModeldir(const char* name, bool force, bool deletemode, const char* replacement)
{
    OsLogDebug("GenerateProtectedConstini: <%s> %d %d <%s>", name ? name : "(null)", force, deletemode,
               replacement ? replacement : "(null)");
    if (!name || !*name) {
        OsLogError("null or empty argument...");
        return OS_STS_FAIL;
    }
    const std::string owner = IniNameOf(name).substr(0, 31);
    for (const char* const older : kOsCfgWithoutConstants)
        if (OsCfgIsSame(owner, older))
            return OS_STS_SUCCESS;
    if (!IniExists(IniPath(OS_PATH_READABLE_FILE_XMODELDIRX_DRIVEREXTDLL, owner.c_str())) || !IniIsProtected())
        return OS_STS_SUCCESS;
    if (!deletemode && !COsThread::IsProcessElevated())
        return IniRefuseUser();

    if (strpbrk(name, "/\\")) {
        IniHelpSubfolders(owner, name, force, deletemode);
        return OS_STS_SUCCESS;
    }

    if (!force && !deletemode) {
        const std::string target = IniTargetFolder() + "/" + name + "_const.ini";
        if (IniExists(target)) {
            OsLogDebug("skipping generate because file exists, use force to override...<%s>", target.c_str());
            return OS_STS_SUCCESS;
        }
        force = true;
    }
    const char* walk = "legacy";
    for (const std::string& root : IniRoots(replacement)) {
        const std::string folder = root + "/" + name;
        OsLogDebug("GenerateProtectedConstini: %s <%s/*>", walk, folder.c_str());
        IniHelpSubfolders(owner, folder, force, deletemode);
        walk = "roaming";
    }
    IniFlushAll();
    return OS_STS_SUCCESS;
}

EOSSTS COsCfg::GenerateProtectedConstiniModeldirHelper(const char* owner, const char* folder, bool force, bool deletemode)
{
    OsLogDebug("GenerateProtectedConstini: <%s> <%s> %d %d", owner, folder, force, deletemode);
    const std::string constants = IniTargetFolder();
    if (!IniExists(constants))
        COsFile::Create(constants.c_str());
    const std::string target = constants + "/" + owner + "_const.ini";
    if (IniExists(target) && !force && !deletemode)
        return OS_STS_SUCCESS;
    if (!IniIsFolder(folder))
        return OS_STS_FILE_NOTFOUND;

    if (deletemode) {
        for (const std::string& name : OsCfgListFolder(folder))
            if (OsCfgIsSame(name, "const.ini") || OsCfgIsSame(name, "const.ini.txt"))
                COsFile::Delete((std::string(folder) + "/" + name).c_str(), OS_FILETYPE_FILE);
        return OS_STS_SUCCESS;
    }
    IniGenerator(owner, target, force).Walk(folder);
    return OS_STS_SUCCESS;
}

EOSSTS COsCfg::GenerateProtectedConstiniBrand(bool force, bool deletemode, const char* replacement)
{
    if (!COsThread::IsProcessElevated())
        return IniRefuseUser();
    if (!IniIsProtected())
        return OS_STS_SUCCESS;
    if (const std::string constants = IniTargetFolder(); !force && IniExists(constants)) {
        OsLogDebug("skipping generate because folder exists, use force to override...<%s>", constants.c_str());
        return OS_STS_SUCCESS;
    }
    for (const std::string& root : IniRoots(replacement))
        for (const std::string& name : OsCfgListFolder(root))
            if (name[0] != '.' && IniIsFolder(root + "/" + name))
                GenerateProtectedConstiniModeldir((root + "/" + name).c_str(), true, deletemode, nullptr);
    IniFlushAll();
    return OS_STS_SUCCESS;
}

// Only acts in a form of the service program that this platform doesn't have.
void COsCfg::FirstLogin(const char*) {}
