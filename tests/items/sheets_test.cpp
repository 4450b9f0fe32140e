// Detecting sheets and what happens to them: patch codes, indexing, multifeeds, stacks and cut documents.

#include <gtest/gtest.h>

#include <filesystem>

#include "tests/items/support/rules.h"

// Checks how settings that act on whole sheets open, close and correct one another: patch codes,
// image addresses, multifeeds, stacks and cutting. Many rows change several settings in turn,
// because the outcome depends on the order: a later choice may take a code from an earlier one,
// push a length along or be refused because something still relies on the old value. A row starts
// without the changes of the row before. The sound for a multifeed is tested with real files
// instead, since choosing one can copy it into the user's folder.
TEST(PatchRules, DetectionAndActions)
{
    // clang-format off
    OsTestRules({
        {"patch codes are read for image addresses", "everything", {}, {"patchcodedetectionenabled=false", "patchtype1@disabledrw", "patchtype10@readwrite"}},
        {"as soon as these are chosen", "everything", {"indexingformat=imageaddress"}, {"patchcodedetectionenabled@readwrite"}},
        {"with an image address", "everything", {"indexingformat=imageaddress", "patchtype2=true"},
         {"patchcodedetectionenabled=true", "patchtype2@readwrite", ">patchtype2=true"}},
        {"one reader stays on", "everything", {"indexingformat=imageaddress", "patchhead1!false", "patchhead2=true", "patchhead1=false", "patchhead2!false", "patchhead3=true", "patchhead2=false"},
         {"patchhead3=true"}},
        {"an action belongs to one code", "everything", {"patchtype10=endjob", "patchtype12=endjob", "patchtype13=none"},
         {"patchtype10=none", "patchtype12=endjob"}},
        {"what the model lacks", "everything -patchtypeaction -indexingformat -patchtogglemode", {},
         {"patchtype10@undefined", "patchtype15@undefined", "patchtype1@undefined", "patchhead1@undefined", "patchtransfer@undefined", "patchcodedetectionenabled@undefined",
          "patchtogglemode@undefined", "indexingformat@undefined", "iastarting@undefined", "ialeveltofollow1@undefined", "batchcount@undefined", "iatemplateprevious@readwrite"}},
        {"a flatbed can't toggle", "everything", {"patchtogglemode=bothsides", "papersource=flatbed"}, {"patchtogglemode=none"}},
        {"what is on already wins over cut documents", "everything", {"patchtogglemode=bothsides", "splitdocumentcount=intotwoimages"},
         {"patchtogglemode=bothsides", "splitdocumentcount@disabledrw"}},
        {"a preview doesn't toggle", "everything", {"patchtogglemode=bothsides", "previewmode=true"}, {"patchtogglemode=bothsides", ">patchtogglemode=none"}},
    });
    // clang-format on
}

// The fields of an address build on each other. The third can't be emptied while the second is
// filled, so the second has to go first; the template then becomes custom and the starting address
// is empty. A batch level needs its field: template 5 refuses level3 and template 4 takes it, and
// changing from 4 to 5 drops the level to level1. Settings that only make sense with an address
// choose it by themselves, as batchcountenabled and an A in the printed sequence do, while a
// printed 1 doesn't. Counting sheets and counting batches exclude each other.
TEST(IndexingRules, FollowTheImageAddress)
{
    // clang-format off
    OsTestRules({
        {"a template fills its fields", "everything", {"indexingformat=imageaddress", "iatemplate=1"},
         {"iatemplatea=FFFFFFFFF", "iatemplateb=333333", "iatemplatec=222222", "iatemplated=111111", "iastarting=A.1.0.0", "iatemplateprevious=1"}},
        {"changing anything of it chooses it", "everything", {"batchlevel!level2", "batchcountenabled=true"},
         {"indexingformat=imageaddress", "batchcount=1", "iatemplatea@readwrite", "iastarting@readwrite"}},
        {"a level needs its field", "everything", {"batchcountenabled=true", "iatemplate=5", "batchlevel!level3", "iatemplate=4", "batchlevel=level3"},
         {"batchlevel=level3"}},
        {"which stays while a higher level counts on it", "everything", {"iatemplate=1", "iatemplatec!", "iatemplateb=", "iatemplatec="},
         {"iatemplate=custom", "iastarting="}},
        {"and goes with it", "everything", {"iatemplate=4", "batchcountenabled=true", "batchlevel=level3", "iatemplate=5"}, {"batchlevel=level1"}},
        {"printed fields choose it", "everything", {"printerwritesequencestring=A"}, {"indexingformat=imageaddress"}},
        {"printed counters don't", "everything", {"printerwritesequencestring=1"}, {"indexingformat=none"}},
        {"counters of documents and sheets", "everything", {"indexingformat=multiplepage"},
         {"indexingdocument@readwrite", "indexingsheet@readwrite", "iastarting@disabledrw"}},
        {"counters of documents alone", "everything", {"indexingformat=singlepage"}, {"indexingdocument@readwrite", "indexingsheet@hidden"}},
        {"a count of sheets ends batches", "everything", {"batchcountenabled=true", "sheetcount=3"}, {"batchcountenabled=false", "batchcount@disabled"}},
    });
    // clang-format on
}

// A response opens with the first detection, by length or by sound. Switching on the sound sensors
// without naming one turns them on together. Afterwards one has to stay on: with four of the five
// off, the left can't be switched off until the right is back. For this the right may also be set
// to ignorezone, which opens the height of its zone as well. The flatbed disables detection and
// response but leaves the sensor itself writable. If only one response exists there is nothing to
// choose, so it is undefined.
TEST(MultifeedRules, SensorsAndResponse)
{
    // clang-format off
    OsTestRules({
        {"a response needs a detection", "everything", {}, {"multifeedresponse@disabled", "multifeedsoundenabled@disabled", "multifeeduddssensorleft@disabled"}},
        {"by length", "everything", {"multifeedlengthenabled=true", "multifeedsoundenabled=true"},
         {"multifeedresponse@readwrite", "multifeedsound@readwrite", "multifeeduddssensorleft@disabled"}},
        {"by sound", "everything", {"multifeeduddssensitivity=low", "multifeeduddssensorleft=true"}, {"multifeedresponse@readwrite", "multifeeduddssensorleft@readwrite"}},
        {"with all sensors, unless some are chosen", "everything", {"multifeeduddssensitivity=high"},
         {"multifeeduddssensorleft=true", "multifeeduddssensorcenter=true", ">multifeeduddssensorright=true"}},
        {"not on the flatbed", "everything", {"multifeeduddssensitivity=low", "papersource=flatbed"},
         {"multifeeduddssensitivity@disabled", "multifeedlengthenabled@disabled", "multifeedresponse@disabled", "multifeeduddssensorleft@readwrite"}},
        {"one sensor stays on", "everything",
         {"multifeeduddssensitivity=low", "multifeeduddssensorleftcenter=false", "multifeeduddssensorcenter=false",
          "multifeeduddssensorrightcenter=false", "multifeeduddssensorright=false", "multifeeduddssensorleft!false", "multifeeduddssensorright=ignorezone",
          "multifeeduddssensorleft=false"},
         {"multifeeduddssensorleft=false", "multifeeduddssensorzoneheight@readwrite"}},
        {"no zone without its sensor", "everything", {"multifeeduddssensitivity=low"}, {"multifeeduddssensorzoneheight@disabled"}},
        {"a single response is no choice", "everything -multifeedresponse +multifeedresponse=endofjob", {}, {"multifeedresponse@undefined"}},
    });
    // clang-format on
}

// Whatever is chosen, the setting has to point into the user's folder. The steps share that folder
// and rely on what earlier ones left in it.
TEST(MultifeedRules, SoundLiesWithTheUser)
{
    namespace fs = std::filesystem;
    const OsTestInstallation installation;
    const OsTestDriverServices services;
    const std::string folder = installation.Var("/driver/profiles/sounds/");
    const std::string elsewhere = installation.Var("/elsewhere/");
    std::string installed;
    {
        // Needed only for the installed path. The database is closed before the sound is written,
        // and the next one is made with the file already there.
        OsTestDatabase database("everything");
        installed = std::string(database->ProfileGetCurrentProfileDirectory()) + "/sounds/ding.wav";
    }
    OsTestInstallation::Write(installed, "ding");
    OsTestDatabase database("everything");
    // The value passed to change begins with = or !, so one helper covers both accepted and
    // refused changes.
    const auto expect = [&](const std::string& path) { OsTestExpect(database.Get(), "multifeedsound=" + path); };
    const auto change = [&](const std::string& value) { OsTestChange(database.Get(), "multifeedsound" + value); };
    // The installed sound has been copied without any change being made, and the setting names the
    // copy, not the original.
    expect(folder + "ding.wav");
    EXPECT_EQ(OsTestInstallation::Read(folder + "ding.wav"), "ding");

    OsTestInstallation::Write(elsewhere + "gong.wav", "new");
    OsTestInstallation::Write(folder + "gong.wav", "old");
    // A bare name means the file in the user's folder, so the old content stays although a new
    // gong.wav lies elsewhere.
    change("=gong.wav");
    expect(folder + "gong.wav");
    EXPECT_EQ(OsTestInstallation::Read(folder + "gong.wav"), "old");
    // A full path from elsewhere is copied over the file of that name. The path expected is the
    // same as before, so only the content tells the two cases apart.
    change("=" + elsewhere + "gong.wav");
    expect(folder + "gong.wav");
    EXPECT_EQ(OsTestInstallation::Read(folder + "gong.wav"), "new");

    OsTestInstallation::Write(elsewhere + "empty.wav");
    // In order: no name, a file that doesn't exist, a folder, and a file without content.
    for (const std::string& refused : {std::string(), std::string("missing.wav"), elsewhere, elsewhere + "empty.wav"})
        change("!" + refused);

    // The same file by another way, and one that can't be copied.
    fs::create_directory_symlink(folder, elsewhere + "link");
    // Source and target are one file here. Copying it onto itself could empty it, which is why the
    // content is read again.
    change("=" + elsewhere + "link/gong.wav");
    expect(folder + "gong.wav");
    EXPECT_EQ(OsTestInstallation::Read(folder + "gong.wav"), "new");
    // A folder with something in it already has the name, so no file can take its place. The
    // change is still accepted, but the setting ends up empty.
    fs::create_directories(folder + "taken.wav/in");
    OsTestInstallation::Write(elsewhere + "taken.wav", "new");
    change("=" + elsewhere + "taken.wav");
    expect("");
    // The three are ding.wav, gong.wav and the folder taken.wav. Its inner folder isn't counted
    // because the iterator doesn't descend, and a leftover of the failed copy would make four.
    EXPECT_EQ(std::distance(fs::directory_iterator(folder), fs::directory_iterator()), 3) << "nothing half copied stays";
}

// Switching stacking on opens the multifeed and patch code settings, but the lengths wait for a
// length mode: lessthan opens the first, and between opens the second, which is otherwise hidden.
// Taking away the codes 10 to 15 makes those undefined and leaves 6 merely disabled.
TEST(StackingRules, LengthsAndCodes)
{
    // With between, the first length may not exceed the second, and the one set last wins. After
    // 6000 for the first, 4800 for the second pulls the first down to 4800; 6000 for the first
    // alone lifts the second to 6000.
    OsTestRules({
        {"off",
         "everything",
         {},
         {"dualstackingenabled@readwrite", "dualstackingmultifeed@disabled", "dualstackingpatchtype10@disabled",
          "dualstackinglength1@disabled", "dualstackinglength2@hidden"}},
        {"on",
         "everything",
         {"dualstackingenabled=true"},
         {"dualstackingmultifeed@readwrite", "dualstackingpatchtype10@readwrite", "dualstackinglength1@disabled"}},
        {"one length",
         "everything",
         {"dualstackingenabled=true", "dualstackinglengthmode=lessthan"},
         {"dualstackinglength1@readwrite", "dualstackinglength2@hidden"}},
        {"two lengths stay in order",
         "everything",
         {"dualstackingenabled=true", "dualstackinglengthmode=between", "dualstackinglength1=6000",
          "dualstackinglength2=4800"},
         {"dualstackinglength1=4800", "dualstackinglength2@readwrite"}},
        {"either way",
         "everything",
         {"dualstackingenabled=true", "dualstackinglengthmode=between", "dualstackinglength1=6000"},
         {"dualstackinglength2=6000", "dualstackinglength1[3000..40800]"}},
        {"a model without some codes",
         "everything -dualstackingpatchtype10thru15",
         {},
         {"dualstackingpatchtype10@undefined", "dualstackingpatchtype6@disabled"}},
        {"a model with one stack",
         "everything -dualstacking",
         {},
         {"dualstackingenabled@undefined", "dualstackinglength1@undefined", "dualstackingstack@undefined",
          "dualstackingpatchtype15@undefined"}},
    });
}

// Cutting yields to settings that already claim the images: merging, a folded sleeve and patch
// sheets disable it. The last can be undone indirectly, because automatic colour detection sets
// patchtogglemode to none and so makes cutting writable again.
TEST(SplittingRules, LengthsAndConflicts)
{
    // The lengths push each other in both directions: 12000 for the first lifts the second from
    // 9000, then 4800 for the second pulls the first down with it. The sheet is the upper limit,
    // so shortening it to 9600 cuts a length of 12000 and ends the range there. The limit isn't
    // lost for good: with a sheet of 12000 again, the range reaches 12000.
    OsTestRules({
        {"off",
         "everything",
         {},
         {"splitdocumentcount@readwrite", "splitdocumentlengthmode@disabled", "splitdocumentlength1@disabled",
          "splitdocumentlength2@hidden"}},
        {"two lengths stay in order",
         "everything",
         {"splitdocumentcount=intofourimages", "splitdocumentlengthmode=between", "splitdocumentlength2=9000",
          "splitdocumentlength1=12000", "splitdocumentlength2=4800"},
         {"splitdocumentlength1=4800", "splitdocumentlength2@readwrite"}},
        {"merged images disable it", "everything", {"imagemerge=frontontop"}, {"splitdocumentcount@disabledrw"}},
        {"a folded sleeve, too", "everything", {"sleevedocument=folded"}, {"splitdocumentcount@disabledrw"}},
        {"and patch sheets, until colour detection ends them",
         "everything",
         {"patchtogglemode=bothsides", "frontcolor.autocolorcontent=low"},
         {"patchtogglemode=none", "splitdocumentcount@readwrite"}},
        {"lengths follow the longest sheet",
         "everything",
         {"splitdocumentcount=intotwoimages", "splitdocumentlength1=12000", "sheetheight=9600"},
         {"splitdocumentlength1=9600", "splitdocumentlength1[3000..9600]"}},
        {"and may grow again",
         "everything",
         {"splitdocumentcount=intotwoimages", "sheetheight=9600", "sheetheight=12000"},
         {"splitdocumentlength1[3000..12000]"}},
        {"a model without",
         "everything -splitdocumentcount",
         {},
         {"splitdocumentcount@undefined", "splitdocumentlengthmode@undefined", "splitdocumentlength1@undefined",
          "splitdocumentlength2@undefined"}},
    });
}
