// The scan frame, the page size and all that depends on them follow each other.

#include <gtest/gtest.h>

#include "tests/items/support/rules.h"

// Checks how frames, named pages, the sheet, the multifeed length and the merging of sides react
// to one another. The cases are tables for OsTestRules: title, scanner, changes in order,
// expectations. In a change = sets, ! is refused and ~ resets; in an expectation > means what is
// sent, @ access, braces the choices and brackets the range. Lengths count 1200 to the inch, so
// usletter is 10200 by 13200. Centring a4 on a sheet 14400 wide gives (14400 - 9912) / 2 = 2244. A
// lower sheet moves a frame before cutting it: 12000 - 10008 = 1992.
TEST(FrameRules, FollowThePage)
{
    // clang-format off
    OsTestRules({
        {"a model begins with its usual page on its own sheet", "everything", {},
         {"imagepreset=usletter", "frontcolor.imagewidth=10200", "frontcolor.imageheight=13200", "physicalwidth[14400..14400]",
          "frontcolor.imageheight[600..16800]", "frontcolor.imagewidth[600..14400]", "rearcolor.windowsize=usletter"}},
        {"a page is centred in the feeder, for all windows", "everything", {"frontcolor.imagecroppingmode=fixed", "imagepreset=a4"},
         {"frontcolor.imagewidth=9912", "frontcolor.imageheight=14028", "frontcolor.imageoffsetx=2244", "frontcolor.imageoffsety=0",
          "frontcolor.windowsize=a4", ">imagewidth=9912", ">imageoffsetx=2244"}},
        {"but not on the flatbed", "everything", {"papersource=flatbed", "frontcolor.imagecroppingmode=fixed", "imagepreset=a4"},
         {"frontcolor.imagewidth=9912", "frontcolor.imageoffsetx=0"}},
        {"no page leaves the whole sheet", "everything", {"frontcolor.imagecroppingmode=relative", "imagepreset=none"},
         {"frontcolor.imagewidth=14400", "frontcolor.imageheight=16800", "frontcolor.imageoffsetx=0"}},
        {"automatic cropping needs no frame", "everything", {"frontcolor.imagecroppingmode=fixed", "frontcolor.imagecroppingmode=automatic"},
         {"frontcolor.imagewidth@disabledrw", "frontcolor.imageoffsety@disabledrw", "frontcolor.imageskewangle@disabledrw", "imagepreset@disabledrw", "frontcolor.windowsize@disabledrw"}},
        {"a frame of one's own is no known page", "everything", {"frontcolor.imagecroppingmode=relative", "frontcolor.imagewidth=6000"},
         {"frontcolor.windowsize=none", "imagepreset=none", "rearcolor.imagewidth=10200", "frontcolor.imagewidth@readwrite"}},
        {"unless all images have that size", "everything",
         {"frontcolor.imagecroppingmode=relative", "frontcolor.windowsize=a4", "rearcolor.windowsize=a4", "frontbitonal.windowsize=a4",
          "rearbitonal.windowsize=a4"},
         {"imagepreset=a4", "rearcolor.imagewidth=9912"}},
        {"also when the user draws it", "everything",
         {"frontcolor.imagecroppingmode=relative", "frontcolor.imageheight=16800", "rearcolor.imageheight=16800",
          "frontbitonal.imageheight=16800", "rearbitonal.imageheight=16800"},
         {"imagepreset=uslegal"}},
        {"long paper is the same on both sides and begins at its edge", "everything",
         {"frontcolor.imagecroppingmode=longpaper", "imagepreset=none", "frontcolor.imagewidth=6000", "frontcolor.imageoffsetx=1200"},
         {"rearbitonal.imagewidth=6000", "rearcolor.imageoffsetx=1200", "rearcolor.imageoffsety=0", "frontcolor.imageoffsety@disabledrw",
          "frontcolor.imageskewangle@disabledrw"}},
        {"a lower sheet moves a frame up, then shortens it", "everything",
         {"frontcolor.imagecroppingmode=relative", "imagepreset=none", "frontcolor.imageheight=10008", "frontcolor.imageoffsety=3000",
          "sheetheight=12000"},
         {"frontcolor.imageheight=10008", "frontcolor.imageoffsety=1992", "frontcolor.imageheight[600..12000]"}},
        {"what is left of a page begins where that would", "everything",
         {"sheetheight=12000", "frontcolor.imagecroppingmode=fixed"}, {"imagepreset=none", "frontcolor.imageoffsetx=2100"}},
        {"whatever cuts it out", "everything",
         {"frontcolor.imagecroppingmode=fixed", "frontcolor.imageheight=6000", "frontcolor.imagecroppingmode=automatic",
          "frontcolor.imagecroppingmode=relative"},
         {"imagepreset=none", "frontcolor.imageoffsetx=0"}},
        {"also on long paper", "everything", {"sheetheight=12000", "frontcolor.imagecroppingmode=longpaper"},
         {"frontbitonal.imageoffsetx=2100", "rearcolor.imageoffsetx=2100"}},
        {"unless the user has moved it", "everything",
         {"frontcolor.imagecroppingmode=fixed", "frontcolor.imageheight=6000", "frontcolor.imageoffsetx=1200",
          "frontcolor.imagecroppingmode=relative"},
         {"frontcolor.imageoffsetx=1200"}},
        {"nor does a reset bring back a page that is longer than the sheet", "everything",
         {"frontcolor.imagecroppingmode=relative", "sheetheight=12000", "imagepreset=a5", "~imagepreset", "imagepreset!uslegal"},
         {"imagepreset=none", "frontcolor.imageheight=12000"}},
        {"of one image", "everything",
         {"frontcolor.imagecroppingmode=relative", "sheetheight=12000", "frontcolor.windowsize=a5", "~frontcolor.windowsize",
          "frontcolor.windowsize!uslegal"},
         {"frontcolor.windowsize=none", "frontcolor.imageheight=9912"}},
        {"or of all images, with long paper", "everything",
         {"frontcolor.imagecroppingmode=longpaper", "sheetheight=12000", "~rearcolor.imageheight"},
         {"frontcolor.imageheight=12000", "rearcolor.imageheight=12000"}},
        {"a tilted frame stays on the sheet", "everything",
         {"frontcolor.imagecroppingmode=relative", "imagepreset=none", "frontcolor.imagewidth=6000", "frontcolor.imageheight=13200",
          "frontcolor.imageskewangle=50000", "frontcolor.imageoffsetx!1140", "frontcolor.imageoffsetx=1200"},
         {"frontcolor.imageoffsetx=1200", ">imageskewangle=50000"}},
        {"a known page lies straight", "everything",
         {"frontcolor.imagecroppingmode=relative", "frontcolor.imageskewangle=50000", "imagepreset=a4"},
         {"frontcolor.imageskewangle=0"}},
        {"a page is turned while it fits the sheet", "everything",
         {"frontcolor.imagecroppingmode=relative", "frontcolor.orientation=rot270", "frontcolor.orientation=false", "imagepreset=uslegal",
          "frontcolor.orientation!rot270"},
         {"frontcolor.orientation=false"}},
        {"a preview shows the whole sheet, straight and unturned", "everything",
         {"frontcolor.imagecroppingmode=fixed", "imagepreset=a4", "frontcolor.imagerotateorthogonal=90_degrees", "previewmode=true"},
         {">imagewidth=14400", ">imageheight=16800", ">imageoffsetx=0", ">imagerotateorthogonal=0_degrees", ">imageresolutionx=150_dpi"}},
    });
    // clang-format on
}

// The multifeed length must reach the longest frame and may not pass the sheet, so its range runs
// from one to the other. With a sheet of 40800 and a frame of 19200, a user's 14400 is raised to
// 19200; shortening the frame to 12000 opens the range to 12000..40800 and brings 14400 back. A
// value that the user sets in between replaces the one remembered, even if it equals what the
// frame forced: after 24000 and then 19200, 19200 stays. When the sheet itself cuts the frame,
// here to 16800, the remembered 14400 survives that as well.
TEST(FrameRules, KeepTheSizesThatTheScannerTakes)
{
    // Angles count 10000 to the degree. At 45 degrees a frame 6000 wide and h high takes (6000 +
    // h) * 0.7071 of the sheet's height, so a sheet of 9600 cuts h from 9600 to 7577: 13577 *
    // 0.7071 is about 9600. Shortening can't help where the width is too long: at 90 degrees a
    // width of 9600 passes the sheet of 9000 whatever the height, so 4800 stays. The tilt in
    // FollowThePage fits the same geometry: at 5 degrees a height of 13200 swings out by about
    // 1150, so an offset of 1140 is refused and 1200 taken.
    OsTestRules({
        {"standard sizes are sent while snapping is on",
         "everything",
         {"snaptosizeenabled=true"},
         {"snaptosize{usledger usletter}", "snaptosize@readwrite", ">snaptosize=usledger", ">snaptosize=usletter"}},
        {"and none while it is off", "everything", {}, {"snaptosize@disabled", ">!snaptosize"}},
        {"a scanner without snapping",
         "everything -snaptosize",
         {},
         {"snaptosize@undefined", "snaptosizeenabled@undefined"}},
        {"a turned frame is cut until it fits the sheet",
         "everything",
         {"sheetheight=40800", "frontcolor.imagecroppingmode=fixed", "imagepreset=none", "frontcolor.imagewidth=6000",
          "frontcolor.imageoffsetx=8400", "frontcolor.imageheight=9600", "frontcolor.imageskewangle=450000",
          "sheetheight=9600"},
         {"frontcolor.imageheight=7577"}},
        {"but not when only its width is too long for it",
         "everything",
         {"frontcolor.imagecroppingmode=fixed", "imagepreset=none", "frontcolor.imagewidth=9600",
          "frontcolor.imageheight=4800", "frontcolor.imageoffsetx=4800", "frontcolor.imageskewangle=900000",
          "sheetheight=9000"},
         {"frontcolor.imageheight=4800"}},
        {"the page limit is as long as the longest frame",
         "everything",
         {"multifeedlengthenabled=true", "frontcolor.imagecroppingmode=fixed", "imagepreset=uslegal"},
         {"multifeedlength=16800", "multifeedlength[16800..16800]"}},
        {"a frame below the sheet leaves the longest there is",
         "everything",
         {"sheetheight=40800", "multifeedlengthenabled=true", "frontcolor.imagecroppingmode=fixed", "imagepreset=none",
          "frontcolor.imageheight=40800", "frontcolor.imageoffsety=0"},
         {"multifeedlength=40800", "multifeedlength[40800..40800]"}},
        {"and the user's length comes back",
         "everything",
         {"sheetheight=40800", "multifeedlengthenabled=true", "multifeedlength=14400", "frontcolor.imagecroppingmode=fixed",
          "frontcolor.imageheight=19200", "frontcolor.imageheight=12000"},
         {"multifeedlength=14400", "multifeedlength[12000..40800]"}},
        {"unless it is set anew",
         "everything",
         {"sheetheight=40800", "multifeedlengthenabled=true", "multifeedlength=14400", "frontcolor.imagecroppingmode=fixed",
          "frontcolor.imageheight=19200", "multifeedlength=24000", "imagecroppingmode=automatic"},
         {"multifeedlength=24000"}},
        {"or anew to what the frame has made of it",
         "everything",
         {"sheetheight=40800", "multifeedlengthenabled=true", "multifeedlength=14400", "frontcolor.imagecroppingmode=fixed",
          "frontcolor.imageheight=19200", "multifeedlength=24000", "multifeedlength=19200", "imagecroppingmode=automatic"},
         {"multifeedlength=19200"}},
        {"also when the sheet has cut the frame",
         "everything",
         {"sheetheight=40800", "multifeedlengthenabled=true", "multifeedlength=14400", "frontcolor.imagecroppingmode=fixed",
          "frontcolor.imageheight=19200", "sheetheight=16800", "frontcolor.imageheight=12000"},
         {"multifeedlength=14400", "multifeedlength[12000..16800]"}},
    });
}

// Merging needs one image on each side, both of the same kind and format. A second window, sides
// that may differ or a gray front beside a colour rear lock imagemerge; making the rear gray too
// opens it again. The lock also holds for what is sent: after frontontop and then sidesdifferent,
// the scanner is told none. A folded sleeve turns sidesdifferent off and thereby frees the choice.
// Without a rear camera imagemerge is undefined rather than locked.
TEST(ImageRules, MergeTheSidesOfASheet)
{
    // Both sides are asked for outright, so a locked imagemerge comes from the change under test
    // and not from a missing side.
    const std::vector<const char*> mergeable = {"inputdocument=twosided"};
    // Works on a copy, so mergeable stays the same for the next case. The vector holds bare
    // pointers, which is fine for string literals as they outlive the call; the c_str() of a
    // temporary string would dangle by the time OsTestRules reads it.
    const auto after = [&](std::initializer_list<const char*> changes) {
        std::vector<const char*> all = mergeable;
        // The additions go last because changes apply in order and a later one can undo an earlier
        // one, as folded does with sidesdifferent.
        all.insert(all.end(), changes);
        return all;
    };
    // clang-format off
    OsTestRules({
        {"one kind of image on both sides", "everything", mergeable, {"imagemerge@readwrite"}},
        {"both kinds of image", "everything", after({"frontbitonal.windowenabled=true"}), {"imagemerge@disabledrw"}},
        {"different settings of the sides", "everything", after({"imagemerge=frontontop", "sidesdifferent=true"}), {"imagemerge@disabledrw", ">imagemerge=none"}},
        {"a folded sleeve has one document", "everything", after({"sidesdifferent=true", "sleevedocument=folded"}), {"sidesdifferent=false", "imagemerge@readwrite"}},
        {"gray and colour", "everything", after({"frontcolor.imageformat=gray_8"}), {"imagemerge@disabledrw"}},
        {"gray on both sides", "everything", after({"frontcolor.imageformat=gray_8", "rearcolor.imageformat=gray_8"}), {"imagemerge@readwrite"}},
        {"a scanner with one side", "everything -duplex", {}, {"imagemerge@undefined"}},
    });
    // clang-format on
}
