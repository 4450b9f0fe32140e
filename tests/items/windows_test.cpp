// Cameras, windows and their sizes follow the paper's way through the scanner.

#include <gtest/gtest.h>

#include "db/core/settings/db_cdbdatum.h"
#include "tests/items/support/rules.h"

// Each row gives a title, the scanner, the changes and the expectations; a "-" in the scanner's
// text takes something away from "everything". The rows on resets depend on the order of their
// changes: the bitonal front camera is turned on before the colour one is turned off, and
// resetting it then brings the colour camera back. In the two-sided row this happens for the front
// only, as the rear still has its bitonal camera.
TEST(WindowRules, FollowThePaper)
{
    // clang-format off
    OsTestRules({
        {"a one-sided document leaves one side's cameras", "everything", {"inputdocument=onesidedfront"},
         {"frontcolor.windowenabled=true", "rearcolor.windowenabled=false"}},
        {"a folded sleeve gives the same kind of image of both halves", "everything",
         {"frontcolor.imageformat=gray_8", "sleevedocument=folded"}, {"rearcolor.imageformat=gray_8", "rearcolor.colorbalancemode@disabled"}},
        {"a scanner without a rear camera", "everything -duplex", {}, {"rearcolor.windowenabled@undefined", "frontcolor.windowenabled@readwrite"}},
        {"a reset leaves a camera on", "everything",
         {"inputdocument=onesidedfront", "frontbitonal.windowenabled=true", "frontcolor.windowenabled=false", "~frontbitonal.windowenabled"},
         {"frontbitonal.windowenabled=false", "frontcolor.windowenabled=true", "rearcolor.windowenabled=false"}},
        {"on each side of a two-sided document", "everything",
         {"frontbitonal.windowenabled=true", "rearbitonal.windowenabled=true", "frontcolor.windowenabled=false",
          "rearcolor.windowenabled=false", "~frontbitonal.windowenabled"},
         {"frontcolor.windowenabled=true", "rearcolor.windowenabled=false", "rearbitonal.windowenabled=true"}},
        {"a scanner without colour begins with its bitonal camera", "everything -imageformat=rgb_24", {},
         {"frontbitonal.windowenabled=true", "frontcolor.windowenabled@undefined"}},
    });
    // clang-format on
}

// Windows cut further images out of a page. They have values of their own, within the limits that the page has.
TEST(WindowRules, FurtherWindowsHaveValuesOfTheirOwn)
{
    const OsTestInstallation installation;
    const OsTestDriverServices services;
    OsTestDatabase database("everything");
    // The page is the front camera's image without a window number; the other two are window 2 of
    // the front and of the rear.
    CDbDatum* const page = OsTestFindSetting(database.Get(), "frontcolor.FRAMEWIDTH");
    CDbDatum* const front = OsTestFindSetting(database.Get(), "frontcolor_02.FRAMEWIDTH");
    CDbDatum* const rear = OsTestFindSetting(database.Get(), "rearcolor_02.FRAMEWIDTH");
    ASSERT_EQ(front->GetWindow(), 2);
    // Both are noted before anything changes, for the comparison at the end.
    const int width = database->GetCurrentLong(page);
    const int most = database->RangeGetCurrentMax(page);

    // Narrows the window's own range around 1200, which must not reach the page.
    EXPECT_EQ(database->RangeSetCurrent(front, 1200, 600, 2400, 1), DB_STS_SUCCESS);
    EXPECT_EQ(database->GetCurrentLong(front), 1200);
    EXPECT_EQ(database->CopySideToSide(rear, front), OS_STS_SUCCESS);
    EXPECT_EQ(database->GetCurrentLong(rear), 1200);
    // One more than the page's maximum must be refused.
    EXPECT_NE(database->SetCurrentLong(front, most + 1, false), DB_STS_SUCCESS);
    EXPECT_EQ(database->ResetCurrent(front), DB_STS_SUCCESS);
    // A reset window takes the page's default, not the 1200 set before.
    EXPECT_EQ(database->GetCurrentLong(front), database->GetDefaultLong(page));
    // Setting, copying and resetting the windows has left the page's value and limit as they were.
    EXPECT_EQ(database->GetCurrentLong(page), width);
    EXPECT_EQ(database->RangeGetCurrentMax(page), most);
}
