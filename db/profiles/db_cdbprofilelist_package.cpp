#define OS_UNIT "db_cdbprofilelist"
// A whole folder of profiles in one file: a cookie, the bytes of all files, and a footer that lists them. Read-only profiles
// stay with their computer.

#include <dirent.h>
#include <fcntl.h>
#include <sys/file.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <numeric>
#include <set>
#include <string_view>
#include <utility>
#include <vector>

#include "db/core/settings/db_cdbenum.h"
#include "db/profiles/db_cdbprofilelistimpl.h"
#include "db/profiles/db_profilefolder.h"
#include "db/profiles/db_profiles.h"
#include "os/core/os_user.h"
#include "os/files/os_sharedpath.h"
#include "os/files/os_sharedtext.h"
#include "os/files/os_trustedfile.h"
#include "os/xml/os_cosxmltask.h"

namespace {

constexpr std::string_view kPackageCookie = "*PROFILEPACKAGE*";
constexpr std::string_view kPackageFooter = "<packagelist>";
constexpr uint32_t kPackageFooterBytes = 1048576;
constexpr size_t kPackageSmallest = 27;
constexpr int kPackageLockMs = 30000;
constexpr size_t kPackagePath = sizeof OsFileInfo::szPath;

// A file's bytes, zeros among them.
struct PackageBytes {
    bool Read(const std::string& path)
    {
        char* read = nullptr;
        const EOSSTS status = COsFile::ReadFile(path.c_str(), &read, /*quiet=*/true, 0, &size);
        data = OsPtr<char>(read);
        return status == OS_STS_SUCCESS;
    }
    std::string_view Text() const { return {data.get(), size}; }

    OsPtr<char> data;
    size_t size = 0;
};

// What stands between two tags, without a CDATA wrapper; empty when they aren't there.
std::string_view PackageBetween(std::string_view text, std::string_view start, std::string_view end)
{
    const size_t from = text.find(start);
    const size_t to = from == text.npos ? from : text.find(end, from + start.size());
    if (to == text.npos)
        return {};
    text = text.substr(from + start.size(), to - from - start.size());
    constexpr std::string_view kOpen = "<![CDATA[";
    constexpr std::string_view kClose = "]]>";
    const bool wrapped = text.starts_with(kOpen) && text.ends_with(kClose);
    return wrapped ? text.substr(kOpen.size(), text.size() - kOpen.size() - kClose.size()) : text;
}

// Reads the header of a profile document. Most files are none, and the parser would complain of each.
bool PackageReadHeader(std::string_view text, CDbProfileItem& item)
{
    constexpr std::string_view kRoot = "<profile>";
    DbProfileText profile;
    COsXml xml;
    return text.substr(0, 64).find(kRoot) != text.npos && profile.Take(text) == OS_STS_SUCCESS &&
           profile.ParseHeader(xml) == OS_STS_SUCCESS && item.LoadHeader(&xml) == OS_STS_SUCCESS;
}

bool PackageIsReadonlyProfile(std::string_view text)
{
    CDbProfileItem item(OS_CFGPATHMODE_USER, /*filename=*/nullptr, /*graphicfilename=*/nullptr, /*database=*/nullptr,
                        /*task=*/nullptr);
    return PackageReadHeader(text, item) && item.IsProfileReadonly();
}

// Whether the folder's list of profiles takes a file for one of them.
bool PackageIsListed(std::string_view path)
{
    return path.ends_with(kDbProfileEnding) && path.find('/') == path.npos;
}

// How many bytes have to be taken out, added or changed to make one name of the other.
size_t PackageDistance(std::string_view one, std::string_view other)
{
    std::vector<size_t> row(other.size() + 1);
    std::iota(row.begin(), row.end(), 0);
    for (size_t i = 0; i < one.size(); ++i) {
        size_t diagonal = std::exchange(row[0], i + 1);
        for (size_t j = 0; j < other.size(); ++j)
            diagonal =
                std::exchange(row[j + 1], std::min({row[j + 1] + 1, row[j] + 1, diagonal + (one[i] == other[j] ? 0 : 1)}));
    }
    return row.back();
}

// A profile's file is named after its id. Damage to that name would take the profile out of the list. What somebody keeps
// beside it, such as "<id>.bak" or "<id>.profile.old", is no damage.
bool PackageHasLostItsName(const std::string& path, std::string_view text, const std::set<std::string>& paths)
{
    constexpr size_t kDamaged = 4;
    const size_t ending = path.find(kDbProfileEnding);
    const bool iskept = ending != path.npos && strchr(".~-_ ", path[ending + strlen(kDbProfileEnding)]);
    CDbProfileItem item(OS_CFGPATHMODE_USER, /*filename=*/nullptr, /*graphicfilename=*/nullptr, /*database=*/nullptr,
                        /*task=*/nullptr);
    if (iskept || !PackageReadHeader(text, item) || !item.IsProfileScanner())
        return false;
    const std::string name = item.GetId() + std::string(kDbProfileEnding);
    return !paths.contains(name) && path.size() <= name.size() + kDamaged && PackageDistance(path, name) <= kDamaged;
}

// Why a file can't be opened; 0 when it can. Programs save and delete profiles at any time, and users may close theirs.
int PackageWhyClosed(const std::string& path)
{
    return OsPathOpen(path.c_str(), O_RDONLY) ? 0 : errno;
}

// Every user can plant a link among the profiles: it would bring any file along, or lead a walk in a circle.
bool PackageIsLink(bool link, const char* path)
{
    if (link)
        OsLogError("a link is left out...<%s>", path);
    return link;
}

// All users of a computer share their profiles, so it only matters that a named one exists.
bool PackageIsUser(const char* name)
{
    if (!name || !*name || OsFindUserAccount(name))
        return true;
    OsLogError("no such user...<%s>", name);
    return false;
}

// All that a folder holds; COsFile's listing passes over what it can't name. One that is missing holds nothing.
bool PackageNamesIn(const std::string& folder, std::vector<std::string>& names)
{
    OsOpenedFile opened = OsPathOpen(folder.c_str(), O_RDONLY | O_DIRECTORY);
    const std::unique_ptr<DIR, int (*)(DIR*)> entries(opened ? fdopendir(opened.Get()) : nullptr, closedir);
    if (!entries)
        return errno == ENOENT;
    opened.descriptor.Release();
    for (const dirent* entry; (errno = 0, entry = readdir(entries.get()));)
        if (strcmp(entry->d_name, ".") != 0 && strcmp(entry->d_name, "..") != 0)
            names.emplace_back(entry->d_name);
    return errno == 0;
}

bool PackageCreateFolder(const std::string& folder)
{
    const EOSSTS status = COsFile::Create(folder.c_str());
    return status == OS_STS_SUCCESS || status == OS_STS_FILE_ALREADYEXISTS;
}

// ---- Export ----

class PackageWriter {
public:
    explicit PackageWriter(std::string folder) : m_folder(std::move(folder)) {}

    // Each folder comes before what it holds. A file that some program is saving isn't there yet.
    bool List(const std::string& below = "")
    {
        std::vector<std::string> names;
        if (!PackageNamesIn(m_folder + "/" + below, names)) {
            OsLogError("a folder of the profiles can't be read...<%s/%s>", m_folder.c_str(), below.c_str());
            return false;
        }
        for (const std::string& name : names) {
            if (!DbIsTemporary(name) && !ListEntry(below + name)) {
                OsLogDebug("Export failed...<%s/%s%s>", m_folder.c_str(), below.c_str(), name.c_str());
                return false;
            }
        }
        return true;
    }

    EOSSTS Write(const char* package)
    {
        if (m_file.Open(package, OS_FILEOPEN_CREATE, OS_FILEACCESS_WRITE, OS_FILESHARE_READWRITE) != OS_STS_SUCCESS) {
            OsLogDebug("Open failed...<%s>", package);
            return OS_STS_FAIL;
        }
        m_footer.StartNonTask("packagelist", 0);
        if (!Add("cookie", kPackageCookie, nullptr) ||
            !std::ranges::all_of(m_items, [this](const Item& item) { return Add(item); }))
            return OS_STS_FAIL;
        m_footer.FinalizeNonTask("packagelist");
        if (!m_footer.IsError(/*a_blReset=*/true) && Put({m_footer.GetTaskBuffer(), m_footer.Size()}) &&
            m_file.Flush() == OS_STS_SUCCESS)
            return m_file.Close();
        OsLogDebug("Write failed...");
        return OS_STS_FAIL;
    }

private:
    struct Item {
        bool folder;
        uint64_t size;  // as it was listed
        std::string path;
    };

    bool ListEntry(const std::string& path)
    {
        const std::string whole = m_folder + "/" + path;
        // An import takes a backslash for a separator, and the last start tag for the footer's.
        if (whole.size() >= kPackagePath || path.find('\\') != path.npos || path.find("]]>") != path.npos ||
            path.find(kPackageFooter) != path.npos) {
            OsLogError("a package can't hold this name...<%s>", whole.c_str());
            return false;
        }
        struct stat status;
        if (OsPathStat(whole.c_str(), &status, OS_PATHFLAG_ITSELF) != 0)
            return errno == ENOENT;
        if (PackageIsLink(S_ISLNK(status.st_mode), whole.c_str()))
            return true;
        const bool folder = S_ISDIR(status.st_mode);
        m_items.push_back({folder, S_ISREG(status.st_mode) ? static_cast<uint64_t>(status.st_size) : 0, path});
        return !folder || List(path + "/");
    }

    bool Add(const Item& item)
    {
        if (item.folder)
            return Add("directory", std::nullopt, item.path.c_str());
        const std::string path = m_folder + "/" + item.path;
        DbProfileText profile;
        if (PackageIsListed(item.path) && (profile.Read(path.c_str()) != OS_STS_SUCCESS || !profile.IsProfile())) {
            OsLogError("a profile that can't be read is left out...<%s>", path.c_str());
            return true;
        }
        // Every user can blow it up, and the driver reads no more of it.
        if (item.path == kDbProfileShareFile && item.size > kOsSharedTextBytes) {
            OsLogError("too large, it is left out...<%s>", path.c_str());
            return true;
        }
        PackageBytes file;
        if (item.size != 0 && (item.size > UINT32_MAX || !file.Read(path))) {
            if (PackageWhyClosed(path) == ENOENT)
                return true;
            OsLogError("Read failed...<%s>", path.c_str());
            return false;
        }
        return PackageIsReadonlyProfile(file.Text()) || Add("file", file.Text(), item.path.c_str());
    }

    bool Add(const char* type, std::optional<std::string_view> bytes, const char* path)
    {
        m_footer.StartCommand("packageitem", 1);
        m_footer.AddArgument("type", type);
        if (bytes) {
            m_footer.AddArgument("offset", m_offset);
            m_footer.AddArgument("bytes", bytes->size());
            m_offset += bytes->size();
        }
        if (path)
            m_footer.AddArgumentSafe("path", path);
        m_footer.FinalizeCommand("packageitem");
        if (m_offset <= UINT32_MAX && Put(bytes.value_or("")))
            return true;
        OsLogDebug("Write failed...");
        return false;
    }

    bool Put(std::string_view bytes)
    {
        for (size_t written = 0; !bytes.empty(); bytes.remove_prefix(written))
            if (m_file.Write(bytes.data(), bytes.size(), &written) != OS_STS_SUCCESS)
                return false;
        return true;
    }

    const std::string m_folder;
    std::vector<Item> m_items;
    COsFile m_file;
    COsXmlTask m_footer{nullptr, kPackageFooterBytes};
    uint64_t m_offset = 0;
};

// ---- Import ----

struct PackageItem {
    std::string type;
    std::string path;  // empty when it doesn't fit
    uint64_t offset = 0;
    uint64_t bytes = 0;

    explicit PackageItem(COsXml& xml)
    {
        for (DbXmlChildren child(xml); type != "cookie" && child.Next();) {
            char text[kPackagePath] = "";
            const bool fits = xml.NodeGetContent(text, sizeof text) == OS_STS_SUCCESS;
            const uint64_t number = fits ? static_cast<uint64_t>(strtoll(text, nullptr, 10)) : UINT64_MAX;
            const std::string name = DbXmlName(xml);
            if (name == "type")
                type = text;
            else if (name == "path")
                path = text;
            else if (name == "offset")
                offset = number;
            else if (name == "bytes")
                bytes = number;
        }
        std::ranges::replace(path, '\\', '/');
    }
};

// A package that was read, and of which everything can be unpacked.
class PackageReader {
public:
    bool Load(const char* package)
    {
        const char* const problem = !m_bytes.Read(package) ? "it can't be read" : FindProblem();
        if (problem)
            OsLogError("no sound profile package, %s...<%s>", problem, package);
        return !problem;
    }

    const std::vector<PackageItem>& Items() const { return m_items; }
    std::string_view Content(const PackageItem& item) const { return m_bytes.Text().substr(item.offset, item.bytes); }

private:
    // The footer begins at the last start tag, for a file inside may hold one too.
    const char* FindProblem()
    {
        const std::string_view text = m_bytes.Text();
        if (text.size() < kPackageSmallest || !text.starts_with(kPackageCookie))
            return "it begins with something else";
        const size_t start = text.rfind(kPackageFooter, text.size() - kPackageFooter.size() - 1);
        COsXml footer;
        if (start == text.npos || text.size() - start > INT32_MAX ||
            footer.DocumentLoad(text.data() + start, static_cast<int>(text.size() - start)) != OS_STS_SUCCESS)
            return "its list of files is missing or damaged";
        for (DbXmlChildren child(footer); child.Next();)
            if (DbXmlName(footer) == "packageitem")
                m_items.emplace_back(footer);
        std::erase_if(m_items, [](const PackageItem& item) { return item.type != "file" && item.type != "directory"; });

        // Bytes that were lost or added on the way move everything behind them. Each folder comes before what it holds.
        uint64_t end = kPackageCookie.size();
        std::set<std::string> folders = {""};
        for (PackageItem& item : m_items) {
            const size_t slash = item.path.rfind('/');
            if (!folders.contains(item.path.substr(0, slash == item.path.npos ? 0 : slash)))
                return "its list of files is damaged";
            if (item.type == "directory")
                folders.insert(item.path);
            if (item.type == "directory" || item.bytes == 0)
                item.offset = item.bytes = 0;
            else if (item.offset != end || item.bytes > start - end)
                return "its files aren't where its list says";
            end += item.bytes;
        }
        if (end != start)
            return "it holds more than its list says";
        // It was empty already when a former version packed it.
        std::erase_if(m_items, [](const PackageItem& item) {
            const bool isempty = item.type == "file" && PackageIsListed(item.path) && item.bytes == 0;
            if (isempty)
                OsLogError("an empty profile is passed over...<%s>", item.path.c_str());
            return isempty;
        });
        std::set<std::string> paths;
        for (const PackageItem& item : m_items)
            paths.insert(item.path);
        return std::ranges::all_of(m_items, [&](const PackageItem& item) { return IsReadable(item, paths); })
                   ? nullptr
                   : "it holds a damaged profile";
    }

    bool IsReadable(const PackageItem& item, const std::set<std::string>& paths) const
    {
        DbProfileText profile;
        if (item.type != "file" ||
            (PackageIsListed(item.path) ? profile.Take(Content(item)) == OS_STS_SUCCESS && profile.IsProfile()
                                        : !PackageHasLostItsName(item.path, Content(item), paths)))
            return true;
        OsLogError("a damaged profile...<%s>", item.path.c_str());
        return false;
    }

    PackageBytes m_bytes;
    std::vector<PackageItem> m_items;
};

// The new folder, made beside the one whose place it takes. It is removed unless it gets there.
class PackageStaging {
public:
    explicit PackageStaging(const DbProfileFolder& target) : m_target(target), m_folder(target.Staged()) {}
    ~PackageStaging() { DbProfileFolder::Remove(m_folder); }
    PackageStaging(const PackageStaging&) = delete;
    PackageStaging& operator=(const PackageStaging&) = delete;

    bool Create()
    {
        // Another user's closed folder may have come into it with the former profiles.
        if (!DbProfileFolder::Remove(m_folder) &&
            OsPathRename(m_folder.c_str(), (m_folder + "." + DbProfileTime()).c_str()) != 0)
            return false;
        if (COsFile::Exists(m_folder.c_str())) {
            OsLogError("Failed to delete old profile directory (have the customer do it manually)...<%s>", m_folder.c_str());
            return false;
        }
        const EOSSTS status = COsFile::Create(m_folder.c_str());
        if (status != OS_STS_SUCCESS)
            OsLogError("Failed to create new profile directory...%d <%s>", status, m_folder.c_str());
        return status == OS_STS_SUCCESS;
    }

    bool Extract(const PackageReader& package)
    {
        return std::ranges::all_of(package.Items(),
                                   [&](const PackageItem& item) { return Extract(item, package.Content(item)); });
    }

    bool KeepReadonlyProfiles()
    {
        for (DbFiles entry(m_target.Path() + "/*" + kDbProfileEnding); entry.Next();) {
            const OsFileInfo& info = entry.Info();
            if (info.eosfiletype != OS_FILETYPE_FILE || info.u64Size > kOsSharedTextBytes ||
                PackageIsLink(info.u8Link, info.szPath))
                continue;
            PackageBytes profile;
            if (!profile.Read(info.szPath)) {
                const int why = PackageWhyClosed(info.szPath);
                if (why == EACCES)
                    m_closed.emplace_back(info.szName);
                else if (why != ENOENT)
                    return false;
            } else if (PackageIsReadonlyProfile(profile.Text()) && !Keep(info.szName, profile.Text())) {
                return false;
            }
        }
        return true;
    }

    // The new files are on the disk before the old ones go.
    bool Flush() const
    {
        return std::ranges::all_of(m_files, [](const std::string& path) {
            COsFile file;
            return file.Open(path.c_str(), OS_FILEOPEN_EXISTING, OS_FILEACCESS_READ, OS_FILESHARE_READWRITE) ==
                       OS_STS_SUCCESS &&
                   file.Flush() == OS_STS_SUCCESS;
        });
    }

    bool Replace() const
    {
        MoveClosed(m_target.Path(), m_folder);
        if (m_target.Replace())
            return true;
        MoveClosed(m_folder, m_target.Path());
        return false;
    }

private:
    // A profile that another user has closed may be a read-only one. It can't be copied.
    void MoveClosed(const std::string& from, const std::string& to) const
    {
        for (const std::string& name : m_closed)
            if (!COsFile::Exists((to + "/" + name).c_str()))
                OsPathRename((from + "/" + name).c_str(), (to + "/" + name).c_str());
    }

    bool Extract(const PackageItem& item, std::string_view content)
    {
        const std::string path = m_folder + "/" + item.path;
        if (item.path.empty() || ("/" + item.path + "/").find("/../") != path.npos || path.size() >= kPackagePath) {
            OsLogError("bad path in profile package...<%s>", item.path.c_str());
            return false;
        }
        if (item.type == "directory")
            return PackageCreateFolder(path);
        if (DbIsTemporary(DbFileName(item.path.c_str())))
            return true;  // a program was saving when the package was made
        // It would be written as a trusted one, and every user could move it to where it counts.
        if (OsIsProgramNamingFile(path)) {
            OsLogError("a file that names programs is left out...<%s>", item.path.c_str());
            return true;
        }
        return Write(path, content);
    }

    bool Write(const std::string& path, std::string_view bytes)
    {
        m_files.push_back(path);
        const char* const data = bytes.empty() ? "" : bytes.data();  // no length means up to a zero
        return COsFile::WriteFile(path.c_str(), data, /*quiet=*/true, /*flush=*/false, -1, bytes.size()) == OS_STS_SUCCESS;
    }

    // A profile, and the files that it names unless the package has brought its own.
    bool Keep(const char* name, std::string_view profile)
    {
        const auto value = [profile](const char* start) {
            return PackageBetween(PackageBetween(profile, start, "</d>"), "<m>", "</m>");
        };
        return Write(m_folder + "/" + name, profile) &&
               KeepFile("/graphics/", PackageBetween(profile, "<graphicfilename>", "</graphicfilename>")) &&
               KeepFile("/sounds/", value("<d i='multifeedsound'>")) &&
               KeepFile("/stamps/", value("<d i='stampgraphicfilename'>"));
    }

    bool KeepFile(const std::string& folder, std::string_view named)
    {
        const std::string file = folder + DbFileName(std::string(named).c_str());
        OsFileInfo info;
        if (COsFile::GetFileInfo((m_target.Path() + file).c_str(), &info) != OS_STS_SUCCESS ||
            info.eosfiletype != OS_FILETYPE_FILE || PackageIsLink(info.u8Link, info.szPath) ||
            COsFile::Exists((m_folder + file).c_str()))
            return true;
        m_files.push_back(m_folder + file);
        return PackageCreateFolder(m_folder + folder) &&
               COsFile::Copy((m_target.Path() + file).c_str(), m_files.back().c_str()) == OS_STS_SUCCESS;
    }

    const DbProfileFolder& m_target;
    const std::string m_folder;
    std::vector<std::string> m_files;
    std::vector<std::string> m_closed;
};

bool PackageUnpack(const char* package, const char* user)
{
    if (!PackageIsUser(user))
        return false;
    const OsWorkingFor owner(user);  // what is made is his
    const DbProfileFolder target(LOCK_EX, kPackageLockMs);
    PackageReader reader;
    if (!target || !reader.Load(package))
        return false;
    target.TidyUp();
    PackageStaging staging(target);
    return staging.Create() && staging.Extract(reader) && staging.KeepReadonlyProfiles() && staging.Flush() &&
           staging.Replace();
}

}  // namespace

EOSSTS CDbProfileListImpl::Export(const char* package, const char* user)
{
    if (!package) {
        OsLogSerious("a_szPackageFile is null...");
        return OS_STS_FAIL;
    }
    if (IsProfileModified()) {
        OsLogDebug("Export denied, profile has been modified...");
        return OS_STS_NODATA;
    }
    if (CDbProfileList::CheckConfig(DB_PROFILECONFIG_LOCKEXPORT)) {
        OsLogDebug("Export denied by ProfileConfig...");
        return OS_STS_NODATA;
    }
    const DbProfileFolder folder(LOCK_SH, kPackageLockMs);
    PackageWriter writer(folder.Path());
    if (!PackageIsUser(user) || !folder || !OsPathIsReplaceable(package) || !writer.List())
        return OS_STS_FAIL;
    return DbReplaceFile(package, [&writer](const char* temporary) { return writer.Write(temporary); });
}

EOSSTS CDbProfileListImpl::Import(const char* package, bool noreload, const char* user)
{
    if (!package) {
        OsLogSerious("a_szPackageFile is null...");
        return OS_STS_FAIL;
    }
    if (IsProfileModified()) {
        OsLogDebug("Import denied, profile has been modified...");
        return OS_STS_NODATA;
    }
    if (!COsFile::Exists(package)) {
        OsLogError("Import failed, file not found...");
        return OS_STS_BUSY;
    }
    if (CDbProfileList::CheckConfig(DB_PROFILECONFIG_LOCKPROFILES) ||
        CDbProfileList::CheckConfig(DB_PROFILECONFIG_LOCKIMPORT)) {
        OsLogDebug("Import denied by ProfileConfig...");
        return OS_STS_NODATA;
    }
    if (!PackageUnpack(package, user))
        return OS_STS_FAIL;
    const EOSSTS status = noreload ? OS_STS_SUCCESS : Reload();
    m_folderchanged = m_folderchanged || status == OS_STS_SUCCESS;
    return status;
}

// After the folder has become another one.
EOSSTS CDbProfileListImpl::Reload()
{
    if (const EOSSTS status = Load(/*headeronly=*/true, nullptr)) {
        OsLogSerious("Load failed...");
        return status;
    }
    m_loadedbutnotset = false;
    if (!m_filteredtype.empty())
        FilterProfilesByType(std::string(m_filteredtype).c_str());
    if (CDbDatum* const stamps = m_database->Find(DB_ID_STAMPGRAPHICFILENAME))
        static_cast<CDbEnum*>(stamps)->FixDefault();
    const EOSSTS status = ApplyCurrent();
    if (status != OS_STS_SUCCESS)
        OsLogSerious("Set current failed...");

    unsigned shown = Find([](const CDbProfileItem& item) { return !item.IsProfileHidden() && item.IsProfileDefault(); });
    if (shown == kSlots)
        shown = FindVisible();
    return shown == kSlots ? status : m_database->ProfileSetCurrent(m_items[shown]->GetName());
}
