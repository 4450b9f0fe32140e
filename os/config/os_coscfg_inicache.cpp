#define OS_UNIT "os_coscfg"
#include "os/config/os_coscfg_inicache.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

#include <fcntl.h>
#include <strings.h>
#include <sys/stat.h>
#include <unistd.h>

#include "os/config/os_coscfg.h"
#include "os/config/os_coscfg_text.h"
#include "os/config/os_coscfgimpl.h"
#include "os/core/os_guards.h"
#include "os/core/os_habits.h"
#include "os/core/os_lasting.h"
#include "os/core/os_user.h"
#include "os/files/os_cosfile.h"
#include "os/files/os_sharedpath.h"

namespace {

constexpr size_t kProfiles = 16;

std::mutex s_mutexProfile;
OsLasting<std::vector<OsIniFile>> s_aoscfgprofile;

OsIniStamp IniStampOf(const struct stat& info)
{
    return {info.st_mtim.tv_sec, info.st_mtim.tv_nsec, info.st_size};
}

// The cached text with a blank line between groups.
std::string IniText(const std::vector<std::string>& lines)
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

}  // namespace

void OsCfgProfileClear()
{
    std::lock_guard lock(s_mutexProfile);
    s_aoscfgprofile->clear();
}

OsIniFile::Line OsIniFile::Section(const std::string& section)
{
    const std::string wanted = "[" + section + "]";
    return std::find_if(lines.begin(), lines.end(),
                        [&](const std::string& line) { return strcasecmp(line.c_str(), wanted.c_str()) == 0; });
}

OsIniFile::Line OsIniFile::SectionEnd(Line section)
{
    return std::find_if(section + 1, lines.end(), [](const std::string& line) { return line[0] == '['; });
}

OsIniFile::Line OsIniFile::Key(Line first, Line last, const std::string& key)
{
    const std::string wanted = key + "=";
    return std::find_if(
        first, last, [&](const std::string& line) { return strncasecmp(line.c_str(), wanted.c_str(), wanted.size()) == 0; });
}

OsIniCache::OsIniCache() : m_owner(FindOwner()), m_lock(s_mutexProfile) {}

OsIniCache::~OsIniCache()
{
    m_lock.unlock();
    const OsCancelOff whole;
    for (const auto& [level, text] : m_messages)
        OsLogAt(level, "%s", text.c_str());
}

void OsIniCache::Say(EOSLOGFLAG level, const char* text, const std::string& file)
{
    if (level != OS_LOG_DEBUG || OsLogIsDebug())
        m_messages.emplace_back(level, file.empty() ? text : text + ("<" + file + ">"));
}

// Asked before the cache is held, because it may take long and log.
OsIniCache::Owner OsIniCache::FindOwner()
{
    static OsCfgOnce<Owner> s_owner;
    if (const Owner* const known = s_owner.Get())
        return *known;

    Owner owner;
    COsCfg::GetPath(owner.szProtected, sizeof(owner.szProtected) - 1, OS_PATH_READABLE_FOLDER_BRAND);
    strcat(owner.szProtected, "/");
    const std::optional<OsUserAccount> account = OsFindUserAccount(COsCfg::GetUsername());
    if (!account)
        return owner;  // perhaps somebody logs in later
    owner.uid = account->user;
    owner.gid = account->group;
    return *s_owner.Keep(owner);
}

std::vector<OsIniFile>& OsIniCache::Files()
{
    return *s_aoscfgprofile;
}

OsIniFile* OsIniCache::Find(const std::string& file)
{
    for (OsIniFile& profile : *s_aoscfgprofile)
        if (strcasecmp(profile.strFile.c_str(), file.c_str()) == 0)
            return &profile;
    return nullptr;
}

OsOpenedFile OsIniCache::Open(const OsIniFile& profile, int openflags)
{
    OsOpenedFile file = OsPathOpen(profile.strFile.c_str(), openflags, 0666, OS_PATHFLAG_QUIET);
    if (!file && errno == kOsPathRefused)
        Say(OS_LOG_ERROR, "path refused...", profile.strFile);
    return file;
}

// Reads a file's lines. False when it can't be read; the entry then stays as it is.
bool OsIniCache::Load(OsIniFile& profile)
{
    const OsOpenedFile file = Open(profile, O_RDONLY | O_NONBLOCK);
    struct stat info;
    if (!file || fstat(file.Get(), &info) != 0 || !S_ISREG(info.st_mode)) {
        Say(OS_LOG_DEBUG, "profile fopen failed...", profile.strFile);
        return false;
    }
    if (access(profile.strFile.c_str(), W_OK) != 0)
        Say(OS_LOG_DEBUG, "profile opened readonly...", profile.strFile);

    constexpr size_t kLargest = 4 << 20;
    std::string text;
    char part[8192];
    ssize_t count;
    while ((count = read(file.Get(), part, sizeof(part))) != 0) {
        if (text.size() > kLargest) {
            Say(OS_LOG_ERROR, "profile is too large to be read...", profile.strFile);
            return false;
        }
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
    profile.stamp = IniStampOf(info);
    profile.blChanged = false;
    return true;
}

// Writes over the old text and cuts the rest off, so that a full disk doesn't leave an empty file.
bool OsIniCache::Write(OsIniFile& profile)
{
    if (!profile.blChanged)
        return true;
    const OsCancelOff whole;
    OsOpenedFile opened = Open(profile, O_WRONLY | O_CREAT);
    const int file = opened.descriptor.Release();
    if (file < 0) {
        Say(OS_LOG_DEBUG, "fail: open failed...", profile.strFile);
        return false;
    }
    if (opened.created && !profile.strFile.starts_with(m_owner.szProtected)) {
        [[maybe_unused]] const int ignored = fchown(file, m_owner.uid, m_owner.gid);
        COsFile::SetAccessWorld(nullptr, file);
    }
    const std::string text = IniText(profile.lines);
    size_t written = 0;
    while (written < text.size()) {
        const ssize_t count = write(file, text.data() + written, text.size() - written);
        if (count < 0 && errno == EINTR)
            continue;
        if (count <= 0)
            break;
        written += count;
    }
    struct stat info{};
    const bool done = written == text.size() && ftruncate(file, text.size()) == 0 && fstat(file, &info) == 0;
    if (close(file) != 0 || !done)
        return false;
    profile.stamp = IniStampOf(info);
    profile.blChanged = false;
    Say(OS_LOG_DEBUG, "profile successfully written...", profile.strFile);
    return true;
}

OsIniFile* OsIniCache::Obtain(const std::string& file, bool keepedits)
{
    if (OsIniFile* const profile = Find(file)) {
        struct stat info;
        if (OsPathStat(file.c_str(), &info, OS_PATHFLAG_QUIET) == 0 && IniStampOf(info) != profile->stamp &&
            !(profile->blChanged && keepedits)) {
            if (profile->blChanged)
                Say(OS_LOG_SERIOUS, "we're reloading over a dirty profile...", "");
            Load(*profile);
        }
        return profile;
    }

    if (s_aoscfgprofile->size() >= kProfiles) {
        for (OsIniFile& profile : *s_aoscfgprofile)
            Write(profile);
        std::erase_if(*s_aoscfgprofile, [](const OsIniFile& profile) { return !profile.blChanged; });
        if (s_aoscfgprofile->size() >= kProfiles)
            return nullptr;
    }
    OsIniFile profile;
    profile.strFile = file;
    if (!Load(profile))
        return nullptr;
    return &s_aoscfgprofile->emplace_back(std::move(profile));
}
