/*
 * Sends one synthetic page through every sensible pair of source form and file type and compares
 * what comes out. Forms builds the sources first: raw pixels in three depths, a Group 4 strip and
 * two JPEG streams, each with the pixels a reader should show. For each pair the page is then
 * created, looked at by an outside reader, opened again by COsImage and copied. A single COsImage
 * serves all pairs, so anything left over from one file would show in the next.
 */
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <vector>

#include "os/config/os_coscfg.h"
#include "os/core/text/os_cosstring.h"
#include "os/xml/os_cosxml.h"
#include "tests/image/image_fixture.h"

namespace {

// 203 pixels are 26 bytes in black and white with 5 bits unused, 203 in grey and 609 in colour,
// and none of these is a multiple of 4.
constexpr uint32_t kWidth = 203;  // no row ends at a boundary of 4 or 8
constexpr uint32_t kHeight = 150;
constexpr int kResolution = 300;

// The data is what the block contains, compressed or not; the pixels are what must be seen after
// decoding, one or three bytes each.
struct Form {
    std::string name;
    EOSIMAGEFORMAT format;
    EOSIMAGECOMPRESSION compression;
    std::string data;
    std::string pixels;  // as a reader shows them
};

class OsImagePage : public OsImageTest {
protected:
    // A soft picture with a dark block in one corner, so that turned or exchanged rows and colours show.
    static std::string Picture(int samples)
    {
        // In grey the background runs from 255 down to 255 - 351 / 4 = 168 and the block is 10, so
        // a threshold of 128 separates them exactly. In colour each sample falls at its own rate
        // with y, and the block is 10, 50, 90, so exchanged samples differ.
        std::string rows;
        for (uint32_t y = 0; y < kHeight; ++y)
            for (uint32_t x = 0; x < kWidth; ++x)
                for (int sample = 0; sample < samples; ++sample)
                    rows += static_cast<char>(x < 40 && y < 30 ? 10 + sample * 40 : 255 - (x + y * (sample + 1)) / 4);
        return rows;
    }

    // Packs eight pixels into a byte, the leftmost in the highest bit. A set bit means white, or
    // dark when inverted.
    static std::string Bits(const std::string& gray, bool inverted)
    {
        std::string rows;
        for (uint32_t y = 0; y < kHeight; ++y)
            for (uint32_t x = 0; x < kWidth; ++x) {
                // Each row starts a new byte, and the 5 bits left at its end stay 0 in both
                // polarities.
                if (x % 8 == 0)
                    rows += '\0';
                const bool white = static_cast<uint8_t>(gray[y * kWidth + x]) > 128;
                rows.back() = static_cast<char>(rows.back() | (white != inverted) << (7 - x % 8));
            }
        return rows;
    }

    std::vector<Form> Forms()
    {
        const std::string gray = Picture(1);
        const std::string colour = Picture(3);
        std::string bw = gray;
        for (char& pixel : bw)
            pixel = static_cast<uint8_t>(pixel) > 128 ? '\xFF' : '\0';
        // The order matters: the loop below takes entries 1 and 2, and the test finds the JPEG
        // forms that are added after these at 4 and 5.
        std::vector<Form> forms = {
            {"bw", OS_IMAGEFORMAT_BW, OS_IMAGECOMPRESSION_NONE, Bits(gray, false), bw},
            {"gray", OS_IMAGEFORMAT_GRAY8, OS_IMAGECOMPRESSION_NONE, gray, gray},
            {"colour", OS_IMAGEFORMAT_RGB24, OS_IMAGECOMPRESSION_NONE, colour, colour},
            {"group4", OS_IMAGEFORMAT_BW, OS_IMAGECOMPRESSION_GROUP4, Group4(Bits(gray, true)), bw},
        };
        for (int form : {1, 2}) {
            // As a scanner delivers it, with its resolution.
            const std::string name = Path(forms[form].name + ".jpeg");
            const std::string block = Make("block", forms[form].data);
            uint32_t size = static_cast<uint32_t>(forms[form].data.size());
            COsImage image;
            EXPECT_EQ(image.Compress(block.c_str(), size, OS_IMAGECOMPRESSION_JPEG, forms[form].format, kWidth, kHeight, 1,
                                     80, name.c_str(), &size),
                      OS_STS_SUCCESS);
            // Sets the density fields to unit 1, per inch, and twice 0x012C, which is 300. Five
            // bytes replace five, so the size that Compress reported still holds.
            const std::string stream = Read(name).replace(13, 5, std::string("\1\1\x2C\1\x2C", 5));
            EXPECT_EQ(size, stream.size());
            Make(forms[form].name + ".jpeg", stream);
            // JPEG loses detail, so the pixels to expect are those an outside reader finds in this
            // very stream, not the original ones.
            forms.push_back(
                {"jpeg" + forms[form].name, forms[form].format, OS_IMAGECOMPRESSION_JPEG, stream, Look(name).pixels});
        }
        return forms;
    }

    // Has tiffcp compress a plain TIFF and returns the bare compressed strip. The bits go in
    // inverted, yet the page made from the strip is expected to look like the plain black and
    // white one.
    std::string Group4(const std::string& inverted)
    {
        COsImage image;
        Create(image, Path("plain.tif"),
               Report(Make("block", inverted), inverted.size(), kWidth, kHeight, kResolution, OS_IMAGEFORMAT_BW,
                      OS_IMAGECOMPRESSION_NONE),
               OS_IMAGEFILEFORMAT_TIFF);
        // With 1000 rows to a strip, all 150 fit into one, so a single strip holds the whole page.
        Run("tiffcp -c g4 -r 1000 " + Path("plain.tif") + " " + Path("g4.tif"));
        Run("/usr/bin/python3 '" SUITE_SOURCE_DIR "/tests/image/look.py' " + Path("g4.tif") + " strip " + Path("strip"));
        return Read(Path("strip"));
    }

    static std::string Element(const char* report, const char* name)
    {
        char text[512];
        const std::string tag(name);
        COsXml::GetContent(report, ("<" + tag + ">").c_str(), ("</" + tag + ">").c_str(), text, sizeof text, true);
        return text;
    }
};

// Decoders differ by a little in how they spread the colours.
void ExpectSamePixels(const std::string& found, const std::string& expected)
{
    ASSERT_EQ(found.size(), expected.size());
    int difference = 0;
    // Without the casts, 127 and 128 would be 255 apart where char is signed.
    for (size_t i = 0; i < found.size(); ++i)
        difference = std::max(difference, abs(static_cast<uint8_t>(found[i]) - static_cast<uint8_t>(expected[i])));
    EXPECT_LE(difference, 3);
}

TEST_F(OsImagePage, EveryFormBecomesEveryFile)
{
    Set(OS_CFGTAG_FORCEPDFRASTERSUPPORTED, "1");
    // The grey page has 30450 bytes and the colour page 91350, both well above this value, which
    // is also no multiple of their row lengths.
    Set(OS_CFGTAG_FORCEFILECHUNKSIZE, "10000");
    const std::vector<Form> forms = Forms();
    COsImage image;  // as in a session: one for all
    for (const Form& form : forms)
        for (const std::string extension : {"tif", "jpg", "bmp", "pdf"}) {
            // This pair is left out, so 23 of the 24 combinations are run.
            if (extension == "jpg" && form.compression == OS_IMAGECOMPRESSION_GROUP4)
                continue;
            SCOPED_TRACE(form.name + " as " + extension);
            const std::string report = Report(Make("block", form.data), form.data.size(), kWidth, kHeight, kResolution,
                                              form.format, form.compression);
            const std::string compression = Element(report.c_str(), "compressionmode");
            const std::string format = Element(report.c_str(), "imageformat");
            const std::string metadata = "{\"metadata\":{\"image\":{\"compression\":\"" + compression +
                                         "\",\"pixelFormat\":\"" +
                                         (format == "bw"       ? "bw1"
                                          : format == "gray_8" ? "gray8"
                                                               : "rgb24") +
                                         "\",\"pixelHeight\":150,\"pixelWidth\":203,\"resolution\":300}}}";
            // The metadata repeats compression, format and size from the report, so it has to be
            // set anew before each Create.
            image.SetMetadata(COsString::StrDuplicate(metadata.c_str(), "test", __LINE__));
            const std::string file = Path(form.name + "." + extension);
            ASSERT_EQ(Create(image, file, report, OS_IMAGEFILEFORMAT_AUTO), OS_STS_SUCCESS);

            const OsTestLook look = Look(file);
            EXPECT_EQ(look.width, kWidth);
            EXPECT_EQ(look.height, kHeight);
            EXPECT_EQ(look.dpi, kResolution);
            // Only raw pixels are compressed on their way into a jpg; a JPEG stream is taken over
            // and must still give its own pixels.
            const bool lossy = extension == "jpg" && form.compression == OS_IMAGECOMPRESSION_NONE;
            if (!lossy)
                ExpectSamePixels(look.pixels, form.pixels);
            else if (form.format != OS_IMAGEFORMAT_BW)
                ExpectSamePixels(look.pixels, forms[form.format == OS_IMAGEFORMAT_GRAY8 ? 4 : 5].pixels);

            char found[1024];
            EOSIMAGEFILEFORMAT fileformat = OS_IMAGEFILEFORMAT_UNDEFINED;
            ASSERT_EQ(image.Open(file.c_str(), found, sizeof found, &fileformat, false), OS_STS_SUCCESS);
            // A bitmap holds plain pixels whatever the source was, while tif and pdf keep the
            // compression of the block.
            EXPECT_EQ(Element(found, "compressionmode"), lossy ? "jpeg" : extension == "bmp" ? "none" : compression);
            EXPECT_EQ(Element(found, "imageformat"), lossy && format == "bw" ? "gray_8" : format);
            for (const char* const same : {"imagewidth", "imageheight", "imageresolutionx"})
                EXPECT_EQ(Element(found, same), Element(report.c_str(), same)) << same;
            EXPECT_EQ(Element(found, "imagefilename"), file);

            // A copy is the same file, with all that follows the image.
            ASSERT_EQ(image.Save(Path("copy").c_str()), OS_STS_SUCCESS);
            EXPECT_EQ(Read(Path("copy")), Read(file));
            // With all flags false the files stay on disk, and the object is free for the next
            // pair.
            image.Close(false, false, false);
        }
}

}  // namespace
