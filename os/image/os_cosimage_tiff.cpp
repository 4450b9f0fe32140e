// Writes an image as a TIFF file, alone with CreateTiff or as one page of a chain with
// CreateTiffMultiPage. Both settle m_datetime, let GetTiffHeaderSize choose m_image.header by it,
// find m_subsampling with LookUpSubsampling, build the header with FillInTiffHeader and send
// header and data through an OsImageOutput. The steps hand their results on in members, so their
// order matters: a date changed after the length is chosen would make the header's content and
// length disagree. With keepmapped the view of the finished file passes to m_kept.
#define OS_UNIT "os_cosimage"
// TIFF files: a header of fixed layout, then the image data as one strip.

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <cstring>

#include "os/config/os_coscfg.h"
#include "os/core/os_costime.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/image/os_cosimageimpl.h"

namespace {

static_assert(std::endian::native == std::endian::little, "the header is written as it lies in memory");

// Byte order mark, the number 42 and the offset of the first directory. A file has this once,
// however many pages follow.
constexpr uint32_t kTiffFileHeader = 8;
constexpr size_t kTiffDateLength = 19;  // YYYY:MM:DD hh:mm:ss

enum : uint16_t { TIFF_ASCII = 2, TIFF_SHORT = 3, TIFF_LONG = 4, TIFF_RATIONAL = 5, TIFF_UNDEFINED = 7 };

// Header lengths. Readers find the data by them, so they stay as they are although some have bytes to spare. With a
// colour profile its length is added and the sum rounded down to a multiple of 4.
struct TiffLength {
    EOSIMAGEFORMAT format;
    EOSIMAGECOMPRESSION compression;
    int version;  // 0: any
    uint32_t plain;
    uint32_t date;
    uint32_t profile;  // 0: never has one
    uint32_t profiledate;
};
// A length is made of the file header (8), the entry count (2), 12 for each entry, the next
// directory's offset (4) and the values. Uncompressed gray has 14 entries and two resolutions of 8
// bytes: 8 + 2 + 168 + 4 + 16 = 198. A date adds an entry and 20 bytes, which makes 230. An entry
// added in FillInTiffHeader has to fit in here too, or the end of the values is cut off.
constexpr TiffLength kTiffLengths[] = {
    {OS_IMAGEFORMAT_BW, OS_IMAGECOMPRESSION_NONE, 0, 222, 254, 0, 0},
    {OS_IMAGEFORMAT_BW, OS_IMAGECOMPRESSION_GROUP4, 0, 222, 254, 0, 0},
    {OS_IMAGEFORMAT_GRAY8, OS_IMAGECOMPRESSION_NONE, 0, 198, 230, 213, 245},
    {OS_IMAGEFORMAT_GRAY8, OS_IMAGECOMPRESSION_JPEG, 7, 210, 242, 225, 257},
    {OS_IMAGEFORMAT_GRAY8, OS_IMAGECOMPRESSION_JPEG, 6, 222, 254, 237, 269},
    {OS_IMAGEFORMAT_RGB24, OS_IMAGECOMPRESSION_NONE, 0, 204, 236, 220, 251},
    {OS_IMAGEFORMAT_RGB24, OS_IMAGECOMPRESSION_JPEG, 7, 252, 284, 267, 299},
    {OS_IMAGEFORMAT_RGB24, OS_IMAGECOMPRESSION_JPEG, 6, 264, 296, 279, 311},
};

const TiffLength* TiffFindLength(EOSIMAGEFORMAT format, EOSIMAGECOMPRESSION compression, int version)
{
    // A row with version 0 serves both versions. Pairs without a row, such as bilevel JPEG or gray
    // Group 4, are refused by the callers.
    const auto found = std::find_if(std::begin(kTiffLengths), std::end(kTiffLengths), [&](const TiffLength& one) {
        return one.format == format && one.compression == compression && (!one.version || one.version == version);
    });
    return found == std::end(kTiffLengths) ? nullptr : found;
}

// An entry as it lies in the file. A value of up to 4 bytes stands in the entry itself, and in
// little endian a SHORT may be written there as 32 bits; for longer ones it holds their offset.
struct TiffEntry {
    uint16_t tag;
    uint16_t type;
    uint32_t count;
    uint32_t value;
};
static_assert(sizeof(TiffEntry) == 12);

// Copies the bytes as they lie in memory, so T has to be plain data without pointers or padding.
template <class T>
void TiffAppend(std::string& bytes, const T& value)
{
    bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
}

}  // namespace

// The profile's length is 0 when the report names one that isn't embedded.
EOSSTS COsImageImpl::GetTiffHeaderSize(uint32_t profile, bool named)
{
    if (m_eosimageformat < OS_IMAGEFORMAT_BW || m_eosimageformat > OS_IMAGEFORMAT_RGB24) {
        OsLogSerious("unrecognized m_eosimageformat...");
        return OS_STS_FAIL;
    }
    // Any version but 6 counts as 7. FillInTiffHeader does the same and must go on doing so, or
    // the length would belong to another set of entries.
    const TiffLength* const length = TiffFindLength(m_eosimageformat, m_eosimagecompression, tiffversion == 6 ? 6 : 7);
    if (!length) {
        OsLogSerious("Unrecognized pod.m_eosimagecompression...%d", m_eosimagecompression);
        return OS_STS_FAIL;
    }
    // The profile lengths hold at least 3 bytes extra, so rounding down can't cut the profile:
    // gray with one of 1001 bytes needs 210 + 1001 = 1211 and gets 1214 & ~3 = 1212. Bilevel
    // images have no such length and take the plain one.
    if (named && length->profile)
        m_image.header = (profile + (*m_datetime ? length->profiledate : length->profile)) & ~3u;
    else
        m_image.header = *m_datetime ? length->date : length->plain;
    return OS_STS_SUCCESS;
}

// The buffer must hold m_image.header bytes, as GetTiffHeaderSize set them for the same date and
// profile.
EOSSTS COsImageImpl::FillInTiffHeader(uint8_t* header, const uint8_t* profile, uint32_t profilelength, const TiffPage& page)
{
    const int version = tiffversion == 6 ? 6 : 7;
    if (!TiffFindLength(m_eosimageformat, m_eosimagecompression, version)) {
        OsLogSerious("Unrecognized pod.m_eosimagecompression...%d", m_eosimagecompression);
        return OS_STS_FAIL;
    }
    const bool bw = m_eosimageformat == OS_IMAGEFORMAT_BW;
    const bool colour = m_eosimageformat == OS_IMAGEFORMAT_RGB24;
    const bool group4 = m_eosimagecompression == OS_IMAGECOMPRESSION_GROUP4;
    const bool jpeg = m_eosimagecompression == OS_IMAGECOMPRESSION_JPEG;

    // The values that don't fit into their entries, one behind the other.
    std::string values;
    // Returns the place among the values, which becomes a file offset only once the number of
    // entries is known. For JPEG colour the bits lie at 0, the resolutions at 6 and 14 and the
    // reference at 22.
    const auto put = [&values](const auto& value) {
        const uint32_t at = static_cast<uint32_t>(values.size());
        TiffAppend(values, value);
        return at;
    };
    constexpr uint16_t kBits[] = {8, 8, 8};
    constexpr uint32_t kReferenceBlackWhite[] = {15, 235, 128, 240, 128, 240};
    const uint32_t resolution[] = {m_image.resolution, 1};
    const uint32_t bits = colour ? put(kBits) : 0;
    const uint32_t xresolution = put(resolution);
    const uint32_t yresolution = put(resolution);
    const uint32_t reference = colour && jpeg ? put(kReferenceBlackWhite) : 0;
    const uint32_t date = static_cast<uint32_t>(values.size());
    // The extra byte is the terminating zero, which TIFF counts as part of the text.
    if (*m_datetime)
        values.append(m_datetime, kTiffDateLength + 1);
    const uint32_t profileat = static_cast<uint32_t>(values.size());
    // The bilevel header lengths have no room for a profile, so this drops its bytes and, further
    // down, its entry.
    if (bw)
        profilelength = 0;
    values.append(reinterpret_cast<const char*>(profile), profilelength);

    // Entries in the order of their tags. Those marked stored hold a place among the values.
    struct Row {
        // Rows that aren't present are left out of both the count and the output; the two must
        // agree.
        bool present;
        bool stored;
        TiffEntry entry;
    };
    // In TIFF 1 is uncompressed, 4 is Group 4, 6 the older and 7 the newer way to hold JPEG.
    const uint32_t compression = group4 ? 4 : jpeg ? version : 1;
    // 0 means that white is zero, 1 that black is zero, 2 is RGB and 6 is YCbCr.
    const uint32_t photometric = colour ? (jpeg ? 6 : 2) : bw && group4 ? 0 : 1;
    // Two SHORTs in one value: the columns in the lower half, which comes first in the file, the
    // rows in the upper.
    const uint32_t subsampling = colour ? m_subsampling : 0x00010001;
    // Offsets count from the start of the file, so a later page has to add its own position.
    const uint32_t strip = m_image.position + m_image.header;
    // clang-format off
    const Row rows[] = {
        {true, false, {254, TIFF_LONG, 1, page.multipage ? 2u : 0u}},         // NewSubfileType
        {true, false, {255, TIFF_SHORT, 1, 1}},                               // SubfileType
        {true, false, {256, TIFF_LONG, 1, m_image.width}},                    // ImageWidth
        {true, false, {257, TIFF_LONG, 1, m_image.height}},                   // ImageLength
        {true, colour, {258, TIFF_SHORT, colour ? 3u : 1u, colour ? bits : bw ? 1u : 8u}},  // BitsPerSample
        {true, false, {259, TIFF_SHORT, 1, compression}},                     // Compression
        {true, false, {262, TIFF_SHORT, 1, photometric}},                     // PhotometricInterpretation
        {bw, false, {266, TIFF_SHORT, 1, 1}},                                 // FillOrder
        {true, false, {273, TIFF_LONG, 1, strip}},                            // StripOffsets
        {true, false, {277, TIFF_SHORT, 1, colour ? 3u : 1u}},                // SamplesPerPixel
        {true, false, {278, TIFF_LONG, 1, m_image.height}},                   // RowsPerStrip
        {true, false, {279, TIFF_LONG, 1, m_image.size}},                     // StripByteCounts
        {true, true, {282, TIFF_RATIONAL, 1, xresolution}},                   // XResolution
        {true, true, {283, TIFF_RATIONAL, 1, yresolution}},                   // YResolution
        {bw && !group4, false, {292, TIFF_LONG, 1, 0}},                       // T4Options
        {bw && group4, false, {293, TIFF_LONG, 1, 0}},                        // T6Options
        {true, false, {296, TIFF_SHORT, 1, 2}},                               // ResolutionUnit: inch
        {*m_datetime != 0, true, {306, TIFF_ASCII, kTiffDateLength + 1, date}},  // DateTime
        {jpeg && version == 6, false, {512, TIFF_SHORT, 1, 1}},               // JPEGProc
        {jpeg, false, {530, TIFF_SHORT, 2, subsampling}},                     // YCbCrSubSampling
        {jpeg && colour, true, {532, TIFF_LONG, 6, reference}},               // ReferenceBlackWhite
        {profilelength != 0, true, {34675, TIFF_UNDEFINED, profilelength, profileat}},  // ICC profile
    };
    // clang-format on

    std::string bytes;
    // Only a page at the start of the file gets the file header. The length is given because the
    // text contains zeros.
    if (!page.start)
        bytes.append("II*\0\x08\0\0\0", kTiffFileHeader);
    const uint16_t count =
        static_cast<uint16_t>(std::count_if(std::begin(rows), std::end(rows), [](const Row& row) { return row.present; }));
    // The file offset of the first value. For a single JPEG colour page of version 7 without date
    // or profile it is 8 + 2 + 16 * 12 + 4 = 206, so XResolution lies at 206 + 6 = 212.
    const uint32_t valuesat =
        static_cast<uint32_t>(page.start + bytes.size() + sizeof count + count * sizeof(TiffEntry) + sizeof page.next);
    TiffAppend(bytes, count);
    for (const Row& row : rows) {
        TiffEntry entry = row.entry;
        if (row.stored)
            entry.value += valuesat;
        if (row.present)
            TiffAppend(bytes, entry);
    }
    // The offset of the next page's directory; 0 ends the chain.
    TiffAppend(bytes, page.next);
    bytes += values;
    // The image data is expected right behind m_image.header bytes, so spare ones are filled with
    // zeros.
    bytes.resize(m_image.header);
    memcpy(header, bytes.data(), bytes.size());
    return OS_STS_SUCCESS;
}

// How a JPEG stream stores its colours: columns and rows for each sample of them. Half of both, unless the stream says
// something else.
void COsImageImpl::LookUpSubsampling(OsImageView& data, uint64_t dataoffset)
{
    constexpr uint64_t kFrameBytes = 12;  // of a frame's marker, as far as it is looked at
    m_subsampling = 0x00020002;
    if (m_eosimageformat != OS_IMAGEFORMAT_RGB24 || m_eosimagecompression != OS_IMAGECOMPRESSION_JPEG)
        return;
    // Reads from the opened file if there is one, else from memory. A null ends the walk and
    // leaves the default of 2 by 2.
    const auto look = [&](uint64_t at) -> const uint8_t* {
        if (data)
            return data.Move(dataoffset + at, kFrameBytes);
        return at + kFrameBytes <= memorydata.size() ? memorydata.data() + at : nullptr;
    };
    // The first 2 bytes only mark the start of the stream; the segments follow them.
    const uint8_t* marker = look(2);
    for (uint64_t at = 2; marker && marker[0] == 0xFF; marker = look(at)) {
        // In a frame's segment byte 11 holds the sampling factors of the first component. 0x21
        // means 2 columns and 1 row and is kept as 0x00010002. In other segments the byte means
        // something else, so it counts only together with the marker below.
        const uint32_t columns = marker[11] >> 4;
        const uint32_t rows = marker[11] & 15;
        if (marker[1] >= 0xC0 && marker[1] <= 0xC2 && columns && rows) {
            m_subsampling = rows << 16 | columns;
            return;
        }
        // A segment's length is big endian and includes its own 2 bytes but not the 2 of the
        // marker: from 2, a length of 16 leads to 20. Each step moves on by at least 2, so the
        // walk can't stand still.
        at += 2 + (uint64_t{marker[2]} << 8 | marker[3]);
    }
}

// The report's date, else the current one.
void COsImageImpl::SetTiffDate()
{
    if (!*m_datetime) {
        OsTimeRecord now{};
        // Any number but zero chooses local time; base 0 also takes it in hex or octal.
        if (strtol(OsCfgSetting(OS_CFGTAG_FORCETIFFDATETIMEZONE), nullptr, 0))
            COsTime::GetLocalTime(&now);
        else
            COsTime::GetSystemTime(&now);
        COsString::SStrPrintf(m_datetime, sizeof m_datetime, "%04d:%02d:%02d %02d:%02d:%02d", now.year, now.month, now.day,
                              now.hour, now.minute, now.second);
    }
    // The entry has a fixed length, so a date of any other can't be used. Once it is empty, the
    // undated header length is chosen and the entry is left out.
    if (strlen(m_datetime) != kTiffDateLength) {
        OsLogError("badly constructed datetime string...");
        m_datetime[0] = 0;
    }
}

EOSSTS COsImageImpl::CreateTiff(const char* name, const OsImageTarget& target, bool iccprofile, bool datetime,
                                uint64_t dataoffset, bool headeronly)
{
    if (!IsComplete(!headeronly) || !IsTarget(target))
        return OS_STS_FAIL;

    OsImageView profile;
    const bool named = *m_profilename != 0;
    // Without iccprofile a named profile stays closed and has length 0. No entry is written for
    // it, but its name still counts in the choice of the header length.
    if (iccprofile && named && !profile.Open(m_profilename, 0)) {
        OsLogSerious("icc profile not found...<%s>", m_profilename);
        return OS_STS_FAIL;
    }
    // Has to be settled before GetTiffHeaderSize, which chooses by whether there is a date.
    if (datetime)
        SetTiffDate();
    else
        m_datetime[0] = 0;
    const uint32_t profilelength = static_cast<uint32_t>(profile.Length());
    if (GetTiffHeaderSize(profilelength, named) != OS_STS_SUCCESS) {
        OsLogSerious("GetTiffHeaderSize failed...");
        return OS_STS_FAIL;
    }
    OsLogDebug("COsImageImpl::CreateTiff - osmemsettingsIccProfile %u", profilelength);
    // Taken before the header may shrink below, so the file keeps the larger size: for gray the
    // header goes from 213 & ~3 = 212 to 198, and 14 bytes remain behind the data.
    const uint64_t length = uint64_t{m_image.header} + (headeronly ? 0 : m_image.size);
    // A profile that is only named leaves its room behind the data of these.
    if (named && !profile && !*m_datetime && m_eosimagecompression == OS_IMAGECOMPRESSION_NONE)
        GetTiffHeaderSize(0, false);

    OsImageView data;
    if (!headeronly && !data.Open(m_dataname, COsMem::GetPageSize())) {
        OsLogSerious("OsMemSharedAlloc failed...");
        return OS_STS_FAIL;
    }
    OsPtr<uint8_t> header(OsAlloc(m_image.header));
    if (!header)
        return OS_STS_FAIL;
    // Here the data serves only to look up the subsampling, so it is no error if it can't be
    // opened.
    if (headeronly && *m_dataname)
        data.Open(m_dataname, COsMem::GetPageSize());
    LookUpSubsampling(data, dataoffset);
    if (FillInTiffHeader(header.get(), profile.Data(), profilelength, {}) != OS_STS_SUCCESS) {
        OsLogSerious("FillInTiffHeader failed...");
        return OS_STS_FAIL;
    }

    OsLogDebug("COsImageImpl::CreateTiff - OsMemSharedAllocAndFlags %u + %u = %llu", m_image.header, m_image.size,
               static_cast<unsigned long long>(length));
    OsImageOutput output;
    if (output.Create(name, length, target) != OS_STS_SUCCESS)
        return OS_STS_FAIL;
    if (output.Write(header.get(), m_image.header) != OS_STS_SUCCESS) {
        OsLogSerious("Write header failed...");
        return OS_STS_FAIL;
    }
    if (!headeronly) {
        // A mapped file is complete, with zeros for what the data block lacks.
        const uint64_t there = data.Length() - std::min(dataoffset, data.Length());
        const uint64_t copied = target.direct ? m_image.size : std::min<uint64_t>(there, m_image.size);
        if (const EOSSTS status = output.Copy(data, dataoffset, copied, m_chunk, "COsImageImpl::CreateTiff");
            status != OS_STS_SUCCESS)
            return status;
    }
    // Comes before the view is handed on, so that a file that couldn't be finished isn't marked as
    // kept.
    if (const EOSSTS status = output.Close(); status != OS_STS_SUCCESS)
        return status;
    if (target.keepmapped) {
        m_kept = std::move(output.View());
        m_outputkept = true;
    }
    return OS_STS_SUCCESS;
}

// Adds one page for each call, and the pages have to come in order, since each later one is put at
// the end of the file as it is then. They carry neither date nor profile.
EOSSTS COsImageImpl::CreateTiffMultiPage(const char* name, EOSIMAGEMULTIPAGE multipage, const OsImageTarget& target)
{
    if (!IsComplete(true))
        return OS_STS_FAIL;
    m_datetime[0] = 0;
    if (GetTiffHeaderSize(0, false) != OS_STS_SUCCESS)
        return OS_STS_FAIL;
    OsImageView data;
    if (!data.Open(m_dataname, COsMem::GetPageSize())) {
        OsLogSerious("OsMemSharedAlloc failed...");
        return OS_STS_FAIL;
    }
    if (multipage < OS_IMAGEMULTIPAGE_FIRST || multipage > OS_IMAGEMULTIPAGE_LAST) {
        OsLogSerious("Unrecognized a_eosimagemultipage...%d", multipage);
        return OS_STS_FAIL;
    }

    TiffPage page;
    page.multipage = true;
    const bool first = multipage == OS_IMAGEMULTIPAGE_FIRST;
    if (!first) {
        // The former page ends the file and says that this one follows there.
        OsFileInfo info;
        if (COsFile::GetFileInfo(name, &info) != OS_STS_SUCCESS || info.u64Size <= kTiffFileHeader ||
            info.u64Size > UINT32_MAX) {
            OsLogSerious("OsMemSharedAlloc failed...<%s>", name);
            return OS_STS_FAIL;
        }
        page.start = static_cast<uint32_t>(info.u64Size);
        // FillInTiffHeader adds this to the strip's offset.
        m_image.position = page.start;
        // Later pages have no file header, so a bilevel one takes 214 bytes instead of 222.
        m_image.header -= kTiffFileHeader;
    }
    // Summed in 64 bits, so that passing the range of TIFF's 32-bit offsets is noticed before the
    // output is opened.
    const uint64_t end = uint64_t{page.start} + m_image.header + m_image.size;
    if (end > UINT32_MAX) {
        OsLogError("a TIFF file can't have more than 4 GiB...<%s>", name);
        return OS_STS_FAIL;
    }
    // Points to where the next page will begin. A bilevel first page with 5000 bytes of data ends
    // at 222 + 5000 = 5222; the second begins there and has its data at 5222 + 214 = 5436. Only
    // the last page writes 0, so a chain isn't closed without one.
    page.next = multipage == OS_IMAGEMULTIPAGE_LAST ? 0 : static_cast<uint32_t>(end);

    LookUpSubsampling(data, 0);
    OsPtr<uint8_t> header(OsAlloc(m_image.header));
    if (!header || FillInTiffHeader(header.get(), nullptr, 0, page) != OS_STS_SUCCESS)
        return OS_STS_FAIL;
    OsImageOutput output;
    const EOSSTS opened =
        first ? output.Create(name, end, {target.temporary, target.keepmapped, false}) : output.Continue(name, page.start);
    // A view kept from earlier output is given up here even if opening failed.
    m_kept.Release();
    m_outputkept = false;
    if (opened != OS_STS_SUCCESS) {
        OsLogSerious("OsMemSharedAlloc failed...<%s>", name);
        return OS_STS_FAIL;
    }
    EOSSTS status = output.Write(header.get(), m_image.header);
    if (status != OS_STS_SUCCESS)
        OsLogSerious("Write header failed...");
    else
        status = output.Copy(data, 0, m_image.size, m_chunk);
    if (status != OS_STS_SUCCESS) {
        output.Close(page.start);  // the pages before it stay good, and can be followed
        return status;
    }
    output.Close();

    m_image.fileend = static_cast<uint32_t>(end);
    if (!target.keepmapped)
        return OS_STS_SUCCESS;
    // The view of a first page is taken over from the output; for a later page the file is opened
    // again by its name.
    m_kept = std::move(output.View());
    if (!first && !m_kept.Open(name, COsMem::GetPageSize(), true)) {
        OsLogSerious("OsMemSharedAlloc failed...<%s>", name);
        return OS_STS_FAIL;
    }
    m_outputkept = true;
    return OS_STS_SUCCESS;
}
