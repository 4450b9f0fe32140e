/*
 * Checks COsImage's TIFF writing, both byte by byte and by decoding finished files again. Create
 * builds a file from a textual report that names a data file, Expected spells out the header it
 * should have, and Get32 picks single fields out of what Read returns. The offsets rest on one
 * layout: 8 bytes of file header, a 2-byte entry count, 12 bytes for each entry, a 4-byte link to
 * the next page, then the values too long for an entry, then the image data. Other tests call
 * static functions that fill a caller's buffer or turn a data file into a TIFF in place.
 */
#include <cstring>
#include <vector>

#include "os/config/os_coscfg.h"
#include "os/files/os_cosfile.h"
#include "tests/image/image_fixture.h"

namespace {

// Reads four bytes in the host's byte order, which matches the "II" files only on a little-endian
// machine. The copy through memcpy allows odd offsets such as 42 or 102, where a cast pointer
// would be misaligned. The caller must make sure that at + 4 lies within the string, since nothing
// here checks it.
uint32_t Get32(const std::string& bytes, size_t at)
{
    uint32_t value = 0;
    memcpy(&value, bytes.data() + at, sizeof value);
    return value;
}

// A TIFF header, written down entry by entry.
class Expected {
public:
    // The length 8 is given because the literal holds zero bytes, at which a plain C string would
    // end. The 8 inside it is the offset of the first directory, which begins with the entry count
    // put behind it. The count isn't derived from later Entry calls, so both must be kept in step.
    explicit Expected(uint16_t entries) : m_bytes("II*\0\x08\0\0\0", 8) { Put(entries); }

    // Adds 2 + 2 + 4 + 4 = 12 bytes. The value is either the value itself or, when it needs more
    // than four bytes, the offset where it lies. A single short fits in as a 32-bit number because
    // its low half comes first in a little-endian file.
    Expected& Entry(uint16_t tag, uint16_t type, uint32_t count, uint32_t value)
    {
        Put(tag);
        Put(type);
        Put(count);
        Put(value);
        return *this;
    }
    // The type of the argument decides how many bytes are added: uint16_t{8} gives two, whereas a
    // bare 8 would be an int and give four, shifting everything behind it.
    template <class T>
    Expected& Put(T value)
    {
        m_bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
        return *this;
    }
    Expected& Values(const std::vector<uint32_t>& values)
    {
        for (const uint32_t value : values)
            Put(value);
        return *this;
    }
    Expected& Text(const std::string& text)
    {
        m_bytes += text;
        return *this;
    }
    // Pads with zeros up to the length, or cuts what is longer. Tests pass the offset at which the
    // image data starts, so this fills a final gap such as the zero that ends a date, but would
    // also hide surplus values.
    std::string Bytes(size_t length) const
    {
        std::string bytes = m_bytes;
        bytes.resize(length);
        return bytes;
    }

private:
    std::string m_bytes;
};

class OsImageTiff : public OsImageTest {
protected:
    std::string Header(const std::string& file, size_t length) const { return Read(file).substr(0, length); }
};

// Other programs of the family read these headers at fixed positions, so every byte counts.
TEST_F(OsImageTiff, HeaderOfAGrayPage)
{
    const std::string data(5000, 'x');
    const std::string report =
        Report(Make("data", data), data.size(), 100, 50, 200, OS_IMAGEFORMAT_GRAY8, OS_IMAGECOMPRESSION_NONE);
    // Both files share these 14 entries and differ in where things lie. The count must include
    // entries that the caller appends, and values is the offset of the horizontal resolution, with
    // the vertical one 8 bytes behind it.
    const auto entries = [](uint16_t count, uint32_t strip, uint32_t values) {
        return Expected(count)
            .Entry(254, 4, 1, 0)
            .Entry(255, 3, 1, 1)
            .Entry(256, 4, 1, 100)
            .Entry(257, 4, 1, 50)
            .Entry(258, 3, 1, 8)
            .Entry(259, 3, 1, 1)
            .Entry(262, 3, 1, 1)
            .Entry(273, 4, 1, strip)
            .Entry(277, 3, 1, 1)
            .Entry(278, 4, 1, 50)
            .Entry(279, 4, 1, 5000)
            .Entry(282, 5, 1, values)
            .Entry(283, 5, 1, values + 8)
            .Entry(296, 3, 1, 2);
    };
    COsImage image;
    ASSERT_EQ(Create(image, Path("a.tif"), report, OS_IMAGEFILEFORMAT_TIFF), OS_STS_SUCCESS);
    // 8 + 2 + 14 * 12 = 178 is where the link to the next page stands, here the leading 0. The two
    // resolutions, each 200/1, follow at 182 and 190, and the data at 198.
    EXPECT_EQ(Read(Path("a.tif")), entries(14, 198, 182).Values({0, 200, 1, 200, 1}).Bytes(198) + data);

    const std::string dated = Insert(report, "<imagedatetime>2025-03-04 05:06:07</imagedatetime>");
    ASSERT_EQ(Create(image, Path("b.tif"), dated, OS_IMAGEFILEFORMAT_TIFF, {.datetime = true}), OS_STS_SUCCESS);
    // One more entry moves the values from 182 to 194, and the date follows the resolutions at
    // 210. Its count of 20 includes the closing zero, which Bytes adds behind the 19 characters,
    // so the data starts at 230. The dashes of the report have become colons.
    EXPECT_EQ(
        Read(Path("b.tif")),
        entries(15, 230, 194).Entry(306, 2, 20, 210).Values({0, 200, 1, 200, 1}).Text("2025:03:04 05:06:07").Bytes(230) +
            data);
}

TEST_F(OsImageTiff, HeaderOfAColourJpegWithProfileAndDate)
{
    const std::string profile(3144, 'p');
    const std::string data(1001, 'j');
    std::string report =
        Report(Make("data", data), data.size(), 640, 480, 300, OS_IMAGEFORMAT_RGB24, OS_IMAGECOMPRESSION_JPEG);
    report = Insert(report, "<iccprofilefilename><![CDATA[" + Make("profile", profile) +
                                "]]></iccprofilefilename><imagedatetime>2025/03/04 05:06:07</imagedatetime>");
    COsImage image;
    // Version 6 leads to compression 6 and to entry 512 in the header below.
    image.SetTiffVersion(6);
    ASSERT_EQ(Create(image, Path("a.tif"), report, OS_IMAGEFILEFORMAT_TIFF, {.iccprofile = true, .datetime = true}),
              OS_STS_SUCCESS);
    // The 19 entries and the link end at 242. From there the values lie in the order of their
    // offsets: three 16-bit sample depths at 242, resolutions at 248 and 256, six reference levels
    // at 264, the date at 288 and the profile at 308, so that the data starts at 308 + 3144 =
    // 3452. The two subsampling factors fit into their entry, and are 2 and 2 although the data
    // holds no JPEG frame to read them from.
    const std::string expected = Expected(19)
                                     .Entry(254, 4, 1, 0)
                                     .Entry(255, 3, 1, 1)
                                     .Entry(256, 4, 1, 640)
                                     .Entry(257, 4, 1, 480)
                                     .Entry(258, 3, 3, 242)
                                     .Entry(259, 3, 1, 6)
                                     .Entry(262, 3, 1, 6)
                                     .Entry(273, 4, 1, 3452)
                                     .Entry(277, 3, 1, 3)
                                     .Entry(278, 4, 1, 480)
                                     .Entry(279, 4, 1, 1001)
                                     .Entry(282, 5, 1, 248)
                                     .Entry(283, 5, 1, 256)
                                     .Entry(296, 3, 1, 2)
                                     .Entry(306, 2, 20, 288)
                                     .Entry(512, 3, 1, 1)
                                     .Entry(530, 3, 2, 0x00020002)
                                     .Entry(532, 4, 6, 264)
                                     .Entry(34675, 7, 3144, 308)
                                     .Put(uint32_t{0})
                                     .Put(uint16_t{8})
                                     .Put(uint16_t{8})
                                     .Put(uint16_t{8})
                                     .Values({300, 1, 300, 1, 15, 235, 128, 240, 128, 240})
                                     .Text("2025:03:04 05:06:07")
                                     .Put('\0')
                                     .Text(profile)
                                     .Bytes(3452);
    EXPECT_EQ(Read(Path("a.tif")), expected + data);
}

// Lengths that the layout alone would not give, and what a profile does that is named but not embedded.
TEST_F(OsImageTiff, DataStartsWhereTheTableSays)
{
    const std::string profile = Make("profile", std::string(1000, 'p'));
    // The report names the profile in each case, even where icc is false. Gray then shows 14 bytes
    // that HeaderOfAGrayPage lacks: behind the data without a date (198 + 14), in front of it with
    // one (244 instead of 230). In the bitonal cases icc is true, yet a start of 222 or 254 leaves
    // no room for the 1000 bytes of the profile.
    const struct {
        EOSIMAGEFORMAT format;
        EOSIMAGECOMPRESSION compression;
        int version;
        bool icc;
        bool date;
        uint32_t strip;
        uint32_t spare;  // behind the data
    } cases[] = {
        {OS_IMAGEFORMAT_BW, OS_IMAGECOMPRESSION_NONE, 7, true, false, 222, 0},
        {OS_IMAGEFORMAT_BW, OS_IMAGECOMPRESSION_GROUP4, 7, true, true, 254, 0},
        {OS_IMAGEFORMAT_GRAY8, OS_IMAGECOMPRESSION_NONE, 7, true, false, 1212, 0},
        {OS_IMAGEFORMAT_GRAY8, OS_IMAGECOMPRESSION_NONE, 7, false, false, 198, 14},
        {OS_IMAGEFORMAT_GRAY8, OS_IMAGECOMPRESSION_NONE, 7, false, true, 244, 0},
        {OS_IMAGEFORMAT_GRAY8, OS_IMAGECOMPRESSION_JPEG, 7, false, false, 224, 0},
        {OS_IMAGEFORMAT_GRAY8, OS_IMAGECOMPRESSION_JPEG, 6, true, true, 1268, 0},
        {OS_IMAGEFORMAT_RGB24, OS_IMAGECOMPRESSION_NONE, 7, true, false, 1220, 0},
        {OS_IMAGEFORMAT_RGB24, OS_IMAGECOMPRESSION_NONE, 7, false, false, 204, 16},
        {OS_IMAGEFORMAT_RGB24, OS_IMAGECOMPRESSION_JPEG, 7, true, false, 1264, 0},
    };
    for (const auto& one : cases) {
        // The same 2400 bytes serve all formats, though 80 by 10 gray pixels need only 800. The
        // file must hold them all, so the length comes from the report and not from the
        // dimensions.
        const std::string data(80 * 10 * 3, 'd');
        std::string report = Report(Make("data", data), data.size(), 80, 10, 300, one.format, one.compression);
        report = Insert(report, "<iccprofilefilename>" + profile + "</iccprofilefilename>");
        COsImage image;
        image.SetTiffVersion(one.version);
        ASSERT_EQ(
            Create(image, Path("a.tif"), report, OS_IMAGEFILEFORMAT_TIFF, {.iccprofile = one.icc, .datetime = one.date}),
            OS_STS_SUCCESS);
        const std::string file = Read(Path("a.tif"));
        // The value of the entry with index i lies at 10 + i * 12 + 8. The data's offset is at
        // index 7 (102) for gray and colour, but at index 8 (114) for bitonal images, which have
        // one more entry in front of it.
        const uint32_t strip = Get32(file, one.format == OS_IMAGEFORMAT_BW ? 114 : 102);
        EXPECT_EQ(strip, one.strip);
        EXPECT_EQ(file.size(), strip + data.size() + one.spare);
        EXPECT_EQ(file.substr(strip, data.size()), data);
    }
}

TEST_F(OsImageTiff, RefusesWhatItCannotWrite)
{
    const std::string data(1000, 'd');
    const std::string block = Make("data", data);
    const std::string good = Report(block, 1000, 100, 10, 300, OS_IMAGEFORMAT_GRAY8, OS_IMAGECOMPRESSION_NONE);
    COsImage image;
    EXPECT_EQ(
        Create(image, Path("a.tif"), Report(block, 1000, 100, 10, 300, OS_IMAGEFORMAT_GRAY8, OS_IMAGECOMPRESSION_GROUP4),
               OS_IMAGEFILEFORMAT_TIFF),
        OS_STS_FAIL);
    EXPECT_TRUE(m_installation.IsLogged("Unrecognized pod.m_eosimagecompression...2"));
    EXPECT_EQ(Create(image, Path("a.tif"), good, OS_IMAGEFILEFORMAT_TIFF, {.keepmapped = true, .direct = true}),
              OS_STS_FAIL);
    EXPECT_TRUE(m_installation.IsLogged("Flag error..."));
    EXPECT_EQ(Create(image, Path("a.tif"), Insert(good, "<iccprofilefilename>/none</iccprofilefilename>"),
                     OS_IMAGEFILEFORMAT_TIFF, {.iccprofile = true}),
              OS_STS_FAIL);
    // Checked after three different refusals, so none of them may leave a file behind, not even an
    // empty one.
    EXPECT_FALSE(COsFile::Exists(Path("a.tif").c_str()));
    // Nor does it write over the data that it reads.
    EXPECT_EQ(Create(image, block, good, OS_IMAGEFILEFORMAT_TIFF), OS_STS_FAIL);
    EXPECT_EQ(Read(block), data);
}

// Small windows, so that each copy takes several.
TEST_F(OsImageTiff, PlainFileIsCutBehindTheImage)
{
    Set(OS_CFGTAG_FORCEFILECHUNKSIZE, "1000");
    // The report announces 5000 bytes, so the last 7 are surplus and must not reach the file. The
    // uneven pattern makes a window that is copied to or from the wrong place show up, which a
    // single repeated letter would not.
    std::string data(5 * 1000 + 7, '\0');
    for (size_t i = 0; i < data.size(); ++i)
        data[i] = static_cast<char>(i * i / 7);
    const std::string block = Make("data", "in front" + data);
    const std::string report = Report(block, 5000, 100, 50, 200, OS_IMAGEFORMAT_GRAY8, OS_IMAGECOMPRESSION_NONE);
    // The old file is longer than the new one of 198 + 5000 bytes. If writing only replaced its
    // beginning, some of the 'o' bytes would remain at the end, and the comparison with b.tif,
    // which starts from nothing, would fail.
    Make("a.tif", std::string(9000, 'o'));
    COsImage image;
    ASSERT_EQ(Create(image, Path("a.tif"), report, OS_IMAGEFILEFORMAT_TIFF, {.direct = true, .dataoffset = 8}),
              OS_STS_SUCCESS);
    ASSERT_EQ(Create(image, Path("b.tif"), report, OS_IMAGEFILEFORMAT_TIFF, {.dataoffset = 8}), OS_STS_SUCCESS);
    EXPECT_EQ(Read(Path("a.tif")).substr(198), data.substr(0, 5000));
    EXPECT_EQ(Read(Path("a.tif")), Read(Path("b.tif")));
}

// A page that fails must not spoil the ones before it.
TEST_F(OsImageTiff, ThreePagesSurviveAFailedOne)
{
    const std::string file = Path("a.tif");
    COsImage image;
    const EOSIMAGEMULTIPAGE roles[] = {OS_IMAGEMULTIPAGE_FIRST, OS_IMAGEMULTIPAGE_NEXT, OS_IMAGEMULTIPAGE_NEXT,
                                       OS_IMAGEMULTIPAGE_LAST};
    const bool kept[] = {true, false, false, true};
    const char letters[] = {'a', 'b', '-', 'c'};
    for (int page = 0; page < 4; ++page) {
        const bool fails = letters[page] == '-';
        // The third page has a third of the 2079 bytes that its report announces, which makes it
        // fail after two pages have been written.
        const std::string data((fails ? 1 : 3) * 33 * 21, letters[page]);
        const std::string report =
            Report(Make("data", data), 3 * 33 * 21, 33, 21, 300, OS_IMAGEFORMAT_RGB24, OS_IMAGECOMPRESSION_NONE);
        EXPECT_EQ(Create(image, file, report, OS_IMAGEFILEFORMAT_TIFFMULTIPAGE,
                         {.keepmapped = kept[page], .multipage = roles[page]}),
                  fails ? OS_STS_FAIL : OS_STS_SUCCESS);
    }
    // The last page was written with keepmapped, so the image is closed before the file is read by
    // other means.
    image.Close(false, false, false);
    // The page number gives the letter directly: the failed page leaves no gap, so 'c' has to be
    // the third page and not the fourth.
    for (int page = 0; page < 3; ++page) {
        const OsTestLook look = Look(file, page);
        EXPECT_EQ(look.pages, 3);
        EXPECT_EQ(look.dpi, 300);
        EXPECT_EQ(look.pixels, std::string(3 * 33 * 21, static_cast<char>('a' + page)));
    }
    // Without an earlier page there is nothing to follow.
    const std::string data(3 * 33 * 21, 'x');
    EXPECT_EQ(Create(image, Path("b.tif"),
                     Report(Make("data", data), data.size(), 33, 21, 300, OS_IMAGEFORMAT_RGB24, OS_IMAGECOMPRESSION_NONE),
                     OS_IMAGEFILEFORMAT_TIFFMULTIPAGE, {.multipage = OS_IMAGEMULTIPAGE_LAST}),
              OS_STS_FAIL);
}

// Else no reader can tell the colours from the brightness.
TEST_F(OsImageTiff, SaysHowAJpegStoresItsColours)
{
    const std::string start = "\xFF\xD8\xFF\xE0" + std::string("\0\x10JFIF\0\1\1\0\0\1\0\1\0\0", 16);
    // A frame segment of 10 by 10 pixels and three components. Only the first component's sampling
    // byte varies, with the horizontal factor in its upper half and the vertical one in its lower
    // half; the other two have 1 and 1.
    const auto frame = [](char samples) {
        return std::string("\xFF\xC0\0\x11\x08\0\x0A\0\x0A\3\1", 11) + samples + std::string("\0\2\x11\1\3\x11\1", 7);
    };
    // The segment length 0x4000 counts its own two bytes, hence the 2 fewer letters. It puts the
    // frame some 16 KB into the data, where it is found only by following the segment lengths far
    // enough.
    const std::string comment = std::string("\xFF\xFE\x40\0", 4) + std::string(0x4000 - 2, 'c');
    // The horizontal factor goes into the low half of the entry: 0x21 means 2 across and 1 down
    // and becomes 0x00010002. A zero factor, or data that ends inside the comment before any
    // frame, gives 2 and 2.
    const struct {
        std::string data;
        uint32_t expected;
    } cases[] = {
        {start + frame(0x11), 0x00010001}, {start + comment + frame(0x21), 0x00010002},  {start + frame(0x22), 0x00020002},
        {start + frame(0), 0x00020002},    {start + comment.substr(0, 999), 0x00020002},
    };
    constexpr size_t kEntry = 10 + 14 * 12 + 8;  // the fifteenth of the first page
    for (const auto& [data, expected] : cases) {
        const std::string report =
            Report(Make("data", data), data.size(), 10, 10, 300, OS_IMAGEFORMAT_RGB24, OS_IMAGECOMPRESSION_JPEG);
        COsImage image;
        ASSERT_EQ(Create(image, Path("a.tif"), report, OS_IMAGEFILEFORMAT_TIFF), OS_STS_SUCCESS);
        EXPECT_EQ(Get32(Read(Path("a.tif")), kEntry), expected);
        ASSERT_EQ(
            Create(image, Path("b.tif"), report, OS_IMAGEFILEFORMAT_TIFFMULTIPAGE, {.multipage = OS_IMAGEMULTIPAGE_FIRST}),
            OS_STS_SUCCESS);
        EXPECT_EQ(Get32(Read(Path("b.tif")), kEntry), expected);

        ASSERT_EQ(COsImage::CreateTiffFileFromData(Path("c.tif").c_str(), data.data(), static_cast<uint32_t>(data.size()),
                                                   10, 10, 300, OS_IMAGEFORMAT_RGB24, 0, 0, OS_IMAGECOMPRESSION_JPEG, true),
                  OS_STS_SUCCESS);
        EXPECT_EQ(Get32(Read(Path("c.tif")), kEntry), expected);
        // The header is put into this same file, so it needs spare room behind the data, while the
        // report states the size of the data alone. The report's buffer must have room to grow as
        // well.
        const std::string block = Make("block", data + std::string(1000, '\0'));
        char text[1024];
        strcpy(text, Report(block, data.size(), 10, 10, 300, OS_IMAGEFORMAT_RGB24, OS_IMAGECOMPRESSION_JPEG).c_str());
        ASSERT_EQ(COsImage::ConvertReportimageToTiff(text, sizeof text, false), OS_STS_SUCCESS);
        EXPECT_EQ(Get32(Read(block), kEntry + 12), expected) << "behind the date";
    }

    // Real JPEG files, since the ones above have no picture to decode. Wrong factors would make
    // the decoded colours differ; the tolerance of 5 allows for the loss in JPEG itself.
    for (const char* const sampling : {"4:4:4", "4:2:2", "4:2:0"}) {
        const std::string photo = Path("photo.jpg");
        Run("/usr/bin/python3 -c \"from PIL import Image; Image.new('RGB', (64, 48), (200, 30, 60)).save('" + photo +
            "', subsampling='" + sampling + "', quality=95)\"");
        const std::string data = Read(photo);
        COsImage image;
        ASSERT_EQ(Create(image, Path("photo.tif"),
                         Report(photo, data.size(), 64, 48, 300, OS_IMAGEFORMAT_RGB24, OS_IMAGECOMPRESSION_JPEG),
                         OS_IMAGEFILEFORMAT_TIFF),
                  OS_STS_SUCCESS);
        const std::string pixels = Look(Path("photo.tif")).pixels;
        ASSERT_EQ(pixels.size(), 64u * 48 * 3) << sampling;
        // The cast is needed because 200 would be negative where char is signed.
        EXPECT_NEAR(static_cast<uint8_t>(pixels[0]), 200, 5) << sampling;
        EXPECT_NEAR(static_cast<uint8_t>(pixels[1]), 30, 5) << sampling;
    }
}

TEST_F(OsImageTiff, PutsAHeaderInFrontOfSharedData)
{
    const std::string data(1000, 'd');
    // The 300 spare bytes are enough for the header of 230, so the result ends at 1230 of the
    // file's 1300 bytes.
    const std::string block = Make("data", data + std::string(300, '\0'));
    char report[1024];
    strcpy(report, Report(block, 1000, 100, 10, 300, OS_IMAGEFORMAT_GRAY8, OS_IMAGECOMPRESSION_NONE).c_str());
    const std::string before = report;
    // The new text needs more room than there is: nothing changes.
    EXPECT_NE(COsImage::ConvertReportimageToTiff(report, strlen(report) + 1, false), OS_STS_SUCCESS);
    EXPECT_EQ(Read(block).substr(0, 1000), data);
    EXPECT_EQ(report, before);

    ASSERT_EQ(COsImage::ConvertReportimageToTiff(report, sizeof report, false), OS_STS_SUCCESS);
    const std::string file = Read(block);
    EXPECT_EQ(Get32(file, 102), 230u);  // with the date
    EXPECT_EQ(file.substr(230, 1000), data);
    EXPECT_TRUE(strstr(report, "<imagesize>1230</imagesize>\n\t\t<imagefileext>tif</imagefileext>"));
    const std::string after = report;
    // Converting a second time succeeds but changes neither the report nor the file; a second
    // header would otherwise shift the data again.
    EXPECT_EQ(COsImage::ConvertReportimageToTiff(report, sizeof report, false), OS_STS_SUCCESS);
    EXPECT_EQ(report, after);
    EXPECT_EQ(Read(block), file);

    // Without spare room behind the data the header can't go in, and the data must be left as it
    // was.
    const std::string full = Make("full", data);
    strcpy(report, Report(full, 1000, 100, 10, 300, OS_IMAGEFORMAT_GRAY8, OS_IMAGECOMPRESSION_NONE).c_str());
    EXPECT_EQ(COsImage::ConvertReportimageToTiff(report, sizeof report, false), OS_STS_LOWMEMORY);
    EXPECT_EQ(Read(full), data);
}

TEST_F(OsImageTiff, MakesAnImageOfACallersData)
{
    const std::string data(101 * 10, 'd');
    std::string buffer(2000, '\0');
    size_t total = 0;
    const auto make = [&](size_t room, uint32_t resolution) {
        return COsImage::CreateTiffImageFromData(buffer.data(), room, &total, data.data(), 1010, 101, 10, resolution,
                                                 OS_IMAGEFORMAT_UNDEFINED, 8, 1, OS_IMAGECOMPRESSION_NONE, true);
    };
    // One byte too few: the header takes 198 and the data 1010, together 1208. The total stays 0
    // on failure.
    EXPECT_EQ(make(1207, 96), OS_STS_FAIL);
    EXPECT_EQ(total, 0u);
    EXPECT_EQ(make(100, 96), OS_STS_FAIL);
    EXPECT_EQ(make(2000, 0), OS_STS_FAIL);
    // At 96 dpi a pixel isn't a whole number of the report's units.
    ASSERT_EQ(make(1208, 96), OS_STS_SUCCESS);
    EXPECT_EQ(total, 1208u);
    // The width is the third entry, so its value lies at 10 + 2 * 12 + 8 = 42.
    EXPECT_EQ(Get32(buffer, 42), 101u);

    // The format is named here, with zeros for the two numbers behind it, whereas the call above
    // left it undefined and gave 8 and 1. Both ways must lead to the same bytes.
    ASSERT_EQ(COsImage::CreateTiffFileFromData(Path("a.tif").c_str(), data.data(), 1010, 101, 10, 96, OS_IMAGEFORMAT_GRAY8,
                                               0, 0, OS_IMAGECOMPRESSION_NONE, true),
              OS_STS_SUCCESS);
    EXPECT_EQ(Read(Path("a.tif")), buffer.substr(0, total));
    EXPECT_EQ(Look(Path("a.tif")).pixels, data);
}

}  // namespace
