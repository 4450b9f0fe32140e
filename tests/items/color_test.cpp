// Colour detection, the background and colour dropout.

#include <gtest/gtest.h>

#include <cstring>

#include "db/core/db_lookup2.h"
#include "tests/items/support/rules.h"

// Each case has a title, a scanner, the changes applied to it and what must hold afterwards. A "="
// compares a value, "@" how the setting may be used, and ">" what goes to the scanner. The changes
// run in order, so "high" followed by "none" tests the way back to an amount of 1. Colour and
// bitonal images of one side share their limits: an amount of 50 set on frontcolor is read from
// frontbitonal, while the rear side keeps its own eagerness.
TEST(ColorRules, DetectColorOnOneSide)
{
    // clang-format off
    OsTestRules({
        {"both images of a side share the eagerness and its limits", "everything", {"frontbitonal.autocolorcontent=medium"},
         {"frontcolor.autocolorcontent=medium", "frontcolor.autocoloramount=47", "frontbitonal.autocolorthreshold=20",
          "frontbitonal.autocoloramount@disabled", "rearcolor.autocolorcontent=none", ">autocolordetect=on"}},
        {"only one's own eagerness has limits to set", "everything",
         {"frontcolor.autocolorcontent=custom", "frontcolor.autocoloramount=50"},
         {"frontbitonal.autocoloramount=50", "frontbitonal.autocoloramount@readwrite", "frontcolor.autocolorthreshold@readwrite", "frontcolor.autocolorignorebackground@readwrite"}},
        {"none brings the usual limits back", "everything", {"frontcolor.autocolorcontent=high", "frontcolor.autocolorcontent=none"},
         {"frontbitonal.autocoloramount=1", "frontcolor.autocolorignorebackground@disabled"}},
        {"asking for both images ends it for that side", "everything",
         {"frontcolor.autocolorcontent=low", "rearcolor.autocolorcontent=low", "frontbitonal.windowenabled=true"},
         {"frontcolor.autocolorcontent=none", "rearcolor.autocolorcontent=low"}},
        {"a folded sleeve ends it", "everything", {"rearcolor.autocolorcontent=custom", "sleevedocument=folded"},
         {"rearcolor.autocolorcontent=none", "rearcolor.autocoloramount@disabled", "rearcolor.autocolorignorebackground@disabled", ">autocolordetect=off"}},
    });
    // clang-format on
}

TEST(ColorRules, ChooseTheBackground)
{
    // The scanner text can add or take away abilities with "+" and "-". In the flatbed case the
    // front is set to white, yet black must be sent, since the paper source decides which
    // background applies. Where white is taken away, the front becomes read-only while the rear
    // can still be chosen, so the sides are judged separately.
    OsTestRules({
        {"a side has one background",
         "everything",
         {"frontcolor.background=white"},
         {"frontbitonal.background=white", "rearcolor.background=black", ">background=white"}},
        {"or both sides have",
         "everything +backgroundsidessame=true",
         {"rearbitonal.background=white"},
         {"frontcolor.background=white"}},
        {"the flatbed has its own",
         "everything +modeldirectoryflatbed +backgroundflatbed=black",
         {"frontcolor.background=white", "papersource=flatbed"},
         {">background=black"}},
        {"a single one is no choice",
         "everything -background_adf=white",
         {},
         {"frontcolor.background@readonly", "rearcolor.background@readwrite"}},
        {"automatic adjustment has a strength",
         "everything",
         {"frontcolor.backgroundadjustmode=automatic"},
         {"frontcolor.backgroundadjustaggressiveness@readwrite", "frontcolor.backgroundadjustapplyto@disabled"}},
        {"and a change to white a colour",
         "everything",
         {"frontcolor.backgroundadjustmode=changetowhite"},
         {"frontcolor.backgroundadjustapplyto@readwrite"}},
    });
}

// The texts are copied without a bound, so each must fit its array in the entry together with the
// closing zero.
static void Fill(DbEcdo& entry, const char* name, const char* flatbed, const char* text, const char* algorithm)
{
    // Clears the whole entry first, because slots are filled again when the scanner reports new
    // colours.
    entry = {};
    strcpy(entry.name, name);
    strcpy(entry.nameflatbed, flatbed);
    strcpy(entry.text, text);
    strcpy(entry.algorithm, algorithm);
}

// The scanner drops three colours of its own, and those that users taught it.
static void BringDropouts(CDatabase* database)
{
    auto& own = database->DeviceGetEcdoHeader()->ecdo;
    // Slot 0 holds the choice of no colour, and the scanner's own colours keep the order of their
    // slots: slot 1 is file01 and bears the label "Rot".
    Fill(own[0], "(none)", "(none)", "None", "normal");
    Fill(own[1], "Red", "RedGlass", "Rot", "normal");
    // This is the entry with "pmcdo", and the one for which ecdoaggressiveness can be set; with
    // Red it stays disabled.
    Fill(own[2], "Several", "SeveralGlass", "Mehrere", "pmcdo");
    Fill(own[3], "Form", "FormGlass", "Formular", "normalformdata");
    auto& taught = database->DeviceGetEcdoCustomHeader()->ecdo;
    Fill(taught[0], "(none)", "(none)", "None", "discovery");
    // Taught colours are not numbered by slot. Brown stands before Amber here, but Amber becomes
    // file01 and Brown file02, as the tests that choose file02 and expect Brown or "b" show.
    Fill(taught[1], "Brown", "Brown", "b", "normal");
    Fill(taught[2], "Amber", "Amber", "a", "normal");
    own[0].value = taught[0].value = 2;
    database->ConfigSetNumber("gotecdovalues", 1, DB_CONFIGTARGET_MODEL);
}

// The scanner's own colours and the taught ones exclude each other: choosing in one list sets the
// other to none, whichever was chosen first. The first table gets its colours from BringDropouts;
// the second runs without it, and there the lists stay undefined.
TEST(DropoutRules, OfferWhatTheScannerDrops)
{
    // clang-format off
    OsTestRules({
        {"by the scanner's names", "everything", {"frontbitonal.ecdo=Red"},
         {"frontbitonal.ecdo{(none) Red Several Form}", "frontbitonal.ECDOCUSTOM{none file01 file02}", "frontbitonal.ecdoincludenondropped@readwrite",
          "frontbitonal.ecdoaggressiveness@disabled"}},
        {"several colours more or less", "everything", {"frontbitonal.ecdo=Several"}, {"frontbitonal.ecdoaggressiveness@readwrite"}},
        {"colour images keep their colours", "everything", {},
         {"frontcolor.ecdo@disabled", "frontcolor.ECDOCUSTOM@disabled", "frontcolor.ecdoaggressiveness@hiddenrw", "frontcolor.ecdoincludenondropped@hiddenrw"}},
        {"gray ones don't", "everything", {"frontcolor.imageformat=gray_8", "frontcolor.ecdo=Form"},
         {"frontcolor.ecdo@readwrite", "frontcolor.ecdotreatascolor@readwrite", ">ecdo=Form"}},
        {"a taught one takes the place of the scanner's", "everything", {"frontbitonal.ecdo=Red", "frontbitonal.ECDOCUSTOM=file02"},
         {"frontbitonal.ecdo=(none)", "frontbitonal.ECDOCUSTOM=file02"}},
        {"and is what the scanner then drops", "everything", {"frontcolor.imageformat=gray_8", "frontcolor.ECDOCUSTOM=file02"},
         {">ecdo=Brown"}},
        {"and the other way round", "everything", {"frontbitonal.ECDOCUSTOM=file02", "frontbitonal.ecdo=Red"},
         {"frontbitonal.ECDOCUSTOM=none"}},
        {"the flatbed calls them otherwise", "everything +modeldirectoryflatbed", {"frontcolor.imageformat=gray_8", "frontcolor.ecdo=Red", "papersource=flatbed"},
         {">ecdo=RedGlass"}},
    }, BringDropouts);
    // clang-format on
    OsTestRules({
        {"none have arrived",
         "everything",
         {},
         {"frontbitonal.ecdo@undefined", "frontbitonal.ECDOCUSTOM@undefined", "frontbitonal.ecdoaggressiveness@undefined",
          "frontbitonal.ecdoincludenondropped@disabled"}},
    });
}

TEST(DropoutRules, KeepTheChoiceWhenTheScannerLearnsAnother)
{
    // Declared before the database, so that both are still there when the database is destroyed.
    const OsTestInstallation installation;
    const OsTestDriverServices services;
    OsTestDatabase database("everything", nullptr, BringDropouts);
    // One choice from each list, on different sides, since they would cancel each other on the
    // same image.
    OsTestChange(database.Get(), "frontbitonal.ECDOCUSTOM=file02");
    OsTestChange(database.Get(), "rearbitonal.ecdo=Form");

    // It also has more of its own than there are values for.
    const auto load = [](DbCallbackBlock* block) -> EOSSTS {
        // Captures nothing and takes the database from the block. It brings the known colours
        // again before it adds others, as the reload has to find the chosen ones among them.
        BringDropouts(block->database);
        // Sorts behind Amber and Brown and becomes file03, so file02 still means Brown.
        Fill(block->database->DeviceGetEcdoCustomHeader()->ecdo[3], "Cyan", "Cyan", "c", "normal");
        for (int i = 4; i < 63; ++i)
            Fill(block->database->DeviceGetEcdoHeader()->ecdo[i], ("Color" + std::to_string(i)).c_str(), "", "", "normal");
        return OS_STS_SUCCESS;
    };
    database->RegisterCallback(DB_CALLBACK_LOAD, DB_ID_ECDO, DB_BIN_BITONAL_FRONT, load, nullptr);
    database->ReloadEcdo();

    OsTestExpect(database.Get(), "frontbitonal.ECDOCUSTOM=file02");
    OsTestExpect(database.Get(), "frontbitonal.ECDOCUSTOM{none file01 file02 file03}");
    OsTestExpect(database.Get(), "rearbitonal.ecdo=Form");
    CDbDatum* const dropout = OsTestFindSetting(database.Get(), "rearbitonal.ecdo");
    // Slots 0 to 62 make 63 entries, but the list stops at 61. Those left over must not put an
    // item 0 into it either.
    EXPECT_EQ(database->EnumGetCurrentItemCount(dropout), 61);
    EXPECT_FALSE(database->EnumHasCurrentItem(dropout, 0));
}

TEST(DropoutRules, KeepTheirNamesInAnotherLanguage)
{
    const OsTestInstallation installation;
    const OsTestDriverServices services;
    OsTestDatabase database("everything", nullptr, BringDropouts);
    // Both changes run on one database, so the labels must also survive a switch between
    // languages. They are the texts that came with the colours, not translations: "Rot" stays
    // "Rot" in English.
    for (const char* const change : {"language=en_usa", "language=de_deu"}) {
        OsTestChange(database.Get(), change);
        EXPECT_STREQ(database->LookupDbEnum(database->LookupEdbid(DB_ID_ECDO), DB_ID_ECDO_ENUM_FILE01)->label, "Rot");
        EXPECT_STREQ(database->LookupDbEnum(database->LookupEdbid(DB_ID_ECDOCUSTOM), DB_ID_ECDOCUSTOM_ENUM_FILE02)->label,
                     "b");
    }
}
