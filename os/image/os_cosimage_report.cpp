// Turns the description of an image into a small tagged text and back. ParseReportImage looks
// elements up by name through OsImageGetElement and fills m_image and the members beside it;
// MakeReportImage writes a document from those members, while COsImage::CreateReportImage writes
// one from its arguments alone. Widths and heights stand in the text in 1/1200 inch, so going
// either way between them and pixels needs the resolution. Elements are found by tag, so their
// order is free, and the two writers do order them differently.
#define OS_UNIT "os_cosimage"
// The <reportimage> document that describes an image.

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/image/os_cosimageimpl.h"

namespace {

// Indexed with the enum's value, as are the formats below, so the words must stay in the enum's
// order. Place 0 has no word and must not reach a %s.
constexpr const char* kReportCompressions[] = {nullptr, "none", "group4", "jpeg"};  // EOSIMAGECOMPRESSION
constexpr const char* kReportFormats[] = {nullptr, "bw", "gray_8", "rgb_24"};       // EOSIMAGEFORMAT

// Reports measure in 1/1200 inch.
uint32_t ReportLength(uint32_t pixels, uint32_t resolution)
{
    // The product needs 64 bits, and the resolution must not be zero as it divides. The fraction
    // is dropped: 101 pixels at 96 dpi are 1262.5 units and become 1262.
    return static_cast<uint32_t>(uint64_t{pixels} * 1200 / resolution);
}

uint32_t ReportNumber(const std::string& text)
{
    // strtoul stops at the first character that can't belong to the number, so "200_dpi" gives
    // 200; text that doesn't begin with a number gives 0.
    return static_cast<uint32_t>(strtoul(text.c_str(), nullptr, 10));
}

EOSIMAGECOMPRESSION ReportCompression(const std::string& text)
{
    return text == "none"             ? OS_IMAGECOMPRESSION_NONE
           : text == "group4"         ? OS_IMAGECOMPRESSION_GROUP4
           : text.starts_with("jpeg") ? OS_IMAGECOMPRESSION_JPEG  // more may follow
                                      : OS_IMAGECOMPRESSION_UNDEFINED;
}

EOSIMAGEFORMAT ReportFormat(const std::string& text)
{
    return text == "bw"       ? OS_IMAGEFORMAT_BW
           : text == "gray_8" ? OS_IMAGEFORMAT_GRAY8
           : text == "rgb_24" ? OS_IMAGEFORMAT_RGB24
                              : OS_IMAGEFORMAT_UNDEFINED;
}

// For elements that must be there. The capacity counts a terminating zero, so a text of exactly
// that length is refused, not cut. On failure the text keeps what it held.
bool ReportRead(const char* report, const char* name, size_t capacity, std::string& text)
{
    const std::optional<std::string> found = OsImageGetElement(report, name);
    if (found && found->size() < capacity) {
        text = *found;
        return true;
    }
    if (!found)
        OsLogSerious("id not found...<%s> <%s>", name, report);
    OsLogSerious("Get %s failed...", name);
    return false;
}

}  // namespace

// Takes the first start tag that matches exactly, without attributes, and the first end tag in the
// document. nullopt means there is no start tag; a start tag without an end tag behind it gives an
// empty text, so the element still counts as present.
std::optional<std::string> OsImageGetElement(const char* document, const char* name)
{
    constexpr std::string_view kCdata = "<![CDATA[";
    constexpr size_t kCdataEnd = 3;
    const std::string_view text = document;
    const std::string start = "<" + std::string(name) + ">";
    const std::string end = "</" + std::string(name) + ">";
    size_t from = text.find(start);
    if (from == text.npos)
        return std::nullopt;
    from += start.size();
    const size_t to = text.find(end);
    if (to == text.npos || to < from)
        return "";
    std::string_view content = text.substr(from, to - from);
    if (content.starts_with(kCdata)) {
        content.remove_prefix(kCdata.size());
        // Cuts the closing brackets by their length, without comparing them. The minimum keeps the
        // cut within a content shorter than 3.
        content.remove_suffix(std::min(kCdataEnd, content.size()));
    }
    return std::string(content);
}

// Replaces what the object knew of its image. After a failure the members filled so far stay, so
// the caller has to go by the status.
EOSSTS COsImageImpl::ParseReportImage(const char* report, bool needsdata)
{
    m_image.width = m_image.height = m_image.size = m_image.resolution = 0;
    m_eosimagecompression = OS_IMAGECOMPRESSION_UNDEFINED;
    m_eosimageformat = OS_IMAGEFORMAT_UNDEFINED;
    // The profile and the date are optional, so without this those of a former report would live
    // on.
    m_dataname[0] = m_profilename[0] = m_datetime[0] = 0;

    std::string compression, data, format, width, height, size, resolution;
    constexpr size_t kWord = 64;
    if (!ReportRead(report, "compressionmode", kWord, compression))
        return OS_STS_FAIL;
    m_eosimagecompression = ReportCompression(compression);
    // A name that isn't needed may be absent, but one that is there still has to fit into
    // m_dataname.
    if (needsdata || OsImageGetElement(report, "imagefilename")) {
        if (!ReportRead(report, "imagefilename", sizeof m_dataname, data))
            return OS_STS_FAIL;
        COsString::SStrCpy(m_dataname, sizeof m_dataname, data.c_str());
    }
    if (!ReportRead(report, "imageformat", kWord, format) || !ReportRead(report, "imagewidth", kWord, width) ||
        !ReportRead(report, "imageheight", kWord, height) || !ReportRead(report, "imagesize", kWord, size) ||
        !ReportRead(report, "imageresolutionx", kWord, resolution))
        return OS_STS_FAIL;
    m_eosimageformat = ReportFormat(format);
    m_image.size = ReportNumber(size);
    // Has to be set before the lambda below runs, which converts lengths with it.
    m_image.resolution = ReportNumber(resolution);

    if (const std::optional<std::string> profile = OsImageGetElement(report, "iccprofilefilename"))
        COsString::SStrCpy(m_profilename, sizeof m_profilename, profile->c_str());
    if (const std::optional<std::string> date = OsImageGetElement(report, "imagedatetime"))
        COsString::SStrCpy(m_datetime, sizeof m_datetime, date->c_str());
    // Brings the date into TIFF's form: "YYYY-MM-DD hh:mm:ss.mmm" becomes "YYYY:MM:DD hh:mm:ss".
    // Place 7 lies within the text only if there are more than 7 characters.
    if (strlen(m_datetime) > 7) {
        m_datetime[4] = m_datetime[7] = ':';
        m_datetime[19] = 0;
    }

    // Where a pixel isn't a whole number of 1/1200 inches (96 dpi), the length was rounded down; one pixel less would
    // shear the image.
    const auto pixels = [this](const std::string& length) {
        // Adding the resolution less one undoes the rounding of ReportLength: 1262 units at 96 dpi
        // give (121152 + 95) / 1200 = 101, where plain division gives 100. The maximum keeps a
        // resolution of zero from wrapping; width and height are then 0.
        const uint64_t rounded = m_image.resolution < 1200 ? std::max(m_image.resolution, 1u) - 1 : 0;
        return static_cast<uint32_t>((uint64_t{ReportNumber(length)} * m_image.resolution + rounded) / 1200);
    };
    m_image.width = pixels(width);
    m_image.height = pixels(height);

    // The length of a row can be foretold only for uncompressed data, so the other compressions,
    // an undefined one included, skip the checks below.
    if (m_eosimagecompression != OS_IMAGECOMPRESSION_NONE)
        return OS_STS_SUCCESS;
    const uint64_t packed = GetPackedRowLength();
    if (m_eosimageformat == OS_IMAGEFORMAT_UNDEFINED) {
        OsLogSerious("unrecognized m_eosimageformat...%d", m_eosimageformat);
        return OS_STS_FAIL;
    }
    // A height of zero can't divide. A row length that doesn't match is logged, but the report
    // still counts as read.
    if (m_image.height) {
        const uint64_t stored = m_image.size / m_image.height;
        if (packed != stored && packed != (stored + 3) / 4 * 4)
            OsLogError("Error in report image...<%s>", report);
    }
    return OS_STS_SUCCESS;
}

// Compression and format must be known and the resolution not zero, as they serve as indexes and
// divisor. The caller gives the file name, m_dataname isn't used; CDATA lets the name hold
// characters such as & unescaped.
EOSSTS COsImageImpl::MakeReportImage(const char* name, char* report, size_t size) const
{
    const int length =
        COsString::SStrPrintf(report, size,
                              "\t<reportimage>\n"
                              "\t\t<compressionmode>%s</compressionmode>\n"
                              "\t\t<imagefilename><![CDATA[%s]]></imagefilename>\n"
                              "\t\t<imageformat>%s</imageformat>\n"
                              "\t\t<imagewidth>%u</imagewidth>\n"
                              "\t\t<imageheight>%u</imageheight>\n"
                              "\t\t<imagesize>%u</imagesize>\n"
                              "\t\t<imageresolutionx>%u_dpi</imageresolutionx>\n"
                              "\t</reportimage>",
                              kReportCompressions[m_eosimagecompression], name, kReportFormats[m_eosimageformat],
                              ReportLength(m_image.width, m_image.resolution),
                              ReportLength(m_image.height, m_image.resolution), m_image.size, m_image.resolution);
    return length < 0 ? OS_STS_FAIL : OS_STS_SUCCESS;
}

// Bytes in a row without padding, 0 for an unknown format. Bilevel rows round up to whole bytes:
// 1701 pixels take 213.
uint64_t COsImageImpl::GetPackedRowLength() const
{
    switch (m_eosimageformat) {
    case OS_IMAGEFORMAT_BW: return (uint64_t{m_image.width} + 7) / 8;
    case OS_IMAGEFORMAT_GRAY8: return m_image.width;
    case OS_IMAGEFORMAT_RGB24: return uint64_t{m_image.width} * 3;
    default: return 0;
    }
}

// With a_bPixels the width and height are pixels and get converted; without it they are taken as
// 1/1200 inch already. A format left undefined is derived from the bits and samples, but an
// undefined compression is refused.
EOSSTS COsImage::CreateReportImage(char* a_szReportImage, size_t a_sizetReportImage, const char* a_szImageFilename,
                                   uint32_t a_u32ImageSize, uint32_t a_u32Width, uint32_t a_u32Height,
                                   uint32_t a_u32Resolution, EOSIMAGEFORMAT a_eosimageformat, int a_iBitsPerSample,
                                   int a_iSamplesPerPixel, EOSIMAGECOMPRESSION a_eosimagecompression, bool a_bPixels)
{
    if (a_bPixels) {
        if (!a_u32Resolution) {
            OsLogSerious("a_u32Resolution is zero...");
            return OS_STS_FAIL;
        }
        a_u32Width = ReportLength(a_u32Width, a_u32Resolution);
        a_u32Height = ReportLength(a_u32Height, a_u32Resolution);
    }

    // This check and the one of the format have to come before the printing, where both values
    // index the word tables.
    if (a_eosimagecompression < OS_IMAGECOMPRESSION_NONE || a_eosimagecompression > OS_IMAGECOMPRESSION_JPEG) {
        OsLogSerious("unsupported compression <%d>", a_eosimagecompression);
        return OS_STS_FAIL;
    }

    if (a_eosimageformat == OS_IMAGEFORMAT_UNDEFINED) {
        if (a_iBitsPerSample == 1 && a_iSamplesPerPixel == 1)
            a_eosimageformat = OS_IMAGEFORMAT_BW;
        else if (a_iBitsPerSample == 8 && a_iSamplesPerPixel == 1)
            a_eosimageformat = OS_IMAGEFORMAT_GRAY8;
        else if (a_iBitsPerSample == 8 && a_iSamplesPerPixel == 3)
            a_eosimageformat = OS_IMAGEFORMAT_RGB24;
        else {
            OsLogSerious("unsupported BitsPerSample <%d> or SamplesPerPixel <%d>", a_iBitsPerSample, a_iSamplesPerPixel);
            return OS_STS_FAIL;
        }
    }
    if (a_eosimageformat < OS_IMAGEFORMAT_BW || a_eosimageformat > OS_IMAGEFORMAT_RGB24) {
        OsLogSerious("unsupported image format <%d>", a_eosimageformat);
        return OS_STS_FAIL;
    }

    // Stays empty without a file name, so that the whole element is left out of the report.
    char name[600] = "";
    if (a_szImageFilename && *a_szImageFilename &&
        COsString::SStrPrintf(name, sizeof name, "\t\t<imagefilename><![CDATA[%s]]></imagefilename>\n", a_szImageFilename) <
            0)
        return OS_STS_FAIL;
    const int length = COsString::SStrPrintf(a_szReportImage, a_sizetReportImage,
                                             "\t<reportimage>\n%s"
                                             "\t\t<imageformat>%s</imageformat>\n"
                                             "\t\t<imagewidth>%u</imagewidth>\n"
                                             "\t\t<imageheight>%u</imageheight>\n"
                                             "\t\t<imagesize>%u</imagesize>\n"
                                             "\t\t<imageresolutionx>%u_dpi</imageresolutionx>\n"
                                             "\t\t<compressionmode>%s</compressionmode>\n"
                                             "\t</reportimage>",
                                             name, kReportFormats[a_eosimageformat], a_u32Width, a_u32Height, a_u32ImageSize,
                                             a_u32Resolution, kReportCompressions[a_eosimagecompression]);
    return length < 0 ? OS_STS_FAIL : OS_STS_SUCCESS;
}
