// The pages of the simulated scanner: each follows the settings that the scanner got through the driver.

#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>
#include <sstream>
#include <string>
#include <vector>

#include "tests/support/driver/frontend.h"

namespace {

// One image as the front end gets it: the driver's reply with its description, and the bytes of
// the file that the reply names.
struct Page {
    std::string Get(const std::string& name) const { return OsTestFrontEnd::Element(report, name); }

    std::string report;
    std::string pixels;
};

class Pages : public testing::Test, protected OsTestFrontEnd {
protected:
    Pages() { unsetenv("ZOR_SIMSCRIPT"); }  // the feeder has as many sheets as are asked for

    // settings: "id=value id=value"
    std::vector<Page> Scan(const std::string& settings)
    {
        Open();
        std::istringstream words(settings);
        // The settings are sent one by one in the order given, each split at its first equals
        // sign; each must be accepted.
        for (std::string setting; words >> setting;) {
            const size_t equals = setting.find('=');
            EXPECT_EQ(Set(setting.substr(0, equals), setting.substr(equals + 1)), "success") << setting;
        }
        EXPECT_EQ(Status("scanbegin"), "success");
        std::vector<Page> pages;
        EXPECT_TRUE(TakeAll([&](const std::string& reply) {
                        pages.push_back({reply, OsTestInstallation::Read(Element(reply, "imagefilename"))});
                        // The size in the reply has to match the bytes in the file, whichever
                        // settings are tried.
                        EXPECT_EQ(pages.back().pixels.size(), std::stoul(Element(reply, "imagesize")));
                    }).ends_with("endofoutput"));
        EXPECT_EQ(Status("scanend"), "success");
        return pages;
    }
};

TEST_F(Pages, DifferBySideAndSheet)
{
    const std::vector<Page> pages = Scan("imageresolutionx=100_dpi sheetcount=2");
    ASSERT_EQ(pages.size(), 4u);
    for (size_t a = 0; a < pages.size(); ++a) {
        // Two sheets give four images, and the sides alternate with the front first, so odd
        // positions are rear sides.
        EXPECT_EQ(pages[a].Get("cameratype"), a % 2 ? "rear" : "front");
        // Letter paper of 8.5 by 11 inches at 100 dpi is 850 by 1100 pixels, in colour with three
        // bytes each: 2,805,000 bytes.
        EXPECT_EQ(pages[a].pixels.size(), 850u * 1100 * 3);
        for (size_t b = 0; b < a; ++b)
            EXPECT_NE(pages[a].pixels, pages[b].pixels) << a << " " << b;
    }
}

TEST_F(Pages, ShowTheChosenSideOnly)
{
    const std::vector<Page> pages = Scan("inputdocument=onesidedrear imageresolutionx=100_dpi sheetcount=2");
    ASSERT_EQ(pages.size(), 2u);
    for (const Page& page : pages)
        EXPECT_EQ(page.Get("cameratype"), "rear");
}

// The paper runs through the middle of the feeder, and so does a fixed frame.
TEST_F(Pages, LieWithinTheirFixedFrame)
{
    const std::vector<Page> pages =
        Scan("imagecroppingmode=fixed imagepreset=usletter imageformat=gray_8 imageresolutionx=100_dpi sheetcount=1");
    ASSERT_FALSE(pages.empty());
    // Looks at row 500 of 850 gray pixels, in columns 25 and 824, both 25 pixels from their edge;
    // below 100 is dark. The cast is needed because char may be signed, and bright paper would
    // then be negative and pass as dark.
    for (const size_t edge : {25, 850 - 26})  // where the chart has its border
        EXPECT_LT(static_cast<uint8_t>(pages.front().pixels[500 * 850 + edge]), 100) << edge;
}

struct PageCase {
    const char* name;
    const char* settings;
    const char* format;
    // For compressed images the length isn't known beforehand, so 0 switches the check off.
    size_t size;         // of the first image; 0: compressed
    const char* begins;  // its first bytes
};

// GoogleTest finds this by its name and prints the settings when a case fails, instead of the
// bytes of the struct.
void PrintTo(const PageCase& page, std::ostream* out)
{
    *out << page.settings;
}

class PagesFollow : public Pages, public testing::WithParamInterface<PageCase> {};

TEST_P(PagesFollow, TheSettings)
{
    const PageCase& wanted = GetParam();
    const std::vector<Page> pages = Scan(std::string(wanted.settings) + " sheetcount=1");
    ASSERT_FALSE(pages.empty());
    const Page& page = pages.front();
    EXPECT_EQ(page.Get("imageformat"), wanted.format);
    if (wanted.size) {
        EXPECT_EQ(page.pixels.size(), wanted.size);
    }
    // Compares only as many bytes as the case gives; an empty text matches whatever the image
    // begins with.
    EXPECT_EQ(page.pixels.substr(0, strlen(wanted.begins)), wanted.begins);
}

// The Size case asks for 4800 by 3600 and gets 400 by 300 pixels at 100 dpi, so the settings count
// in 1/1200 inch. Compression expects the three bytes that start a JPEG file.
INSTANTIATE_TEST_SUITE_P(
    , PagesFollow,
    testing::Values(PageCase{"Resolution", "imageresolutionx=100_dpi", "rgb_24", 850u * 1100 * 3, "\xfc\xfc\xfa"},
                    PageCase{"Format", "imageformat=gray_8 imageresolutionx=100_dpi", "gray_8", 850u * 1100, "\xfb"},
                    PageCase{"Size", "imagecroppingmode=fixed imagewidth=4800 imageheight=3600 imageresolutionx=100_dpi",
                             "rgb_24", 400u * 300 * 3, ""},
                    PageCase{"Compression", "compressionmode=jpeg imageresolutionx=100_dpi", "rgb_24", 0, "\xff\xd8\xff"}),
    [](const auto& page) { return page.param.name; });

}  // namespace
