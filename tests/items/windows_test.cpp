// Cameras, windows and their sizes follow the paper's way through the scanner.

#include <gtest/gtest.h>

#include "tests/items/support/rules.h"

TEST(WindowRules, FollowThePaper)
{
    OsTestRules({
        {"a one-sided document leaves one side's cameras", "everything", {"inputdocument=onesidedfront"},
         {"frontcolor.windowenabled=true", "rearcolor.windowenabled=false"}},
        {"a folded sleeve gives the same kind of image of both halves", "everything",
         {"frontcolor.imageformat=gray_8", "sleevedocument=folded"}, {"rearcolor.imageformat=gray_8", "rearcolor.colorbalancemode@1"}},
        {"a scanner without a rear camera", "everything -duplex", {}, {"rearcolor.windowenabled@0", "frontcolor.windowenabled@4"}},
        {"a reset leaves a camera on", "everything",
         {"inputdocument=onesidedfront", "frontbitonal.windowenabled=true", "frontcolor.windowenabled=false", "~frontbitonal.windowenabled"},
         {"frontbitonal.windowenabled=false", "frontcolor.windowenabled=true", "rearcolor.windowenabled=false"}},
        {"on each side of a two-sided document", "everything",
         {"frontbitonal.windowenabled=true", "rearbitonal.windowenabled=true", "frontcolor.windowenabled=false",
          "rearcolor.windowenabled=false", "~frontbitonal.windowenabled"},
         {"frontcolor.windowenabled=true", "rearcolor.windowenabled=false", "rearbitonal.windowenabled=true"}},
        {"a scanner without colour begins with its bitonal camera", "everything -imageformat=rgb_24", {},
         {"frontbitonal.windowenabled=true", "frontcolor.windowenabled@0"}},
    });
}
