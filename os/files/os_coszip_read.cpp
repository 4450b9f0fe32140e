#define OS_UNIT "os_coszip"
// Reading ZIP archives.

#include <zlib.h>

#include <algorithm>
#include <cstring>
#include <optional>
#include <string>
#include <vector>

#include "os/core/os_cosstring.h"
#include "os/files/os_cosfileimpl.h"
#include "os/files/os_coszipimpl.h"
#include "os/xml/os_cosjson.h"

namespace {

constexpr size_t kZipMaxEnd = sizeof(ZipEnd) + UINT16_MAX;  // the last record, with the longest comment

class ZipInflater {
public:
    ZipInflater() : m_status(inflateInit2(&stream, -MAX_WBITS)) {}
    ~ZipInflater() { inflateEnd(&stream); }
    ZipInflater(const ZipInflater&) = delete;
    ZipInflater& operator=(const ZipInflater&) = delete;
    int Status() const { return m_status; }

    z_stream stream{};

private:
    int m_status;
};

// Reads exactly so many bytes of an archive.
bool ZipRead(COsFile& file, uint64_t offset, void* buffer, size_t length)
{
    size_t count = 0;
    return offset <= INT64_MAX && file.SetFilePointer64(OS_FILEPOINTER_BEGIN, static_cast<int64_t>(offset)) == OS_STS_SUCCESS &&
           (length == 0 || file.Read(buffer, length, &count) == OS_STS_SUCCESS) && count == length;
}

template <class Record>
bool ZipReadRecord(COsFile& file, uint64_t offset, Record& record)
{
    return ZipRead(file, offset, &record, sizeof(record)) && record.signature == Record::kSignature;
}

// Where the directory lies, when a last record stands at that offset.
bool ZipReadEnd(COsFile& file, uint64_t offset, const ZipEnd& end, ZipDirectory& directory)
{
    directory.offset = end.directoryoffset;
    directory.length = end.directorylength;
    directory.entries = end.entries;
    ZipLocator64 locator;
    ZipEnd64 end64;
    uint64_t last = offset;
    if (end.directoryoffset == kZipUse64) {
        if (offset < sizeof(locator) || !ZipReadRecord(file, offset - sizeof(locator), locator) ||
            !ZipReadRecord(file, locator.offset, end64))
            return false;
        directory.offset = end64.directoryoffset;
        directory.length = end64.directorylength;
        directory.entries = end64.entries;
        last = locator.offset;
    }
    if (directory.offset > last || directory.length > last - directory.offset)
        return false;
    ZipDirectoryHeader first;
    return directory.entries == 0 || ZipReadRecord(file, directory.offset, first);
}

// The values that a 64-bit extra field has for those that didn't fit the record.
bool ZipReadExtra64(std::string_view extra, const ZipDirectoryHeader& header, ZipRecord& record)
{
    while (extra.size() >= 4) {
        uint16_t tag;
        uint16_t length;
        memcpy(&tag, extra.data(), 2);
        memcpy(&length, extra.data() + 2, 2);
        extra.remove_prefix(4);
        if (length > extra.size())
            return false;
        if (tag != ZipExtra64::kTag) {
            extra.remove_prefix(length);
            continue;
        }
        std::string_view values = extra.substr(0, length);
        const auto take = [&values](uint32_t former, uint64_t& value) {
            if (former != kZipUse64)
                return true;
            if (values.size() < sizeof(value))
                return false;
            memcpy(&value, values.data(), sizeof(value));
            values.remove_prefix(sizeof(value));
            return true;
        };
        return take(header.size, record.size) && take(header.packedsize, record.packedsize) &&
               take(header.offset, record.offset);
    }
    return false;
}

// Takes the next record off the directory's text.
bool ZipTakeRecord(std::string_view& text, ZipRecord& record)
{
    ZipDirectoryHeader header;
    if (text.size() < sizeof(header))
        return false;
    memcpy(&header, text.data(), sizeof(header));
    text.remove_prefix(sizeof(header));
    if (header.signature != ZipDirectoryHeader::kSignature ||
        text.size() < size_t{header.namelength} + header.extralength + header.commentlength)
        return false;
    record = {std::string(text.substr(0, header.namelength)),
              std::string(text.substr(header.namelength + header.extralength, header.commentlength)),
              header.offset, header.size, header.packedsize, header.crc, header.attributes, header.method};
    const std::string_view extra = text.substr(header.namelength, header.extralength);
    text.remove_prefix(header.namelength + header.extralength + header.commentlength);
    const bool needs64 = header.size == kZipUse64 || header.packedsize == kZipUse64 || header.offset == kZipUse64;
    if (needs64 && !ZipReadExtra64(extra, header, record)) {
        OsLogError("64 bit extra field needed, but not found...%d <%s>", header.extralength, record.name.c_str());
        return false;
    }
    return true;
}

// Our own archives say in an entry's comment that the entry is a bundle.
bool ZipIsBundle(const std::string& comment)
{
    COsJson json;
    if (comment.empty() || !json.Load(comment.c_str()))
        return false;
    char type[8] = "";
    char other[512];
    return json.Get("type", type, sizeof(type)) && (strcmp(type, "5") == 0 || strcmp(type, "7") == 0) &&
           json.Get("brand", other, sizeof(other)) && json.Get("modeldir", other, sizeof(other)) &&
           json.Get("version", other, sizeof(other));
}

void ZipSetTimes(const char* path, uint16_t time, uint16_t date, uint32_t attributes)
{
    const OsTimeRecord local = {static_cast<uint16_t>(1980 + (date >> 9)), static_cast<uint16_t>(date >> 5 & 15), 0,
                                static_cast<uint16_t>(date & 31),          static_cast<uint16_t>(time >> 11),
                                static_cast<uint16_t>(time >> 5 & 63),     static_cast<uint16_t>((time & 31) * 2), 0};
    OsTimeRecord system = {};
    if (local.month && local.day && COsTime::ConvertLocalToSystem(&system, &local) == OS_STS_SUCCESS)
        COsFile::SetFileTimes(path, &system, &system);
    if (attributes & kZipReadOnly)
        COsFile::SetAccess(path, OS_FILEACCESS_READ);
}

EOSSTS ZipCreateFolder(const std::string& path)
{
    const EOSSTS created = COsFile::Exists(path.c_str()) ? OS_STS_SUCCESS : COsFile::Create(path.c_str());
    if (created == OS_STS_SUCCESS || created == OS_STS_FILE_ALREADYEXISTS)
        return OS_STS_SUCCESS;
    OsLogError("OsFileCreateDirectory failed...%d <%s>", created, path.c_str());
    return created;
}

std::string ZipParent(const std::string& path)
{
    return path.substr(0, path.rfind('/'));
}

// Moves a folder's contents into another one. Folders that are there already take in the moved ones' contents.
EOSSTS ZipMoveContents(const std::string& from, const std::string& to)
{
    std::vector<std::pair<std::string, bool>> names;
    OsFileInfo entry;
    for (EOSSTS found = COsFile::FindFirst((from + "/*").c_str(), &entry); found == OS_STS_SUCCESS;
         found = COsFile::FindNext(&entry))
        if (strcmp(entry.szName, ".") != 0 && strcmp(entry.szName, "..") != 0)
            names.emplace_back(entry.szName, entry.eosfiletype == OS_FILETYPE_FOLDER);
    COsFile::FindClose(&entry);
    EOSSTS status = OS_STS_SUCCESS;
    for (const auto& [name, folder] : names) {
        const std::string source = from + "/" + name;
        const std::string target = to + "/" + name;
        const EOSSTS moved = folder && COsFile::Exists(target.c_str()) ? ZipMoveContents(source, target)
                                                                       : COsFile::Move(source.c_str(), target.c_str());
        if (status == OS_STS_SUCCESS)
            status = moved;
    }
    COsFile::DeleteFolderIfEmpty(from.c_str());
    return status;
}

// An archive's folder may have the name of one of its own entries, so it makes room first.
EOSSTS ZipMoveUp(const std::string& folder, const std::string& destination)
{
    char aside[512] = "";
    if (COsFile::GetTempName(destination.c_str(), aside, "moveup", sizeof(aside)) != OS_STS_SUCCESS ||
        COsFile::Move(folder.c_str(), aside) != OS_STS_SUCCESS)
        return OS_STS_FAIL;
    return ZipMoveContents(aside, destination);
}

}  // namespace

EOSSTS COsZipImpl::FindDirectory(const char* archive, COsFile& file, ZipDirectory& directory)
{
    if (!COsFile::Exists(archive)) {
        OsLogError("zip not found...<%s>", archive);
        return OS_STS_FILE_NOTFOUND;
    }
    uint64_t size = 0;
    if (file.Open(archive, OS_FILEOPEN_EXISTING, OS_FILEACCESS_READ, OS_FILESHARE_READWRITE) != OS_STS_SUCCESS ||
        file.Size64(&size) != OS_STS_SUCCESS) {
        OsLogError("Open failed...<%s>", archive);
        return OS_STS_FAIL;
    }
    char tag[2];
    if (!ZipRead(file, 0, tag, sizeof(tag)) || memcmp(tag, "PK", sizeof(tag)) != 0) {
        OsLogError("Not a zip file...<%s>", archive);
        return OS_STS_FAIL;
    }
    std::string tail(std::min<uint64_t>(size, kZipMaxEnd), '\0');
    if (!ZipRead(file, size - tail.size(), tail.data(), tail.size())) {
        OsLogError("Read failed...<%s>", archive);
        return OS_STS_FAIL;
    }
    for (size_t at = tail.size() - std::min(tail.size(), sizeof(ZipEnd)) + 1; at-- > 0;) {
        ZipEnd end;
        if (tail.size() - at < sizeof(end))
            continue;
        memcpy(&end, tail.data() + at, sizeof(end));
        if (end.signature != ZipEnd::kSignature || end.commentlength > tail.size() - at - sizeof(end) ||
            !ZipReadEnd(file, size - tail.size() + at, end, directory))
            continue;
        directory.comment = tail.substr(at + sizeof(end), end.commentlength);
        return OS_STS_SUCCESS;
    }
    OsLogError("EOCD/EOCD64 not found...<%s>", archive);
    return OS_STS_FAIL;
}

EOSSTS COsZipImpl::Decompress(const char* archive, const std::string& password, const char* folder,
                              OsFilePackageCallback callback, OsFilePackageProgress* progress, bool moveup)
{
    m_basepath.clear();
    if (!m_input || !m_output)
        return OS_STS_LOWMEMORY;
    COsFile file;
    ZipDirectory directory;
    if (const EOSSTS found = FindDirectory(archive, file, directory)) {
        OsLogError("DecompressGetEocd64 failed...<%s>", archive);
        return found == OS_STS_FILE_NOTFOUND ? found : OS_STS_FAIL;
    }
    if (!COsFile::Exists(folder)) {
        OsLogError("folder not found...<%s>", folder);
        return OS_STS_FILE_NOTFOUND;
    }
    std::string records(directory.length, '\0');
    if (!ZipRead(file, directory.offset, records.data(), records.size())) {
        OsLogError("DecompressGetEocd64 failed...<%s>", archive);
        return OS_STS_FAIL;
    }
    if (progress && !progress->u8Nested) {
        progress->u32Size = sizeof(*progress);
        progress->u32TotalItems = static_cast<uint32_t>(directory.entries);
    }

    char path[512] = "";
    COsFile::PathSet(path, sizeof(path), folder);
    COsFile::PathRemoveTrailingSlash(path);
    const std::string destination = path;
    // What is written into a folder changes its times, so they are set in the end.
    struct Folder {
        std::string path;
        uint16_t time;
        uint16_t date;
        uint32_t attributes;
    };
    std::vector<Folder> folders;
    std::string_view rest = records;
    for (uint64_t i = 0; i < directory.entries; ++i) {
        ZipRecord record;
        ZipLocalHeader local;
        EOSSTS status = OS_STS_FAIL;
        if (!ZipTakeRecord(rest, record)) {
            OsLogError("DecompressExtract failed...<%s>", archive);
            return OS_STS_FAIL;
        }
        if (!ZipReadRecord(file, record.offset, local))
            OsLogError("OsMemSharedRemap out of sync...%llu", static_cast<unsigned long long>(record.offset));
        else if (OsFileJoinItem(path, sizeof(path), destination.c_str(), record.name.c_str()))
            status = OS_STS_SUCCESS;
        const bool isfolder = record.name.ends_with('/') || record.name.ends_with('\\');
        if (status == OS_STS_SUCCESS && isfolder) {
            COsFile::PathRemoveTrailingSlash(path);
            if (folders.empty())
                m_basepath = std::string(path).substr(0, std::string(path).find('/', destination.size() + 1));
            folders.push_back({path, local.time, local.date, record.attributes});
            status = ZipCreateFolder(path);
        } else if (status == OS_STS_SUCCESS) {
            if (m_basepath.empty())
                m_basepath = ZipParent(path);
            status = Extract(file, record, path, password, callback, progress);
        }
        if (status == OS_STS_SUCCESS && callback) {
            progress->u32ItemsDone += 1;
            status = callback(progress);
            if (status != OS_STS_SUCCESS)
                OsLogDebug("Cancel requested...%d <%s>", status, path);
        }
        if (status != OS_STS_SUCCESS) {
            OsLogError("DecompressExtract failed...<%s>", archive);
            return OS_STS_FAIL;
        }
    }
    if (moveup && !m_basepath.empty() && m_basepath != destination) {
        if (const EOSSTS moved = ZipMoveUp(m_basepath, destination))
            return moved;
        for (Folder& moved : folders)
            if (moved.path.starts_with(m_basepath))
                moved.path = destination + moved.path.substr(m_basepath.size());
    }
    for (auto known = folders.rbegin(); known != folders.rend(); ++known)
        if (known->path != destination)
            ZipSetTimes(known->path.c_str(), known->time, known->date, known->attributes);
    return OS_STS_SUCCESS;
}

EOSSTS COsZipImpl::Extract(COsFile& archive, const ZipRecord& record, const char* path, const std::string& password,
                           OsFilePackageCallback callback, OsFilePackageProgress* progress)
{
    ZipLocalHeader local;
    if (!ZipReadRecord(archive, record.offset, local))
        return OS_STS_FAIL;
    if (callback)
        COsString::SStrCpy(progress->szFilename, sizeof(progress->szFilename), path);
    if (const EOSSTS created = ZipCreateFolder(ZipParent(path)))
        return created;
    COsFile::Delete(path, OS_FILETYPE_FILE);
    if (const EOSSTS extracted = ExtractData(archive, record, local, path, password, callback, progress))
        return extracted;
    ZipSetTimes(path, local.time, local.date, record.attributes);
    if (!callback || !password.empty() || !ZipIsBundle(record.comment))
        return OS_STS_SUCCESS;
    progress->u8Bundle = 1;
    const EOSSTS answer = callback(progress);
    progress->u8Bundle = 0;
    return answer;
}

EOSSTS COsZipImpl::ExtractData(COsFile& archive, const ZipRecord& record, const ZipLocalHeader& local, const char* path,
                               const std::string& password, OsFilePackageCallback callback,
                               OsFilePackageProgress* progress)
{
    COsFile file;
    if (const EOSSTS opened = file.Open(path, OS_FILEOPEN_CREATE, OS_FILEACCESS_WRITE, OS_FILESHARE_READWRITE)) {
        OsLogError("Open failed...<%s>", path);
        return opened;
    }
    if (record.size == 0)
        return OS_STS_SUCCESS;

    uint64_t at = record.offset + sizeof(local) + local.namelength + local.extralength;
    uint64_t left = record.packedsize;
    std::optional<ZipCipher> cipher;
    if (local.flags & kZipFlagEncrypted) {
        uint8_t header[ZipCipher::kHeader];
        if (left < sizeof(header) || !ZipRead(archive, at, header, sizeof(header))) {
            OsLogError("CryptDecrypt failed...%d", OS_STS_FAIL);
            return OS_STS_FAIL;
        }
        at += sizeof(header);
        left -= sizeof(header);
        cipher.emplace(password);
        cipher->Decrypt(header);
        // An archive that was written as a stream didn't know the checksum yet.
        const uint8_t check = static_cast<uint8_t>(local.flags & kZipFlagStreamed ? local.time >> 8 : local.crc >> 24);
        if (password.empty() || header[ZipCipher::kHeader - 1] != check) {
            OsLogError("password failed...");
            return OS_STS_FILE_ACCESSDENIED;
        }
    }

    uint32_t crc = 0;
    uint64_t written = 0;
    uint64_t unreported = 0;
    const auto report = [&] {
        if (!callback || unreported == 0)
            return OS_STS_SUCCESS;
        if (!progress->u8Nested)
            progress->u64BytesDone += unreported;
        unreported = 0;
        const EOSSTS answer = callback(progress);
        if (answer != OS_STS_SUCCESS)
            OsLogDebug("Cancel requested...%d <%s>", answer, path);
        return answer;
    };
    const auto put = [&](std::span<const uint8_t> data) {
        const EOSSTS status = file.Write(data.data(), data.size(), nullptr);
        if (status != OS_STS_SUCCESS) {
            OsLogError("Write failed...%d <%s>", status, path);
            return status;
        }
        crc = COsMem::Checksum32Fast(data.data(), data.size(), written > 0, crc);
        written += data.size();
        unreported += data.size();
        return unreported < kWindow ? OS_STS_SUCCESS : report();
    };
    // Bundles below a "logviewer" folder may stand as they are although their entries say that they are deflated.
    const bool asis = record.packedsize == record.size && strstr(path, "/logviewer/") &&
                      COsString::StrEndsWith(path, ".qvlog.zip", true);
    std::optional<ZipInflater> inflater;
    if (record.method == kZipDeflated && !asis) {
        inflater.emplace();
        if (inflater->Status() != Z_OK) {
            OsLogError("inflateInit2 failed...");
            return OS_STS_FAIL;
        }
    }
    int state = Z_OK;
    for (size_t length; left > 0 && state != Z_STREAM_END; at += length, left -= length) {
        length = static_cast<size_t>(std::min<uint64_t>(left, kPiece));
        const std::span<uint8_t> piece(m_input.get(), length);
        if (!ZipRead(archive, at, piece.data(), length)) {
            OsLogError("Read failed...<%s>", path);
            return OS_STS_FAIL;
        }
        if (cipher)
            cipher->Decrypt(piece);
        if (!inflater) {
            if (const EOSSTS status = put(piece))
                return status;
            continue;
        }
        z_stream& stream = inflater->stream;
        stream.next_in = piece.data();
        stream.avail_in = static_cast<uInt>(length);
        do {
            stream.next_out = m_output.get();
            stream.avail_out = kPiece;
            state = inflate(&stream, Z_NO_FLUSH);
            if (state != Z_OK && state != Z_STREAM_END && state != Z_BUF_ERROR) {
                OsLogError("inflate failed...%d", state);
                return OS_STS_FAIL;
            }
            const size_t produced = kPiece - stream.avail_out;
            if (produced > 0)
                if (const EOSSTS status = put({m_output.get(), produced}))
                    return status;
        } while (stream.avail_out == 0 && state != Z_STREAM_END);
    }
    if (inflater && state != Z_STREAM_END) {
        OsLogError("inflateEnd error...<%s>", path);
        return OS_STS_FAIL;
    }
    if (record.crc != 0 && record.crc != crc)
        OsLogError("CRC error...");
    return report();
}
