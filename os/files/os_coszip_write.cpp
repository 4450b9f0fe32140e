// Builds an archive from front to back in one open file, going back only to overwrite an entry's
// local header. CompressStart opens the file, CompressItem or the recursive CompressTree adds
// entries, and CompressFinalize puts the collected directory behind them or, after a failure,
// deletes the file. An entry's data goes from ZipSource through the checksum, the optional
// ZipDeflater and the optional ZipCipher to Write. The two buffers are shared by all entries, so
// an object packs one entry at a time. Between entries the file pointer must stand at the
// archive's end, because offsets are taken from it.
#define OS_UNIT "os_coszip"
// Writing ZIP archives. Files are packed while programs write them: an entry has the length that its file had at first,
// and the checksum of the bytes that were really packed.

#include <fcntl.h>
#include <unistd.h>
#include <zlib.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <optional>
#include <string>

#include "os/config/os_coscfg.h"
#include "os/core/text/os_cosstring.h"
#include "os/core/threads/os_costhread.h"
#include "os/files/os_coszipimpl.h"

namespace {

constexpr char kZipNoData[] = "unable to get this file's data...";
constexpr int kZipMemoryLevel = 8;

class ZipDeflater {
public:
    // Negative window bits give raw deflate data, without the zlib header and trailer, as ZIP
    // entries need it. A failed start shows only in Status, which must be Z_OK before Deflate is
    // called.
    ZipDeflater()
        : m_status(deflateInit2(&m_stream, Z_BEST_COMPRESSION, Z_DEFLATED, -MAX_WBITS, kZipMemoryLevel, Z_DEFAULT_STRATEGY))
    {
    }
    ~ZipDeflater() { deflateEnd(&m_stream); }
    // zlib's inner state points back to its z_stream, so the object must stay where it was made.
    ZipDeflater(const ZipDeflater&) = delete;
    ZipDeflater& operator=(const ZipDeflater&) = delete;
    int Status() const { return m_status; }

    // Hands over what a piece packs to, by way of the buffer.
    template <class Put>
    EOSSTS Deflate(std::span<const uint8_t> piece, bool last, std::span<uint8_t> buffer, const Put& put)
    {
        m_stream.next_in = const_cast<uint8_t*>(piece.data());
        m_stream.avail_in = static_cast<uInt>(piece.size());
        // A full buffer may mean that zlib holds more output, so the rounds go on until one leaves
        // room. With a buffer of 256 KiB and 300 KiB of output, put gets 256 KiB and then 44 KiB.
        do {
            m_stream.next_out = buffer.data();
            m_stream.avail_out = static_cast<uInt>(buffer.size());
            // Z_BUF_ERROR is no failure here: it comes when the round before filled the buffer
            // exactly and nothing was left to do. This round then hands over an empty span and
            // ends the loop.
            if (deflate(&m_stream, last ? Z_FINISH : Z_NO_FLUSH) == Z_STREAM_ERROR) {
                OsLogError("deflate failed...");
                return OS_STS_FAIL;
            }
            if (const EOSSTS written = put(buffer.first(buffer.size() - m_stream.avail_out)))
                return written;
        } while (m_stream.avail_out == 0);
        if (m_stream.avail_in != 0) {
            OsLogError("zstream.avail_in is not zero...");
            return OS_STS_FAIL;
        }
        return OS_STS_SUCCESS;
    }

private:
    // Must stay in front of m_status: members are initialized in this order, and deflateInit2
    // needs the zeroed stream.
    z_stream m_stream{};
    int m_status;
};

// What stands in front of an encrypted entry's data: noise, and a byte of the checksum.
std::array<uint8_t, ZipCipher::kHeader> ZipMakeCipherHeader(uint32_t checksum)
{
    const uint64_t process = COsThread::GetProcessId();
    const uint64_t random = static_cast<uint64_t>(OsTimeGetPerformanceTick()) * process;
    const uint64_t start = process * static_cast<uint64_t>(COsThread::GetProcessStartTime(0));
    std::array<uint8_t, ZipCipher::kHeader> header = {};
    memcpy(header.data(), &random, sizeof(random));
    memcpy(header.data() + 9, &start, 2);
    // A checksum of 0xA1B2C3D4 leaves 0xA1 here. WriteData compares this same byte with the final
    // checksum.
    header.back() = static_cast<uint8_t>(checksum >> 24);
    return header;
}

// Comments of entries tell readers which bundles are inside an archive.
std::string ZipEntryComment(const char* type)
{
    // Any other type, such as the "n" from CompressTree, gives an entry without a comment, and so
    // does a missing brand.
    if (!type || (strcmp(type, "5") != 0 && strcmp(type, "7") != 0))
        return "";
    const std::string brand = OsCfgSetting(OS_CFGSECTION_BRAND, OS_CFGTAG_COMPANYNAMESHORT);
    if (brand.empty())
        return "";
    return std::string("{'type':'") + type + "','brand':'" + brand + "','modeldir':'" +
           OsCfgSetting(OS_CFGTAG_MODELDIRECTORYREAL) + "','version':'A'}";
}

// The 32-bit records give way when a size or an offset doesn't fit. A local header is written before the packed size is
// known, and must keep its length.
bool ZipIsLocal64(const ZipEntry& entry)
{
    // Asks only for values that are settled before the first header is written. The header that is
    // written over it later thus gets the same answer and the same length.
    return entry.size >= kZipUse64 || entry.offset >= kZipUse64;
}

ZipExtra64 ZipMakeExtra64(const ZipEntry& entry)
{
    // The length leaves out the tag and itself: 32 - 4 = 28 bytes, which are three 64-bit values
    // and the disk number.
    return {ZipExtra64::kTag, sizeof(ZipExtra64) - 4, entry.size, entry.packedsize, entry.offset, 0};
}

template <class Record>
void ZipAppend(std::string& text, const Record& record)
{
    // Copies the record as it lies in memory. That gives the file's layout because the records are
    // packed and the processor is little-endian like the format.
    text.append(reinterpret_cast<const char*>(&record), sizeof(record));
}

}  // namespace

// The content of an entry, read piece by piece.
class ZipSource {
public:
    ZipSource(const OsFileInfo& info, std::span<uint8_t> buffer)
        : m_path(info.szPath), m_size(info.u64Size), m_buffer(buffer)
    {
        // The buffer is borrowed and must outlive the source. If the file can't be opened, the
        // entry isn't dropped but holds the 33 bytes of kZipNoData; the offset 0 makes Piece hand
        // them out without reading.
        if (m_file.Open(info.szPath, OS_FILEOPEN_EXISTING, OS_FILEACCESS_READ, OS_FILESHARE_READWRITE) == OS_STS_SUCCESS)
            return;
        OsLogError("Open failed...<%s>", info.szPath);
        m_size = strlen(kZipNoData);
        memcpy(m_buffer.data(), kZipNoData, m_size);
        m_offset = 0;
    }
    ~ZipSource()
    {
        const OsCancelOff whole;
        m_file.Close();
        if (!m_copy.empty())
            unlink(m_copy.c_str());
    }
    ZipSource(const ZipSource&) = delete;
    ZipSource& operator=(const ZipSource&) = delete;

    uint64_t Size() const { return m_size; }

    // The bytes from an offset on; empty when they can't be read. What was cut off the file meanwhile counts as zeros.
    std::span<const uint8_t> Piece(uint64_t offset)
    {
        // The offset must not lie beyond the size, or the subtraction would wrap. A file of 600
        // KiB gives pieces of 256, 256 and 88 KiB.
        const std::span<uint8_t> piece = m_buffer.first(std::min<uint64_t>(m_size - offset, m_buffer.size()));
        // An encrypted file that fits into one piece is read only once: Checksum and WriteData
        // then see the same bytes, whatever is written to the file in between.
        if (offset == m_offset)
            return piece;
        size_t count = 0;
        if (m_file.SetFilePointer64(OS_FILEPOINTER_BEGIN, static_cast<int64_t>(offset)) != OS_STS_SUCCESS ||
            m_file.Read(piece.data(), piece.size(), &count) != OS_STS_SUCCESS) {
            OsLogError("Read failed...<%s>", m_path.c_str());
            return {};
        }
        // Also keeps bytes of the piece before out of the entry. If a piece of 256 KiB yields only
        // 200 KiB, the last 56 KiB become zeros and the entry keeps its announced size.
        std::fill(piece.begin() + static_cast<ptrdiff_t>(count), piece.end(), 0);
        m_offset = offset;
        return piece;
    }

    bool Checksum(uint32_t& checksum)
    {
        checksum = 0;
        // Leaves the last piece in the buffer; the pass that packs starts again at offset 0.
        for (uint64_t at = 0; at < m_size; at += m_buffer.size()) {
            const std::span<const uint8_t> piece = Piece(at);
            if (piece.empty())
                return false;
            checksum = COsMem::Checksum32Fast(piece.data(), piece.size(), at > 0, checksum);
        }
        return true;
    }

    // Goes on with a copy that nobody else writes to.
    EOSSTS TakeCopy()
    {
        char folder[512] = "";
        COsFile::GetTempDirFromOs(folder, sizeof(folder));
        std::string path = std::string(folder) + "/ziptmpXXXXXX";
        // Only the unique name and the empty file are wanted here; Copy fills the file by its
        // path.
        if (!OsDescriptor(mkostemp(path.data(), O_CLOEXEC))) {
            OsLogError("mkstemp failed...<%s>", path.c_str());
            return OS_STS_FAIL;
        }
        // Set before the copying, so that the destructor removes the file also when Copy or Open
        // fails.
        m_copy = path;
        // The piece in the buffer came from the original and must not pass for one of the copy.
        // The size stays as it was, since the header already relies on it: a shorter copy is
        // filled up with zeros, a longer one is cut.
        m_offset = kNothingRead;
        if (const EOSSTS copied = COsFile::Copy(m_path.c_str(), path.c_str()))
            return copied;
        return m_file.Open(path.c_str(), OS_FILEOPEN_EXISTING, OS_FILEACCESS_READ, OS_FILESHARE_READWRITE);
    }

private:
    static constexpr uint64_t kNothingRead = UINT64_MAX;

    std::string m_path;
    std::string m_copy;
    uint64_t m_size;
    uint64_t m_offset = kNothingRead;  // of the piece in the buffer
    std::span<uint8_t> m_buffer;
    COsFile m_file;
};

EOSSTS COsZipImpl::CompressStart(const char* archive, const char* password, bool nameentries)
{
    m_archivename = archive;
    m_password = password ? password : "";
    // Cleared with each start, so a caller that wants paths shortened must set it after this call.
    m_basepath.clear();
    m_basename.clear();
    m_directory.clear();
    m_entries = 0;
    m_full = false;
    if (!m_input || !m_output)
        return OS_STS_LOWMEMORY;
    if (const EOSSTS opened = m_archive.Open(archive, OS_FILEOPEN_CREATE, OS_FILEACCESS_READWRITE, OS_FILESHARE_READWRITE)) {
        OsLogError("Open failed...<%s>", archive);
        return opened;
    }
    if (nameentries) {
        // Without a slash, rfind gives npos, and npos + 1 is 0: the whole name is taken.
        // "/logs/run1.qvlog.zip" becomes "run1", and its entries "run1/...".
        m_basename = m_archivename.substr(m_archivename.rfind('/') + 1);
        if (const char* const extension = COsString::StrIstr(m_basename.c_str(), ".qvlog"))
            m_basename.resize(extension - m_basename.c_str());
    }
    return OS_STS_SUCCESS;
}

EOSSTS COsZipImpl::Write(const void* data, size_t length)
{
    const EOSSTS written = m_archive.Write(data, length, nullptr);
    if (written != OS_STS_SUCCESS) {
        OsLogError("Write failed...%d", written);
        // Stays set until the next CompressStart, so that CompressFinalize rejects the archive
        // even if the caller went on after the failed entry.
        m_full = true;
    }
    return written;
}

EOSSTS COsZipImpl::WriteLocalHeader(const ZipEntry& entry)
{
    // An empty entry behind the 4 GiB limit gets the 64-bit record for its offset, but its sizes
    // stay plain zeros.
    const bool is64 = ZipIsLocal64(entry);
    const bool empty = entry.size == 0;
    std::string text;
    ZipAppend(text, ZipLocalHeader{
                        ZipLocalHeader::kSignature, kZipVersion, entry.flags, entry.method, entry.time, entry.date,
                        entry.crc, is64 && !empty ? kZipUse64 : static_cast<uint32_t>(entry.packedsize),
                        is64 && !empty ? kZipUse64 : static_cast<uint32_t>(entry.size),
                        static_cast<uint16_t>(entry.name.size()), static_cast<uint16_t>(is64 ? sizeof(ZipExtra64) : 0)});
    text += entry.name;
    if (is64)
        ZipAppend(text, ZipMakeExtra64(entry));
    return Write(text.data(), text.size());
}

void COsZipImpl::AddToDirectory(const ZipEntry& entry)
{
    // Must be called while the file pointer stands behind the entry's data. The offset and the
    // packed size are both smaller than this end, so one comparison covers them. An entry that
    // starts below the limit and ends above it has the 64-bit record here but not in its local
    // header.
    uint64_t end = 0;
    m_archive.GetFilePointer64(&end);
    const bool is64 = entry.size >= kZipUse64 || end >= kZipUse64;
    ZipAppend(
        m_directory,
        ZipDirectoryHeader{ZipDirectoryHeader::kSignature, kZipVersion, kZipVersion, entry.flags, entry.method, entry.time,
                           entry.date, entry.crc, is64 ? kZipUse64 : static_cast<uint32_t>(entry.packedsize),
                           is64 ? kZipUse64 : static_cast<uint32_t>(entry.size), static_cast<uint16_t>(entry.name.size()),
                           static_cast<uint16_t>(is64 ? sizeof(ZipExtra64) : 0), static_cast<uint16_t>(entry.comment.size()),
                           0, 0, entry.attributes, is64 ? kZipUse64 : static_cast<uint32_t>(entry.offset)});
    m_directory += entry.name;
    if (is64)
        ZipAppend(m_directory, ZipMakeExtra64(entry));
    m_directory += entry.comment;
    ++m_entries;
}

EOSSTS COsZipImpl::WriteData(ZipEntry& entry, ZipSource& source, bool deflate, const std::string& password,
                             OsFilePackageCallback callback, OsFilePackageProgress* progress)
{
    // Only holds the place: checksum, packed size and method get their final values at the end.
    if (const EOSSTS written = WriteLocalHeader(entry))
        return written;
    std::optional<ZipDeflater> deflater;
    if (deflate) {
        deflater.emplace();
        if (deflater->Status() != Z_OK) {
            OsLogError("deflateInit2 failed...%d", deflater->Status());
            return OS_STS_FAIL;
        }
    }
    std::optional<ZipCipher> cipher;
    uint32_t expected = 0;
    // A second try after OS_STS_RETRY gets the same entry and must count from zero again.
    entry.packedsize = 0;
    // Packed data is encrypted, never the other way round. Deflated data already lies in m_output
    // and is encrypted in place; stored data comes from the input buffer, which stays unchanged
    // for ZipSource.
    const auto put = [&](std::span<const uint8_t> data) {
        if (cipher) {
            cipher->Encrypt(m_output.get(), data);
            data = {m_output.get(), data.size()};
        }
        entry.packedsize += data.size();
        return Write(data.data(), data.size());
    };
    if (entry.flags & kZipFlagEncrypted) {
        // The header must hold a part of the checksum before the data is packed.
        if (!source.Checksum(expected))
            return OS_STS_FAIL;
        cipher.emplace(password);
        // Goes through put, so the 12 bytes are encrypted with the start of the key stream and
        // count in the packed size.
        if (const EOSSTS written = put(ZipMakeCipherHeader(expected)))
            return written;
    }

    uint32_t crc = 0;
    uint64_t unreported = 0;
    // The step must equal the size of the source's buffer, which CompressItem sets to kPiece.
    for (uint64_t at = 0; at < source.Size(); at += kPiece) {
        const std::span<const uint8_t> piece = source.Piece(at);
        if (piece.empty())
            return OS_STS_FAIL;
        crc = COsMem::Checksum32Fast(piece.data(), piece.size(), at > 0, crc);
        // Deflate must learn which piece is the last, because only Z_FINISH ends the stream.
        const bool last = at + piece.size() == source.Size();
        if (const EOSSTS written = deflater ? deflater->Deflate(piece, last, {m_output.get(), kPiece}, put) : put(piece))
            return written;
        unreported += piece.size();
        // Equality is enough because kWindow is a multiple of kPiece: 128 pieces make 32 MiB. A
        // file of 70 MiB reports 32, 32 and 6 MiB.
        if (callback && (unreported == kWindow || last)) {
            progress->u64BytesDone += std::exchange(unreported, 0);
            if (const EOSSTS answer = callback(progress)) {
                OsLogDebug("Cancel requested...%d", answer);
                return answer;
            }
        }
    }
    // Only the top byte went into the header. If the file changed but this byte didn't, the entry
    // is still consistent, because its checksum comes from the packed bytes.
    if (cipher && crc >> 24 != expected >> 24)
        return OS_STS_RETRY;  // somebody wrote to the file meanwhile

    entry.crc = crc;
    entry.method = deflate ? kZipDeflated : kZipStored;
    // The new header covers the old one exactly, as neither the name nor the answer of
    // ZipIsLocal64 has changed. Afterwards the pointer must return to the end for AddToDirectory
    // and the next entry.
    m_archive.SetFilePointer64(OS_FILEPOINTER_BEGIN, static_cast<int64_t>(entry.offset));
    const EOSSTS written = WriteLocalHeader(entry);
    m_archive.SetFilePointer64(OS_FILEPOINTER_END, 0);
    return written;
}

EOSSTS COsZipImpl::CompressItem(const OsFileInfo& info, bool deflate, OsFilePackageCallback callback,
                                OsFilePackageProgress* progress, const std::string& password, const char* name,
                                const char* commenttype)
{
    if (!m_archive.IsOpen()) {
        OsLogError("CompressStart must come first...<%s>", info.szPath);
        return OS_STS_FAIL;
    }
    const bool folder = info.eosfiletype == OS_FILETYPE_FOLDER;
    ZipEntry entry;
    // The base path is cut off by length without a comparison, so paths must begin with it. With
    // "/data/" in front, "/data/logs/a.txt" becomes "logs/a.txt"; the minimum keeps the pointer
    // inside a shorter path.
    entry.name = name ? name : info.szPath + std::min(m_basepath.size(), strlen(info.szPath));
    if (!m_basename.empty())
        entry.name.insert(0, m_basename + "/");
    COsFile::PathNormalize(entry.name.data());
    // Normalizing works in place and may shorten the text, which the string's own length doesn't
    // notice.
    entry.name.resize(strlen(entry.name.c_str()));
    entry.name.erase(0, entry.name.find_first_not_of('/'));
    // The slash at the end is what marks a folder in ZIP archives.
    if (folder && !entry.name.ends_with('/'))
        entry.name += '/';
    entry.comment = ZipEntryComment(commenttype);
    entry.attributes = folder ? kZipFolder : info.eosfileaccess == OS_FILEACCESS_READ ? kZipFile | kZipReadOnly : kZipFile;
    OsTimeRecord time = {};
    COsTime::ConvertSystemToLocal(&time, &info.ostimerecordModified);
    // Seconds count in twos to fit into 16 bits: 13:45:30 gives 13 << 11 | 45 << 5 | 15 = 28079.
    entry.time = static_cast<uint16_t>(time.hour << 11 | time.minute << 5 | time.second / 2);
    // Years count from 1980; an earlier one would turn negative and spoil the other bits.
    entry.date = static_cast<uint16_t>((std::max<int>(time.year, 1980) - 1980) << 9 | time.month << 5 | time.day);
    if (const EOSSTS known = m_archive.GetFilePointer64(&entry.offset))
        return known;

    // Without data the first header is already final: zero sizes, zero checksum, stored, and no
    // encryption even if there is a password.
    if (folder || info.u64Size == 0) {
        if (const EOSSTS written = WriteLocalHeader(entry)) {
            OsLogError("CompressWriteLocalFileHeader failed...%d", written);
            return written;
        }
        AddToDirectory(entry);
        return OS_STS_SUCCESS;
    }

    ZipSource source(info, {m_input.get(), kPiece});
    entry.size = source.Size();
    entry.flags = password.empty() ? 0 : kZipFlagEncrypted;
    // Progress may be null only without a callback. The count is kept because a second try reports
    // the same bytes again.
    const uint64_t done = callback ? progress->u64BytesDone : 0;
    // Cuts the archive back to where the entry began, so the next one can start there.
    const auto takeback = [&] {
        m_archive.SetFilePointer64(OS_FILEPOINTER_BEGIN, static_cast<int64_t>(entry.offset));
        m_archive.SetEndOfFile();
    };
    EOSSTS status = WriteData(entry, source, deflate, password, callback, progress);
    // Tried once more, from a private copy. Should that also end in OS_STS_RETRY, the caller gets
    // it as a failure.
    if (status == OS_STS_RETRY) {
        takeback();
        if (callback)
            progress->u64BytesDone = done;
        status = source.TakeCopy();
        if (status == OS_STS_SUCCESS)
            status = WriteData(entry, source, deflate, password, callback, progress);
    }
    if (status != OS_STS_SUCCESS) {
        takeback();
        return status;
    }
    AddToDirectory(entry);
    if (!callback)
        return OS_STS_SUCCESS;
    progress->u32ItemsDone += 1;
    // The entry is complete and in the directory by now; a cancel here only stops the caller from
    // going on.
    status = callback(progress);
    if (status != OS_STS_SUCCESS)
        OsLogDebug("Cancel requested...");
    return status;
}

EOSSTS COsZipImpl::CompressTree(const OsFileInfo& info, bool deflate, OsFilePackageCallback callback,
                                OsFilePackageProgress* progress)
{
    // A folder's own entry comes before its contents.
    EOSSTS status = CompressItem(info, deflate, callback, progress, m_password, nullptr, "n");
    if (status != OS_STS_SUCCESS)
        OsLogError("CompressItem failed...%d", status);
    if (status != OS_STS_SUCCESS || info.eosfiletype != OS_FILETYPE_FOLDER)
        return status;
    // Each level of the recursion has its own record, since FindNext goes on from it.
    OsFileInfo entry;
    EOSSTS found = COsFile::FindFirst((std::string(info.szPath) + "/*").c_str(), &entry);
    // Following "." or ".." would never end. The first failure stops the whole tree.
    for (; found == OS_STS_SUCCESS && status == OS_STS_SUCCESS; found = COsFile::FindNext(&entry))
        if (strcmp(entry.szName, ".") != 0 && strcmp(entry.szName, "..") != 0)
            status = CompressTree(entry, deflate, callback, progress);
    COsFile::FindClose(&entry);
    return status;
}

EOSSTS COsZipImpl::WriteDirectory(const std::string& comment)
{
    uint64_t begin = 0;
    if (const EOSSTS known = m_archive.GetFilePointer64(&begin))
        return known;
    const uint64_t length = m_directory.size();
    const uint64_t end = begin + length;
    // The directory's offset and length can't exceed its end, so checking the end covers both.
    const bool is64 = end >= kZipUse64 || m_entries > UINT16_MAX;
    const uint16_t commentlength = static_cast<uint16_t>(comment.size());
    // For 70000 entries the old record says 65535, and the true count stands in ZipEnd64.
    const uint16_t entries = static_cast<uint16_t>(std::min<uint64_t>(m_entries, UINT16_MAX));
    std::string records;
    if (is64) {
        // The length leaves out the signature and itself, 4 + 8 bytes, but includes the comment
        // that follows.
        ZipAppend(records, ZipEnd64{ZipEnd64::kSignature, sizeof(ZipEnd64) - 12 + comment.size(), kZipVersion, kZipVersion,
                                    0, 0, m_entries, m_entries, length, begin, commentlength});
        records += comment;
        // ZipEnd64 starts right behind the directory, so the directory's end is its offset.
        ZipAppend(records, ZipLocator64{ZipLocator64::kSignature, 0, end, 1});
    }
    ZipAppend(records, ZipEnd{ZipEnd::kSignature, 0, 0, entries, entries,
                              static_cast<uint32_t>(std::min<uint64_t>(length, kZipUse64)),
                              is64 ? kZipUse64 : static_cast<uint32_t>(begin), commentlength});
    records += comment;
    if (const EOSSTS written = Write(m_directory.data(), m_directory.size()))
        return written;
    return Write(records.data(), records.size());
}

EOSSTS COsZipImpl::CompressFinalize(EOSSTS status, const std::string& comment)
{
    if (!m_archive.IsOpen())
        return OS_STS_FAIL;
    // The comment is cut to 8192 bytes, which keeps its length within 16 bits.
    EOSSTS written = status == OS_STS_SUCCESS ? WriteDirectory(comment.substr(0, kMaxComment)) : status;
    if (written == OS_STS_SUCCESS && m_full)
        written = OS_STS_FAIL;
    m_archive.Close();
    m_directory.clear();
    m_entries = 0;
    if (written != OS_STS_SUCCESS)
        COsFile::Delete(m_archivename.c_str(), OS_FILETYPE_FILE);
    // A caller that came with a failure knows it already; success then means only that the
    // clean-up was done.
    return status == OS_STS_SUCCESS ? written : OS_STS_SUCCESS;
}
