#define OS_UNIT "os_cosfile"
// Compressed files: a header, then each 32 MiB of the file as a stream of blocks behind its length. All numbers are
// little-endian.

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <string>

#include "os/core/os_habits.h"
#include "os/files/os_cosfile.h"
#include "os/files/os_cosfileimpl.h"

namespace {

constexpr size_t kCompressTag = 8;
constexpr char kCompressStreamTag[] = "ZORCMP01";
constexpr char kCompressFileTag[] = "ZORSPL01";

struct CompressStreamHeader {
    char tag[kCompressTag];
    uint32_t headerlength;
    uint32_t blockheaderlength;
    uint64_t originallength;
};
static_assert(sizeof(CompressStreamHeader) == 24);

struct CompressBlockHeader {
    uint32_t method;  // OS_FILECOMPRESSION_NONE, _BWT or _PACKBITS
    uint32_t index;   // of the transform
    uint32_t originallength;
    uint32_t packedlength;
};
static_assert(sizeof(CompressBlockHeader) == 16);

struct CompressFileHeader {
    char tag[kCompressTag];
    uint32_t headerlength;
    uint32_t prefixlength;  // of what stands in front of each stream: its length
    uint64_t originallength;
    uint32_t chunklength;
};
constexpr size_t kCompressFileHeader = 28;
static_assert(offsetof(CompressFileHeader, chunklength) + sizeof(uint32_t) == kCompressFileHeader);

constexpr size_t kCompressBlock = 65536;
constexpr size_t kCompressMaxGrowth = 2000;  // a block that grows by more is stored as it is
constexpr size_t kCompressChunk = 32 << 20;
constexpr size_t kCompressSpare = 1 << 20;         // readers have that much more than a chunk
constexpr size_t kCompressCodingRoom = 128 << 10;  // for the block that is being coded
static_assert(kCompressChunk / kCompressBlock * (kCompressBlock + kCompressMaxGrowth + sizeof(CompressBlockHeader)) +
                  sizeof(CompressStreamHeader) <=
              kCompressChunk + kCompressSpare);

// Files whose text packs well. Larger ones would take too long.
constexpr const char* kCompressTexts[] = {".hst", ".idp", ".inf", ".ini", ".list", ".log", ".profile", ".txt", ".xml"};
constexpr uint64_t kCompressMaxText = 128 << 20;
constexpr size_t kCompressLook = 32;

EOSSTS CompressReport(OsFilePackageCallback callback, OsFilePackageProgress* progress, const char* path)
{
    const EOSSTS answer = callback ? callback(progress) : OS_STS_SUCCESS;
    if (answer != OS_STS_SUCCESS)
        OsLogDebug("Cancel requested...<%s>", path);
    return answer;
}

// Traces of the scanner have the names of logs, but many hold binary data. Leaves the source at its begin.
bool CompressLooksLikeText(COsFile& source, uint64_t size)
{
    if (size < kCompressLook)
        return true;
    char begin[kCompressLook] = {};
    size_t count = 0;
    source.Read(begin, sizeof(begin), &count);
    source.SetFilePointer64(OS_FILEPOINTER_BEGIN, 0);
    return std::all_of(begin + 3, std::end(begin),
                       [](char c) { return (c >= ' ' && c <= '~') || (c >= '\t' && c <= '\r'); });
}

EOSFILECOMPRESSION CompressChooseMethod(std::string path, COsFile& source, uint64_t size)
{
    for (char& c : path)
        c = c >= 'A' && c <= 'Z' ? static_cast<char>(c + ('a' - 'A')) : c;
    const size_t dot = path.rfind('.');
    const std::string extension = dot == std::string::npos ? "" : path.substr(dot);
    if (std::find(std::begin(kCompressTexts), std::end(kCompressTexts), extension) == std::end(kCompressTexts))
        return OS_FILECOMPRESSION_PACKBITS;
    const bool istrace = path.find("trace_") != std::string::npos || path.find("dsp") != std::string::npos;
    const bool packswell = istrace && extension == ".log" ? CompressLooksLikeText(source, size) : size <= kCompressMaxText;
    return packswell ? OS_FILECOMPRESSION_BWT : OS_FILECOMPRESSION_PACKBITS;
}

// Reads the next bytes of a file that others may be writing. What was cut off meanwhile counts as zeros.
EOSSTS CompressRead(COsFile& source, std::span<uint8_t> buffer)
{
    size_t count = 0;
    if (const EOSSTS read = source.Read(buffer.data(), buffer.size(), &count))
        return read;
    std::fill(buffer.begin() + count, buffer.end(), 0);
    return OS_STS_SUCCESS;
}

EOSSTS CompressBlock(std::span<uint8_t> packed, CompressBlockHeader& header, std::span<const uint8_t> block,
                     std::span<uint8_t> work)
{
    if (header.method == OS_FILECOMPRESSION_BWT) {
        if (COsFileImpl::BWTTransform(packed, block, &header.index) != OS_STS_SUCCESS) {
            OsLogError("BWTTransform failed...");
            return OS_STS_FAIL;
        }
        if (COsFileImpl::MoveToFront(work, packed.first(block.size())) != OS_STS_SUCCESS) {
            OsLogError("MoveToFront failed...");
            return OS_STS_FAIL;
        }
    }
    const std::span<const uint8_t> coded = header.method == OS_FILECOMPRESSION_BWT ? work.first(block.size()) : block;
    if (COsFileImpl::PackBits(packed, coded, &header.packedlength) != OS_STS_SUCCESS) {
        OsLogError("PackBits failed...");
        return OS_STS_FAIL;
    }
    if (header.packedlength > block.size() + kCompressMaxGrowth) {
        header = {OS_FILECOMPRESSION_NONE, 0, header.originallength, header.originallength};
        memcpy(packed.data(), block.data(), block.size());
    }
    return OS_STS_SUCCESS;
}

EOSSTS DecompressBlock(std::span<uint8_t> destination, uint32_t* length, const CompressBlockHeader& header,
                       std::span<const uint8_t> packed, std::span<uint8_t> work)
{
    switch (header.method) {
    case OS_FILECOMPRESSION_NONE:
        if (packed.size() > destination.size()) {
            OsLogSerious("Output buffer is too small...");
            return OS_STS_FAIL;
        }
        memcpy(destination.data(), packed.data(), packed.size());
        *length = header.packedlength;
        return OS_STS_SUCCESS;
    case OS_FILECOMPRESSION_BWT:
    case OS_FILECOMPRESSION_PACKBITS: break;
    default:
        OsLogSerious("Looks like we need to add a new decompression handler...%d", static_cast<int>(header.method));
        return OS_STS_FAIL;
    }
    if (COsFileImpl::UnpackBits(destination, packed, length) != OS_STS_SUCCESS) {
        OsLogError("PackBits failed...");
        return OS_STS_FAIL;
    }
    if (*length != header.originallength) {
        OsLogError("PackBits failed: error unpacking...");
        return OS_STS_FAIL;
    }
    if (header.method == OS_FILECOMPRESSION_PACKBITS)
        return OS_STS_SUCCESS;
    if (COsFileImpl::UnmoveToFront(work, destination.first(*length)) != OS_STS_SUCCESS) {
        OsLogError("UnmoveToFront failed...");
        return OS_STS_FAIL;
    }
    if (COsFileImpl::BWTUntransform(destination, work.first(*length), header.index) != OS_STS_SUCCESS) {
        OsLogError("BWTUntransform failed...");
        return OS_STS_FAIL;
    }
    return OS_STS_SUCCESS;
}

}  // namespace

// ---- One buffer ----

EOSSTS COsFileImpl::CompressChunk(std::span<uint8_t> destination, uint32_t* length, std::span<const uint8_t> source,
                                  EOSFILECOMPRESSION method, std::span<uint8_t> work, OsFilePackageCallback callback,
                                  OsFilePackageProgress* progress, uint64_t* unreported)
{
    if (source.empty()) {
        OsLogSerious("Programmer goofed...");
        return OS_STS_FAIL;
    }
    if (method != OS_FILECOMPRESSION_BWT && method != OS_FILECOMPRESSION_PACKBITS) {
        OsLogSerious("Looks like we need to add a new compression handler...");
        return OS_STS_FAIL;
    }
    CompressStreamHeader stream = {{}, sizeof(CompressStreamHeader), sizeof(CompressBlockHeader), source.size()};
    memcpy(stream.tag, kCompressStreamTag, kCompressTag);
    size_t end = sizeof(stream);
    for (size_t at = 0; at < source.size(); at += kCompressBlock) {
        const std::span<const uint8_t> block = source.subspan(at, std::min(kCompressBlock, source.size() - at));
        CompressBlockHeader header = {static_cast<uint32_t>(method), 0, static_cast<uint32_t>(block.size()), 0};
        if (destination.size() < end + sizeof(header)) {
            OsLogSerious("Output buffer is too small...");
            return OS_STS_FAIL;
        }
        if (const EOSSTS packed = CompressBlock(destination.subspan(end + sizeof(header)), header, block, work))
            return packed;
        memcpy(destination.data() + end, &header, sizeof(header));
        end += sizeof(header) + header.packedlength;
        if (!callback)
            continue;
        const uint64_t reported = std::min<uint64_t>(block.size(), *unreported);
        progress->u64BytesDone += reported;
        *unreported -= reported;
        if (const EOSSTS answer = callback(progress)) {
            OsLogDebug("Cancel requested...");
            return answer;
        }
    }
    memcpy(destination.data(), &stream, sizeof(stream));
    *length = static_cast<uint32_t>(end);
    return OS_STS_SUCCESS;
}

EOSSTS COsFileImpl::Decompress(std::span<uint8_t> destination, uint32_t* length, std::span<const uint8_t> stream,
                               std::span<uint8_t> work)
{
    *length = 0;
    if (stream.empty()) {
        OsLogSerious("Programmer goofed...");
        return OS_STS_FAIL;
    }
    CompressStreamHeader header;
    if (stream.size() < sizeof(header) || memcmp(stream.data(), kCompressStreamTag, kCompressTag) != 0) {
        OsLogError("Not a compression file...");
        return OS_STS_FAIL;
    }
    memcpy(&header, stream.data(), sizeof(header));
    if (header.headerlength < sizeof(header) || header.blockheaderlength < sizeof(CompressBlockHeader)) {
        OsLogError("Headers are too short...%u %u", header.headerlength, header.blockheaderlength);
        return OS_STS_FAIL;
    }
    if (header.originallength == 0)
        return OS_STS_SUCCESS;

    size_t decoded = 0;
    for (size_t at = header.headerlength; at < stream.size();) {
        CompressBlockHeader block;
        if (header.blockheaderlength > stream.size() - at) {
            OsLogError("Block header is cut...");
            return OS_STS_FAIL;
        }
        memcpy(&block, stream.data() + at, sizeof(block));
        at += header.blockheaderlength;
        if (block.packedlength > stream.size() - at) {
            OsLogError("Block is cut...");
            return OS_STS_FAIL;
        }
        uint32_t count = 0;
        const EOSSTS unpacked =
            DecompressBlock(destination.subspan(decoded), &count, block, stream.subspan(at, block.packedlength), work);
        if (unpacked != OS_STS_SUCCESS)
            return unpacked;
        decoded += count;
        at += block.packedlength;
    }
    *length = static_cast<uint32_t>(decoded);
    return OS_STS_SUCCESS;
}

// ---- One file ----

namespace {

// Where the bytes of a compressed file go, and how many they are.
class CompressOutput {
public:
    CompressOutput(COsFile& file, const char* source) : m_file(file), m_source(source) {}
    EOSSTS Write(const void* data, size_t length)
    {
        const EOSSTS status = m_file.Write(data, length, nullptr);
        if (status == OS_STS_SUCCESS)
            m_written += length;
        else
            OsLogError("Write failed...<%s>", m_source);
        return status;
    }
    uint64_t Written() const { return m_written; }

private:
    COsFile& m_file;
    const char* m_source;
    uint64_t m_written = 0;
};

EOSSTS CompressChunks(CompressOutput& output, COsFile& file, const char* source, uint64_t size, EOSFILECOMPRESSION method,
                      OsFilePackageCallback callback, OsFilePackageProgress* progress, uint64_t* unreported)
{
    const size_t most = static_cast<size_t>(std::min<uint64_t>(size, kCompressChunk));
    const size_t room = kCompressChunk + kCompressSpare + kCompressCodingRoom;
    const OsPtr<uint8_t> chunk(OsAlloc(most));
    const OsPtr<uint8_t> stream(OsAlloc(room));
    const OsPtr<uint8_t> work(OsAlloc(kCompressBlock));
    if (!chunk || !stream || !work) {
        OsLogError("OsMemAlloc failed...");
        return OS_STS_FAIL;
    }
    for (uint64_t left = size; left > 0;) {
        const std::span part(chunk.get(), static_cast<size_t>(std::min<uint64_t>(left, most)));
        if (const EOSSTS status = CompressRead(file, part)) {
            OsLogError("Read failed...<%s>", source);
            return status;
        }
        uint32_t length = 0;
        const EOSSTS packed = COsFileImpl::CompressChunk({stream.get(), room}, &length, part, method,
                                                         {work.get(), kCompressBlock}, callback, progress, unreported);
        if (packed != OS_STS_SUCCESS) {
            OsLogError("Compress failed...<%s>", source);
            return packed;
        }
        if (const EOSSTS status = output.Write(&length, sizeof(length)))
            return status;
        if (const EOSSTS status = output.Write(stream.get(), length))
            return status;
        left -= part.size();
    }
    return OS_STS_SUCCESS;
}

// A file of a byte or none stands as it is behind its length.
EOSSTS CompressTiny(CompressOutput& output, COsFile& file, const char* source, uint32_t size)
{
    uint8_t byte = 0;
    if (const EOSSTS status = CompressRead(file, {&byte, size})) {
        OsLogError("Read failed...<%s>", source);
        return status;
    }
    if (const EOSSTS status = output.Write(&size, sizeof(size)))
        return status;
    return output.Write(&byte, size);
}

// Reads exactly so many bytes, if the buffer has room for them.
bool DecompressRead(COsFile& source, void* buffer, size_t length, uint64_t room)
{
    size_t count = 0;
    if (length <= room && source.Read(buffer, length, &count) == OS_STS_SUCCESS && count == length)
        return true;
    OsLogError("Error reading chunk...");
    return false;
}

EOSSTS DecompressChunks(COsFile& destination, const char* path, COsFile& source, const CompressFileHeader& header,
                        OsFilePackageCallback callback, OsFilePackageProgress* progress)
{
    const uint64_t room = std::min<uint64_t>({header.chunklength, header.originallength, kCompressChunk}) + kCompressSpare;
    const OsPtr<uint8_t> stream(OsAlloc(room));
    const OsPtr<uint8_t> decoded(OsAlloc(room));
    const OsPtr<uint8_t> work(OsAlloc(room));
    if (!stream || !decoded || !work) {
        OsLogError("OsMemAlloc failed...");
        return OS_STS_FAIL;
    }
    for (uint64_t total = 0; total < header.originallength;) {
        uint32_t length = 0;
        if (!DecompressRead(source, &length, header.prefixlength, sizeof(length)) ||
            !DecompressRead(source, stream.get(), length, room))
            return OS_STS_FAIL;
        const EOSSTS unpacked =
            COsFileImpl::Decompress({decoded.get(), room}, &length, {stream.get(), length}, {work.get(), room});
        if (unpacked != OS_STS_SUCCESS) {
            OsLogError("Decompress failed...");
            return unpacked;
        }
        total += length;
        if (total > header.originallength) {
            OsLogError("Decompressed size doesn't match original size (%llu != %llu)...",
                       static_cast<unsigned long long>(total), static_cast<unsigned long long>(header.originallength));
            return OS_STS_FAIL;
        }
        if (const EOSSTS status = destination.Write(decoded.get(), length, nullptr)) {
            OsLogError("Write failed...");
            return status;
        }
        if (!callback)
            continue;
        progress->u64BytesDone += length;
        if (const EOSSTS answer = CompressReport(callback, progress, path))
            return answer;
    }
    return OS_STS_SUCCESS;
}

EOSSTS DecompressTiny(COsFile& destination, COsFile& source, const CompressFileHeader& header,
                      OsFilePackageCallback callback, OsFilePackageProgress* progress)
{
    uint8_t byte = 0;
    const size_t length = static_cast<size_t>(header.originallength);
    if (source.SetFilePointer64(OS_FILEPOINTER_CURRENT, header.prefixlength) != OS_STS_SUCCESS) {
        OsLogError("SetFilePointer64 failed...");
        return OS_STS_FAIL;
    }
    if (!DecompressRead(source, &byte, length, sizeof(byte)))
        return OS_STS_FAIL;
    if (const EOSSTS status = destination.Write(&byte, length, nullptr)) {
        OsLogError("Write failed...");
        return status;
    }
    if (callback)
        progress->u64BytesDone += length;
    return OS_STS_SUCCESS;
}

}  // namespace

EOSSTS COsFileImpl::Compress(COsFile& destination, uint64_t* written, const char* source, EOSFILECOMPRESSION mode,
                             OsFilePackageCallback callback, OsFilePackageProgress* progress, const uint64_t* report)
{
    *written = 0;
    COsFile file;
    if (const EOSSTS opened = file.Open(source, OS_FILEOPEN_EXISTING, OS_FILEACCESS_READ, OS_FILESHARE_READ)) {
        OsLogError("Open failed...<%s>", source);
        return opened;
    }
    uint64_t size = 0;
    if (const EOSSTS sized = file.Size64(&size)) {
        OsLogError("Size64 failed...<%s>", source);
        return sized;
    }
    uint64_t unreported = report ? *report : size;
    const EOSFILECOMPRESSION method = mode == OS_FILECOMPRESSION_AUTO ? CompressChooseMethod(source, file, size) : mode;

    const bool tiny = size <= 1;
    CompressFileHeader header = {{}, kCompressFileHeader, sizeof(uint32_t), size, tiny ? 0 : uint32_t{kCompressChunk}};
    memcpy(header.tag, kCompressFileTag, kCompressTag);
    CompressOutput output(destination, source);
    EOSSTS status = output.Write(&header, kCompressFileHeader);
    if (status == OS_STS_SUCCESS)
        status = tiny ? CompressTiny(output, file, source, static_cast<uint32_t>(size))
                      : CompressChunks(output, file, source, size, method, callback, progress, &unreported);
    *written = output.Written();
    if (status != OS_STS_SUCCESS || !callback)
        return status;
    progress->u32ItemsDone += 1;
    progress->u64BytesDone += unreported;
    return CompressReport(callback, progress, source);
}

EOSSTS COsFileImpl::Decompress(const char* destination, uint64_t* written, COsFile& source, OsFilePackageCallback callback,
                               OsFilePackageProgress* progress)
{
    *written = 0;
    CompressFileHeader header = {};
    size_t count = 0;
    if (const EOSSTS read = source.Read(&header, kCompressFileHeader, &count)) {
        OsLogError("Read failed...");
        return read;
    }
    if (count < kCompressFileHeader || memcmp(header.tag, kCompressFileTag, kCompressTag) != 0 ||
        header.headerlength < kCompressFileHeader) {
        OsLogError("Not a split file...");
        return OS_STS_FAIL;
    }
    if (const EOSSTS moved = source.SetFilePointer64(OS_FILEPOINTER_CURRENT, header.headerlength - kCompressFileHeader)) {
        OsLogError("SetFilePointer64 failed...");
        return moved;
    }
    COsFile file;
    if (const EOSSTS opened = file.Open(destination, OS_FILEOPEN_CREATE, OS_FILEACCESS_WRITE, OS_FILESHARE_WRITE)) {
        OsLogError("Open failed...");
        return opened;
    }
    EOSSTS status = header.originallength <= 1 ? DecompressTiny(file, source, header, callback, progress)
                                               : DecompressChunks(file, destination, source, header, callback, progress);
    if (status == OS_STS_SUCCESS && callback) {
        progress->u32ItemsDone += 1;
        status = CompressReport(callback, progress, destination);
    }
    file.Close();
    if (status == OS_STS_SUCCESS)
        *written = header.originallength;
    else
        COsFile::Delete(destination, OS_FILETYPE_FILE);
    return status;
}
