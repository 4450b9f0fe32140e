#define OS_UNIT "os_cosfile"
// Package files: written from a list, and unpacked.

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <string>

#include "os/config/os_coscfg.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/files/os_cosfile.h"
#include "os/files/os_cosfileimpl.h"
#include "os/files/os_cosfilepackage.h"
#include "os/files/os_coszip.h"

namespace {

constexpr int kPackageOpenTries = 2;
constexpr int kPackageOpenPauseMs = 100;
// Files that their programs keep for themselves: another try is in vain.
constexpr const char* kPackageKeptFiles[] = {".lock", ".xml", "ui.log", "online"};
constexpr char kPackageNoData[] = "Unable to package file: eossts=0x%x\r\n";

std::string PackageLogFile(const char* name)
{
    return std::string(OsCfgSetting(OS_CFGTAG_LOGDIRECTORY)) + "/" + name;
}

EOSSTS PackageOpen(COsFile& file, const char* source)
{
    EOSSTS opened = OS_STS_FAIL;
    for (int attempt = 0; attempt < kPackageOpenTries; ++attempt) {
        if (attempt > 0)
            COsTime::Sleep(kPackageOpenPauseMs, OS_UNIT, __LINE__);
        opened = file.Open(source, OS_FILEOPEN_EXISTING, OS_FILEACCESS_READ, OS_FILESHARE_READ);
        if (opened != OS_STS_FILE_INUSE || std::any_of(std::begin(kPackageKeptFiles), std::end(kPackageKeptFiles),
                                                       [&](const char* kept) { return strstr(source, kept) != nullptr; }))
            break;
    }
    return opened;
}

// The file's length in the package, where a note stands for a file that can't be read.
uint64_t PackageLengthOf(const OsFilePackageItem& item)
{
    COsFile file;
    if (item.type == OS_FILETYPE_FOLDER)
        return 0;
    const EOSSTS opened = PackageOpen(file, item.source.c_str());
    return opened == OS_STS_SUCCESS ? item.size : snprintf(nullptr, 0, kPackageNoData, opened);
}

EOSSTS PackageCountDone(OsFilePackageData& data, const OsFilePackageItem& item)
{
    data.progress.u32ItemsDone += 1;
    data.progress.u64BytesDone += item.size;
    return OsFilePackageReport(data);
}

// The existing items of a package that is appended to.
struct PackageContents {
    uint64_t total = 0;
    std::string firstfolder;
};

bool PackageReadHeader(COsFile& package, OsFilePackageHeader& header)
{
    size_t count = 0;
    return package.Read(&header, sizeof(header), &count) == OS_STS_SUCCESS && count == sizeof(header) &&
           memcmp(header.au8Tag, OS_FILEPACKAGE_TAG, sizeof(header.au8Tag)) == 0 &&
           header.u32OsFilePackageHeader >= sizeof(header) && header.u32OsFilePackageChunk >= sizeof(OsFilePackageChunk);
}

EOSSTS PackageReadContents(COsFile& package, const char* path, uint64_t size, PackageContents& contents)
{
    OsFilePackageHeader header = {};
    if (!PackageReadHeader(package, header)) {
        OsLogError("Not a package file...<%s>", path);
        return OS_STS_FAIL;
    }
    contents.total = header.u64TotalOriginalBytes;
    uint64_t at = header.u32OsFilePackageHeader;
    while (at < size) {
        size_t count = 0;
        OsFilePackageChunk chunk = {};
        package.SetFilePointer64(OS_FILEPOINTER_BEGIN, static_cast<int64_t>(at));
        if (package.Read(&chunk, sizeof(chunk), &count) != OS_STS_SUCCESS || count < sizeof(chunk)) {
            OsLogError("Error reading chunk...<%s>", path);
            return OS_STS_FAIL;
        }
        if (contents.firstfolder.empty() && chunk.u32OsFileType == OS_FILETYPE_FOLDER)
            contents.firstfolder.assign(chunk.szFilename, strnlen(chunk.szFilename, sizeof(chunk.szFilename)));
        at += header.u32OsFilePackageChunk;
        at += std::min(chunk.u64Size, UINT64_MAX - at);
    }
    if (at == size)
        return OS_STS_SUCCESS;
    OsLogError("Corrupt package file...%s (%llu != %llu)", path, static_cast<unsigned long long>(at),
               static_cast<unsigned long long>(size));
    return OS_STS_FAIL;
}

std::string PackageAppendedFolder(EOSFILEPACKAGE mode, const std::string& first)
{
    switch (first.empty() ? OS_FILEPACKAGE_APPEND : mode) {
    case OS_FILEPACKAGE_APPENDEXTRA: return first + "/extra";
    case OS_FILEPACKAGE_APPENDLOCALLOW: return first + "_locallow";
    case OS_FILEPACKAGE_APPENDNORMAL: return first + "_normal";
    default: return "";
    }
}

}  // namespace

// ---- Packing ----

EOSSTS COsFileImpl::PackageQvlogOpenFile(OsFilePackageData& data, const char* source, char* temporary, size_t size)
{
    temporary[0] = '\0';
    const EOSSTS opened = PackageOpen(data.file, source);
    if (opened == OS_STS_SUCCESS)
        return opened;

    const std::string copy = PackageLogFile("copy.tmp");
    const bool copied = COsFile::Copy(source, copy.c_str()) == OS_STS_SUCCESS;
    if (copied &&
        data.file.Open(copy.c_str(), OS_FILEOPEN_EXISTING, OS_FILEACCESS_READ, OS_FILESHARE_READ) == OS_STS_SUCCESS) {
        COsString::SStrCpy(temporary, size, copy.c_str());
        return OS_STS_SUCCESS;
    }
    if (copied) {
        OsLogError("Unable to copy file's contents...<%s>", source);
        COsFile::Delete(copy.c_str(), OS_FILETYPE_FILE);
    }

    const std::string proxy = PackageLogFile("package.proxy");
    EOSSTS status = data.file.Open(proxy.c_str(), OS_FILEOPEN_CREATE, OS_FILEACCESS_READWRITE, OS_FILESHARE_READWRITE);
    if (status != OS_STS_SUCCESS) {
        OsLogError("Open failed...<%s>", proxy.c_str());
        return status;
    }
    if (data.file.Printf(kPackageNoData, opened) == UINT32_MAX) {
        OsLogError("Write failed...<%s>", proxy.c_str());
        status = OS_STS_FAIL;
    } else {
        status = data.file.SetFilePointer64(OS_FILEPOINTER_BEGIN, 0);
        if (status != OS_STS_SUCCESS)
            OsLogError("SetFilePointer64 failed...<%s>", proxy.c_str());
    }
    if (status != OS_STS_SUCCESS) {
        data.file.Close();
        COsFile::Delete(proxy.c_str(), OS_FILETYPE_FILE);
        return status;
    }
    COsString::SStrCpy(temporary, size, proxy.c_str());
    return OS_STS_SUCCESS;
}

EOSSTS OsFilePackageWriteHeader(COsFile& package, const char* path, uint64_t total)
{
    if (const EOSSTS moved = package.SetFilePointer64(OS_FILEPOINTER_BEGIN, 0)) {
        OsLogError("SetFilePointer64...<%s>", path);
        return moved;
    }
    OsFilePackageHeader header = {{}, sizeof(OsFilePackageHeader), sizeof(OsFilePackageChunk), total};
    memcpy(header.au8Tag, OS_FILEPACKAGE_TAG, sizeof(header.au8Tag));
    const EOSSTS written = package.Write(&header, sizeof(header), nullptr);
    if (written != OS_STS_SUCCESS)
        OsLogError("Write failed...<%s>", path);
    return written;
}

namespace {

// The file to compress for an item, none when the item has no data.
struct PackageSource {
    const char* path = nullptr;
    char temporary[512] = "";  // deleted in the end

    ~PackageSource()
    {
        if (temporary[0])
            COsFile::Delete(temporary, OS_FILETYPE_FILE);
    }
};

// Fills the record's times and finds the file. False when the item is no longer there.
bool PackageOpenItem(OsFilePackageData& data, const OsFilePackageItem& item, OsFilePackageChunk& chunk,
                     PackageSource& source)
{
    const auto settimes = [&chunk](const OsTimeRecord& accessed, const OsTimeRecord& modified) {
        chunk.ostimerecordAccessed = accessed;
        chunk.ostimerecordModified = modified;
    };
    const char* const path = item.source.c_str();
    OsTimeRecord now = {};
    COsTime::GetSystemTime(&now);
    settimes(now, now);
    if (item.source.empty())
        return true;
    if (item.type == OS_FILETYPE_FOLDER) {
        OsFileInfo info;
        if (COsFile::GetFileInfo(path, &info) != OS_STS_SUCCESS) {
            OsLogError("Cannot find directory...<%s>", path);
            return false;
        }
        settimes(info.ostimerecordModified, info.ostimerecordModified);
        return true;
    }
    if (COsFileImpl::PackageQvlogOpenFile(data, path, source.temporary, sizeof(source.temporary)) != OS_STS_SUCCESS) {
        OsLogError("Cannot get file contents...<%s>", path);
        return true;
    }
    uint64_t size = 0;
    OsTimeRecord accessed;
    OsTimeRecord modified;
    const bool sized = data.file.Size64(&size) == OS_STS_SUCCESS;
    const bool timed = data.file.GetFileTimes(&accessed, &modified) == OS_STS_SUCCESS;
    data.file.Close();
    if (!sized || !timed) {
        OsLogError(sized ? "GetFileTimes failed...<%s>" : "Size64 failed...<%s>", path);
        return false;
    }
    settimes(accessed, modified);
    if (size > 0)
        source.path = source.temporary[0] ? source.temporary : path;
    return true;
}

EOSSTS PackageWriteItem(OsFilePackageData& data, COsFile& package, const OsFilePackageItem& item,
                        EOSFILECOMPRESSION compression)
{
    const char* const path = item.source.c_str();
    OsFilePackageChunk chunk = {};
    snprintf(chunk.szFilename, sizeof(chunk.szFilename), "%s", item.name.c_str());
    chunk.u32OsFileType = item.type;
    chunk.u32OsFileAccess = item.access;
    PackageSource source;
    if (!PackageOpenItem(data, item, chunk, source))
        return PackageCountDone(data, item);

    uint64_t begin = 0;
    package.GetFilePointer64(&begin);
    if (const EOSSTS written = package.Write(&chunk, sizeof(chunk), nullptr)) {
        OsLogError("Write failed...<%s>", path);
        return written;
    }
    if (!source.path)
        return PackageCountDone(data, item);
    const EOSSTS compressed =
        COsFileImpl::Compress(package, &chunk.u64Size, source.path, compression, data.callback, &data.progress, &item.size);
    if (compressed != OS_STS_SUCCESS) {
        if (compressed == OS_STS_CANCEL)
            OsLogDebug("Compress cancelled...<%s>", path);
        else
            OsLogError("Compress failed...<%s>", path);
        return compressed;
    }
    package.SetFilePointer64(OS_FILEPOINTER_BEGIN, static_cast<int64_t>(begin));
    const EOSSTS sized = package.Write(&chunk.u64Size, sizeof(chunk.u64Size), nullptr);
    package.SetFilePointer64(OS_FILEPOINTER_END, 0);
    if (sized != OS_STS_SUCCESS)
        OsLogError("Write failed...<%s>", path);
    return sized;
}

}  // namespace

EOSSTS OsFilePackageWriteItems(OsFilePackageData& data, COsFile& package, EOSFILECOMPRESSION compression)
{
    for (const OsFilePackageItem& item : data.items) {
        COsString::SStrCpy(data.progress.szFilename, sizeof(data.progress.szFilename), item.source.c_str());
        if (const EOSSTS answer = OsFilePackageReport(data)) {
            OsLogError("Progress callback error...<%d>", answer);
            return answer;
        }
        if (const EOSSTS written = PackageWriteItem(data, package, item, compression))
            return written;
    }
    return OS_STS_SUCCESS;
}

EOSSTS COsFile::Package(const char* package, const char* path, bool images, EOSFILEPACKAGE mode, bool recurse,
                        EOSFILECOMPRESSION compression, OsFilePackageCallback callback, const char* folder)
{
    OS_FORWARD(m_posfileimpl, OS_STS_FAIL);
    if (!package || !*package || !path || !*path) {
        OsLogError("bad argument...");
        return OS_STS_BADARG;
    }
    const bool append = mode >= OS_FILEPACKAGE_APPEND && mode <= OS_FILEPACKAGE_APPENDNORMAL;
    COsFile file;
    const EOSSTS opened = append ? file.Open(package, OS_FILEOPEN_ALWAYS, OS_FILEACCESS_READWRITE, OS_FILESHARE_READWRITE)
                                 : file.Open(package, OS_FILEOPEN_CREATE, OS_FILEACCESS_WRITE, OS_FILESHARE_WRITE);
    if (opened != OS_STS_SUCCESS) {
        OsLogError("Open failed...<%s>", package);
        return opened;
    }
    uint64_t size = 0;
    if (const EOSSTS sized = file.Size64(&size)) {
        OsLogError("Size64 failed...<%s>", package);
        return sized;
    }
    PackageContents contents;
    if (size > 0)
        if (const EOSSTS known = PackageReadContents(file, package, size, contents))
            return known;

    OsFilePackageDetails details = {};
    details.u32Size = sizeof(details);
    if (const EOSSTS begun = PackageBegin(&details, images, callback, nullptr))
        return begun;
    struct List {
        COsFile* file;
        OsFilePackageDetails* details;
        ~List() { file->PackageEnd(details); }
    } const list = {this, &details};
    OsFilePackageData& data = *details.posfilepackagedata;
    data.stamps = true;
    std::string top = PackageAppendedFolder(mode, contents.firstfolder);
    if (folder && *folder)
        top += (top.empty() ? "" : "/") + std::string(folder);
    EOSSTS status = PackageAdd(&details, path, top.c_str(), recurse, false);
    if (status == OS_STS_SUCCESS) {
        uint64_t total = contents.total;
        for (const OsFilePackageItem& item : data.items)
            total += PackageLengthOf(item);
        status = OsFilePackageWriteHeader(file, package, total);
    }
    if (status == OS_STS_SUCCESS) {
        file.SetFilePointer64(OS_FILEPOINTER_END, 0);
        status = OsFilePackageWriteItems(data, file, compression);
    }
    if (status == OS_STS_SUCCESS)
        return status;

    // What was there before stays as it was.
    if (size > 0) {
        OsFilePackageWriteHeader(file, package, contents.total);
        file.SetFilePointer64(OS_FILEPOINTER_BEGIN, static_cast<int64_t>(size));
        file.SetEndOfFile();
    } else {
        file.Close();
        Delete(package, OS_FILETYPE_FILE);
    }
    return status;
}

// ---- Unpacking ----

namespace {

class PackageDump {
public:
    EOSSTS Open()
    {
        const std::string path = PackageLogFile("ospackagedump.txt");
        const EOSSTS opened = m_file.Open(path.c_str(), OS_FILEOPEN_CREATE, OS_FILEACCESS_WRITE, OS_FILESHARE_READ);
        if (opened != OS_STS_SUCCESS)
            OsLogError("Open failed...<%s>", path.c_str());
        m_open = opened == OS_STS_SUCCESS;
        return opened;
    }

    void Header(const char* package, const OsFilePackageHeader& header)
    {
        if (!m_open)
            return;
        m_file.Printf("Package: %s\r\n\r\nPackage Common Header\r\nPackage Header\r\n", package);
        m_file.Printf(" au8Tag...................%8.8s\r\n", header.au8Tag);
        m_file.Printf(" u32OsFilePackageHeader...%u\r\n", header.u32OsFilePackageHeader);
        m_file.Printf(" u32OsFilePackageChunk....%u\r\n", header.u32OsFilePackageChunk);
        m_file.Printf(" u64TotalOriginalBytes....%llu\r\n", static_cast<unsigned long long>(header.u64TotalOriginalBytes));
    }

    void Chunk(int count, uint64_t offset, const OsFilePackageChunk& chunk)
    {
        if (!m_open)
            return;
        m_file.Printf("Package Chunk (count=%d offset=%llu)\r\n", count, static_cast<unsigned long long>(offset));
        m_file.Printf(" u64Size..................%llu\r\n", static_cast<unsigned long long>(chunk.u64Size));
        m_file.Printf(" szFilename...............%.256s\r\n", chunk.szFilename);
        m_file.Printf(" u32OsFileType............%u (%s)\r\n", chunk.u32OsFileType,
                      chunk.u32OsFileType == OS_FILETYPE_FOLDER ? "dir" : "file");
        m_file.Printf(" u32OsFileAccess..........%u (%s)\r\n", chunk.u32OsFileAccess,
                      chunk.u32OsFileAccess == OS_FILEACCESS_READ ? "readonly" : "readwrite");
        Time("ostimerecordAccessed", chunk.ostimerecordAccessed);
        Time("ostimerecordModified", chunk.ostimerecordModified);
    }

private:
    void Time(const char* name, const OsTimeRecord& time)
    {
        m_file.Printf(" %s.....%04d/%02d/%02d %02d:%02d:%02d.%03d (%d)\r\n", name, time.year, time.month, time.day,
                      time.hour, time.minute, time.second, time.millisecond, time.dayofweek);
    }

    COsFile m_file;
    bool m_open = false;
};

EOSSTS PackageUnpackFolder(const char* path, const OsFilePackageChunk& chunk, bool replace)
{
    if (replace)
        COsFile::Delete(path, OS_FILETYPE_FOLDER, true);
    if (!COsFile::Exists(path)) {
        const EOSSTS created = COsFile::Create(path);
        if (created != OS_STS_SUCCESS && created != OS_STS_FILE_ALREADYEXISTS) {
            OsLogError("OsFileCreateDirectory failed...<%s>", path);
            return created;
        }
    }
    const EOSSTS set = COsFile::SetFileTimes(path, &chunk.ostimerecordAccessed, &chunk.ostimerecordModified);
    if (set != OS_STS_SUCCESS)
        OsLogError("SetFileTimes failed...<%s>", path);
    return set;
}

EOSSTS PackageUnpackFile(const char* path, const OsFilePackageChunk& chunk, COsFile& package, OsFilePackageCallback callback,
                         OsFilePackageProgress* progress)
{
    COsFile::Delete(path, OS_FILETYPE_FILE);  // it may be read-only, or a link to somewhere else
    if (chunk.u64Size > 0) {
        uint64_t written = 0;
        if (const EOSSTS unpacked = COsFileImpl::Decompress(path, &written, package, callback, progress)) {
            OsLogError("Decompress failed...<%s>", path);
            return unpacked;
        }
    } else {
        COsFile file;
        if (const EOSSTS opened = file.Open(path, OS_FILEOPEN_CREATE, OS_FILEACCESS_WRITE, OS_FILESHARE_WRITE)) {
            OsLogError("Open failed...<%s>", path);
            return opened;
        }
    }
    if (const EOSSTS set = COsFile::SetAccess(path, static_cast<EOSFILEACCESS>(chunk.u32OsFileAccess))) {
        OsLogError("SetAccess failed...<%s>", path);
        return set;
    }
    if (const EOSSTS set = COsFile::SetFileTimes(path, &chunk.ostimerecordAccessed, &chunk.ostimerecordModified)) {
        OsLogError("SetFileTimes failed...<%s>", path);
        return set;
    }
    if (chunk.u64Size > 0 || !callback)
        return OS_STS_SUCCESS;
    progress->u32ItemsDone += 1;
    return callback(progress);
}

// The package stands at the item's data.
EOSSTS PackageUnpackItem(const char* folder, const OsFilePackageChunk& chunk, bool replacefolder, COsFile& package,
                         OsFilePackageCallback callback, OsFilePackageProgress* progress)
{
    const std::string name(chunk.szFilename, strnlen(chunk.szFilename, sizeof(chunk.szFilename)));
    char path[512] = "";
    if (!OsFileJoinItem(path, sizeof(path), folder, name.c_str()))
        return OS_STS_FAIL;
    EOSSTS status = OS_STS_SUCCESS;
    if (callback) {
        COsString::SStrCpy(progress->szFilename, sizeof(progress->szFilename), path);
        status = callback(progress);
    }
    if (status == OS_STS_SUCCESS) {
        // A package replaces the folder that it holds, but never the one that it is unpacked into.
        const bool replace = replacefolder && name.find_first_not_of("./\\") != std::string::npos;
        status = chunk.u32OsFileType == OS_FILETYPE_FOLDER ? PackageUnpackFolder(path, chunk, replace)
                                                           : PackageUnpackFile(path, chunk, package, callback, progress);
    }
    if (status != OS_STS_SUCCESS)
        OsLogDebug("Cancel requested...<%s>", path);
    return status;
}

}  // namespace

EOSSTS COsFile::Unpackage(const char* folder, const char* package, bool keepfolder, OsFilePackageCallback callback,
                          OsFilePackageProgress* progress, bool dump)
{
    OS_FORWARD(m_posfileimpl, OS_STS_FAIL);
    if (!folder || !*folder || !package || !*package) {
        OsLogError("bad argument...");
        return OS_STS_BADARG;
    }
    OsFilePackageProgress own = {};
    own.u32Size = sizeof(own);
    if (!progress)
        progress = &own;
    if (COsString::StrEndsWith(package, ".qvlog.zip", true)) {
        const bool moveup = COsString::StrEndsWith(package, "scannerservice.qvlog.zip", true) ||
                            COsString::StrEndsWith(package, "scannertrace.qvlog.zip", true);
        return COsZip().Decompress(package, nullptr, folder, callback, progress, moveup);
    }

    PackageDump text;
    if (dump)
        if (const EOSSTS opened = text.Open())
            return opened;
    if (Exists(folder)) {
        OsFileInfo info;
        if (const EOSSTS found = GetFileInfo(folder, &info)) {
            OsLogError("OsFileFindFirst failed...<%s>", folder);
            return found;
        }
        if (info.eosfiletype != OS_FILETYPE_FOLDER) {
            OsLogError("Destination not a directory...<%s>", folder);
            return OS_STS_FAIL;
        }
    }
    COsFile file;
    if (const EOSSTS opened = file.Open(package, OS_FILEOPEN_EXISTING, OS_FILEACCESS_READ, OS_FILESHARE_READ)) {
        OsLogError("Open failed...<%s>", package);
        return opened;
    }
    uint64_t size = 0;
    OsFilePackageHeader header = {};
    if (file.Size64(&size) != OS_STS_SUCCESS || !PackageReadHeader(file, header) || header.u32OsFilePackageHeader > size) {
        OsLogError("Not a package file...<%s>", package);
        return OS_STS_FAIL;
    }
    text.Header(package, header);

    uint64_t at = header.u32OsFilePackageHeader;
    for (int index = 0; at < size; ++index) {
        OsFilePackageChunk chunk = {};
        if (file.SetFilePointer64(OS_FILEPOINTER_BEGIN, static_cast<int64_t>(at)) != OS_STS_SUCCESS) {
            OsLogError("SetFilePointer64 failed...");
            return OS_STS_FAIL;
        }
        const uint64_t left = size - at;
        size_t count = 0;
        if (left < header.u32OsFilePackageChunk || file.Read(&chunk, sizeof(chunk), &count) != OS_STS_SUCCESS ||
            count < sizeof(chunk) || chunk.u64Size > left - header.u32OsFilePackageChunk) {
            OsLogError("Error reading chunk...<%s>", package);
            return OS_STS_FAIL;
        }
        text.Chunk(index + 1, at, chunk);
        at += header.u32OsFilePackageChunk;
        file.SetFilePointer64(OS_FILEPOINTER_BEGIN, static_cast<int64_t>(at));
        at += chunk.u64Size;
        if (const EOSSTS status = PackageUnpackItem(folder, chunk, index == 0 && !keepfolder, file, callback, progress))
            return status;
    }
    return OS_STS_SUCCESS;
}
