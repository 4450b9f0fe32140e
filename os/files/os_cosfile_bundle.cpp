#define OS_UNIT "os_cosfile"
// Bundles of logs: what leaves the machine when somebody asks for help. Scans and other data of the user go into bundles
// of their own inside it, which only the service can open.

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

#include "os/config/os_coscfg.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/files/os_cosfile.h"
#include "os/files/os_cosfileimpl.h"
#include "os/files/os_cosfilepackage.h"
#include "os/files/os_coszip.h"

namespace {

constexpr char kBundleZip[] = ".qvlog.zip";

bool BundleIsZip()
{
    return atoi(OsCfgSetting(OS_CFGTAG_FORCEPACKAGEQVLOGZIP)) != 0;
}

// Where the bundle really goes: its name tells which kind it is.
std::string BundlePath(const char* path)
{
    std::string name(path);
    if (BundleIsZip() && COsString::StrEndsWith(path, ".qvlog", true))
        name += ".zip";
    else if (!BundleIsZip() && COsString::StrEndsWith(path, kBundleZip, true))
        name.resize(name.size() - strlen(".zip"));
    return name;
}

std::string BundleLastName(const std::string& path)
{
    return path.substr(path.rfind('/') + 1);
}

const char* BundleCommentType(const std::string& name)
{
    return COsString::StrEndsWith(name.c_str(), "scannertrace.qvlog.zip") ? "7"
           : COsString::StrEndsWith(name.c_str(), kBundleZip)             ? "5"
                                                                          : nullptr;
}

bool BundleIsBelow(const std::string& path, const std::string& folder)
{
    return path.size() > folder.size() && path[folder.size()] == '/' && path.starts_with(folder);
}

// The name of a special folder's bundle in the main one: that of the folder in the package.
std::string BundleNestedName(const OsFilePackageItem& item, const std::string& folder)
{
    const std::string below = item.source.substr(folder.size());
    const std::string last = BundleLastName(folder);
    if (item.name.ends_with("/" + last + below) || item.name == last + below)
        return item.name.substr(0, item.name.size() - below.size()) + kBundleZip;
    // The folder itself has no place there.
    const size_t slash = item.name.rfind('/');
    return (slash == std::string::npos ? "" : item.name.substr(0, slash + 1)) + last + kBundleZip;
}

// Writes one list as a ZIP bundle.
class Bundle {
public:
    Bundle(OsFilePackageData& data, const std::string& path) : m_data(data), m_path(path), m_done(data.items.size()) {}

    EOSSTS Write()
    {
        if (const EOSSTS started =
                m_zip.CompressStart(m_path.c_str(), /*password=*/nullptr, /*nameentries=*/true, /*commentrequest=*/false)) {
            OsLogError("CompressStart failed...%d <%s>", started, m_path.c_str());
            return started;
        }
        EOSSTS status = OS_STS_SUCCESS;
        for (size_t i = 0; i < m_data.items.size() && status == OS_STS_SUCCESS; ++i) {
            const OsFilePackageItem& item = m_data.items[i];
            if (m_done[i])
                continue;
            // A special folder has no entry of its own; its contents come by themselves.
            const std::string special = OsFilePackageSpecialFolder(item.source);
            if (item.type == OS_FILETYPE_FOLDER && OsFilePackageSpecialFolder(item.source + "/") == item.source)
                status = CountDone(special.empty() ? 1 : 2, 0);
            else
                status = special.empty() ? AddItem(item) : AddNested(i, special);
        }
        const EOSSTS finalized = m_zip.CompressFinalize(status);
        if (finalized != OS_STS_SUCCESS)
            OsLogError("CompressFinalize failed...%d <%s>", finalized, m_path.c_str());
        return status != OS_STS_SUCCESS ? status : finalized;
    }

private:
    // Names the item in the progress, and asks whether to go on.
    EOSSTS Begin(const OsFilePackageItem& item)
    {
        COsString::SStrCpy(m_data.progress.szFilename, sizeof(m_data.progress.szFilename), item.source.c_str());
        const EOSSTS answer = OsFilePackageReport(m_data);
        if (answer != OS_STS_SUCCESS)
            OsLogError("Progress callback error...<%d>", answer);
        return answer;
    }

    // The archive counts the bytes of the files that it packs; in the end, each item counts as it was listed.
    EOSSTS CountDone(uint32_t items, uint64_t bytes)
    {
        m_itemsdone += items;
        m_bytesdone += bytes;
        m_data.progress.u32ItemsDone = m_itemsdone;
        m_data.progress.u64BytesDone = m_bytesdone;
        return OsFilePackageReport(m_data);
    }

    EOSSTS AddItem(const OsFilePackageItem& item)
    {
        if (const EOSSTS answer = Begin(item))
            return answer;
        OsFileInfo info;
        if (item.source.empty())
            return CountDone(1, item.size);
        if (const EOSSTS known = COsFile::GetFileInfo(item.source.c_str(), &info)) {
            OsLogError("OsFileGetFileInfo failed...<%d> <%s>", known, item.source.c_str());
            return CountDone(1, item.size);
        }
        const bool viewer = COsString::StrIstr(item.source.c_str(), "logviewer") != nullptr;
        const EOSSTS added = m_zip.CompressItem(&info, !viewer, m_data.callback, &m_data.progress, nullptr, nullptr,
                                                item.name.c_str(), viewer ? nullptr : BundleCommentType(item.name));
        if (added != OS_STS_SUCCESS)
            OsLogError("CompressItem failed...<%d>", added);
        return added == OS_STS_CANCEL ? added : CountDone(1, item.size);
    }

    // Packs everything of the list that lies in a special folder into a bundle of its own, and that into this one.
    EOSSTS AddNested(size_t first, const std::string& folder)
    {
        std::vector<size_t> members;
        uint64_t bytes = 0;
        for (size_t i = first; i < m_data.items.size(); ++i)
            if (!m_done[i] && BundleIsBelow(m_data.items[i].source, folder)) {
                m_done[i] = true;
                members.push_back(i);
                bytes += m_data.items[i].size;
            }

        std::string name = BundleLastName(folder);
        std::transform(name.begin(), name.end(), name.begin(),
                       [](char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + ('a' - 'A')) : c; });
        const std::string path = std::string(OsCfgSetting(OS_CFGTAG_LOGDIRECTORY)) + "/" + name + kBundleZip;
        struct File {
            const std::string& path;
            ~File() { COsFile::Delete(path.c_str(), OS_FILETYPE_FILE); }
        } const file = {path};
        EOSSTS status = WriteNested(members, folder, path);
        if (status != OS_STS_SUCCESS)
            return status;

        OsFileInfo info;
        status = COsFile::GetFileInfo(path.c_str(), &info);
        const std::string nested = BundleNestedName(m_data.items[first], folder);
        if (status == OS_STS_SUCCESS)
            status = m_zip.CompressItem(&info, false, m_data.callback, &m_data.progress, nullptr, nullptr, nested.c_str(),
                                        BundleCommentType(nested));
        if (status != OS_STS_SUCCESS) {
            OsLogError("CompressItem failed...<%d>", status);
            return status;
        }
        return CountDone(static_cast<uint32_t>(members.size()), bytes);
    }

    EOSSTS WriteNested(const std::vector<size_t>& members, const std::string& folder, const std::string& path)
    {
        const char* const password = COsZip::GetPassword("service");
        if (!*password) {
            OsLogError("ServicePassword isn't set, can't protect the files of...<%s>", folder.c_str());
            return OS_STS_FAIL;
        }
        COsZip zip;
        if (const EOSSTS started = zip.CompressStart(path.c_str(), password, true, false)) {
            OsLogError("CompressStart failed...%d <%s>", started, m_path.c_str());
            return started;
        }
        EOSSTS status = OS_STS_SUCCESS;
        for (size_t i = 0; i < members.size() && status == OS_STS_SUCCESS; ++i)
            status = AddMember(zip, m_data.items[members[i]], folder);
        const EOSSTS finalized = zip.CompressFinalize(status);
        if (status != OS_STS_SUCCESS || finalized != OS_STS_SUCCESS)
            OsLogError("CompressFinalize failed...%d %d <%s>", status, finalized, path.c_str());
        return status != OS_STS_SUCCESS ? status : finalized;
    }

    EOSSTS AddMember(COsZip& zip, const OsFilePackageItem& item, const std::string& folder)
    {
        if (const EOSSTS answer = Begin(item))
            return answer;
        OsFileInfo info;
        if (const EOSSTS known = COsFile::GetFileInfo(item.source.c_str(), &info)) {
            OsLogError("OsFileGetFileInfo failed...<%d> <%s>", known, item.source.c_str());
            // Scans come and go while the logs are packed.
            return known == OS_STS_FILE_NOTFOUND ? CountDone(1, item.size) : known;
        }
        const EOSSTS added = zip.CompressItem(&info, true, m_data.callback, &m_data.progress, nullptr, nullptr,
                                              item.source.c_str() + folder.size() + 1, "n");
        if (added != OS_STS_SUCCESS) {
            OsLogError("CompressItem failed...<%d>", added);
            return added;
        }
        return CountDone(1, item.size);
    }

    OsFilePackageData& m_data;
    const std::string m_path;
    std::vector<bool> m_done;  // of the items that a nested bundle has taken
    uint32_t m_itemsdone = 0;
    uint64_t m_bytesdone = 0;
    COsZip m_zip;
};

EOSSTS BundleWritePackage(OsFilePackageData& data, const char* path)
{
    COsFile package;
    if (const EOSSTS opened = package.Open(path, OS_FILEOPEN_CREATE, OS_FILEACCESS_WRITE, OS_FILESHARE_WRITE)) {
        OsLogError("Open failed...<%s>", path);
        return opened;
    }
    // Here nothing is packed twice.
    data.progress.u32TotalItems = static_cast<uint32_t>(data.items.size());
    data.progress.u64TotalBytes = 0;
    for (const OsFilePackageItem& item : data.items)
        data.progress.u64TotalBytes += item.size;
    EOSSTS status = OsFilePackageWriteHeader(package, path, 0);
    if (status == OS_STS_SUCCESS)
        status = OsFilePackageWriteItems(data, package, OS_FILECOMPRESSION_AUTO);
    package.Close();
    if (status != OS_STS_SUCCESS) {
        OsLogDebug("delete package file...<%s>", path);
        COsFile::Delete(path, OS_FILETYPE_FILE);
    }
    return status;
}

}  // namespace

EOSSTS COsFileImpl::PackageQvlog(OsFilePackageData& data, const char* path)
{
    return BundleIsZip() ? Bundle(data, path).Write() : BundleWritePackage(data, path);
}

EOSSTS COsFile::PackageCreate(OsFilePackageDetails* details, const char* path, bool overwrite)
{
    OS_FORWARD(m_posfileimpl, OS_STS_FAIL);
    if (!details || details->u32Size != sizeof(*details) || !details->posfilepackagedata || !path || !*path) {
        OsLogDebug("pointer is null");
        return OS_STS_BADARG;
    }
    OsFilePackageData& data = *details->posfilepackagedata;
    data.progress.u32ItemsDone = 0;
    data.progress.u64BytesDone = 0;
    const std::string bundle = BundlePath(path);
    for (const char* existing : {path, bundle.c_str()}) {
        if (!Exists(existing))
            continue;
        if (!overwrite)
            return OS_STS_FILE_ALREADYEXISTS;
        if (const EOSSTS deleted = Delete(existing, OS_FILETYPE_FILE))
            return deleted;
    }
    const EOSSTS status = COsFileImpl::PackageQvlog(data, bundle.c_str());
    if (status == OS_STS_SUCCESS)
        for (const OsFilePackageItem& item : data.items)
            if (item.remove && item.type != OS_FILETYPE_FOLDER)
                Delete(item.source.c_str(), OS_FILETYPE_FILE);
    return status;
}
