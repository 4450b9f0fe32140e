// Cropping decides what else can be done to an image: straightening it, its border, its edges.

#include <gtest/gtest.h>

#include "tests/items/support/rules.h"

// Long paper applies to all images at once, so leaving it on one image takes the others out of it
// too. Automatic edge fill relies on automatic cropping: choosing it turns relative cropping into
// automatic, and switching off deskew ends it again. The two rules meet when the rear is set to
// long paper, since this spreads to the front and ends the edge fill there. The order of the
// changes matters in these cases, as the later one wins. With both photo modes taken away, the
// last case expects just the other six in the list.
TEST(CroppingRules, DecideWhatElseAnImageCanHave)
{
    // clang-format off
    OsTestRules({
        {"long paper is cropped alike on all sides", "everything", {"frontcolor.imagecroppingmode=longpaper"},
         {"frontbitonal.imagecroppingmode=longpaper", "rearcolor.imagecroppingmode=longpaper", "rearcolor.imagedeskew@disabled"}},
        {"and left together", "everything", {"frontcolor.imagecroppingmode=longpaper", "rearcolor.imagecroppingmode=relative"},
         {"frontcolor.imagecroppingmode=relative", "frontbitonal.imagedeskew=true"}},
        {"counted sheets end long paper", "everything", {"frontcolor.imagecroppingmode=longpaper", "sheetcount=3"},
         {"frontcolor.imagecroppingmode=fixed", "frontcolor.addborder@readwrite", "frontcolor.imageoffsety@readwrite"}},
        {"and so do edges found on one image", "everything", {"frontcolor.imagecroppingmode=longpaper", "frontcolor.edgefill=automatic"},
         {"rearcolor.imagecroppingmode=automatic", "rearcolor.imagedeskew=true", "rearcolor.addborder@readwrite", "rearcolor.edgefill=none"}},
        {"photos are always straightened and have no border", "everything",
         {"frontcolor.imagecroppingmode=automatic", "frontcolor.addborder=true", "frontcolor.imagecroppingmode=photo"},
         {"frontcolor.imagedeskew=true", "frontcolor.imagedeskew@disabled", "frontcolor.addborder=false", "frontcolor.addborder@disabled"}},
        {"found edges need found borders", "everything", {"frontcolor.imagecroppingmode=relative", "frontcolor.edgefill=automatic"},
         {"frontcolor.imagecroppingmode=automatic", "frontcolor.imagedeskew@readwrite", "frontcolor.addborder@readwrite", "frontcolor.edgefilltop@disabled",
          "frontcolor.edgefillallsides@disabled"}},
        {"which end with them", "everything", {"frontcolor.edgefill=automatic", "frontcolor.imagedeskew=false"},
         {"frontcolor.edgefill=none"}},
        {"also for long paper on the other side", "everything", {"frontcolor.edgefill=automatic", "rearcolor.imagecroppingmode=longpaper"},
         {"frontcolor.edgefill=none"}},
        {"a preview of the whole sheet isn't straightened", "everything", {"frontcolor.imagecroppingmode=fixed", "previewmode=true"},
         {">imagecroppingmode=fixed", ">imagedeskew=false", ">addborder=false"}},
        {"a scanner crops in its own ways only", "everything -imagecroppingmode=photo -imagecroppingmode=photoinroi", {},
         {"frontcolor.imagecroppingmode{automatic fixed relative aggressive longpaper none}"}},
    });
    // clang-format on
}

// With a white fill the widths can be set, each within its own range: up to 16800 at the bottom
// and 14400 on the right. With edgefillallsides the top width leads; it is set after the switch
// here, so a later change must also reach the bottom and the right, while the rear stays at 0. On
// the flatbed a bottom width of 15000 is within the feeder's range, but only 14040 is sent. A
// scanner that offers nothing but "none" leaves the fill and its widths undefined.
TEST(EdgeRules, ColorTheEdgesOfAnImage)
{
    // clang-format off
    OsTestRules({
        {"each edge has its width", "everything", {"frontcolor.edgefill=white", "frontcolor.edgefilltop=120", "frontcolor.edgefillleft=240"},
         {"frontcolor.edgefilltop=120", "frontcolor.edgefillbottom=0", "frontcolor.edgefillleft=240", "frontcolor.edgefillbottom@readwrite",
          "frontcolor.edgefillbottom[0..16800]", "frontcolor.edgefillright[0..14400]", ">edgefilltop=120"}},
        {"or all have the top one's", "everything",
         {"frontcolor.edgefill=white", "frontcolor.edgefillallsides=true", "frontcolor.edgefilltop=120"},
         {"frontcolor.edgefillbottom=120", "frontcolor.edgefillright=120", "frontcolor.edgefillbottom@disabledrw", "frontcolor.edgefilltop@readwrite",
          "frontcolor.edgefillallsize=true", "rearcolor.edgefillbottom=0"}},
        {"the flatbed is shorter than the feeder", "everything +modeldirectoryflatbed",
         {"papersource=flatbed", "frontcolor.edgefill=white", "frontcolor.edgefillbottom=15000"}, {">edgefillbottom=14040"}},
        {"a scanner that knows no fill", "everything -edgefill +edgefill=none", {},
         {"frontcolor.edgefill@undefined", "frontcolor.edgefilltop@undefined", "frontcolor.edgefillbottom@undefined", "frontcolor.edgefillallsides@undefined"}},
    });
    // clang-format on
}
