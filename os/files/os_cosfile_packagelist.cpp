// Builds the list of files and folders that go into a package, with running totals for the
// progress. PackageBegin allocates the state behind the details, PackageAdd or PackageAddReadable
// fill it, and PackageEnd frees it. An add call sets prefix, pattern and options in that shared
// state, then PackageAddDirectory searches the pattern and calls itself for subfolders. Each hit
// passes the filters before PackageAddItem appends it under its name in the package. In readable
// mode, entries that can't be read or exceed limits are left out and the walk goes on.
#define OS_UNIT "os_cosfile"
// The list of what goes into a package.

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <cstring>
#include <memory>
#include <string>
#include <string_view>

#include "os/core/os_habits.h"
#include "os/core/os_user.h"
#include "os/core/text/os_cosstring.h"
#include "os/files/os_cosfile.h"
#include "os/files/os_cosfileimpl.h"
#include "os/files/os_cosfilepackage.h"
#include "os/files/os_sharedpath.h"

namespace {

// Folders are listed at depths 0 to 31; one that would be listed at depth 32 is refused.
constexpr int kListMaxDepth = 32;
// These are sought anywhere in the lower-case name, so they must be lower case themselves, and
// "scan.pdf.bak" counts as an image too.
constexpr const char* kListImages[] = {".jpg", ".tif", ".bmp", ".pdf", ".png"};

struct ListSpecialFolder {
    const char* name;
    bool ignorecase;
};
constexpr ListSpecialFolder kListSpecialFolders[] = {
    {"images", false}, {"twainimages", false}, {"qvlog_data", false}, {"windows", true}, {"opt", true},
};

bool ListIsSpecial(std::string_view name)
{
    // The view isn't terminated at its end, so the lengths are compared first; this also keeps
    // "images2" from matching "images". "Windows" matches, but "Images" doesn't, since only the
    // last two names ignore case.
    return std::any_of(std::begin(kListSpecialFolders), std::end(kListSpecialFolders), [&](const ListSpecialFolder& one) {
        return strlen(one.name) == name.size() && (one.ignorecase ? strncasecmp(one.name, name.data(), name.size())
                                                                  : strncmp(one.name, name.data(), name.size())) == 0;
    });
}

bool ListContains(const char* text, const char* part)
{
    return strstr(text, part) != nullptr;
}

bool ListIsSkipped(const OsFilePackageData& data, const OsFileInfo& info)
{
    if (strcmp(info.szLowername, "thumbs.db") == 0 || ListContains(info.szLowername, ".nolog") ||
        ListContains(info.szLowername, ".socket") || ListContains(info.szPath, "ziriv/tmp"))
        return true;
    // These two are dropped only while stamps aren't wanted. Unlike the file name, the path is
    // compared as it is written, with its upper and lower case.
    return !data.stamps && (strcmp(info.szLowername, "desktop.ini") == 0 ||
                            (ListContains(info.szPath, "profiles") && ListContains(info.szPath, "more stamps")));
}

// The pictures of stamps, among the profiles, aren't scans.
bool ListIsImage(const OsFileInfo& info)
{
    return !ListContains(info.szPath, "profiles") &&
           std::any_of(std::begin(kListImages), std::end(kListImages),
                       [&](const char* extension) { return ListContains(info.szLowername, extension); });
}

bool ListIsExcluded(const OsFilePackageDetails& details, const OsFileInfo& folder)
{
    const auto& all = details.aosfilepackageexclude;
    return std::any_of(std::begin(all), std::end(all), [&](const OsFilePackageExclude& one) {
        // A depth of -1 excludes the folder at every level, another value only at that level,
        // where 0 is the first folder listed. An empty szFolder equals no real folder name, so an
        // unused entry excludes nothing.
        return (one.i32Depth == -1 || one.i32Depth == details.posfilepackagedata->depth) &&
               strncasecmp(one.szFolder, folder.szName, sizeof(one.szFolder)) == 0;
    });
}

// Why an entry of a folder that others write is left out; null when it isn't, and empty when the log knows.
const char* ListObjection(OsFilePackageData& data, const OsFileInfo& info)
{
    constexpr off_t kMostOfAStranger = 64 << 20;
    constexpr int kMostOfOthers = 4096;
    const bool folder = info.eosfiletype == OS_FILETYPE_FOLDER;
    if (folder && info.u8Link)
        return "a link to a folder";
    // PackageAddDirectory has the same limit but fails the whole call there; this earlier test
    // makes a readable walk pass over the folder instead.
    if (folder && data.depth + 1 >= kListMaxDepth)
        return "too deep";
    // The reserve is 4 * 32 = 128 items. Each folder still open needs one more item when it ends,
    // and without the reserve a full list would make that closing item fail.
    constexpr size_t kKept = 4 * kListMaxDepth;  // for the ends of the folders, and for those that are added later
    if (data.items.size() + kKept >= OsFilePackageData::kMaxItems)
        return "too many files";
    struct stat status;
    // Opening proves that the entry can be read, and fstat then judges the very thing that was
    // opened. O_NONBLOCK keeps the open of a pipe from waiting for a writer.
    const OsOpenedFile opened =
        OsPathOpen(info.szPath, folder ? O_RDONLY | O_DIRECTORY : O_RDONLY | O_NONBLOCK, 0, OS_PATHFLAG_QUIET);
    if (!opened || fstat(opened.Get(), &status) != 0)
        return "can't be read";
    // What belongs to the own account is exempt from the limits on size and number below.
    if (OsIsOwnAccount(status.st_uid))
        return nullptr;
    if (!folder && status.st_size > kMostOfAStranger)
        return "too large";
    // Files and folders are counted apart, each up to 4096. The 4097th writes the one log line,
    // and from there on the empty text leaves entries out silently.
    const int others = folder ? ++data.foldersofothers : ++data.filesofothers;
    if (others == kMostOfOthers + 1)
        OsLogError("others have put too much there...<%s>", info.szPath);
    return others > kMostOfOthers ? "" : nullptr;
}

std::string ListJoin(const std::string& prefix, const char* name)
{
    // Without the test, a name at the top of the package would begin with a slash.
    return prefix.empty() ? name : prefix + "/" + name;
}

}  // namespace

// Gives the path up to the innermost special folder that contains the entry, or an empty string.
// It goes from right to left and tests only names between two slashes: "/data/images/a/b.jpg"
// tries "a", then "images", and returns "/data/images". The last name isn't tested, so
// "/data/images" itself gives an empty string.
std::string OsFilePackageSpecialFolder(const std::string& path)
{
    size_t end = path.rfind('/');
    while (end != std::string::npos && end > 0) {
        const size_t begin = path.rfind('/', end - 1);
        if (begin == std::string::npos)
            break;
        if (ListIsSpecial(std::string_view(path).substr(begin + 1, end - begin - 1)))
            return path.substr(0, end);
        end = begin;
    }
    return "";
}

// Without a callback the answer is success; otherwise the callback's own status is passed on.
EOSSTS OsFilePackageReport(OsFilePackageData& data)
{
    return data.callback ? data.callback(&data.progress) : OS_STS_SUCCESS;
}

OsFilePackageItem* COsFileImpl::PackageAddItemGetSlot(OsFilePackageData& data)
{
    if (data.items.size() < OsFilePackageData::kMaxItems)
        return &data.items.emplace_back();
    OsLogError("NO MORE FILE BLOCKS");
    return nullptr;
}

// Appends one entry, named by the current prefix and its own name, and adds it to the totals. The
// remove option is copied into the item, so a later add call with another option doesn't change
// it.
EOSSTS COsFileImpl::PackageAddItem(OsFilePackageData& data, const OsFileInfo& info, bool image)
{
    OsFilePackageItem* const item = PackageAddItemGetSlot(data);
    if (!item) {
        OsLogError("No room for the item");
        return OS_STS_LOWMEMORY;
    }
    const uint64_t size = info.eosfiletype == OS_FILETYPE_FOLDER ? 0 : info.u64Size;
    *item = {info.szPath, ListJoin(data.prefix, info.szName), size, info.eosfiletype, info.eosfileaccess, data.remove,
             image};
    // What goes into a bundle of its own is packed a second time with it.
    const uint32_t times = OsFilePackageSpecialFolder(info.szPath).empty() ? 1 : 2;
    // Only the totals are doubled, the list gets one item: a file of 1000 bytes below "images"
    // adds 2 items and 2000 bytes.
    data.progress.u32TotalItems += times;
    data.progress.u64TotalBytes += times * size;
    return OS_STS_SUCCESS;
}

// A filtered file also returns success, since any other status would end the walk.
EOSSTS COsFileImpl::PackageAddFile(OsFilePackageData& data, const OsFileInfo& info)
{
    const bool image = ListIsImage(info);
    if (ListIsSkipped(data, info) || (image && !data.images))
        return OS_STS_SUCCESS;
    return PackageAddItem(data, info, image);
}

// Lists data.pattern and adds what it finds under data.prefix. The caller sets both, and the
// depth, beforehand.
EOSSTS COsFileImpl::PackageAddDirectory(OsFilePackageDetails& details)
{
    OsFilePackageData& data = *details.posfilepackagedata;
    // Both are copied because the calls for subfolders overwrite them in the shared state.
    const std::string pattern = data.pattern;
    const std::string prefix = data.prefix;
    // The search record lies on the heap, as up to 32 of these calls can be nested.
    const auto info = std::make_unique<OsFileInfo>();
    // Closes the search on every way out, also after a failed FindFirst. It is declared after the
    // record and is therefore destroyed before it.
    struct Search {
        OsFileInfo* info;
        ~Search() { COsFile::FindClose(info); }
    } const search = {info.get()};
    EOSSTS found = COsFile::FindFirst(pattern.c_str(), info.get());
    // A readable walk treats a folder that can't be listed as empty; otherwise the status goes
    // back to the caller.
    if (found != OS_STS_SUCCESS) {
        OsLogError("FindFirst failed...<%s>", pattern.c_str());
        return data.readable ? OS_STS_SUCCESS : found;
    }
    for (; found == OS_STS_SUCCESS; found = COsFile::FindNext(info.get())) {
        const bool itself = strcmp(info->szName, ".") == 0 || strcmp(info->szName, "..") == 0;
        // The entries "." and ".." aren't judged, so they don't use up the allowance for folders
        // of others.
        if (const char* const objection = data.readable && !itself ? ListObjection(data, *info) : nullptr) {
            if (*objection)
                OsLogError("left out, %s...<%s>", objection, info->szPath);
            continue;
        }
        if (info->eosfiletype == OS_FILETYPE_FILE) {
            if (const EOSSTS added = PackageAddFile(data, *info)) {
                OsLogError("Unable to add file...<%s>", info->szPath);
                return added;
            }
            continue;
        }
        if (info->eosfiletype != OS_FILETYPE_FOLDER || !data.recurse || itself || ListIsExcluded(details, *info))
            continue;
        if (data.depth + 1 >= kListMaxDepth) {
            OsLogError("Directory depth overflow...<%s> %d", info->szPath, data.depth);
            return OS_STS_FAIL;
        }
        // The folder comes before its contents, so that a reader can create it first. With the
        // second entry below, each folder takes two items.
        EOSSTS added = PackageAddItem(data, *info, false);
        if (added == OS_STS_SUCCESS) {
            data.prefix = ListJoin(prefix, info->szName);
            data.pattern = std::string(info->szPath) + "/*";
            ++data.depth;
            added = PackageAddDirectory(details);
            --data.depth;
            // The following entries of this folder are named by the prefix, so it must be put
            // back. The pattern needn't be, because it is set anew before each descent.
            data.prefix = prefix;
        }
        // Readers set a folder's times once more when its contents are there.
        if (added == OS_STS_SUCCESS)
            added = PackageAddItem(data, *info, false);
        if (added != OS_STS_SUCCESS) {
            OsLogError("Unable to add directory...<%s>", info->szPath);
            return OS_STS_FAIL;
        }
    }
    // After at least one hit, "not found" is the normal end of the search.
    return found == OS_STS_FILE_NOTFOUND ? OS_STS_SUCCESS : found;
}

// The caller must set u32Size beforehand. Details that still hold data must go through PackageEnd
// first, because the reset below drops the pointer.
EOSSTS COsFile::PackageBegin(OsFilePackageDetails* details, bool images, OsFilePackageCallback callback, void* context)
{
    OS_FORWARD(m_posfileimpl, OS_STS_FAIL);
    if (!details || details->u32Size != sizeof(*details))
        return OS_STS_BADARG;
    *details = {};
    details->u32Size = sizeof(*details);
    details->posfilepackagedata = OsNew<OsFilePackageData>();
    if (!details->posfilepackagedata) {
        OsLogError("OsMemAlloc failed...");
        return OS_STS_LOWMEMORY;
    }
    OsFilePackageData& data = *details->posfilepackagedata;
    data.images = images;
    data.callback = callback;
    data.progress.u32Size = sizeof(data.progress);
    data.progress.pvContext = context;
    return OS_STS_SUCCESS;
}

// Adds a file, a folder or a pattern with '*'. For "/data/logs" with the folder "x", the items are
// "x", "x/logs" and then "x/logs/..." for the contents; without a folder they begin at "logs".
EOSSTS COsFile::PackageAdd(OsFilePackageDetails* details, const char* path, const char* folder, bool recurse, bool remove)
{
    OS_FORWARD(m_posfileimpl, OS_STS_FAIL);
    if (!details || details->u32Size != sizeof(*details) || !details->posfilepackagedata || !path || !*path)
        return OS_STS_BADARG;
    OsFilePackageData& data = *details->posfilepackagedata;
    data.recurse = recurse;
    data.remove = remove;

    const bool named = folder && *folder;
    data.prefix.clear();
    if (named) {
        // This folder exists only in the package, so its item has an empty source path. The prefix
        // is still empty here, which puts it at the top.
        OsFileInfo top = {};
        COsString::SStrCpy(top.szName, sizeof(top.szName), folder);
        top.eosfiletype = OS_FILETYPE_FOLDER;
        top.eosfileaccess = OS_FILEACCESS_READWRITE;
        if (const EOSSTS added = COsFileImpl::PackageAddItem(data, top, false))
            return added;
    }
    data.prefix = named ? folder : ".";
    data.pattern = path;
    // Removes slashes at the end but keeps at least one character: "/a//" becomes "/a", while "/"
    // gives npos + 1 = 0 and is kept by the minimum of 1.
    data.pattern.erase(std::max<size_t>(data.pattern.find_last_not_of('/') + 1, 1));
    if (!strchr(path, '*')) {
        OsFileInfo info;
        if (const EOSSTS found = GetFileInfo(data.pattern.c_str(), &info)) {
            OsLogError("FindFirst failed...<%s>", path);
            return found;
        }
        // A single file keeps its own path as the pattern, so the search finds just that file.
        if (info.eosfiletype == OS_FILETYPE_FOLDER) {
            if (!named)
                data.prefix.clear();
            if (const EOSSTS added = COsFileImpl::PackageAddItem(data, info, false))
                return added;
            data.prefix = ListJoin(data.prefix, info.szName);
            data.pattern = std::string(info.szPath) + "/*";
        }
    }
    data.depth = 0;
    return COsFileImpl::PackageAddDirectory(*details);
}

// Adds a tree in which others may write, without removing anything from it. The flag holds for
// this one call and is cleared on failure too, so a later PackageAdd is strict again.
EOSSTS COsFile::PackageAddReadable(OsFilePackageDetails* details, const char* path, const char* folder)
{
    if (!details || !details->posfilepackagedata)
        return OS_STS_BADARG;
    bool& readable = details->posfilepackagedata->readable;
    readable = true;
    // The allowance for entries of others starts afresh with each call.
    details->posfilepackagedata->filesofothers = details->posfilepackagedata->foldersofothers = 0;
    const EOSSTS added = PackageAdd(details, path, folder, /*recurse=*/true, /*remove=*/false);
    readable = false;
    return added;
}

void COsFile::PackageEnd(OsFilePackageDetails* details)
{
    OS_FORWARD(m_posfileimpl, );
    if (!details || !details->posfilepackagedata)
        return;
    OsLogDebug("free package details");
    OsDelete(details->posfilepackagedata);
}
