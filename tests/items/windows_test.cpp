// Cameras, windows and their sizes follow the paper's way through the scanner.

#include <gtest/gtest.h>

#include "tests/items/support/rules.h"

TEST(WindowRules, FollowThePaper)
{
    OsTestRules({
        {"a one-sided document leaves one side's cameras", "everything", {"inputdocument=onesidedfront"},
         {"frontcolor.windowenabled=true", "rearcolor.windowenabled=false"}},
        {"a scanner without a rear camera", "everything -duplex", {}, {"rearcolor.windowenabled@0", "frontcolor.windowenabled@4"}},
    });
}
