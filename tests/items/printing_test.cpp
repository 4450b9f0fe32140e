// What is printed on a sheet or its image, and stamped onto the image.

#include <gtest/gtest.h>

#include "db/core/settings/db_cdbdatum.h"
#include "db/core/settings/db_cdbstamps.h"
#include "tests/items/support/rules.h"

// Checks how the settings for printing and stamping depend on one another, mostly through tables
// that one helper runs. A row gives a title, the abilities of the scanner with some added or taken
// away, the changes to make and what must hold afterwards. The changes run in the order written,
// and a row doesn't inherit what the row before it has changed. In a change = must be accepted and
// ! refused; in an expectation @ asks for the access, braces for the choices and brackets for the
// range. Tests that need files set up their own installation and database.
TEST(PrinterRules, PrintOnSheetOrImage)
{
    // clang-format off
    OsTestRules({
        {"nothing is printed", "everything", {},
         {"printerenabled@readwrite", "printerfont@disabled", "printerposition@disabled", "printonimagepositionx@disabled"}},
        {"the imprinter", "everything", {"printerenabled=true"},
         {"printerfont@readwrite", "printerposition@readwrite", "printonimagepositionx@disabled"}},
        {"not on the flatbed", "everything", {"printerenabled=true", "papersource=flatbed"},
         {"printerenabled@disabled", "printertest@disabled", "printerfont@disabled"}},
        {"a test print takes its place", "everything", {"printerenabled=true", "printertest=true"},
         {"printerenabled@disabled", "printerdate@disabledrw", "printerfont@disabled", "printerposition@readwrite"}},
        {"and gives it back", "everything", {"printerenabled=true", "printertest=true", "printertest=false"},
         {"printerenabled@readwrite", "printerdate@readwrite", "printerfont@readwrite"}},
        {"on the image of a scanned side", "everything", {"printonimagefront=true", "inputdocument=onesidedfront"},
         {"printonimagefront@readwrite", "printonimagerear@disabledrw", "printonimagepositiony@readwrite", "printerfont@readwrite"}},
        {"a model without", "everything -printer -printonimage", {},
         {"printerenabled@undefined", "printerdate@undefined", "printerfont@undefined", "printertimeformat@undefined", "printonimagefront@undefined",
          "printerwritesequencestring@undefined", "printerindex@readwrite"}},
        {"formats that an older imprinter knows", "everything -printerdateformat -printertimeformat", {},
         {"printerdateformat{mmddyyyy ddmmyyyy yyyymmdd ddd yyyyddd}", "printertimeformat@undefined"}},
        {"the place lies on the sheet", "everything", {"printerenabled=true", "printerposition=12000", "sheetheight=6000"},
         {"printerposition=6000", "printerposition[0..6000]"}},
        {"also without limits from the scanner", "feeder", {}, {"printerposition=0", "printerposition[0..16800]"}},
    });
    // clang-format on
}

// A counter must fit its digits: with 3 of them 1000 is refused and 999 taken, and when only 2
// remain the 999 becomes 0, not 99. The value to start from falls from 100 to 0 in the same way.
// The check rests while printing is off, so 1000 then passes with 3 digits. One patch code can't
// both reset and count: giving patchtype1 to the increment sets the reset to never. Choosing
// multiplepage turns the printer on and puts E F among the Z of the sequence; going back to none
// undoes both.
TEST(PrinterRules, CountIndexes)
{
    // clang-format off
    OsTestRules({
        {"has its digits", "everything",
         {"printerenabled=true", "printerindexdigits=3", "printerindex!1000", "printerindex=999", "printerindexdigits=2"},
         {"printerindex=0"}},
        {"any while nothing is printed", "everything",
         {"printerenabled=true", "printerindexdigits=3", "printerenabled=false", "printerindex=1000"},
         {"printerindex=1000"}},
        {"so has the one to start from", "everything",
         {"printerenabled=true", "printerindexresetvalue=100", "printerindexdigits=2"},
         {"printerindexresetvalue=0"}},
        {"a patch counts or starts anew", "everything",
         {"printerenabled=true", "printerindexreset=patchtype1", "printerindexincrement=patchtype1"},
         {"printerindexreset=never", "printerindexincrement=patchtype1"}},
        {"documents are counted in print", "everything", {"indexingformat=multiplepage"},
         {"printerenabled=true", "printonimagefront=false",
          "printerwritesequencestring=ZZZZZZZZZZZZZZZZZZZZZZZZZZZZZZE FZZZZZZZ"}},
        {"and no longer", "everything", {"indexingformat=multiplepage", "indexingformat=none"},
         {"printerenabled=false", "printerwritesequencestring=ZZZZZZZZZZZZZZZZZZZZZZZZZZZZZZZZZZZZZZZZ", "printerfont@disabled"}},
    });
    // clang-format on
}

// Lengths are counted as printed, not as typed. Three 1 in the sequence print the first message
// three times, so 13 characters give 39 and fit, while 14 give 42 and are refused. The second
// message isn't in that sequence and is held only to its own 20. Dates count too: 20 for the
// message and three y of 6 for mmddyy make 38, but hyphens make each y 8 and the sum 44. A date
// needs its leading zeros and a time its colon, and 29 February passes in 2024 but not in 2023.
TEST(PrinterRules, CheckTexts)
{
    // clang-format off
    OsTestRules({
        {"days and times that exist", "everything",
         {"printerenabled=true", "printerdate=2024/02/29", "printerdate!2023/02/29", "printerdate!2024/2/29",
          "printerdate!2024/13/01", "printerdate=", "printertime=23:59", "printertime!24:00", "printertime!2359"},
         {"printertime=23:59"}},
        {"a sequence that can be printed", "everything -indexingformat",
         {"printerenabled=true", "printerwritesequencestring!1x", "printerwritesequencestring=1 s"},
         {"printerwritesequencestring=1 s", ">printerwritesequence1=1 s", ">!printerwritesequencestring"}},
        {"messages that fit together", "everything -indexingformat",
         {"printerenabled=true", "printerwritesequencestring=111", "printerwritesequencemessage1!12345678901234",
          "printerwritesequencemessage1=1234567890123", "printerwritesequencemessage2=12345678901234567890",
          "printerwritesequencemessage2!123456789012345678901"},
         {"printerwritesequencemessage1=1234567890123"}},
        {"formats, too", "everything -indexingformat",
         {"printerenabled=true", "printerwritesequencemessage1=12345678901234567890", "printerwritesequencestring=1yy",
          "printerdateformat=mmddyy", "printerwritesequencestring=1yyy", "printerdatedelimiter!hyphen"},
         {"printerdatedelimiter=none"}},
        {"too many letters are left out", "everything -indexingformat",
         {"printerwritesequencestring=ZZZZZZZZZZZZZZZZZZZZZZZZZZZZZZZZZZZZZZZSxyz"},
         {"printerwritesequencestring=ZZZZZZZZZZZZZZZZZZZZZZZZZZZZZZZZZZZZZZZS"}},
        {"with image addresses in pieces", "everything", {"printerwritesequencestring=1 S"},
         {">printerwritesequence1=1 S", ">printerwritesequence2=", ">printerwritesequence3="}},
        {"a text without image addresses becomes the last group", "everything", {"printerwritesequencestring=1 Y ST"},
         {"printerwritesequencestring=ZZZZZZZZZZZZZZZZZZZZZZZZZZZZZZ1 Y ST"}},
        {"which the scanner must know", "everything -iawritesequence160", {}, {">!printerwritesequence1"}},
    });
    // clang-format on
}

// A sequence of 160 characters meets a model without indexing. The first 120 are dropped and the
// last 40 remain, but a group of three that holds an A, a field of the image address, is replaced
// as a whole: 1AS becomes ZZZ, while 1 S stays.
TEST(PrinterRules, TakeTheSequenceOfAScannerWithImageAddresses)
{
    const OsTestInstallation installation;
    const OsTestDriverServices services;
    OsTestDatabase database("everything -indexingformat");
    CDbDatum* const sequence = OsTestFindSetting(database.Get(), "printerwritesequencestring");
    // These 37 and the three characters under test make the 40 that must be left.
    const std::string rest(37, 'Z');
    // The first pair is written out because braces alone would give the compiler no type to
    // deduce; the second takes its type from it.
    for (const auto& [last, expected] : {std::pair("1 S", "1 S"), {"1AS", "ZZZ"}}) {
        // 120 + 3 + 37 make 160. The text goes straight into the setting instead of through
        // OsTestChange, so the correction has to be called by itself.
        sequence->CopyCurrentString((std::string(120, 'C') + last + rest).c_str());  // as a profile does
        database->FixCurrentAll(sequence);
        OsTestExpect(database.Get(), "printerwritesequencestring=" + (expected + rest));
    }
}

// The details of an effect open with its own switch: a border makes its thickness writable but
// leaves the text size disabled. Opacity is writable even with all effects off. A colour is six
// hexadecimal digits and keeps the case it was typed in; a G, a seventh digit or an empty text is
// refused. The side set by scanning the rear alone is kept when both sides are scanned again. An
// entry with > is checked apart from the setting's access and value, and >! expects that there is
// none.
TEST(StampRules, FollowTheirSwitches)
{
    // clang-format off
    OsTestRules({
        {"all off", "everything", {},
         {"stamptextsize@disabled", "stamptexttemplate@disabled", "stampgraphicalignment@disabled", "stampborderthickness@disabled", "stampcount@disabledrw",
          "stampopacity@readwrite"}},
        {"text", "everything", {"stamptext=on"},
         {"stamptextsize@readwrite", "stamptexttemplate@readwrite", "stampgraphicalignment@disabled", "stampcount@readwrite", ">stamptext=on"}},
        {"border", "everything",
         {"stampborder=on", "stampbordercolorhex=1a2B3c", "stampbordercolorhex!12345G", "stampbordercolorhex!1234567",
          "stampbordercolorhex!"},
         {"stampborderthickness@readwrite", "stamptextsize@disabled", ">stampbordercolorhex=1a2B3c"}},
        {"the scanned side", "everything", {"inputdocument=onesidedrear", "inputdocument=twosided"}, {"stampside=rear"}},
        {"a model without", "everything -stamp", {},
         {"stamptext@undefined", "stamppositionx@undefined", "stampgraphicfilename@undefined", "stampcount@disabledrw", ">!stamptext"}},
        {"positions start at the least", "everything", {}, {"stamppositionx[0..14400]", "stamppositionx=0"}},
    });
    // clang-format on
}

// A template is tidied before it is kept: 1n2n3n4 y is put in capitals, loses its third N because
// two breaks already make three lines, and gets a Z at its end. Messages are measured together
// with the template: for 1 2 the first takes 20 and the space 1, so 19 are left of 40 for the
// second and a twentieth is refused. The counter behaves as the printer's does, with 999 falling
// to 0 when two digits remain.
TEST(StampRules, CheckTexts)
{
    // clang-format off
    OsTestRules({
        {"three lines in capitals", "everything", {"stamptext=on", "stamptexttemplate=1n2n3n4 y"},
         {"stamptexttemplate=1N2N34 YZ"}},
        {"letters with a meaning", "everything", {"stamptext=on", "stamptexttemplate!1X"}, {}},
        {"lines that fit", "everything",
         {"stamptext=on", "stamptexttemplate=1 2", "stamptextmessage1=12345678901234567890",
          "stamptextmessage2!12345678901234567890", "stamptextmessage2=1234567890123456789"},
         {"stamptextmessage2=1234567890123456789"}},
        {"a counter with its digits", "everything",
         {"stamptext=on", "stamptextindexdigits=3", "stampcount!1000", "stampcount=999", "stamptextindexdigits=2"},
         {"stampcount=0"}},
    });
    // clang-format on
}

// The head of a graphic of that many pixels in a row.
static std::string StampGraphic(char pixels)
{
    // The length is passed because the text holds zero bytes; without it the string would end at
    // the first of them.
    std::string picture("\x89PNG\r\n\x1A\n\0\0\0\rIHDR\0\0\0\1\0\0\0\1\10\2\0\0\0", 29);
    // The lowest byte of the width, which PNG stores with the highest byte first. The three bytes
    // before it stay zero, so the width is the number passed in, as long as that is at most 127
    // where char is signed.
    picture[19] = pixels;
    return picture;
}

TEST(StampRules, OfferTheGraphicsThatExist)
{
    // The database is declared after these two and so destroyed before them, while the
    // installation and the services it works with still exist.
    const OsTestInstallation installation;
    const OsTestDriverServices services;
    const std::string folder = installation.Var("/driver/profiles/stamps/");
    OsTestInstallation::Write(folder + "a.png", StampGraphic(1));
    // The graphic is written before the database is made, so that it is among the first choices
    // and becomes the default.
    OsTestDatabase database("everything");
    CDbDatum* const graphic = OsTestFindSetting(database.Get(), "stampgraphicfilename");
    ASSERT_EQ(database->EnumGetCurrentItemCount(graphic), 1);
    OsTestExpect(database.Get(), "stampgraphicfilename=" + folder + "a.png");

    // A second graphic arrives while the database is in use. After the switch is turned on and the
    // current number is set again, both are offered, and that number must still lead to a.png.
    OsTestInstallation::Write(folder + "b.png", StampGraphic(1));
    OsTestChange(database.Get(), "stampgraphic=on");
    database->ForceCurrentLong(graphic, graphic->GetCurrentLong());
    EXPECT_EQ(database->EnumGetCurrentItemCount(graphic), 2);
    OsTestExpect(database.Get(), "stampgraphicfilename=" + folder + "a.png");
}

// The steps build on each other: what is offered at the end depends on each file added, deleted or
// hidden before, so they can't be reordered or run alone.
TEST(StampRules, KeepTheUsersGraphicsBesideTheInstalledOnes)
{
    const OsTestInstallation installation;
    const OsTestDriverServices services;
    std::string installed;
    {
        // This database only tells where the profiles of the model are installed. It is gone
        // before the graphic is put there, and the path is kept as a copy that outlives it.
        OsTestDatabase database("everything");
        installed = std::string(database->ProfileGetCurrentProfileDirectory()) + "/stamps/logo.png";
    }
    const std::string folder = installation.Var("/driver/profiles/stamps/");
    const std::string elsewhere = installation.Var("/elsewhere/");
    OsTestInstallation::Write(installed, StampGraphic(1));
    OsTestInstallation::Write(elsewhere + "seal.png", StampGraphic(100));
    // One pixel above the limit of 100 that the database gets below, while seal.png lies exactly
    // on it.
    OsTestInstallation::Write(elsewhere + "large.png", StampGraphic(101));
    OsTestInstallation::Write(elsewhere + "photo.png", "JFIF");
    OsTestDatabase database("everything", nullptr, [](CDatabase* scanner) {
        scanner->ConfigRangeSetMax("stampgraphicsize", 100, DB_CONFIGTARGET_MODEL);
    });
    OsTestChange(database.Get(), "stampgraphic=on");
    const auto request = [](const std::string& file) { return "<stampgraphicfilename>" + file + "</stampgraphicfilename>"; };
    // Adding takes a bare name from the folder elsewhere, but deleting takes a full path, since
    // the test also deletes from other folders.
    const auto add = [&](const std::string& file) { return database->StampGraphicAdd(request(elsewhere + file).c_str()); };
    const auto remove = [&](const std::string& file) { return database->StampGraphicDelete(request(file).c_str()); };
    const auto expect = [&](const std::string& offered) {
        OsTestExpect(database.Get(), "stampgraphicfilename{" + offered + "}");
    };

    // One is too wide, one has no PNG signature and one doesn't exist.
    for (const char* const refused : {"large.png", "photo.png", "missing.png"})
        EXPECT_NE(add(refused), DB_STS_SUCCESS) << refused;
    EXPECT_EQ(add("seal.png"), DB_STS_SUCCESS);
    // Adding the same graphic again succeeds and doesn't replace the first: the second gets _copy
    // in its name and is the one chosen.
    EXPECT_EQ(add("seal.png"), DB_STS_SUCCESS);
    OsTestExpect(database.Get(), "stampgraphicfilename=" + folder + "seal_copy.png");

    EXPECT_NE(remove(elsewhere + "seal.png"), DB_STS_SUCCESS) << "no stamp, but somebody's file";
    EXPECT_EQ(OsTestInstallation::Read(elsewhere + "seal.png"), StampGraphic(100));
    // The chosen graphic is deleted here, so the choice has to move; it goes to the first one
    // still offered, the installed logo.
    EXPECT_EQ(remove(folder + "seal_copy.png"), DB_STS_SUCCESS);
    expect(installed + " " + folder + "seal.png");
    OsTestExpect(database.Get(), "stampgraphicfilename=" + installed);

    // An installed one is only hidden. What the user adds under its name is another one.
    EXPECT_EQ(remove(installed), DB_STS_SUCCESS);
    expect(folder + "seal.png");
    OsTestInstallation::Write(elsewhere + "logo.png", StampGraphic(2));
    EXPECT_EQ(add("logo.png"), DB_STS_SUCCESS);
    // Its name begins like the installed one's, but its width is 2 instead of 1, so the content
    // would show if restoring had overwritten it.
    OsTestInstallation::Write(elsewhere + "logo.2027.png", StampGraphic(2));
    EXPECT_EQ(add("logo.2027.png"), DB_STS_SUCCESS);
    EXPECT_EQ(remove(folder + "seal.png"), DB_STS_SUCCESS);
    EXPECT_TRUE(database->GetDbStamps()->StampGraphicRestore(false, false, false));
    EXPECT_EQ(OsTestInstallation::Read(folder + "logo.2027.png"), StampGraphic(2));
    EXPECT_EQ(remove(folder + "logo.2027.png"), DB_STS_SUCCESS);
    // The installed graphic is offered again after the restore, and the user's logo.png stands
    // beside it as logo_copy.png because the plain name belongs to the installed one.
    expect(installed + " " + folder + "logo_copy.png");
}
