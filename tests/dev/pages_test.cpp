// The pages of the simulated scanner: each follows the settings that the scanner got through the driver.

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <string>
#include <thread>
#include <vector>

#include "tests/support/common/installation.h"

extern "C" const char* DriverEntry(const char* task);

namespace {

struct Page {
    std::string report;
    std::string pixels;

    std::string Get(const std::string& name) const
    {
        const size_t begin = report.find("<" + name + ">") + name.size() + 2;
        const std::string text = report.substr(begin, report.find("</" + name + ">") - begin);
        return text.starts_with("<![CDATA[") ? text.substr(9, text.size() - 12) : text;
    }
};

class Pages : public testing::Test {
protected:
    Pages()
    {
        m_installation.AddModel();
        unsetenv("ZOR_SIMSCRIPT");
    }
    ~Pages() override { Send("interfaceclose"); }

    static Page Send(const std::string& command, const std::string& arguments = "")
    {
        return {DriverEntry(("<task id='1' reply='0'>\n<" + command + ">" + arguments + "</" + command + ">\n</task>\n").c_str()), ""};
    }

    // settings: "id=value id=value"
    static std::vector<Page> Scan(const std::string& settings)
    {
        EXPECT_EQ(Send("interfaceopen").Get("status"), "success");
        EXPECT_EQ(Send("sessionbegin").Get("status"), "success");
        for (size_t at = 0; at < settings.size();) {
            const size_t end = std::min(settings.find(' ', at), settings.size());
            const size_t equals = settings.find('=', at);
            EXPECT_EQ(Send("set", "<id>" + settings.substr(at, equals - at) + "</id><value>" +
                                      settings.substr(equals + 1, end - equals - 1) + "</value>").Get("status"), "success")
                << settings.substr(at, end - at);
            at = end + 1;
        }
        EXPECT_EQ(Send("scanbegin").Get("status"), "success");
        std::vector<Page> pages;
        for (;;) {
            Page page = Send("getoutput");
            const std::string status = page.Get("status");
            if (status == "noimageready" || status == "endofsheet") {
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
                continue;
            }
            if (status != "success") {
                EXPECT_EQ(status, "endofoutput");
                break;
            }
            page.pixels = OsTestInstallation::Read(page.Get("imagefilename"));
            EXPECT_EQ(page.pixels.size(), std::stoul(page.Get("imagesize")));
            Send("imageend", "<imagefilename>" + page.Get("imagefilename") + "</imagefilename>");
            pages.push_back(std::move(page));
        }
        EXPECT_EQ(Send("scanend").Get("status"), "success");
        return pages;
    }

    OsTestInstallation m_installation;
};

TEST_F(Pages, DifferBySideAndSheet)
{
    const std::vector<Page> pages = Scan("imageresolutionx=100_dpi sheetcount=4");
    ASSERT_EQ(pages.size(), 8u);
    for (size_t a = 0; a < pages.size(); ++a) {
        EXPECT_EQ(pages[a].Get("cameratype"), a % 2 ? "rear" : "front");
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
    for (const size_t edge : {25, 850 - 26})  // where the chart has its border
        EXPECT_LT(static_cast<uint8_t>(pages.front().pixels[500 * 850 + edge]), 100) << edge;
}

struct PageCase {
    const char* name;
    const char* settings;
    const char* format;
    size_t size;         // of the first image; 0: compressed
    const char* begins;  // its first bytes
};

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
    EXPECT_EQ(page.pixels.substr(0, strlen(wanted.begins)), wanted.begins);
}

INSTANTIATE_TEST_SUITE_P(, PagesFollow, testing::Values(
    PageCase{"Resolution", "imageresolutionx=200_dpi", "rgb_24", 1700u * 2200 * 3, "\xfc\xfc\xfa"},
    PageCase{"Format", "imageformat=gray_8 imageresolutionx=100_dpi", "gray_8", 850u * 1100, "\xfb"},
    PageCase{"Size", "imagecroppingmode=fixed imagewidth=4800 imageheight=3600 imageresolutionx=100_dpi", "rgb_24", 400u * 300 * 3, ""},
    PageCase{"Compression", "compressionmode=jpeg imageresolutionx=100_dpi", "rgb_24", 0, "\xff\xd8\xff"}),
    [](const auto& info) { return info.param.name; });

}  // namespace
