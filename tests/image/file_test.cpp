/*
 * Follows COsImage around the image file itself: how a name and a format are chosen, how header
 * and data are read back in parts, and what is refused when a file is damaged. Tests share one
 * m_image within a test, so they also show that the object can be used again after a failure or
 * another file. Gray and Create produce good files; Open takes arbitrary bytes, which lets a test
 * damage a good file and offer it again. The last test takes the image library away and puts a
 * function of its own in its place.
 */
#include <cstring>
#include <filesystem>

#include "os/config/os_coscfg.h"
#include "os/files/os_cosfile.h"
#include "tests/image/image_fixture.h"

namespace {

class OsImageFile : public OsImageTest {
protected:
    // Ten rows, so the width is a tenth of the size: 1000 bytes give 100 by 10 pixels. Fewer than
    // ten bytes give a width of 0, which is enough where the data is saved unchanged.
    std::string Gray(const std::string& data) const
    {
        return Report(Make("data", data), data.size(), static_cast<uint32_t>(data.size()) / 10, 10, 300,
                      OS_IMAGEFORMAT_GRAY8, OS_IMAGECOMPRESSION_NONE);
    }
    // Each call overwrites the same file and leaves the report of what was found in m_found.
    EOSSTS Open(const std::string& bytes)
    {
        return m_image.Open(Make("image", bytes).c_str(), m_found, sizeof m_found, nullptr, false);
    }

    COsImage m_image;
    char m_found[1024] = "";
};

// How the scan session saves an image that already is a file.
TEST_F(OsImageFile, SavesAnImageWithAnExtensionAsItIs)
{
    // The extension comes from the first bytes of the data, not from the tif in the report, and
    // data of no known kind becomes .raw.
    const std::pair<std::string, const char*> cases[] = {
        {"\xFF\xD8\xFF\xE0 a photo", ".jpg"}, {"BM bitmap", ".bmp"}, {"II*", ".tif"}, {"something", ".raw"}};
    for (const auto& [data, extension] : cases) {
        const std::string report = Insert(Gray(data), "<imagefileext>tif</imagefileext>");
        ASSERT_EQ(Create(m_image, Path("saved"), report, OS_IMAGEFILEFORMAT_AUTO, {.iccprofile = true}), OS_STS_SUCCESS);
        EXPECT_EQ(Read(Path("saved") + extension), data);
    }
    // A block that has less than the report says would leave half an image.
    std::string report = Insert(Gray("BM bitmap"), "<imagefileext>tif</imagefileext>");
    // The block holds 9 bytes, and the report now claims 90000. If the size were not found as an
    // element of its own, replace would throw.
    report.replace(report.find(">9<"), 3, ">90000<");
    EXPECT_EQ(Create(m_image, Path("short"), report, OS_IMAGEFILEFORMAT_AUTO, {.iccprofile = true}), OS_STS_FAIL);
    EXPECT_FALSE(COsFile::Exists(Path("short.bmp").c_str()));
}

TEST_F(OsImageFile, ChoosesTheFormatByNameThenByData)
{
    const std::string report = Gray(std::string(1000, 'd'));
    ASSERT_EQ(Create(m_image, Path("a.TIFF"), report, OS_IMAGEFILEFORMAT_AUTO), OS_STS_SUCCESS);
    EXPECT_TRUE(Read(Path("a.TIFF")).starts_with("II*"));
    // The ending .1 names no format, so it stays part of the name and .tif is added. The next name
    // has no ending at all, and there the leading BM of the data decides.
    ASSERT_EQ(Create(m_image, Path("plain.1"), report, OS_IMAGEFILEFORMAT_AUTO), OS_STS_SUCCESS);
    EXPECT_TRUE(Read(Path("plain.1.tif")).starts_with("II*"));
    ASSERT_EQ(Create(m_image, Path("b"), Gray("BM" + std::string(998, 'd')), OS_IMAGEFILEFORMAT_AUTO), OS_STS_SUCCESS);
    EXPECT_TRUE(Read(Path("b.bmp")).starts_with("BM"));
}

TEST_F(OsImageFile, GivesHeaderAndData)
{
    std::string data(1000, '\0');
    // The values repeat after 251 bytes, which is no power of two, so a read from a wrong offset
    // or block boundary gives other bytes.
    for (size_t i = 0; i < data.size(); ++i)
        data[i] = static_cast<char>(i % 251);
    ASSERT_EQ(Create(m_image, Path("a.tif"), Gray(data), OS_IMAGEFILEFORMAT_TIFF, {.keepmapped = true}), OS_STS_SUCCESS);
    char buffer[2000];
    size_t count = 0;
    // The header has 198 bytes. One byte too little is refused, but the count tells the size that
    // is needed, so a caller can ask again.
    EXPECT_EQ(m_image.GetHeaderData(buffer, 197, &count), OS_STS_LOWMEMORY);
    EXPECT_EQ(count, 198u);
    ASSERT_EQ(m_image.GetHeaderData(buffer, 198, &count), OS_STS_SUCCESS);
    EXPECT_EQ(std::string(buffer, 198), Read(Path("a.tif")).substr(0, 198));
    // From 900 on only 100 of the 200 requested bytes are left. Offset 1000 is the exact end and
    // gives a success with nothing, while 1001 lies outside and is an error.
    ASSERT_EQ(m_image.GetImageData(buffer, 900, 200, &count), OS_STS_SUCCESS);
    EXPECT_EQ(std::string(buffer, count), data.substr(900));
    EXPECT_EQ(m_image.GetImageData(buffer, 1000, 100, &count), OS_STS_SUCCESS);
    EXPECT_EQ(count, 0u);
    EXPECT_EQ(m_image.GetImageData(buffer, 1001, 100, &count), OS_STS_LOWMEMORY);
    void* mapped = nullptr;
    ASSERT_EQ(m_image.MapImageData(&mapped, &count), OS_STS_SUCCESS);
    EXPECT_EQ(std::string(static_cast<char*>(mapped), count), Read(Path("a.tif")));
    m_image.UnmapImageData();
    // A copy over the file itself would lose it.
    EXPECT_EQ(m_image.Save(Path("a.tif").c_str()), OS_STS_FAIL);
    EXPECT_EQ(Read(Path("a.tif")).substr(198), data);
    // With these flags Close deletes both the image and the data block it was made from, and the
    // object has no header to give afterwards.
    m_image.Close(true, true, false);
    EXPECT_FALSE(COsFile::Exists(Path("a.tif").c_str()));
    EXPECT_FALSE(COsFile::Exists(Path("data").c_str()));
    EXPECT_EQ(m_image.GetHeaderData(buffer, sizeof buffer, &count), OS_STS_FAIL);

    EOSIMAGEFILEFORMAT format = OS_IMAGEFILEFORMAT_UNDEFINED;
    // Opened this way, with no room for a report, even bytes of no known format are accepted and
    // can be copied.
    ASSERT_EQ(m_image.Open(Make("any", "any bytes").c_str(), nullptr, 0, &format, true), OS_STS_SUCCESS);
    EXPECT_TRUE(m_image.IsMemfile());
    EXPECT_EQ(m_image.Save(Path("copy").c_str()), OS_STS_SUCCESS);
    EXPECT_EQ(Read(Path("copy")), "any bytes");
}

// Files from anywhere: cut at every length, and with positions that lead outside.
TEST_F(OsImageFile, RefusesBrokenFiles)
{
    ASSERT_EQ(Create(m_image, Path("a.tif"), Gray(std::string(100, 'd')), OS_IMAGEFILEFORMAT_TIFF), OS_STS_SUCCESS);
    ASSERT_EQ(Create(m_image, Path("a.bmp"), Gray(std::string(100, 'd')), OS_IMAGEFILEFORMAT_BMP), OS_STS_SUCCESS);
    ASSERT_EQ(Create(m_image, Path("a.jpg"), Gray(std::string(100, 'd')), OS_IMAGEFILEFORMAT_JFIF), OS_STS_SUCCESS);
    for (const char* const name : {"a.tif", "a.bmp", "a.jpg"}) {
        const std::string good = Read(Path(name));
        ASSERT_EQ(Open(good), OS_STS_SUCCESS) << name;
        // Even 47 bytes are less than the headers of each of the three formats need, so no cut up
        // to there may pass as an image.
        for (size_t length = 1; length < 48; ++length)
            EXPECT_EQ(Open(good.substr(0, length)), OS_STS_FAIL) << name << " " << length;
    }
    std::string tiff = Read(Path("a.tif"));
    memset(tiff.data() + 150, 0xFF, 4);  // where the resolution is
    EXPECT_EQ(Open(tiff), OS_STS_FAIL);
    // One missing byte at the end already means that the last row is incomplete.
    for (const char* const name : {"a.tif", "a.bmp"})
        EXPECT_EQ(Open(Read(Path(name)).erase(Read(Path(name)).size() - 1)), OS_STS_FAIL) << name;
    // The height of a bitmap stands at 22, and F6 FF FF FF is -10 there, the mark of rows from the
    // top down.
    EXPECT_EQ(Open(Read(Path("a.bmp")).replace(22, 4, "\xF6\xFF\xFF\xFF")), OS_STS_FAIL) << "rows from the top down";
    // A complete JFIF header, then a frame marker with nothing behind it. The length of 22 is
    // given because the bytes contain zeros.
    EXPECT_EQ(Open(std::string("\xFF\xD8\xFF\xE0\0\x10JFIF\0\1\1\1\0\1\0\1\0\0\xFF\xC0", 22)), OS_STS_FAIL);
    EXPECT_EQ(Open("something else"), OS_STS_FAIL);
}

TEST_F(OsImageFile, TellsDotsPerCentimetreInInches)
{
    ASSERT_EQ(Create(m_image, Path("a.jpg"), Gray(std::string(100, 'd')), OS_IMAGEFILEFORMAT_JFIF), OS_STS_SUCCESS);
    // Byte 13 is the unit, where 2 means per centimetre, and the next two are the horizontal
    // density: 0x76 is 118, and 118 * 2.54 is 299.7, rounded to 300.
    const std::string metric = Make("b.jpg", Read(Path("a.jpg")).replace(13, 3, std::string("\2\0\x76", 3)));
    char report[4096];
    ASSERT_EQ(m_image.Open(metric.c_str(), report, sizeof report, nullptr, false), OS_STS_SUCCESS);
    EXPECT_TRUE(strstr(report, "<imageresolutionx>300")) << report;
}

TEST_F(OsImageFile, WithoutTheImageLibraryNothingIsCompressed)
{
    Set(OS_CFGTAG_DRIVERPATH, "/none/driver.so");
    for (int attempt = 0; attempt < 2; ++attempt)
        EXPECT_EQ(Create(m_image, Path("a.jpg"), Gray(std::string(100, 'd')), OS_IMAGEFILEFORMAT_JFIF), OS_STS_FAIL);
    std::string kinds;
    for (const OsTestLogLine& line : m_installation.Log())
        if (line.text == "no compression function registered...")
            kinds += line.kind;
    // Two failed attempts leave exactly two such lines in the log, one of kind E and then one of
    // kind A.
    EXPECT_EQ(kinds, "EA");
    // An own function serves instead.
    m_image.RegisterDecompressionFunction(nullptr, [](void*, const char*, uint32_t, EOSIMAGECOMPRESSION, EOSIMAGEFORMAT,
                                                      uint32_t width, uint32_t height, const char* output, uint32_t* size) {
        *size = width * height;
        // The block holds just the word jpeg, which no decoder could read, so 100 pixels of o in
        // the bitmap can only come from here.
        return COsFile::WriteFile(output, std::string(*size, 'o').c_str());
    });
    ASSERT_EQ(Create(m_image, Path("a.bmp"),
                     Report(Make("data", "jpeg"), 4, 10, 10, 300, OS_IMAGEFORMAT_GRAY8, OS_IMAGECOMPRESSION_JPEG),
                     OS_IMAGEFILEFORMAT_BMP),
              OS_STS_SUCCESS);
    EXPECT_EQ(Look(Path("a.bmp")).pixels, std::string(100, 'o'));
}

}  // namespace
