// Recognizes TIFF, JFIF, PDF/raster and BMP files by their first bytes and fills m_image, the
// format and the compression from what they contain. Open maps the file through m_kept, picks the
// parser from a table, checks the outcome and has the report made. The binary parsers read through
// ReadBytes, which notes a read past the mapped part, so one test covers the reads before it. The
// PDF parser takes its values from the metadata at the end of the file instead. Raw files and
// memory files are taken whole, without parsing or a report.
#define OS_UNIT "os_cosimage"
// Opens image files and describes them from their headers. Positions come from the file: none is used unchecked.

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/image/os_cosimageimpl.h"
#include "os/xml/os_cosjson.h"

namespace {

// Used for the first view of a file and also for the length of the tail searched in a PDF.
constexpr uint64_t kReadBegin = 4096;

// The first bytes of a file. What lies behind them reads as zero and is remembered.
class ReadBytes {
public:
    ReadBytes(const uint8_t* data, uint64_t length) : m_data(data), m_length(length) {}

    // The lowest byte comes first: 2C 01 00 00 gives 300.
    uint32_t Little32(uint64_t at) { return Get(at) | Get(at + 1) << 8 | Get(at + 2) << 16 | Get(at + 3) << 24; }
    uint32_t Big16(uint64_t at) { return Get(at) << 8 | Get(at + 1); }
    uint32_t Get(uint64_t at)
    {
        if (at < m_length)
            return m_data[at];
        // The flag isn't set back, so a parser may read a whole group of fields and ask IsComplete
        // once before it trusts them.
        m_complete = false;
        return 0;
    }
    bool IsComplete() const { return m_complete; }

private:
    // Borrowed from the view, so the reader must not be used after the view has moved.
    const uint8_t* m_data;
    uint64_t m_length;
    bool m_complete = true;
};

// Resolutions are whole dots per inch; bitmaps count per metre.
uint32_t ReadResolutionFromMetre(uint32_t permetre)
{
    // Adding a half rounds to the nearest number: 11811 per metre is 299.999 and gives 300.
    const uint32_t resolution = static_cast<uint32_t>(permetre / 39.3701 + 0.5);
    // Values up to 19 per metre round to 0, as does a header that states none. They become 100,
    // because Open refuses a resolution of 0.
    return resolution ? resolution : 100;
}

bool ReadIsWhole(uint64_t header, uint64_t size, uint64_t filelength)
{
    // The sum is made in 64 bits, so two large 32-bit values can't wrap and pass. Bytes behind the
    // image are allowed: 54 + 1000 fits a file of 1054 or more.
    if (header + size > filelength)
        OsLogError("the file is shorter than its header says...%llu", static_cast<unsigned long long>(filelength));
    return header + size <= filelength;
}

bool ReadFormatFromColours(uint32_t colours, EOSIMAGEFORMAT& format)
{
    format = colours == 2     ? OS_IMAGEFORMAT_BW
             : colours == 256 ? OS_IMAGEFORMAT_GRAY8
             : colours == 0   ? OS_IMAGEFORMAT_RGB24
                              : OS_IMAGEFORMAT_UNDEFINED;
    if (format == OS_IMAGEFORMAT_UNDEFINED)
        OsLogSerious("unrecognized colors-used...%u", colours);
    return format != OS_IMAGEFORMAT_UNDEFINED;
}

}  // namespace

EOSSTS COsImageImpl::Open(const char* name, char* report, size_t size, EOSIMAGEFILEFORMAT* format, bool memfile)
{
    if (!name) {
        OsLogSerious("a_szFilename is null...");
        return OS_STS_FAIL;
    }
    if (!memfile && !report) {
        OsLogSerious("a_szReportImage is null...");
        return OS_STS_FAIL;
    }
    if (!memfile && !size) {
        OsLogSerious("a_sizetReportImage is zero...");
        return OS_STS_FAIL;
    }
    // The old description goes before the new file is touched, so a failed Open doesn't leave that
    // of the former image.
    m_image = {};
    m_outputkept = false;
    fileformat = OS_IMAGEFILEFORMAT_UNDEFINED;
    if (!COsString::SStrCpy(m_outputname, sizeof m_outputname, name) || !m_kept.Open(name, kReadBegin)) {
        OsLogError("Unable to open file...<%s>", name);
        return OS_STS_FAIL;
    }

    // Raw files can't be recognized, so the caller has to ask for them in *format; otherwise that
    // is merely an output. Here the whole file counts as image data, and width, height and
    // resolution stay 0.
    if (memfile || (format && *format == OS_IMAGEFILEFORMAT_RAW)) {
        fileformat = memfile ? OS_IMAGEFILEFORMAT_MEMFILE : OS_IMAGEFILEFORMAT_RAW;
        if (format)
            *format = fileformat;
        m_image.size = static_cast<uint32_t>(m_kept.Length());
        return OS_STS_SUCCESS;
    }

    // Open compares at most four bytes, so a longer beginning would not match. The first entry
    // that fits is taken.
    static constexpr struct {
        std::string_view begin;
        EOSIMAGEFILEFORMAT format;
        EOSSTS (COsImageImpl::*parse)();
        const char* parsename;
    } kKinds[] = {
        {"II", OS_IMAGEFILEFORMAT_TIFF, &COsImageImpl::ParseTiffHeader, "ParseTiffHeader"},
        {"\xFF\xD8\xFF\xE0", OS_IMAGEFILEFORMAT_JFIF, &COsImageImpl::ParseJfifHeader, "ParseJfifHeader"},
        {"%PDF", OS_IMAGEFILEFORMAT_PDFRASTER, &COsImageImpl::ParsePdfrasterHeader, "ParsePdfrasterHeader"},
        {"BM", OS_IMAGEFILEFORMAT_BMP, &COsImageImpl::ParseBmpHeader, "ParseBmpHeader"},
    };
    // A file shorter than four bytes gives a shorter text, which is then compared without reading
    // past its end.
    const std::string_view begin(reinterpret_cast<const char*>(m_kept.Data()), std::min<uint64_t>(m_kept.Length(), 4));
    const auto kind =
        std::find_if(std::begin(kKinds), std::end(kKinds), [&](const auto& one) { return begin.starts_with(one.begin); });
    const bool known = kind != std::end(kKinds);
    if (format)
        *format = known ? kind->format : OS_IMAGEFILEFORMAT_UNDEFINED;
    if (!known) {
        OsLogError("We can't auto-identify this image...");
        m_kept.Release();
        return OS_STS_FAIL;
    }
    if ((this->*kind->parse)() != OS_STS_SUCCESS) {
        OsLogSerious("%s failed...", kind->parsename);
        return OS_STS_FAIL;
    }
    // Set after the parser has succeeded, so fileformat stays undefined for a file that couldn't
    // be described.
    fileformat = kind->format;

    uint64_t count = 0;
    // A parser may have moved the view, as the one for PDF does to reach the tail; this brings it
    // back to the beginning.
    m_kept.Begin(kReadBegin, count);
    // Catches what a parser lets through, such as a JFIF density of 0 or a PDF without a
    // resolution in its metadata.
    if (!m_image.resolution || !m_eosimageformat || !m_eosimagecompression) {
        OsLogError("unrecognized m_eosimageformat...");
        m_kept.Release();
        return OS_STS_FAIL;
    }
    return MakeReportImage(name, report, size);
}

// Only the layout that this system writes: the entries stand at fixed positions.
EOSSTS COsImageImpl::ParseTiffHeader()
{
    uint64_t length = 0;
    const uint8_t* const data = m_kept.Begin(2048, length);
    if (!data) {
        OsLogSerious("OsMemSharedRemap failed...");
        return OS_STS_FAIL;
    }
    ReadBytes bytes(data, length);
    // With the directory at 8, its entries of 12 bytes begin at 10. The fifth starts at 58, so its
    // count is at 62 and its value at 66. With more than one sample the value is a position and
    // not a depth, which is why bits is tested for one sample alone.
    const uint32_t samples = bytes.Little32(62);
    const uint32_t bits = bytes.Little32(66);
    const uint32_t compression = bytes.Little32(78);
    if (samples == 1 && bits != 1 && bits != 8) {
        OsLogSerious("unrecognized tiff header bitdepth...%u", bits);
        return OS_STS_FAIL;
    }
    const bool bw = samples == 1 && bits == 1;
    m_eosimageformat = samples != 1 ? OS_IMAGEFORMAT_RGB24 : bw ? OS_IMAGEFORMAT_BW : OS_IMAGEFORMAT_GRAY8;
    if (compression == 1) {
        m_eosimagecompression = OS_IMAGECOMPRESSION_NONE;
    } else if (bw && compression == 4) {
        m_eosimagecompression = OS_IMAGECOMPRESSION_GROUP4;
    } else if (!bw && (compression == 6 || compression == 7)) {
        // TIFF has two codes for JPEG, the old 6 and the newer 7.
        m_eosimagecompression = OS_IMAGECOMPRESSION_JPEG;
    } else {
        OsLogSerious("unrecognized colors-used...%u", compression);
        return OS_STS_FAIL;
    }

    // An entry takes 12 bytes, so in a black and white file the later fields move from 102, 138
    // and 150 to 114, 150 and 162.
    const uint32_t shift = bw ? 12 : 0;  // one entry more in front
    m_image.width = bytes.Little32(42);
    m_image.height = bytes.Little32(54);
    m_image.header = bytes.Little32(102 + shift);
    m_image.size = bytes.Little32(138 + shift);
    // The entry holds the position of a fraction, hence the double read; the numerator is taken as
    // the resolution. A position outside the mapped part makes IsComplete false below.
    m_image.resolution = bytes.Little32(bytes.Little32(150 + shift));
    m_image.fileend = m_image.header + m_image.size;
    return bytes.IsComplete() && ReadIsWhole(m_image.header, m_image.size, m_kept.Length()) ? OS_STS_SUCCESS : OS_STS_FAIL;
}

EOSSTS COsImageImpl::ParseJfifHeader()
{
    uint64_t length = 0;
    // The frame header has to lie within this first part, as the search below goes no further.
    const uint8_t* const data = m_kept.Begin(16392, length);
    if (!data) {
        OsLogSerious("OsMemSharedRemap failed...");
        return OS_STS_FAIL;
    }
    m_image.header = 0;
    m_image.size = m_image.fileend = static_cast<uint32_t>(m_kept.Length());
    m_eosimagecompression = OS_IMAGECOMPRESSION_JPEG;

    ReadBytes bytes(data, length);
    const uint32_t units = bytes.Get(13);
    const uint32_t density = bytes.Big16(14);
    switch (units) {
    case 0:  // only a ratio
        // Any value but 0 would do for the check in Open; 1 marks that the file names no real
        // resolution.
        m_image.resolution = 1;
        break;
    case 1: m_image.resolution = density; break;
    // Unit 2 counts per centimetre: 118 * 2.54 + 0.5 is 300.22 and gives 300.
    case 2: m_image.resolution = static_cast<uint32_t>(density * 2.54 + 0.5); break;
    default: OsLogSerious("unrecognized units...%u", units); return OS_STS_FAIL;
    }

    // The length at 4 counts itself, so this is the end of the first segment: a length of 16 gives
    // 20. Starting there keeps the search out of that segment.
    const uint64_t from = 4 + uint64_t{bytes.Big16(4)};
    const int64_t at = COsMem::Find(data, static_cast<int64_t>(from), static_cast<int64_t>(length), "\xFF\xC0", 2);
    if (at < 0) {
        OsLogError("failed to find SOF marker...");
        return OS_STS_FAIL;
    }
    // The position found counts from where the search began. With 138 found behind 20, the frame
    // stands at 158, its height at 163, its width at 165 and its components at 167.
    const uint64_t frame = from + static_cast<uint64_t>(at);
    const uint32_t components = bytes.Get(frame + 9);
    m_image.height = bytes.Big16(frame + 5);
    m_image.width = bytes.Big16(frame + 7);
    if (!bytes.IsComplete()) {
        OsLogError("failed to find SOF marker...");
        return OS_STS_FAIL;
    }
    if (components != 1 && components != 3) {
        OsLogError("unrecognized id...%u", components);
        return OS_STS_FAIL;
    }
    m_eosimageformat = components == 1 ? OS_IMAGEFORMAT_GRAY8 : OS_IMAGEFORMAT_RGB24;
    return OS_STS_SUCCESS;
}

namespace {

// A value of the page's metadata: an element of its own, or a member of the JSON document that the writer embeds.
class ReadMetadata {
public:
    explicit ReadMetadata(const char* tail) : m_elements(OsImageGetElement(tail, "twaindirect:twaindirect").value_or(""))
    {
        if (!m_elements.empty())
            return;
        const std::string base64 = OsImageGetElement(tail, "twaindirect:metadata").value_or("");
        // Decoded text is shorter than its base64 form, so this is enough, and the zeros it is
        // filled with end the text for Load.
        std::string text(base64.size() + 1, '\0');
        int length = 0;
        m_loaded = !base64.empty() &&
                   COsMem::ConvertFromBase64(text.data(), static_cast<int>(text.size()), &length, base64.data(),
                                             static_cast<int>(base64.size())) == OS_STS_SUCCESS &&
                   m_json.Load(text.c_str());
    }

    explicit operator bool() const { return m_loaded || !m_elements.empty(); }

    std::string Get(const char* element)  // with the type in front, as in "s:compression"
    {
        // XML elements carry the prefix in their names. For JSON the first two characters are
        // skipped, so a name passed in must begin with a letter and a colon.
        if (!m_elements.empty())
            return OsImageGetElement(m_elements.c_str(), element).value_or("");
        char value[512] = "";
        // The first place that has the value wins: "metadata.image.compression", then
        // "image.compression", then "compression".
        for (const char* const place : {"metadata.image.", "image.", ""})
            if (m_json.Get((std::string(place) + (element + 2)).c_str(), value, sizeof value))
                break;
        return value;
    }
    // Text without a number gives 0.
    uint32_t GetNumber(const char* element) { return static_cast<uint32_t>(strtoul(Get(element).c_str(), nullptr, 10)); }

private:
    std::string m_elements;
    COsJson m_json;
    bool m_loaded = false;
};

}  // namespace

EOSSTS COsImageImpl::ParsePdfrasterHeader()
{
    constexpr std::string_view kStream = "\r\nstream\r\n";
    constexpr std::string_view kEndStream = "\r\nendstream\r\n";
    uint64_t length = 0;
    const char* const data = reinterpret_cast<const char*>(m_kept.Begin(kReadBegin, length));
    if (!data) {
        OsLogError("OsMemSharedRemap failed...");
        return OS_STS_FAIL;
    }
    const std::string_view begin(data, length);
    // The search for the stream begins at the colour space, so a stream standing before the image
    // isn't taken for it.
    const size_t colours = begin.find("/ColorSpace");
    const size_t stream = colours == begin.npos ? begin.npos : begin.find(kStream, colours);
    if (stream == begin.npos) {
        OsLogError("Couldn't find the stream...");
        return OS_STS_FAIL;
    }
    // The header is everything before the first image byte: a marker of 10 bytes found at 700
    // gives 710.
    m_image.header = static_cast<uint32_t>(stream + kStream.size());

    // A file of 10000 bytes has its tail at 5904; one of 3000 bytes is its own tail, from 0.
    const uint64_t tailat = m_kept.Length() - std::min(m_kept.Length(), kReadBegin);
    const char* const end = reinterpret_cast<const char*>(m_kept.Move(tailat, m_kept.Length() - tailat));
    if (!end) {
        OsLogError("OsMemSharedRemap failed...");
        return OS_STS_FAIL;
    }
    // The copy ends in a zero, which the search for elements below relies on, and doesn't depend
    // on the view.
    const std::string tail(end, m_kept.Length() - tailat);
    const size_t endstream = tail.find(kEndStream);
    // An end before the beginning would make the size below wrap around to a huge number.
    if (endstream == tail.npos || tailat + endstream < m_image.header) {
        OsLogError("Couldn't find the stream...");
        return OS_STS_FAIL;
    }
    const size_t start = tail.find("<twaindirect:", endstream);
    if (start == tail.npos) {
        OsLogError("Couldn't find the metadata...");
        return OS_STS_FAIL;
    }
    ReadMetadata page(tail.c_str() + start);
    if (!page) {
        OsLogError("Grabbing the metadata failed...");
        return OS_STS_FAIL;
    }
    m_image.fileend = static_cast<uint32_t>(tailat + endstream);
    // With a header of 710, a tail at 5904 and the marker 1000 bytes into it, the image ends at
    // 6904 and has 6194 bytes.
    m_image.size = m_image.fileend - m_image.header;

    const std::string compression = page.Get("s:compression");
    m_eosimagecompression = compression == "none"     ? OS_IMAGECOMPRESSION_NONE
                            : compression == "group4" ? OS_IMAGECOMPRESSION_GROUP4
                            : compression == "jpeg"   ? OS_IMAGECOMPRESSION_JPEG
                                                      : OS_IMAGECOMPRESSION_UNDEFINED;
    const std::string format = page.Get("s:pixelFormat");
    m_eosimageformat = format == "bw1"     ? OS_IMAGEFORMAT_BW
                       : format == "gray8" ? OS_IMAGEFORMAT_GRAY8
                       : format == "rgb24" ? OS_IMAGEFORMAT_RGB24
                                           : OS_IMAGEFORMAT_UNDEFINED;
    if (!m_eosimagecompression || !m_eosimageformat) {
        OsLogError("unrecognized pixelFormat: <%s>", m_eosimagecompression ? format.c_str() : compression.c_str());
        return OS_STS_FAIL;
    }
    m_image.resolution = page.GetNumber("n:resolution");
    m_image.width = page.GetNumber("n:pixelWidth");
    m_image.height = page.GetNumber("n:pixelHeight");
    return OS_STS_SUCCESS;
}

EOSSTS COsImageImpl::ParseBmpHeader()
{
    uint64_t length = 0;
    const uint8_t* const data = m_kept.Begin(2048, length);
    if (!data) {
        OsLogSerious("OsMemSharedRemap failed...");
        return OS_STS_FAIL;
    }
    ReadBytes bytes(data, length);
    // The file header is optional for this parser; without it the other fields stand 14 bytes
    // earlier.
    const bool fileheader = bytes.Get(0) == 'B' && bytes.Get(1) == 'M';
    const uint32_t header = fileheader ? 14 : 0;
    const uint32_t colours = bytes.Little32(header + 32);
    if (!ReadFormatFromColours(colours, m_eosimageformat))
        return OS_STS_FAIL;
    m_eosimagecompression = OS_IMAGECOMPRESSION_NONE;
    // Without a file header the data follows the info header and its colours of 4 bytes each: 40 +
    // 4 * 256 gives 1064.
    m_image.header = fileheader ? bytes.Little32(10) : bytes.Little32(0) + 4 * colours;
    m_image.width = bytes.Little32(header + 4);
    m_image.height = bytes.Little32(header + 8);
    // A negative height marks rows that run from the top down. Read without a sign it is above
    // INT32_MAX.
    if (m_image.height > INT32_MAX) {
        OsLogError("a bitmap's rows must run from the bottom up...");
        return OS_STS_FAIL;
    }
    m_image.size = bytes.Little32(header + 20);
    m_image.resolution = ReadResolutionFromMetre(bytes.Little32(header + 24));
    m_image.fileend = m_image.header + m_image.size;
    return bytes.IsComplete() && ReadIsWhole(m_image.header, m_image.size, m_kept.Length()) ? OS_STS_SUCCESS : OS_STS_FAIL;
}
