#define OS_UNIT "os_coszip"
// Reading ZIP archives.

#include <zlib.h>

#include <algorithm>
#include <cstring>
#include <optional>
#include <string>
#include <vector>

#include "os/core/text/os_cosstring.h"
#include "os/files/os_cosfileimpl.h"
#include "os/files/os_coszipimpl.h"
#include "os/xml/os_cosjson.h"

namespace {

constexpr size_t kZipMaxEnd = sizeof(ZipEnd) + UINT16_MAX;  // the last record, with the longest comment

// The file that an entry becomes. Tells the caller how much was written.
class ZipTarget {
public:
    ZipTarget(COsFile& file, const char* path, uint64_t size, OsFilePackageCallback callback,
              OsFilePackageProgress* progress)
        : m_file(file), m_path(path), m_size(size), m_callback(callback), m_progress(progress)
    {
    }

    uint32_t Checksum() const { return m_checksum; }
    bool IsComplete() const { return m_written == m_size; }

    EOSSTS Put(std::span<const uint8_t> data)
    {
        if (data.size() > m_size - m_written) {
            OsLogError("entry is longer than it declares...<%s>", m_path);
            return OS_STS_FAIL;
        }
        const EOSSTS status = m_file.Write(data.data(), data.size(), nullptr);
        if (status != OS_STS_SUCCESS) {
            OsLogError("Write failed...%d <%s>", status, m_path);
            return status;
        }
        m_checksum = COsMem::Checksum32Fast(data.data(), data.size(), m_written > 0, m_checksum);
        m_written += data.size();
        m_unreported += data.size();
        return m_unreported < COsZipImpl::kWindow ? OS_STS_SUCCESS : Report();
    }

    EOSSTS Report()
    {
        if (!m_callback || m_unreported == 0)
            return OS_STS_SUCCESS;
        if (!m_progress->u8Nested)
            m_progress->u64BytesDone += m_unreported;
        m_unreported = 0;
        const EOSSTS answer = m_callback(m_progress);
        if (answer != OS_STS_SUCCESS)
            OsLogDebug("Cancel requested...%d <%s>", answer, m_path);
        return answer;
    }

private:
    COsFile& m_file;
    const char* m_path;
    uint64_t m_size;  // as the entry declares it
    OsFilePackageCallback m_callback;
    OsFilePackageProgress* m_progress;
    uint32_t m_checksum = 0;
    uint64_t m_written = 0;
    uint64_t m_unreported = 0;
};

class ZipInflater {
public:
    ZipInflater() : m_state(inflateInit2(&m_stream, -MAX_WBITS)) {}
    ~ZipInflater() { inflateEnd(&m_stream); }
    ZipInflater(const ZipInflater&) = delete;
    ZipInflater& operator=(const ZipInflater&) = delete;

    int Status() const { return m_state; }
    bool IsAtEnd() const { return m_state == Z_STREAM_END; }

    // Puts what a piece holds into the file, by way of the buffer.
    EOSSTS Inflate(std::span<uint8_t> piece, std::span<uint8_t> buffer, ZipTarget& target)
    {
        m_stream.next_in = piece.data();
        m_stream.avail_in = static_cast<uInt>(piece.size());
        do {
            m_stream.next_out = buffer.data();
            m_stream.avail_out = static_cast<uInt>(buffer.size());
            m_state = inflate(&m_stream, Z_NO_FLUSH);
            if (m_state != Z_OK && m_state != Z_STREAM_END && m_state != Z_BUF_ERROR) {
                OsLogError("inflate failed...%d", m_state);
                return OS_STS_FAIL;
            }
            const size_t produced = buffer.size() - m_stream.avail_out;
            if (produced > 0)
                if (const EOSSTS status = target.Put(buffer.first(produced)))
                    return status;
        } while (m_stream.avail_out == 0 && m_state != Z_STREAM_END);
        return OS_STS_SUCCESS;
    }

private:
    z_stream m_stream{};
    int m_state;
};

// Reads exactly so many bytes of an archive.
bool ZipRead(COsFile& file, uint64_t offset, void* buffer, size_t length)
{
    size_t count = 0;
    return offset <= INT64_MAX &&
           file.SetFilePointer64(OS_FILEPOINTER_BEGIN, static_cast<int64_t>(offset)) == OS_STS_SUCCESS &&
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
              header.offset,
              header.size,
              header.packedsize,
              header.crc,
              header.attributes,
              header.method};
    const std::string_view extra = text.substr(header.namelength, header.extralength);
    text.remove_prefix(header.namelength + header.extralength + header.commentlength);
    const bool needs64 = header.size == kZipUse64 || header.packedsize == kZipUse64 || header.offset == kZipUse64;
    if (needs64 && !ZipReadExtra64(extra, header, record)) {
        OsLogError("64 bit extra field needed, but not found...%d <%s>", header.extralength, record.name.c_str());
        return false;
    }
    return true;
}

// Takes the header of an encrypted entry off its data: begin and length are then those of the rest.
EOSSTS ZipStartCipher(COsFile& archive, const ZipLocalHeader& local, const std::string& password, uint64_t& begin,
                      uint64_t& length, std::optional<ZipCipher>& cipher)
{
    uint8_t header[ZipCipher::kHeader];
    if (length < sizeof(header) || !ZipRead(archive, begin, header, sizeof(header))) {
        OsLogError("CryptDecrypt failed...%d", OS_STS_FAIL);
        return OS_STS_FAIL;
    }
    begin += sizeof(header);
    length -= sizeof(header);
    cipher.emplace(password);
    cipher->Decrypt(header);
    // An archive that was written as a stream didn't know the checksum yet.
    const uint8_t check = static_cast<uint8_t>(local.flags & kZipFlagStreamed ? local.time >> 8 : local.crc >> 24);
    if (password.empty() || header[ZipCipher::kHeader - 1] != check) {
        OsLogError("password failed...");
        return OS_STS_FILE_ACCESSDENIED;
    }
    return OS_STS_SUCCESS;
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
    const OsTimeRecord local = {static_cast<uint16_t>(1980 + (date >> 9)),
                                static_cast<uint16_t>(date >> 5 & 15),
                                0,
                                static_cast<uint16_t>(date & 31),
                                static_cast<uint16_t>(time >> 11),
                                static_cast<uint16_t>(time >> 5 & 63),
                                static_cast<uint16_t>((time & 31) * 2),
                                0};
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
    std::vector<ZipFolder> folders;
    std::string_view rest = records;
    for (uint64_t i = 0; i < directory.entries; ++i) {
        ZipRecord record;
        if (!ZipTakeRecord(rest, record) ||
            DecompressEntry(file, record, destination, password, callback, progress, folders) != OS_STS_SUCCESS) {
            OsLogError("DecompressExtract failed...<%s>", archive);
            return OS_STS_FAIL;
        }
    }
    if (moveup && !m_basepath.empty() && m_basepath != destination) {
        if (const EOSSTS moved = ZipMoveUp(m_basepath, destination))
            return moved;
        for (ZipFolder& moved : folders)
            if (moved.path.starts_with(m_basepath))
                moved.path = destination + moved.path.substr(m_basepath.size());
    }
    for (auto known = folders.rbegin(); known != folders.rend(); ++known)
        if (known->path != destination)
            ZipSetTimes(known->path.c_str(), known->time, known->date, known->attributes);
    return OS_STS_SUCCESS;
}

EOSSTS COsZipImpl::DecompressEntry(COsFile& archive, const ZipRecord& record, const std::string& destination,
                                   const std::string& password, OsFilePackageCallback callback,
                                   OsFilePackageProgress* progress, std::vector<ZipFolder>& folders)
{
    ZipLocalHeader local;
    if (!ZipReadRecord(archive, record.offset, local)) {
        OsLogError("OsMemSharedRemap out of sync...%llu", static_cast<unsigned long long>(record.offset));
        return OS_STS_FAIL;
    }
    char path[512] = "";
    if (!OsFileJoinItem(path, sizeof(path), destination.c_str(), record.name.c_str()))
        return OS_STS_FAIL;
    if (record.name.ends_with('/') || record.name.ends_with('\\')) {
        COsFile::PathRemoveTrailingSlash(path);
        if (folders.empty())
            m_basepath = std::string(path).substr(0, std::string(path).find('/', destination.size() + 1));
        folders.push_back({path, local.time, local.date, record.attributes});
        if (const EOSSTS created = ZipCreateFolder(path))
            return created;
    } else {
        if (m_basepath.empty())
            m_basepath = ZipParent(path);
        if (const EOSSTS extracted = Extract(archive, record, local, path, password, callback, progress))
            return extracted;
    }
    if (!callback)
        return OS_STS_SUCCESS;
    progress->u32ItemsDone += 1;
    const EOSSTS answer = callback(progress);
    if (answer != OS_STS_SUCCESS)
        OsLogDebug("Cancel requested...%d <%s>", answer, path);
    return answer;
}

EOSSTS COsZipImpl::Extract(COsFile& archive, const ZipRecord& record, const ZipLocalHeader& local, const char* path,
                           const std::string& password, OsFilePackageCallback callback, OsFilePackageProgress* progress)
{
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
                               const std::string& password, OsFilePackageCallback callback, OsFilePackageProgress* progress)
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
    if (local.flags & kZipFlagEncrypted)
        if (const EOSSTS started = ZipStartCipher(archive, local, password, at, left, cipher))
            return started;
    // Bundles below a "logviewer" folder may stand as they are although their entries say that they are deflated.
    const bool asis =
        record.packedsize == record.size && strstr(path, "/logviewer/") && COsString::StrEndsWith(path, ".qvlog.zip", true);
    std::optional<ZipInflater> inflater;
    if (record.method == kZipDeflated && !asis) {
        inflater.emplace();
        if (inflater->Status() != Z_OK) {
            OsLogError("inflateInit2 failed...");
            return OS_STS_FAIL;
        }
    }

    ZipTarget target(file, path, record.size, callback, progress);
    for (size_t length; left > 0 && !(inflater && inflater->IsAtEnd()); at += length, left -= length) {
        length = static_cast<size_t>(std::min<uint64_t>(left, kPiece));
        const std::span<uint8_t> piece(m_input.get(), length);
        if (!ZipRead(archive, at, piece.data(), length)) {
            OsLogError("Read failed...<%s>", path);
            return OS_STS_FAIL;
        }
        if (cipher)
            cipher->Decrypt(piece);
        const EOSSTS status = inflater ? inflater->Inflate(piece, {m_output.get(), kPiece}, target) : target.Put(piece);
        if (status != OS_STS_SUCCESS)
            return status;
    }
    if (inflater && !inflater->IsAtEnd()) {
        OsLogError("inflateEnd error...<%s>", path);
        return OS_STS_FAIL;
    }
    if ((record.method == kZipStored || inflater) && !target.IsComplete()) {
        OsLogError("entry is shorter than it declares...<%s>", path);
        return OS_STS_FAIL;
    }
    if (record.crc != 0 && record.crc != target.Checksum())
        OsLogError("CRC error...");
    return target.Report();
}
