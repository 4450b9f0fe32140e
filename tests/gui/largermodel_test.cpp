// The settings window on a model with what no simulated one has: three scan windows, and the options of the preview.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "db/core/settings/db_cdbenum.h"
#include "tests/support/driver/frontend.h"
#include "tests/support/driver/window.h"

namespace {

// Widens the simulated scanner's database to three scan windows and two preview options, then
// checks how the settings window answers. SetUp depends on its order: the interface opens and
// loads the database, Offer rewrites four of its items, and only then the session begins, which
// fits the result to the scanner. Both tests send requests through the window and read the
// replies, one for the windows' widths, the other for whether a preview image comes along.
class LargerModel : public testing::Test, protected OsTestFrontEnd {
protected:
    // The built-in database is loaded when the interface opens; the session's begin fits it to the scanner.
    void SetUp() override
    {
        module.SetScript("inquiry everything\npaper 2400 2400\nsheet\n");
        ASSERT_EQ(Status("interfaceopen", "<callername>test</callername>"), "success");
        Offer(DB_ID_WINDOW, 0, 2);
        Offer(DB_ID_WINDOWBIN, 0, 11);
        Offer(DB_ID_PREVIEWQUALITY, 1, 2);
        Offer(DB_ID_FORCEPREVIEWRESCAN, 1, 2);
        ASSERT_EQ(Status("sessionbegin"), "success");
        ASSERT_EQ(window.Begin(), "success");
        window.RegisterAll();
    }

    // Makes the item offer the values from first to last, both ends included, as default and as
    // current ones: 0 and 2 give 0, 1 and 2.
    static void Offer(EDBID id, int first, int last)
    {
        auto* const item = static_cast<CDbEnum*>(CDbDatum::DbDatumFind(0, id, DB_BIN_MACHINE));
        if (item->GetAccess() == DB_ACCESS_UNDEFINED)
            item->InitEnumLong(id, DB_BIN_MACHINE, DB_ACCESS_READWRITE, DB_DEVICEDATA_NONE, first, first);
        // Emptied first, or the values of the loaded database would stay beside the new ones.
        item->DeleteAllDefaultItems();
        item->DeleteAllCurrentItems();
        for (int value = first; value <= last; ++value) {
            item->AddDefaultItem(value);
            item->AddCurrentItem(value);
        }
    }

    // "id=value ..."; an entry without a value is a request.
    void Prepare(const std::string& steps)
    {
        std::istringstream each(steps);
        for (std::string step; each >> step;) {
            // In contrast=3 the sign is found at 8, so contrast is set to 3; updatesuspend has no
            // sign and is sent as a request. Steps are split at blanks, so a value can't contain
            // one.
            const size_t is = step.find('=');
            EXPECT_EQ(is == step.npos ? window.Status(step)
                                      : Element(window.Set(step.substr(0, is), step.substr(is + 1)), "status"),
                      "success")
                << step;
        }
    }

    // Of the windows that the reply lists.
    std::string WidthsAfter(const std::string& request)
    {
        std::string widths;
        const std::string list = Element(window.Ask("<" + request + "></" + request + ">"), "reportwindows");
        // The search stops at the opening bracket of a windowid tag. ++at steps over it, so the
        // next search can't hit the same window again, and Element reads the first width that
        // follows.
        for (size_t at = 0; (at = list.find("<windowid>", at)) != list.npos;)
            widths += Element(list.substr(++at), "imagewidth") + " ";
        return widths;
    }

    OsTestWindow window{installation};
};

TEST_F(LargerModel, AddsAndDeletesWindows)
{
    EXPECT_EQ(WidthsAfter("windowadd"), "10200 14400 ");
    EXPECT_EQ(window.Value("croppingmode"), "fixed");
    // No windowtag is given, so this shows that the added window is the chosen one: the second
    // width goes from 14400 to 2400.
    Prepare("imagewidth=2400");
    EXPECT_EQ(WidthsAfter("windowadd"), "10200 2400 14400 ");
    EXPECT_EQ(window.Status("windowadd"), "fail");
    // The tag names the second window while the third is the chosen one, so 2400 becomes 3600.
    EXPECT_EQ(window.Status("setvaluelist", "<id>imagewidth</id><windowtag>rearcolor_01</windowtag><value>3600</value>"),
              "success");
    EXPECT_EQ(WidthsAfter("getregistered"), "10200 3600 14400 ");
    Prepare("windowtag=frontcolor_01");
    EXPECT_EQ(WidthsAfter("windowdelete"), "10200 14400 ");
    Prepare("requestcancel");
    EXPECT_EQ(WidthsAfter("getregistered"), "10200 ");
}

TEST_F(LargerModel, RefreshesThePreviewByWhatHasChanged)
{
    enum Outcome { kNothing, kRefreshes, kAsks };
    const auto set = [](const std::string& id, const std::string& value) {
        return "<setvalue><id>" + id + "</id><value>" + value + "</value></setvalue>";
    };
    // The order matters, as settings carry over from case to case. contrast 1 has to ask while
    // previewupdate is not yet set; contrast 2 comes after it and refreshes, and repeated it does
    // nothing, because the value is the same.
    const struct {
        std::string before;  // while no preview is on; it lasts
        std::string request;
        Outcome outcome;
    } cases[] = {
        {"", set("contrast", "1"), kAsks},
        {"", set("imageresolutionx", "100_dpi"), kNothing},
        {"", set("blankimagemode", "content"), kNothing},
        {"", set("imagecroppingmode", "fixed"), kAsks},
        {"", set("imageformat", "gray_8"), kAsks},
        {"", set("ecdo", "Red"), kNothing},
        {"", set("previewupdate", "true"), kAsks},
        {"", set("contrast", "2"), kRefreshes},
        {"", set("contrast", "2"), kNothing},
        {"", set("ecdo", "Green"), kRefreshes},
        {"blankimagemode=none", set("blankimagemode", "content"), kRefreshes},
        {"", set("imageformat", "rgb_24"), kRefreshes},
        {"", set("windowtag", "rearcolor_00"), kRefreshes},
        {"windowtag=frontcolor_00", set("forcepreviewrescan", "true"), kAsks},
        {"", set("forcepreviewrescan", "false"), kNothing},
        {"", set("stamptext", "on"), kAsks},
        {"", set("previewquality", "high"), kAsks},
        {"", set("imageresolutionx", "150_dpi"), kAsks},
        {"", set("imageformat", "gray_8"), kAsks},
        {"", set("ecdo", "Blue"), kAsks},
        {"", "<setvaluelist><id>background</id><windowtag>frontcolor_00</windowtag><value>white</value></setvaluelist>",
         kAsks},
        {"", set("profile", "Color"), kAsks},
    };
    for (const auto& [before, request, outcome] : cases) {
        SCOPED_TRACE(request);
        // The preview is off while the case is prepared, so that only the request itself meets
        // one. An empty entry merely leaves two blanks, which the splitting skips.
        Prepare("previewmode=false " + before + " previewmode=true");
        const int id = window.Tell("post " + request);
        if (outcome == kAsks)
            window.Tell("answer yes");
        const std::string reply = window.Reply(id);
        ASSERT_EQ(Element(reply, "status"), "success");
        ASSERT_EQ(reply.find("<reportimage>") != reply.npos, outcome != kNothing);
        ASSERT_EQ(window.Status("imageend"), "success");
    }

    // One question for all that has changed meanwhile.
    Prepare("previewmode=true updatesuspend contrast=3 brightness=3 stamptext=on");
    const int resume = window.Tell("post <updateresume></updateresume>");
    window.Tell("answer yes");
    EXPECT_THAT(window.Reply(resume), testing::HasSubstr("<reportimage>"));
}

}  // namespace
