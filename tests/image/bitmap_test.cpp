/*
 * Checks byte for byte what COsImage writes as a bitmap: the order of rows and colours, the
 * padding and the header fields. A test stores a raw block, describes it with Report, lets Create
 * turn it into a file and reads that file back. Settings are made before Create, because the file
 * is written there.
 */
#include <cstring>

#include "os/config/os_coscfg.h"
#include "tests/image/image_fixture.h"

namespace {

class OsImageBitmap : public OsImageTest {};

// memcpy takes the value from any position, aligned or not, in the byte order of the machine. The
// caller must leave four bytes from that position on.
uint32_t BitmapGet32(const std::string& bytes, size_t at)
{
    uint32_t value = 0;
    memcpy(&value, bytes.data() + at, sizeof value);
    return value;
}

TEST_F(OsImageBitmap, RowsByVariant)
{
    const std::string data = "RGBrgb123rowone---rowtwoxyz";  // three rows of three pixels
    const std::string report =
        Report(Make("data", data), data.size(), 3, 3, 300, OS_IMAGEFORMAT_RGB24, OS_IMAGECOMPRESSION_NONE);
    // Nine bytes of a row are stored as twelve: RGB becomes BGR in each pixel, and zeros fill up
    // to a multiple of four. The explicit length keeps those zeros in the string.
    const std::string up = std::string("BGRbgr321\0\0\0", 12);
    const std::string middle = std::string("woreno---\0\0\0", 12);
    const std::string down = std::string("worowtzyx\0\0\0", 12);
    const struct {
        EOSIMAGEFILEFORMAT format;
        size_t header;
        std::string rows;
    } cases[] = {
        {OS_IMAGEFILEFORMAT_BMP, 54, down + middle + up},       {OS_IMAGEFILEFORMAT_BMPTOPDOWN, 54, up + middle + down},
        {OS_IMAGEFILEFORMAT_DIB, 40, down + middle + up},       {OS_IMAGEFILEFORMAT_DIBTOPDOWN, 40, up + middle + down},
        {OS_IMAGEFILEFORMAT_RAWBITMAP, 40, up + middle + down},
    };
    for (const char* const window : {"1", "20", "16777216"})
        for (const auto& [format, header, rows] : cases) {
            Set(OS_CFGTAG_FORCEFILECHUNKSIZE, window);
            COsImage image;
            ASSERT_EQ(Create(image, Path("a"), report, format), OS_STS_SUCCESS);
            const std::string file = Read(Path("a"));
            EXPECT_EQ(file.size(), header + 36);
            EXPECT_EQ(file.substr(header), rows) << format << " " << window;
            // Only the 14-byte file header starts with BM. The info header follows it, or stands
            // at 0 without it, and its first field is its own size, 40.
            EXPECT_EQ(file.substr(0, 2) == "BM", header == 54);
            EXPECT_EQ(BitmapGet32(file, header - 40), 40u);
        }
}

// A bitmap without its file header gets one when it is copied.
TEST_F(OsImageBitmap, CopyOfADibIsABmp)
{
    const std::string data(200, 'd');
    COsImage image;
    ASSERT_EQ(Create(image, Path("a.dib"),
                     Report(Make("data", data), 200, 100, 2, 300, OS_IMAGEFORMAT_GRAY8, OS_IMAGECOMPRESSION_NONE),
                     OS_IMAGEFILEFORMAT_AUTO, {.keepmapped = true}),
              OS_STS_SUCCESS);
    ASSERT_EQ(image.Save(Path("b.bmp").c_str()), OS_STS_SUCCESS);
    const std::string file = Read(Path("b.bmp"));
    // Headers of 14 and 40 bytes, 256 palette entries of 4 bytes and 200 pixels make 1278, so the
    // pixels start at 1078. 300 dots per inch are 11811 per metre.
    EXPECT_EQ(file.size(), 1278u);
    EXPECT_EQ(BitmapGet32(file, 2), 1278u);
    EXPECT_EQ(BitmapGet32(file, 10), 1078u);
    EXPECT_EQ(BitmapGet32(file, 38), 11811u);
    EXPECT_EQ(Look(Path("b.bmp")).pixels, data);
    char report[1024];
    EXPECT_EQ(image.Open(Path("a.dib").c_str(), report, sizeof report, nullptr, false), OS_STS_FAIL);
}

// Bitonal rows whose padding is already there, and the width that some readers want instead.
TEST_F(OsImageBitmap, PaddedRowsAndForcedWidth)
{
    std::string data;
    for (int row = 0; row < 10; ++row)
        data += std::string(213, static_cast<char>(row)) + "pad";
    Set(OS_CFGTAG_FORCEBITMAPWIDTH, "1");
    COsImage image;
    ASSERT_EQ(Create(image, Path("a.bmp"),
                     Report(Make("data", data), data.size(), 1700, 10, 200, OS_IMAGEFORMAT_BW, OS_IMAGECOMPRESSION_NONE),
                     OS_IMAGEFILEFORMAT_AUTO),
              OS_STS_SUCCESS);
    const std::string file = Read(Path("a.bmp"));
    // 1700 bits need 213 bytes, padded to 216, and 216 * 8 is the forced width of 1728. Ten such
    // rows follow 62 bytes: headers of 14 and 40 and two palette entries.
    EXPECT_EQ(file.size(), 2222u);
    EXPECT_EQ(BitmapGet32(file, 18), 1728u);
    // The last row comes first, and the letters in the padding of the block must have become
    // zeros.
    for (int row = 0; row < 10; ++row)
        EXPECT_EQ(file.substr(62 + row * 216, 216), std::string(213, static_cast<char>(9 - row)) + std::string(3, '\0'));
}

}  // namespace
