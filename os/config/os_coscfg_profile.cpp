#define OS_UNIT "os_coscfg"
// Ini files read and edited in place, through a cache of the process. Settings for debugging and simulation that are
// asked of an installation's shared const.ini go to the program's own file instead.
//
// Nothing is logged while the cache is locked: the log itself reads an ini file for its header.

#include <algorithm>
#include <cerrno>
#include <cstdarg>
#include <cstdlib>
#include <cstring>
#include <string>
#include <string_view>
#include <vector>

#include <fcntl.h>
#include <pwd.h>
#include <strings.h>
#include <sys/stat.h>
#include <unistd.h>

#include "os/config/os_coscfgimpl.h"
#include "os/core/os_cosstring.h"
#include "os/core/os_guards.h"
#include "os/core/os_habits.h"
#include "os/files/os_cosfile.h"

namespace {

constexpr size_t kProfiles = 16;

struct ProfileStamp {
    int64_t i64Seconds = 0;
    int64_t i64Nanoseconds = 0;
    int64_t i64Size = -1;
    bool operator==(const ProfileStamp&) const = default;
};

struct Profile {
    std::string strFile;
    std::vector<std::string> lines;  // without empty ones
    ProfileStamp stamp;              // of the file when its text was loaded or written
    bool blChanged = false;
};

std::mutex s_mutexProfile;
std::vector<Profile> s_aoscfgprofile;

// Holds the cache, and writes what there was to say once it is free again.
class ProfileSession {
public:
    ProfileSession() : m_lock(s_mutexProfile) {}
    ~ProfileSession()
    {
        m_lock.unlock();
        const OsCancelOff whole;
        for (const auto& [level, text] : m_messages)
            OsLogAt(level, "%s", text.c_str());
    }

    void Say(EOSLOGFLAG level, const char* text, const std::string& file)
    {
        if (level != OS_LOG_DEBUG || OsLogIsDebug())
            m_messages.emplace_back(level, file.empty() ? text : text + ("<" + file + ">"));
    }

private:
    std::unique_lock<std::mutex> m_lock;
    std::vector<std::pair<EOSLOGFLAG, std::string>> m_messages;
};

bool ProfileStartsWith(std::string_view text, std::string_view start)
{
    return text.size() >= start.size() && strncasecmp(text.data(), start.data(), start.size()) == 0;
}

bool ProfileEndsWith(std::string_view text, std::string_view end)
{
    return text.size() >= end.size() && strncasecmp(text.data() + text.size() - end.size(), end.data(), end.size()) == 0;
}

std::string ProfileLower(std::string text)
{
    for (char& letter : text)
        letter = static_cast<char>(tolower(static_cast<unsigned char>(letter)));
    return text;
}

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

std::string ProfileFolderOf(const std::string& path)
{
    const size_t slash = path.rfind('/');
    return slash == std::string::npos ? std::string() : path.substr(0, slash);
}

std::string ProfileNameOf(const std::string& path)
{
    return path.substr(path.rfind('/') + 1);
}

ProfileStamp ProfileStampOf(const struct stat& info)
{
    return {info.st_mtim.tv_sec, info.st_mtim.tv_nsec, info.st_size};
}

// Reads a file's lines. False when it can't be read; the entry then stays as it is.
bool ProfileLoad(Profile& profile, ProfileSession& session)
{
    const OsDescriptor file(open(profile.strFile.c_str(), O_RDONLY | O_CLOEXEC));
    struct stat info;
    if (!file || fstat(file.Get(), &info) != 0 || !S_ISREG(info.st_mode)) {
        session.Say(OS_LOG_DEBUG, "profile fopen failed...", profile.strFile);
        return false;
    }
    if (access(profile.strFile.c_str(), W_OK) != 0)
        session.Say(OS_LOG_DEBUG, "profile opened readonly...", profile.strFile);

    std::string text;
    char part[8192];
    ssize_t count;
    while ((count = read(file.Get(), part, sizeof(part))) != 0) {
        if (count < 0 && errno != EINTR)
            return false;
        if (count > 0)
            text.append(part, count);
    }
    text.erase(std::remove(text.begin(), text.end(), '\r'), text.end());
    if (text.starts_with("\xEF\xBB\xBF"))
        text.erase(0, 3);

    profile.lines.clear();
    for (size_t at = 0; at < text.size();) {
        const size_t end = std::min(text.find('\n', at), text.size());
        if (end > at)
            profile.lines.push_back(text.substr(at, end - at));
        at = end + 1;
    }
    profile.stamp = ProfileStampOf(info);
    profile.blChanged = false;
    return true;
}

// The cached text with a blank line between groups.
std::string ProfileText(const std::vector<std::string>& lines)
{
    std::string text;
    int sections = 0;  // since the last blank line
    bool keys = false;
    for (const std::string& line : lines) {
        const bool section = line[0] == '[';
        const bool setting = !section && line.find('=') != std::string::npos;
        const bool key = setting && line[0] != ';';
        sections += section;
        if (setting && !key) {
            keys = true;  // a setting that is commented out stays with its neighbours
        } else if (sections >= 2 || (!key && keys)) {
            text += '\n';
            keys = false;
            sections = section ? 1 : 0;
        } else if (key) {
            keys = true;
        }
        text += line + "\n";
    }
    return text;
}

struct ProfileOwner {
    uid_t uid = static_cast<uid_t>(-1);
    gid_t gid = static_cast<gid_t>(-1);
    std::string strProtected;  // files below this folder belong to the administrator
};

// The logged-in user shall be able to edit what a service wrote. Asked before the cache is locked.
ProfileOwner ProfileFindOwner()
{
    static std::mutex s_mutexOwner;
    static ProfileOwner s_owner;
    std::lock_guard lock(s_mutexOwner);
    if (s_owner.uid != static_cast<uid_t>(-1))
        return s_owner;
    ProfileOwner owner;
    owner.strProtected = ProfilePath(OS_PATH_READABLE_FOLDER_BRAND) + "/";
    char buffer[4096];
    passwd entry, *found = nullptr;
    if (getpwnam_r(COsCfg::GetUsername(), &entry, buffer, sizeof(buffer), &found) == 0 && found) {
        owner.uid = found->pw_uid;
        owner.gid = found->pw_gid;
        s_owner = owner;
    }
    return owner;
}

// Writes over the old text and cuts the rest off, so that a full disk doesn't leave an empty file.
bool ProfileWrite(Profile& profile, const ProfileOwner& owner, ProfileSession& session)
{
    if (!profile.blChanged)
        return true;
    const OsCancelOff whole;
    const int file = open(profile.strFile.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0666);
    if (file < 0) {
        session.Say(OS_LOG_DEBUG, "fail: open failed...", profile.strFile);
        return false;
    }
    if (!profile.strFile.starts_with(owner.strProtected)) {
        [[maybe_unused]] const int ignored = fchown(file, owner.uid, owner.gid);
        COsFile::SetAccessWorld(nullptr, file);
    }
    const std::string text = ProfileText(profile.lines);
    size_t written = 0;
    while (written < text.size()) {
        const ssize_t count = write(file, text.data() + written, text.size() - written);
        if (count < 0 && errno == EINTR)
            continue;
        if (count <= 0)
            break;
        written += count;
    }
    struct stat info {};
    const bool done = written == text.size() && ftruncate(file, text.size()) == 0 && fstat(file, &info) == 0;
    if (close(file) != 0 || !done)
        return false;
    profile.stamp = ProfileStampOf(info);
    profile.blChanged = false;
    session.Say(OS_LOG_DEBUG, "profile successfully written...", profile.strFile);
    return true;
}

Profile* ProfileFind(const std::string& file)
{
    for (Profile& profile : s_aoscfgprofile)
        if (strcasecmp(profile.strFile.c_str(), file.c_str()) == 0)
            return &profile;
    return nullptr;
}

// The file's entry as it stands on disk, or as it was edited here. Null when it can't be read, or when all entries hold
// edits that can't be written.
Profile* ProfileObtain(const std::string& file, const ProfileOwner& owner, bool keepedits, ProfileSession& session)
{
    if (Profile* const profile = ProfileFind(file)) {
        struct stat info;
        if (stat(file.c_str(), &info) == 0 && ProfileStampOf(info) != profile->stamp && !(profile->blChanged && keepedits)) {
            if (profile->blChanged)
                session.Say(OS_LOG_SERIOUS, "we're reloading over a dirty profile...", "");
            ProfileLoad(*profile, session);
        }
        return profile;
    }

    if (s_aoscfgprofile.size() >= kProfiles) {
        for (Profile& profile : s_aoscfgprofile)
            ProfileWrite(profile, owner, session);
        std::erase_if(s_aoscfgprofile, [](const Profile& profile) { return !profile.blChanged; });
        if (s_aoscfgprofile.size() >= kProfiles)
            return nullptr;
    }
    Profile profile;
    profile.strFile = file;
    if (!ProfileLoad(profile, session))
        return nullptr;
    return &s_aoscfgprofile.emplace_back(std::move(profile));
}

using ProfileLine = std::vector<std::string>::iterator;

// The section's own line, or the end.
ProfileLine ProfileSection(Profile& profile, const std::string& section)
{
    const std::string wanted = "[" + section + "]";
    return std::find_if(profile.lines.begin(), profile.lines.end(),
                        [&](const std::string& line) { return strcasecmp(line.c_str(), wanted.c_str()) == 0; });
}

ProfileLine ProfileSectionEnd(Profile& profile, ProfileLine section)
{
    return std::find_if(section + 1, profile.lines.end(), [](const std::string& line) { return line[0] == '['; });
}

ProfileLine ProfileKey(ProfileLine first, ProfileLine last, const std::string& key)
{
    return std::find_if(first, last, [&](const std::string& line) { return ProfileStartsWith(line, key + "="); });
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
    bool held;
    {
        std::lock_guard lock(s_mutexProfile);
        held = ProfileFind(file) != nullptr;
    }
    if (!held && !COsFile::Exists(file))
        COsFile::WriteFile(file, "");
}

}  // namespace

void OsCfgProfileClear()
{
    std::lock_guard lock(s_mutexProfile);
    s_aoscfgprofile.clear();
}

EOSSTS COsCfgImpl::ProfileShuntDebug(char* path, size_t pathsize, char* section, size_t sectionsize, const char* key,
                                     bool force)
{
    const std::string file = ProfileNameOf(path);
    const bool special = strcasestr(section, "simulation") || strcasestr(section, "images") ||
                         ProfileStartsWith(section, "dbg") ||
                         (strcasestr(section, "dsidentity") && key && ProfileStartsWith(key, "debug"));
    if (!ProfileIsProtected() || file.empty() || !special)
        return OS_STS_SUCCESS;

    auto debugfolder = [&] {
        return ProfilePath(ProfileStartsWith(section, "wia.") ? OS_PATH_WRITEABLE_FOLDER_BRAND_LEGACY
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
        std::string wanted = ProfileLower(ProfileNameOf(ProfileFolderOf(path))) + "." + section;
        name = s_osservicesdrvletinfo.szModelDirectory;
        for (const auto& [program, prefix] : {std::pair("drvlet", "bexley."), std::pair("vecfgmgr", "vecfgmgr.")}) {
            if (!name.empty() || !ProfileStartsWith(s_szUniqueName, program))
                continue;
            name = "drvlet";
            if (!ProfileStartsWith(wanted, prefix))
                wanted = prefix + wanted;
        }
        if (name.empty())
            name = s_szUniqueName;
        folder = ProfileUsesDebugFile() ? debugfolder() : ProfileFolderOf(ProfilePath(OS_PATH_READABLE_FILE_PROTECTED_CONSTINI));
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
        const ProfileOwner owner = ProfileFindOwner();
        ProfileSession session;
        Profile* const profile = ProfileObtain(target.szFile, owner, false, session);
        if (!profile || !key || !key[0])
            return OS_STS_FAIL;
        const ProfileLine start = ProfileSection(*profile, target.szSection);
        if (start == profile->lines.end())
            return OS_STS_FAIL;
        const ProfileLine end = ProfileSectionEnd(*profile, start);

        ProfileLine line;
        if (key[0] == '@') {  // the n-th line of the section
            const long index = strtol(key + 1, nullptr, 10);
            if (index < 0 || index >= end - start - 1)
                return OS_STS_FAIL;
            line = start + 1 + index;
        } else {
            line = ProfileKey(start + 1, end, key);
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
        const ProfileOwner owner = ProfileFindOwner();
        ProfileSession session;
        Profile* const profile = ProfileObtain(target.szFile, owner, true, session);
        if (!profile) {
            session.Say(OS_LOG_ERROR, "failed to create profile...", target.szFile);
            return OS_STS_FAIL;
        }

        std::vector<std::string>& lines = profile->lines;
        const std::string text = value ? value : "";
        ProfileLine start = ProfileSection(*profile, target.szSection);
        if (start == lines.end())
            start = lines.insert(lines.end(), "[" + std::string(target.szSection) + "]");
        const ProfileLine end = ProfileSectionEnd(*profile, start);
        if (const ProfileLine line = ProfileKey(start + 1, end, key); line != end) {
            const size_t at = line->find('=') + 1;
            if (line->compare(at, std::string::npos, text) == 0)
                return OS_STS_SUCCESS;
            line->replace(at, std::string::npos, text);
        } else {
            ProfileLine after = end;  // behind the section's last setting, when another section follows
            while (end != lines.end() && after - 1 != start &&
                   ((after - 1)->front() == ';' || (after - 1)->find('=') == std::string::npos))
                --after;
            lines.insert(after, std::string(key) + "=" + text);
        }
        profile->blChanged = true;
        if (constants)
            ProfileWrite(*profile, owner, session);
    }
    if (constants)
        COsCfg::SysConstGetAll(true);
    return OS_STS_SUCCESS;
}

EOSSTS COsCfgImpl::ProfileDelete(const char* file, const char* section, const char* key)
{
    const ProfileTarget target = ProfileResolve(*this, file, section, key, false);
    ProfileCreateMissing(target.szFile);
    const ProfileOwner owner = ProfileFindOwner();
    ProfileSession session;
    Profile* const profile = ProfileObtain(target.szFile, owner, true, session);
    if (!profile) {
        session.Say(OS_LOG_ERROR, "failed to create profile...", target.szFile);
        return OS_STS_FAIL;
    }
    const ProfileLine start = ProfileSection(*profile, target.szSection);
    if (start == profile->lines.end())
        return OS_STS_SUCCESS;
    if (!key || !key[0]) {
        session.Say(OS_LOG_ERROR, "bad key...", target.szFile);
        return OS_STS_FAIL;
    }
    const ProfileLine end = ProfileSectionEnd(*profile, start);
    const ProfileLine line = ProfileKey(start + 1, end, key);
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

    const ProfileOwner owner = ProfileFindOwner();
    ProfileSession session;
    if (all) {
        for (Profile& profile : s_aoscfgprofile)
            ProfileWrite(profile, owner, session);
        return OS_STS_SUCCESS;
    }
    Profile* profile = ProfileFind(converted);
    if (!profile)
        profile = ProfileFind(file);  // edited under its own name
    if (!profile) {
        session.Say(OS_LOG_DEBUG, "fail: file not found in our ini profile cache...", converted);
        return OS_STS_FAIL;
    }
    const bool written = ProfileWrite(*profile, owner, session);

    if (ProfileEndsWith(converted, "_const.ini")) {  // the settings that were redirected go with it
        const std::string name = ProfileNameOf(converted);
        const std::string other = "/" + name.substr(0, name.size() - strlen("_const.ini")) + "_debug.ini";
        for (Profile& sibling : s_aoscfgprofile)
            if (ProfileEndsWith(sibling.strFile, other))
                ProfileWrite(sibling, owner, session);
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
    if (!ProfileIsProtected() || ProfileEndsWith(path, "_const.ini") || ProfileEndsWith(path, "_debug.ini") ||
        strcasestr(path, "\\log.") || strcasestr(path, "/log.") || !strstr(path, COsCfg::GetBrandCompanyNameShortForPath())) {
        COsString::SStrCpy(out, size, path);
        return OS_STS_SUCCESS;
    }

    char rest[512];
    COsFile::PathSet(rest, sizeof(rest), path);
    for (EOSPATH kind : {OS_PATH_WRITEABLE_FOLDER_BRAND_LEGACY, OS_PATH_WRITEABLE_FOLDER_BRAND_USER,
                         OS_PATH_WRITEABLE_FOLDER_BRAND_SHARED})
        if (const std::string folder = ProfilePath(kind); !folder.empty())
            COsString::SStrReplace(rest, sizeof(rest), folder.c_str(), "", true);
    char* state = nullptr;
    const char* const model = strtok_r(rest, "/\\", &state);
    if (!model) {
        OsLogError("tokenizing failed...");
        return OS_STS_FAIL;
    }

    const bool debugfile = debug && ProfileUsesDebugFile();
    std::string folder = ProfilePath(debugfile ? OS_PATH_WRITEABLE_FILE_UNPROTECTED_DEBUGINI
                                               : OS_PATH_READABLE_FILE_COMMON_CONSTINI);
    folder = ProfileFolderOf(folder) + (debugfile ? "/" : "/const/");
    COsString::SStrCpy(out, size, (folder + model + (debugfile ? "_debug.ini" : "_const.ini")).c_str());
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
