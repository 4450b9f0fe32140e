#define OS_UNIT "os_coscfg"
// Ini files read and edited in place, through a cache of the process. Settings for debugging and simulation that are
// asked of an installation's shared const.ini go to the program's own file instead.

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <string>
#include <string_view>
#include <vector>

#include <strings.h>

#include "os/config/os_coscfg_inicache.h"
#include "os/config/os_coscfg_text.h"
#include "os/config/os_coscfgimpl.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/files/os_cosfile.h"

namespace {

// Which files the installation uses; fixed for the life of the process.
bool ProfileIsProtected()
{
    static const bool s_blProtected = OsCfgSysConstIsYes("UseProtectedConstIni");
    return s_blProtected;
}

bool ProfileUsesDebugFile()
{
    static const bool s_blDebugFile =
        ProfileIsProtected() && strcmp(COsCfg::SysConstGetValue("UseDebugIni", "yes"), "yes") == 0;
    return s_blDebugFile;
}

std::string ProfilePath(EOSPATH kind)
{
    char path[512] = "";
    COsCfg::GetPath(path, sizeof(path), kind);
    return path;
}

// What a call's file and section really are.
struct ProfileTarget {
    char szFile[512] = "";
    char szSection[256] = "";
};

ProfileTarget ProfileResolve(COsCfgImpl& cfg, const char* file, const char* section, const char* key, bool force)
{
    ProfileTarget target;
    COsString::SStrCpy(target.szFile, sizeof(target.szFile), file ? file : "");
    COsFile::PathNormalize(target.szFile);
    COsString::SStrCpy(target.szSection, sizeof(target.szSection), section ? section : "");
    cfg.ProfileShuntDebug(target.szFile, sizeof(target.szFile), target.szSection, sizeof(target.szSection), key, force);
    return target;
}

// Makes sure that a file that is to be edited exists, unless its text is held here.
void ProfileCreateMissing(const char* file)
{
    const bool held = OsIniCache().Find(file) != nullptr;
    if (!held && !COsFile::Exists(file))
        COsFile::WriteFile(file, "");
}

}  // namespace

EOSSTS COsCfgImpl::ProfileShuntDebug(char* path, size_t pathsize, char* section, size_t sectionsize, const char* key,
                                     bool force)
{
    const std::string file(OsCfgNameOf(path));
    const bool special = strcasestr(section, "simulation") || strcasestr(section, "images") ||
                         OsCfgStartsWith(section, "dbg") ||
                         (strcasestr(section, "dsidentity") && key && OsCfgStartsWith(key, "debug"));
    if (!ProfileIsProtected() || file.empty() || !special)
        return OS_STS_SUCCESS;

    auto debugfolder = [&] {
        return ProfilePath(OsCfgStartsWith(section, "wia.") ? OS_PATH_WRITEABLE_FOLDER_BRAND_LEGACY
                                                            : OS_PATH_WRITEABLE_FOLDER_BRAND_LOCALORROAMING) +
               "/common/debug";
    };
    std::string folder, name;
    if (strcasecmp(file.c_str(), "const.ini") != 0) {
        if (!ProfileUsesDebugFile() && !force)
            return OS_STS_SUCCESS;
        folder = debugfolder();
        name = file;
        if (const size_t at = name.find("_const.ini"); at != std::string::npos)
            name.replace(at, strlen("_const.ini"), "_debug.ini");
    } else {
        std::string wanted = OsCfgLower(OsCfgNameOf(OsCfgFolderOf(path))) + "." + section;
        name = s_osservicesdrvletinfo.szModelDirectory;
        for (const auto& [program, prefix] : {std::pair("drvlet", "bexley."), std::pair("vecfgmgr", "vecfgmgr.")}) {
            if (!name.empty() || !OsCfgStartsWith(s_szUniqueName, program))
                continue;
            name = "drvlet";
            if (!OsCfgStartsWith(wanted, prefix))
                wanted = prefix + wanted;
        }
        if (name.empty())
            name = s_szUniqueName;
        folder = ProfileUsesDebugFile() ? debugfolder()
                                        : std::string(OsCfgFolderOf(ProfilePath(OS_PATH_READABLE_FILE_PROTECTED_CONSTINI)));
        name += ProfileUsesDebugFile() ? "_debug.ini" : "_const.ini";
        COsString::SStrCpy(section, sectionsize, wanted.c_str());
    }
    if (!COsFile::Exists(folder.c_str()))
        COsFile::Create(folder.c_str());
    COsString::SStrCpy(path, pathsize, (folder + "/" + name).c_str());
    return OS_STS_SUCCESS;
}

// The lock flag is for callers inside, which hold the cache; here it is always taken.
EOSSTS COsCfgImpl::ProfileGet(const char* file, const char* section, const char* key, char* value, size_t size, bool,
                              bool shunt)
{
    if (value)
        memset(value, 0, size);
    const ProfileTarget target = ProfileResolve(*this, file, section, key, shunt);
    if (!target.szFile[0] || !COsFile::Exists(target.szFile))
        return OS_STS_FILE_NOTFOUND;

    std::string found;
    {
        OsIniCache cache;
        OsIniFile* const profile = cache.Obtain(target.szFile, false);
        if (!profile || !key || !key[0])
            return OS_STS_FAIL;
        const OsIniFile::Line start = profile->Section(target.szSection);
        if (start == profile->lines.end())
            return OS_STS_FAIL;
        const OsIniFile::Line end = profile->SectionEnd(start);

        OsIniFile::Line line;
        if (key[0] == '@') {  // the n-th line of the section
            const long index = strtol(key + 1, nullptr, 10);
            if (index < 0 || index >= end - start - 1)
                return OS_STS_FAIL;
            line = start + 1 + index;
        } else {
            line = OsIniFile::Key(start + 1, end, key);
        }
        if (line == end || line->find('=') == std::string::npos)
            return OS_STS_FAIL;
        found = line->substr(line->find('=') + 1);
    }
    if (value)
        COsString::SStrCpy(value, size, found.c_str());
    return OS_STS_SUCCESS;
}

EOSSTS COsCfgImpl::ProfileSet(const char* file, const char* section, const char* key, const char* value, bool shunt)
{
    const ProfileTarget target = ProfileResolve(*this, file, section, key, shunt);
    if (!key || !key[0]) {
        OsLogError("bad key...<%s>", target.szFile);
        return OS_STS_FAIL;
    }
    ProfileCreateMissing(target.szFile);
    const bool constants = strcasecmp(target.szFile, ProfilePath(OS_PATH_READABLE_FILE_COMMON_CONSTINI).c_str()) == 0;
    {
        OsIniCache cache;
        OsIniFile* const profile = cache.Obtain(target.szFile, true);
        if (!profile) {
            cache.Say(OS_LOG_ERROR, "failed to create profile...", target.szFile);
            return OS_STS_FAIL;
        }

        std::vector<std::string>& lines = profile->lines;
        const std::string text = value ? value : "";
        OsIniFile::Line start = profile->Section(target.szSection);
        if (start == lines.end())
            start = lines.insert(lines.end(), "[" + std::string(target.szSection) + "]");
        const OsIniFile::Line end = profile->SectionEnd(start);
        if (const OsIniFile::Line line = OsIniFile::Key(start + 1, end, key); line != end) {
            const size_t at = line->find('=') + 1;
            if (line->compare(at, std::string::npos, text) == 0 && !(constants && profile->blChanged))
                return OS_STS_SUCCESS;
            line->replace(at, std::string::npos, text);
        } else {
            OsIniFile::Line after = end;  // behind the section's last setting, when another section follows
            while (end != lines.end() && after - 1 != start &&
                   ((after - 1)->front() == ';' || (after - 1)->find('=') == std::string::npos))
                --after;
            lines.insert(after, std::string(key) + "=" + text);
        }
        profile->blChanged = true;
        if (constants && !cache.Write(*profile))
            return OS_STS_FAIL;
    }
    if (constants)
        COsCfg::SysConstGetAll(true);
    return OS_STS_SUCCESS;
}

EOSSTS COsCfgImpl::ProfileDelete(const char* file, const char* section, const char* key)
{
    const ProfileTarget target = ProfileResolve(*this, file, section, key, false);
    ProfileCreateMissing(target.szFile);
    OsIniCache cache;
    OsIniFile* const profile = cache.Obtain(target.szFile, true);
    if (!profile) {
        cache.Say(OS_LOG_ERROR, "failed to create profile...", target.szFile);
        return OS_STS_FAIL;
    }
    const OsIniFile::Line start = profile->Section(target.szSection);
    if (start == profile->lines.end())
        return OS_STS_SUCCESS;
    if (!key || !key[0]) {
        cache.Say(OS_LOG_ERROR, "bad key...", target.szFile);
        return OS_STS_FAIL;
    }
    const OsIniFile::Line end = profile->SectionEnd(start);
    const OsIniFile::Line line = OsIniFile::Key(start + 1, end, key);
    if (line == end)
        return OS_STS_SUCCESS;
    profile->lines.erase(line);
    profile->blChanged = true;
    return OS_STS_SUCCESS;
}

EOSSTS COsCfgImpl::ProfileFlush(const char* file, bool, bool debug)
{
    const bool all = !file || !file[0];
    OsLogDebug("trying to write profile...<%s>", all ? "(all)" : file);
    char converted[512] = "";
    if (!all)
        ProfileConvertFilename(converted, sizeof(converted), file, debug);

    OsIniCache cache;
    if (all) {
        const auto fails = [&cache](OsIniFile& profile) { return !cache.Write(profile); };
        return std::ranges::count_if(cache.Files(), fails) == 0 ? OS_STS_SUCCESS : OS_STS_FAIL;
    }
    OsIniFile* profile = cache.Find(converted);
    if (!profile)
        profile = cache.Find(file);  // edited under its own name
    if (!profile) {
        cache.Say(OS_LOG_DEBUG, "fail: file not found in our ini profile cache...", converted);
        return OS_STS_FAIL;
    }
    const bool written = cache.Write(*profile);

    if (OsCfgEndsWith(converted, "_const.ini")) {  // the settings that were redirected go with it
        const std::string name(OsCfgNameOf(converted));
        const std::string other = "/" + name.substr(0, name.size() - strlen("_const.ini")) + "_debug.ini";
        for (OsIniFile& sibling : cache.Files())
            if (OsCfgEndsWith(sibling.strFile, other))
                cache.Write(sibling);
    }
    return written ? OS_STS_SUCCESS : OS_STS_FAIL;
}

// The file in which the settings of a model folder's const.ini stand in a protected installation.
EOSSTS COsCfgImpl::ProfileConvertFilename(char* out, size_t size, const char* path, bool debug)
{
    if (!out || size == 0 || !path || !path[0]) {
        OsLogError("null or empty arg...");
        return OS_STS_FAIL;
    }
    if (!ProfileIsProtected() || OsCfgEndsWith(path, "_const.ini") || OsCfgEndsWith(path, "_debug.ini") ||
        strcasestr(path, "\\log.") || strcasestr(path, "/log.") ||
        !strstr(path, COsCfg::GetBrandCompanyNameShortForPath())) {
        COsString::SStrCpy(out, size, path);
        return OS_STS_SUCCESS;
    }

    char rest[512];
    COsFile::PathSet(rest, sizeof(rest), path);
    for (EOSPATH kind :
         {OS_PATH_WRITEABLE_FOLDER_BRAND_LEGACY, OS_PATH_WRITEABLE_FOLDER_BRAND_USER, OS_PATH_WRITEABLE_FOLDER_BRAND_SHARED})
        if (const std::string folder = ProfilePath(kind); !folder.empty())
            COsString::SStrReplace(rest, sizeof(rest), folder.c_str(), "", true);
    char* state = nullptr;
    const char* const model = strtok_r(rest, "/\\", &state);
    if (!model) {
        OsLogError("tokenizing failed...");
        return OS_STS_FAIL;
    }

    const bool debugfile = debug && ProfileUsesDebugFile();
    const std::string base =
        ProfilePath(debugfile ? OS_PATH_WRITEABLE_FILE_UNPROTECTED_DEBUGINI : OS_PATH_READABLE_FILE_COMMON_CONSTINI);
    COsString::SStrPrintf(out, size, debugfile ? "%s/%s_debug.ini" : "%s/const/%s_const.ini",
                          std::string(OsCfgFolderOf(base)).c_str(), model);
    return OS_STS_SUCCESS;
}

EOSSTS COsCfgImpl::ConstIniGet(const char* section, const char* key, char* value, size_t size)
{
    const char* const own = Get(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_CONST_INI);
    const char* const shared = Get(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_CONST_INI_SHARED);
    return ProfileGet(COsFile::Exists(own) ? own : shared, section, key, value, size, true, false);
}

EOSSTS COsCfgImpl::ConstIniSet(const char* section, const char* key, const char* value)
{
    const char* const own = Get(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_CONST_INI);
    const char* const shared = Get(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_CONST_INI_SHARED);
    if (strcmp(own, shared) != 0 && !COsFile::Exists(own) && COsFile::Exists(shared))
        COsFile::Copy(shared, own);
    return ProfileSet(own, section, key, value, false);
}

EOSSTS COsCfgImpl::ConstIniFlush(bool all)
{
    const char* const own = Get(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_CONST_INI);
    if (strcmp(own, Get(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_CONST_INI_SHARED)) != 0 && !COsFile::Exists(own))
        return OS_STS_SUCCESS;
    return ProfileFlush(all ? nullptr : own, true, false);
}

// The model's registry.ini; its keys hold letters and digits only.
EOSSTS COsCfgImpl::GetRegistry(EOSCFGREGISTRY kind, const char* name, char* value, size_t size, uint8_t)
{
    if (kind != OS_CFGREGISTRY_MACHINE && kind != OS_CFGREGISTRY_USER) {
        OsLogError("bad a_eoscfgregistry...%d", kind);
        return OS_STS_BADARG;
    }
    char path[512];
    COsFile::PathSet(path, sizeof(path), Get(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_SYSTEMDIRECTORY));
    COsFile::PathAppend(path, sizeof(path), Get(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_MODELDIRECTORY));
    COsFile::PathAppend(path, sizeof(path), "registry.ini");
    if (!COsFile::Exists(path))
        return OS_STS_FAIL;
    std::string key = name ? name : "";
    for (char& letter : key)
        letter = isalnum(static_cast<unsigned char>(letter)) ? letter : '_';
    return ProfileGet(path, kind == OS_CFGREGISTRY_MACHINE ? "machine" : "user", key.c_str(), value, size, true, false);
}
