// What an operator does with his profiles, and that nothing of it is lost.

#include <fstream>

#include "db/core/db_snapshot.h"
#include "db/sorting/db_cdbsorter.h"
#include "os/config/os_coscfg_text.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_coslocale.h"
#include "tests/profiles/profiles_fixture.h"
#include "tests/support/common/smalldisk.h"
#include "tests/support/driver/sortrules.h"

namespace {

using Profiles = ProfilesTest;
using Names = std::set<std::string>;

TEST_F(Profiles, SettingsComeBackWithTheirProfile)
{
    Set(DB_ID_ADFUNIQUE, kDbTrue);  // each profile has time-outs of its own
    Set(DB_ID_LOWPOWERMODEUNIQUE, kDbTrue);
    Set(DB_ID_ADFTIMEOUTENABLED, kDbTrue);
    Set(DB_ID_ENERGYSTAR, 42);
    Set(DB_ID_SIDESDIFFERENT, kDbTrue);  // both images of the front; of the rear's, the scanner chooses one
    SetImage(DB_ID_CAMERAENABLE, DB_BIN_BITONAL_FRONT, kDbTrue);
    SetImage(DB_ID_AUTOCOLORCONTENT, DB_BIN_COLOR_REAR, DB_ID_AUTOCOLORCONTENT_ENUM_MEDIUM);
    SetImage(DB_ID_CONTRAST, DB_BIN_COLOR_FRONT, 7);
    // The "]]>" would end a CDATA section early. It comes back with a blank inside, which is why
    // the text reads "]] >" below, while "<" and "&" return unchanged.
    EXPECT_EQ(Database()->SetCurrentStringFromId(DB_ID_STAMPTEXTMESSAGE1, "a < b ]]> c & d"), 0);
    EXPECT_TRUE(Database()->ProfileIsModified());
    EXPECT_EQ(Database()->ProfileCreate("A", nullptr), 0);
    EXPECT_EQ(Shown(), (Names{"A*", "Black and white", "Color", "Default", "Grayscale"}));

    // Going to another profile first makes sure that A's values come from A later and aren't left
    // over in the database. It also shows that Default takes back what A had changed.
    EXPECT_EQ(Database()->ProfileSetCurrent("Default"), 0);
    EXPECT_EQ(Get(DB_ID_ADFTIMEOUTENABLED), kDbFalse);
    EXPECT_EQ(GetImage(DB_ID_CONTRAST, DB_BIN_COLOR_FRONT), 0);

    Restart();
    EXPECT_EQ(Database()->ProfileSetCurrent("A"), 0);
    EXPECT_EQ(Get(DB_ID_ADFTIMEOUTENABLED), kDbTrue);
    EXPECT_EQ(Get(DB_ID_ENERGYSTAR), 42);
    EXPECT_TRUE(Database()->GetCameraEnable(DB_BIN_BITONAL_FRONT));
    EXPECT_EQ(GetImage(DB_ID_AUTOCOLORCONTENT, DB_BIN_COLOR_REAR), DB_ID_AUTOCOLORCONTENT_ENUM_MEDIUM);
    EXPECT_EQ(GetImage(DB_ID_CONTRAST, DB_BIN_COLOR_FRONT), 7);
    EXPECT_STREQ(Database()->GetCurrentStringFromId(DB_ID_STAMPTEXTMESSAGE1), "a < b ]] > c & d");
    // Loading must not count as a change, even though the stamp text differs from what was first
    // entered.
    EXPECT_FALSE(Database()->ProfileIsModified());

    // Choosing the profile again takes a change back.
    SetImage(DB_ID_CONTRAST, DB_BIN_COLOR_FRONT, 9);
    // One star marks the current profile, a second one that it is modified.
    EXPECT_TRUE(Shown().count("A**"));
    EXPECT_EQ(Database()->ProfileSetCurrent("A"), 0);
    EXPECT_EQ(GetImage(DB_ID_CONTRAST, DB_BIN_COLOR_FRONT), 7);
}

// As an application or the settings window changes them.
TEST_F(Profiles, OneIsModifiedJustWhileSomethingDiffers)
{
    Restart("everything");
    const DbSnapshot kept = Database()->Keep();  // as for a command that fails
    SetImage(DB_ID_CONTRAST, DB_BIN_COLOR_FRONT, 7);
    Set(DB_ID_PRINTERINDEX, 7);
    Database()->PutBack(kept);
    EXPECT_FALSE(Database()->ProfileIsModified());

    SetImage(DB_ID_FRAMEWIDTH, DB_BIN_COLOR_FRONT, 8004);
    ASSERT_EQ(Database()->SetCurrentStringFromId(DB_ID_STAMPTEXTMESSAGE1, "mine"), 0);
    ASSERT_EQ(Database()->ProfileCreate("A", nullptr), 0);
    ASSERT_EQ(Database()->ProfileSetCurrent("Default"), 0);
    ASSERT_EQ(Database()->ProfileSetCurrent("A"), 0);
    Database()->SetDbState(DB_STATE_COMMAND);
    // The saved width is 8004. 9000 differs and makes the profile modified; 8004 again clears
    // that. So the state has to follow from a comparison with the saved values, not from a mark
    // that a setter leaves behind.
    SetImage(DB_ID_FRAMEWIDTH, DB_BIN_COLOR_FRONT, 9000);
    EXPECT_TRUE(Database()->ProfileIsModified());
    SetImage(DB_ID_FRAMEWIDTH, DB_BIN_COLOR_FRONT, 8004);
    EXPECT_FALSE(Database()->ProfileIsModified());

    // A reset is a change as well, since A holds "mine" and not the default text.
    EXPECT_EQ(Database()->ResetCurrent(Database()->Find(DB_ID_STAMPTEXTMESSAGE1)), 0);
    EXPECT_TRUE(Database()->ProfileIsModified());
    EXPECT_EQ(Database()->ProfileSetCurrent("A"), 0);
    EXPECT_STREQ(Database()->GetCurrentStringFromId(DB_ID_STAMPTEXTMESSAGE1), "mine");
}

// A cancelled window takes back its settings, not its profiles.
TEST_F(Profiles, SavedOnesStayWhenTheSettingsComeBack)
{
    SetImage(DB_ID_CONTRAST, DB_BIN_COLOR_FRONT, 7);
    ASSERT_EQ(Database()->ProfileCreate("A", nullptr), 0);
    // The empty name saves A itself with 9; "B" makes a new profile with 5, which becomes the
    // current one. Both times PutBack returns to A with contrast 7. A was saved with 9 by then, so
    // it counts as modified.
    for (const char* const also : {"", "B"}) {
        const DbSnapshot kept = Database()->Keep();
        SetImage(DB_ID_CONTRAST, DB_BIN_COLOR_FRONT, *also ? 5 : 9);
        ASSERT_EQ(Database()->ProfileCreate(also, nullptr), 0);
        EXPECT_FALSE(Database()->ProfileIsModified());
        Database()->PutBack(kept);
        EXPECT_EQ(GetImage(DB_ID_CONTRAST, DB_BIN_COLOR_FRONT), 7);
        EXPECT_TRUE(Shown().count("A**"));
    }
    // A has been saved with 9 since the first round, so the second star goes away, and B remains
    // on the list.
    SetImage(DB_ID_CONTRAST, DB_BIN_COLOR_FRONT, 9);
    EXPECT_TRUE(Shown().count("A*"));
    EXPECT_TRUE(Shown().count("B"));

    // Nor does it count as a change that another program has saved the profile meanwhile.
    ASSERT_EQ(Database()->ProfileSetCurrent("Black and white"), 0);
    ASSERT_EQ(Database()->ProfileRename("C", nullptr), 0);
    const DbSnapshot kept = Database()->Keep();
    const std::string file = Folder("20260101080000001.profile");
    // Another program's save is imitated by a new file renamed over the old one. The added line
    // end changes the file but none of its settings. Neither noticing that nor going back to the
    // earlier snapshot may mark C as modified.
    OsTestInstallation::Write(file + ".new", OsTestInstallation::Read(file) + "\n");
    std::filesystem::rename(file + ".new", file);
    EXPECT_TRUE(Shown().count("C*"));
    Database()->PutBack(kept);
    EXPECT_TRUE(Shown().count("C*"));
}

TEST_F(Profiles, InstalledOnesDoWhatTheirNameSays)
{
    const struct {
        const char* name;
        bool bitonal;
        int format;
    } cases[] = {
        {"Black and white", true, DB_ID_IMAGEFORMAT_ENUM_BW},
        {"Color", false, DB_ID_IMAGEFORMAT_ENUM_RGB_24},
        {"Grayscale", false, DB_ID_IMAGEFORMAT_ENUM_GRAY_8},
    };
    for (const auto& one : cases) {
        ASSERT_EQ(Database()->ProfileSetCurrent(one.name), 0);
        // A profile has to switch on the two cameras of its kind and switch off the two others.
        // The format is compared just for those that should be on.
        for (const EDBBIN bin : {DB_BIN_BITONAL_FRONT, DB_BIN_BITONAL_REAR, DB_BIN_COLOR_FRONT, DB_BIN_COLOR_REAR}) {
            const bool bitonal = bin == DB_BIN_BITONAL_FRONT || bin == DB_BIN_BITONAL_REAR;
            EXPECT_EQ(Database()->GetCameraEnable(bin), bitonal == one.bitonal) << one.name << " " << bin;
            if (bitonal == one.bitonal) {
                EXPECT_EQ(GetImage(DB_ID_IMAGEFORMAT, bin), one.format) << one.name << " " << bin;
            }
        }
    }
    // The first check proves that the log is written and can be searched; without it the missing
    // complaints would say nothing.
    EXPECT_TRUE(m_installation.IsLogged("SetCurrent Profile>>>"));
    for (const char* complaint : {"Discarding", "LookupLexiconEnum failed", "unrecognized"})
        EXPECT_FALSE(m_installation.IsLogged(complaint)) << complaint;
}

TEST_F(Profiles, InstalledProfileIsReplacedByACopy)
{
    const std::string installed = m_installation.Opt("/zor_pilvo/lib/profiles/20260101080000002.profile");
    const std::string original = OsTestInstallation::Read(installed);
    ASSERT_EQ(Database()->ProfileSetCurrent("Color"), 0);
    SetImage(DB_ID_CONTRAST, DB_BIN_COLOR_FRONT, 7);
    // An empty name means the current profile. The installed file must keep its bytes: the change
    // goes to a file of the same name in the user's folder, which from then on stands in for it,
    // so Color is listed once.
    EXPECT_EQ(Database()->ProfileCreate("", nullptr), 0);  // saves
    EXPECT_EQ(OsTestInstallation::Read(installed), original);
    EXPECT_EQ(Files(), Names{"20260101080000002.profile"});
    EXPECT_EQ(Shown(), (Names{"Black and white", "Color*", "Default", "Grayscale"}));

    Restart();
    EXPECT_EQ(Shown(), (Names{"Black and white", "Color", "Default*", "Grayscale"}));
    ASSERT_EQ(Database()->ProfileSetCurrent("Color"), 0);
    EXPECT_EQ(GetImage(DB_ID_CONTRAST, DB_BIN_COLOR_FRONT), 7);
    EXPECT_EQ(Database()->ProfileRename("Mine", nullptr), 0);
    EXPECT_EQ(Shown(), (Names{"Black and white", "Default", "Grayscale", "Mine*"}));
    EXPECT_EQ(Database()->ProfileRename("Color", nullptr), 0) << "its original's name is free for it";

    // With true, the user's version is deleted and the installed Color with contrast 0 comes back.
    // With false, as in a later test, deleted profiles return and the user's own one stays.
    EXPECT_EQ(Database()->ProfileRestoreInstalledProfiles(true), 0);
    ASSERT_EQ(Database()->ProfileSetCurrent("Color"), 0);
    EXPECT_EQ(GetImage(DB_ID_CONTRAST, DB_BIN_COLOR_FRONT), 0);
    EXPECT_TRUE(Files().empty());
}

// Left by a driver that emptied the file before it met the full disk.
TEST_F(Profiles, DamagedCopyDoesntKeepAnInstalledProfileFromBeingSaved)
{
    // The half file hides nothing: Color can still be chosen, from the installed one. Saving needs
    // the damaged file's name, so that file is set aside as ".damaged" and the new version takes
    // its place.
    OsTestInstallation::Write(Folder("20260101080000002.profile"), "<profile>\n<header><id>Col");
    Restart();
    ASSERT_EQ(Database()->ProfileSetCurrent("Color"), 0);
    SetImage(DB_ID_CONTRAST, DB_BIN_COLOR_FRONT, 7);
    EXPECT_EQ(Database()->ProfileCreate(nullptr, nullptr), 0);
    EXPECT_EQ(Files(), (Names{"20260101080000002.profile", "20260101080000002.profile.damaged"}));
    Restart();
    ASSERT_EQ(Database()->ProfileSetCurrent("Color"), 0);
    EXPECT_EQ(GetImage(DB_ID_CONTRAST, DB_BIN_COLOR_FRONT), 7);
}

TEST_F(Profiles, DeletedInstalledProfilesStayAwayUntilTheyAreRestored)
{
    SetImage(DB_ID_CONTRAST, DB_BIN_COLOR_FRONT, 7);
    EXPECT_EQ(Database()->ProfileCreate("A", nullptr), 0);
    for (const char* name : {"Default", "Color", "Grayscale", "Black and white"}) {
        ASSERT_EQ(Database()->ProfileSetCurrent(name), 0) << name;
        // ProfileDelete deletes the current profile; its argument names the one to change to. So
        // A, named here each time, survives and is current after every round.
        EXPECT_EQ(Database()->ProfileDelete("A"), 0) << name;
    }
    EXPECT_EQ(Shown(), Names{"A*"});

    // The deletions last beyond the session. As even Default is gone, the new session starts with
    // A and its contrast of 7.
    Restart();
    EXPECT_EQ(Shown(), Names{"A*"});
    EXPECT_EQ(GetImage(DB_ID_CONTRAST, DB_BIN_COLOR_FRONT), 7);
    EXPECT_EQ(Database()->ProfileRestoreInstalledProfiles(false), 0);
    EXPECT_EQ(Shown(), (Names{"A", "Black and white", "Color", "Default*", "Grayscale"}));

    ASSERT_EQ(Database()->ProfileSetCurrent("A"), 0);
    EXPECT_EQ(Database()->ProfileDelete(nullptr), 0);
    // This also shows that the restored profiles have left no file behind that records their
    // deletion.
    EXPECT_TRUE(Files().empty());
}

TEST_F(Profiles, RefusesNamesThatWouldMislead)
{
    EXPECT_EQ(Database()->ProfileCreate("A", nullptr), 0);
    EXPECT_EQ(Database()->ProfileCreate("B", nullptr), 0);
    // "ü" takes two bytes in UTF-8, so this name has 60 characters in 120 bytes and is accepted.
    // The other one has 60 characters of four bytes and is refused for its 240 bytes. Characters
    // and bytes are limited separately.
    const std::string umlauts60 = [] {
        std::string text;
        for (int i = 0; i < 60; ++i)
            text += "ü";
        return text;
    }();
    std::string wide60;
    for (int i = 0; i < 60; ++i)
        wide60 += "\xF0\x9F\x96\xA8";  // 240 bytes
    const struct {
        const char* what;
        std::string name;
        const char* graphic;
        int status;
    } cases[] = {
        {"in use", "A", nullptr, 4},
        {"of an installed profile", "Color", nullptr, 4},
        {"61 characters", std::string(61, 'x'), nullptr, 4},
        {"too many bytes", wide60, nullptr, 4},
        {"missing picture", "C", "/nowhere.png", 4},
        {"Latin-1", "B\xFCro", nullptr, 4},
        {"a control character", "B\x01", nullptr, 4},
        {"60 characters", umlauts60, nullptr, 0},
        {"the current one, unchanged", umlauts60, nullptr, 0},
    };
    // The order matters: the last row but one creates the name of 60 characters and makes it
    // current, so using it again in the last row is a save and not a clash. A, B and this one make
    // the three files counted below.
    for (const auto& one : cases)
        EXPECT_EQ(Database()->ProfileCreate(one.name.c_str(), one.graphic), one.status) << one.what;
    EXPECT_EQ(Files().size(), 3U);
    EXPECT_EQ(Database()->ProfileRename("A", nullptr), 4);
    EXPECT_EQ(Database()->ProfileRename("B\xFCro", nullptr), 4);
    EXPECT_EQ(Database()->ProfileDelete("nobody"), 4);
    EXPECT_EQ(Database()->ProfileSetCurrent("nobody"), 1);
}

// A picture belongs to its profile: it stays when its source goes, and when another profile gets one of that name.
TEST_F(Profiles, KeepsAPictureOfItsOwn)
{
    // Looking at a picture chooses its profile, so the current one changes with each call. The
    // contents are returned and not the path, because they tell whose copy it is.
    const auto picture = [&](const char* name) {
        const std::string item = Database()->ProfileSetCurrent(name) == 0 ? Database()->ProfileReportProfileItem(1) : "";
        char path[512] = "";
        COsXml::GetContent(item.c_str(), "<graphicfilename>", "</graphicfilename>", path, sizeof path, true);
        return OsTestInstallation::Read(path);
    };
    const std::string installed = picture("Color");
    const std::string given = m_installation.Var("/elsewhere/colordocument.png");
    OsTestInstallation::Write(given, "one");
    EXPECT_EQ(Database()->ProfileCreate("A", given.c_str()), 0);
    OsTestInstallation::Write(given, "two");
    EXPECT_EQ(Database()->ProfileCreate("B", given.c_str()), 0);
    ASSERT_EQ(Database()->ProfileSetCurrent("Grayscale"), 0);
    // Both calls pass the same name and the same path, but the file behind the path differs: the
    // second one must fetch "three" and not keep its copy of "two".
    EXPECT_EQ(Database()->ProfileRename("Grayscale", given.c_str()), 0);
    OsTestInstallation::Write(given, "three");
    EXPECT_EQ(Database()->ProfileRename("Grayscale", given.c_str()), 0);
    std::filesystem::remove(given);
    // Looked at twice, once in the session that took the pictures over and once in a new one,
    // which has to find them again by what is on the disk.
    for (const bool anew : {false, true}) {
        if (anew)
            Restart();
        EXPECT_EQ(picture("A"), "one");
        EXPECT_EQ(picture("B"), "two");
        EXPECT_EQ(picture("Grayscale"), "three");
        EXPECT_EQ(picture("Color"), installed);
    }
}

// Another program deletes one, and another damages one where it stands.
TEST_F(Profiles, OneThatCantBeReadLeavesTheSettings)
{
    ASSERT_EQ(Database()->ProfileCreate("Damaged", nullptr), 0);
    const std::string damaged = Folder(*Files().begin());
    ASSERT_EQ(Database()->ProfileCreate("Deleted", nullptr), 0);
    std::filesystem::remove(Folder(*Files().rbegin()));
    SetImage(DB_ID_CONTRAST, DB_BIN_COLOR_FRONT, 7);
    // The listing comes before the damage, so the session knows this file as a good one and meets
    // the broken content when the profile is chosen. The deleted profile stays current throughout,
    // with its settings and marked as modified.
    Shown();
    OsTestInstallation::Write(damaged, "<profile><header></header></profile>");
    for (const char* const name : {"Deleted", "Damaged"}) {
        EXPECT_EQ(Database()->ProfileSetCurrent(name), 1);
        EXPECT_EQ(GetImage(DB_ID_CONTRAST, DB_BIN_COLOR_FRONT), 7) << name;
        EXPECT_TRUE(Shown().contains("Deleted**")) << name;
    }
}

// Another program restores the installed profiles while the user's version of one is in use.
TEST_F(Profiles, RestoredOneCanBeChosenAndSaved)
{
    for (const char* const name : {"Default", "Color"}) {
        ASSERT_EQ(Database()->ProfileSetCurrent(name), 0);
        // In the first round the settings are saved again after the file has vanished, and a file
        // must reappear although the list shows the profile as unmodified. In the second they
        // aren't, and choosing the profile again must give the installed contrast of 0 instead of
        // 5 or 6.
        for (const bool saves : {true, false}) {
            SetImage(DB_ID_CONTRAST, DB_BIN_COLOR_FRONT, 5);
            ASSERT_EQ(Database()->ProfileCreate(nullptr, nullptr), 0);
            Shown();
            std::filesystem::remove(Folder(*Files().begin()));
            EXPECT_TRUE(Shown().contains(name + std::string("*")));
            if (saves) {
                EXPECT_EQ(Database()->ProfileCreate(nullptr, nullptr), 0);
                EXPECT_EQ(Files().size(), 1) << name;
            }
        }
        SetImage(DB_ID_CONTRAST, DB_BIN_COLOR_FRONT, 6);
        EXPECT_EQ(Database()->ProfileSetCurrent(name), 0);
        EXPECT_EQ(GetImage(DB_ID_CONTRAST, DB_BIN_COLOR_FRONT), 0) << name;
    }
}

// Another program deletes a profile while it is in use. An installed one then has a hidden file.
TEST_F(Profiles, DeletedOneIsSavedUnderItsName)
{
    SetImage(DB_ID_CONTRAST, DB_BIN_COLOR_FRONT, 5);
    ASSERT_EQ(Database()->ProfileCreate("Mine", nullptr), 0);
    Shown();
    std::filesystem::remove(Folder(*Files().begin()));
    // The name must not be refused as taken: its file is gone, while the session still holds the
    // settings.
    EXPECT_EQ(Database()->ProfileCreate("Mine", nullptr), 0);

    ASSERT_EQ(Database()->ProfileSetCurrent("Color"), 0);
    SetImage(DB_ID_CONTRAST, DB_BIN_COLOR_FRONT, 5);
    ASSERT_EQ(Database()->ProfileCreate(nullptr, nullptr), 0);
    Shown();
    const std::string version = Folder("20260101080000002.profile");
    std::string text = OsTestInstallation::Read(version);
    // The 13 covers "<hidden>false". A hidden version in the user's folder keeps an installed
    // profile off the list, so to this session Color is deleted while it is current. Saving under
    // its name must bring it back with contrast 5.
    OsTestInstallation::Write(version + ".new", text.replace(text.find("<hidden>false"), 13, "<hidden>true"));
    std::filesystem::rename(version + ".new", version);
    EXPECT_EQ(Database()->ProfileCreate("Color", nullptr), 0);

    Restart();
    for (const char* const name : {"Mine", "Color"}) {
        EXPECT_EQ(Database()->ProfileSetCurrent(name), 0);
        EXPECT_EQ(GetImage(DB_ID_CONTRAST, DB_BIN_COLOR_FRONT), 5) << name;
    }
}

// The list shows an installed profile in the user's language; applications choose it by its stored name.
TEST_F(Profiles, InstalledOneKeepsItsStoredNameInEveryLanguage)
{
    const auto begin = [this](const char* language) {
        Restart();
        Set(DB_ID_LANGUAGE, g_poslocale->GetLanguageId(language));
    };
    begin("de_deu");
    const std::string picture = m_installation.Var("/elsewhere/mine.png");
    OsTestInstallation::Write(picture, "png");
    // In German the installed profile is shown as "Farbe" and stored as "Color". Both names count
    // as taken, or two entries could look alike.
    for (const char* const taken : {"Color", "Farbe"})
        EXPECT_EQ(Database()->ProfileCreate(taken, nullptr), 4) << taken;
    ASSERT_EQ(Database()->ProfileSetCurrent("Color"), 0);
    EXPECT_EQ(Database()->ProfileRename(nullptr, picture.c_str()), 0);
    SetImage(DB_ID_CONTRAST, DB_BIN_COLOR_FRONT, 7);
    EXPECT_EQ(Database()->ProfileCreate("Farbe", nullptr), 4) << "his own version by now";
    EXPECT_EQ(Database()->ProfileCreate(nullptr, nullptr), 0);
    // The shown name, given back to its own profile, is no new name: the stored "Color" remains,
    // as the list in the next session confirms.
    EXPECT_EQ(Database()->ProfileRename("Farbe", picture.c_str()), 0);
    begin("de_deu");
    EXPECT_EQ(Shown(), (Names{"Black and white", "Color", "Default*", "Grayscale"}));

    // A former version stored the name that the user saw.
    std::string text = OsTestInstallation::Read(Folder("20260101080000002.profile"));
    std::string former = text;
    OsTestInstallation::Write(Folder("20260101080000002.profile"), former.replace(former.find("Color"), 5, "Farbe"));
    begin("de_deu");
    for (const char* const name : {"Color", "Farbe"})
        EXPECT_EQ(Database()->ProfileSetCurrent(name), 0) << name;
    begin("en_usa");
    SetImage(DB_ID_CONTRAST, DB_BIN_COLOR_FRONT, 3);
    // In English nothing is shown as "Farbe", so a separate profile of that name comes into being.
    // Back in German the name fits both; contrast 3 instead of 7 tells which one was chosen.
    EXPECT_EQ(Database()->ProfileCreate("Farbe", nullptr), 0);
    begin("de_deu");
    EXPECT_EQ(Database()->ProfileSetCurrent("Farbe"), 0);
    EXPECT_EQ(GetImage(DB_ID_CONTRAST, DB_BIN_COLOR_FRONT), 3) << "a profile of that name goes first";

    // A model without that profile. Its new name is the same for everybody.
    std::filesystem::remove(Folder("20260101080000002.profile"));
    // With the id 7 the file has no installed original. It still stores "Color", which the
    // installed profile uses as well, so it is listed as "Color (2)". Renaming must replace its
    // translations too, or French users would see another name.
    OsTestInstallation::Write(Folder("7.profile"), text.replace(text.find("20260101080000002"), 17, "7"));
    ASSERT_EQ(Database()->ProfileSetCurrent("Color (2)"), 0);
    EXPECT_EQ(Database()->ProfileRename("Rechnungen", nullptr), 0);
    const auto shows = [](const std::string& report, const std::string& name) {
        return report.find("<text><![CDATA[" + name + "]]>") != std::string::npos;
    };
    begin("fr_fra");
    EXPECT_TRUE(shows(Database()->ProfileReportProfileList(), "Rechnungen"));
    ASSERT_EQ(Database()->ProfileCreate("Graustufen", nullptr), 0);
    begin("de_deu");
    EXPECT_TRUE(shows(Database()->ProfileReportProfileList(), "Graustufen (2)")) << "beside the installed one";
    ASSERT_EQ(Database()->ProfileSetCurrent("Graustufen"), 0);
    // Changed within the session this time, without a restart. The number came from the clash with
    // the German name of Grayscale and has to go in French, where the two names differ.
    Set(DB_ID_LANGUAGE, g_poslocale->GetLanguageId("fr_fra"));
    EXPECT_TRUE(shows(Database()->ProfileReportProfileItem(1), "Graustufen"));
}

// Two programs may have used one name before they followed each other, or somebody has kept a copy of the file.
TEST_F(Profiles, NumberOfADoubleNameStays)
{
    ASSERT_EQ(Database()->ProfileCreate("Mine", nullptr), 0);
    SetImage(DB_ID_CONTRAST, DB_BIN_COLOR_FRONT, 7);
    const std::string first = *Files().begin();
    OsTestInstallation::Write(Folder(first.substr(0, first.find('.')) + " (copy).profile"),
                              OsTestInstallation::Read(Folder(first)));
    Restart();
    EXPECT_EQ(Shown(), (Names{"Black and white", "Color", "Default*", "Grayscale", "Mine", "Mine (2)"}));
    ASSERT_EQ(Database()->ProfileSetCurrent("Mine"), 0);
    // The original has the plain name and the copy the number. Deleting "Mine" must remove the
    // original's file, and the copy remains "Mine (2)" in the next session: the freed name doesn't
    // pass to another file.
    EXPECT_EQ(Database()->ProfileDelete(nullptr), 0);
    EXPECT_FALSE(Files().contains(first)) << "the copy has got the name";
    Restart();
    EXPECT_EQ(Shown(), (Names{"Black and white", "Color", "Default*", "Grayscale", "Mine (2)"}));
}

// A scanner of the same family that has less: what it doesn't know stays in the file. A bar code may hold a control
// character.
TEST_F(Profiles, SmallerScannerLeavesWhatItDoesntHave)
{
    const auto rules = [&] {
        const OsPtr<char> text(Database()->SorterGetXml(DB_SORTER_FEATURES_ALL, /*report=*/false));
        return std::string(text.get());
    };
    Restart("everything");
    ASSERT_EQ(Database()->ProfileSetCurrent("Color"), 0);
    Set(DB_ID_ENERGYSTAR, 30);
    std::string sorted = OsTestBarcodeRules(1, 1);
    // The escape ends at "g", which is no hexadecimal digit, so this puts the byte 0x1D before
    // "g0". XML 1.0 doesn't allow that character, and it has to survive saving and loading all the
    // same.
    sorted.replace(sorted.find("g0r0"), 4, "\x1Dg0");
    ASSERT_TRUE(Database()->SorterSetXml(DB_SORTER_FEATURES_BARCODE, sorted.c_str(), /*backup=*/false));
    const std::string wanted = rules();
    EXPECT_NE(wanted.find("\x1Dg0"), std::string::npos);
    ASSERT_EQ(Database()->ProfileCreate(nullptr, nullptr), 0) << "not only the machine's value";
    ASSERT_EQ(Database()->SetCurrentStringFromId(DB_ID_STAMPTEXTMESSAGE1, "mine"), 0);
    Set(DB_ID_PRINTERINDEX, 7);
    SetImage(DB_ID_BACKGROUND, DB_BIN_COLOR_FRONT, DB_ID_BACKGROUND_ENUM_WHITE);
    ASSERT_EQ(Database()->ProfileCreate("Mine", nullptr), 0);

    Restart("feeder -background_adf=white");
    ASSERT_EQ(Database()->ProfileSetCurrent("Mine"), 0);
    // Both this rename and the save below rewrite the profile on a scanner that lacks some of its
    // settings. If just the supported ones were written, the sorting rules and the printer's
    // choice would be missing when the larger scanner returns.
    ASSERT_EQ(Database()->ProfileRename("Ours", nullptr), 0);
    SetImage(DB_ID_CONTRAST, DB_BIN_COLOR_FRONT, 7);
    ASSERT_EQ(Database()->ProfileCreate(nullptr, nullptr), 0);

    Restart("everything");
    for (const char* const name : {"Color", "Ours"}) {
        ASSERT_EQ(Database()->ProfileSetCurrent(name), 0);
        EXPECT_EQ(rules(), wanted) << name;
    }
    EXPECT_EQ(GetImage(DB_ID_CONTRAST, DB_BIN_COLOR_FRONT), 7);
    EXPECT_EQ(Get(DB_ID_PRINTERINDEX), 7);
    EXPECT_EQ(GetImage(DB_ID_BACKGROUND, DB_BIN_COLOR_FRONT), DB_ID_BACKGROUND_ENUM_WHITE);
    EXPECT_STREQ(Database()->GetCurrentStringFromId(DB_ID_STAMPTEXTMESSAGE1), "mine");
    EXPECT_EQ(Get(DB_ID_ENERGYSTAR), 30);
}

// A profile is written beside the old one, which stays whole when the disk is full.
TEST_F(Profiles, FullDiskLeavesTheOldProfile)
{
    const OsTestSmallDisk disk(Folder());
    if (!disk)
        GTEST_SKIP() << "needs the right to mount a file system";

    SetImage(DB_ID_CONTRAST, DB_BIN_COLOR_FRONT, 7);
    ASSERT_EQ(Database()->ProfileCreate("A", nullptr), 0);
    const Names files = Files();
    ASSERT_EQ(files.size(), 1U);
    const std::string saved = OsTestInstallation::Read(Folder(*files.begin()));
    // Errors of the stream are ignored; what counts is that no room is left for another profile.
    std::ofstream(Folder("filler")) << std::string(65536, 'x');
    EXPECT_NE(Database()->ProfileRename("C", nullptr), 0);
    EXPECT_TRUE(Shown().count("A*"));

    SetImage(DB_ID_CONTRAST, DB_BIN_COLOR_FRONT, 9);
    EXPECT_NE(Database()->ProfileCreate("", nullptr), 0);
    EXPECT_EQ(OsTestInstallation::Read(Folder(*files.begin())), saved);
    EXPECT_NE(Database()->ProfileCreate("B", nullptr), 0);
    // The filler has to go before the folder is compared. The same set of files as before then
    // shows that no failed save has left a partial one.
    std::filesystem::remove(Folder("filler"));
    EXPECT_EQ(Files(), files);
    EXPECT_TRUE(Shown().count("A**"));

    Restart();
    ASSERT_EQ(Database()->ProfileSetCurrent("A"), 0);
    EXPECT_EQ(GetImage(DB_ID_CONTRAST, DB_BIN_COLOR_FRONT), 7);
}

TEST_F(Profiles, OneThatNoSessionWouldListIsRefused)
{
    SetImage(DB_ID_CONTRAST, DB_BIN_COLOR_FRONT, 7);
    ASSERT_EQ(Database()->ProfileCreate("A", nullptr), 0);
    const std::string own = OsTestInstallation::Read(Folder(*Files().begin()));
    // Together with A these make 1000 files. B would be one more and is refused, while saving A
    // replaces a file and still works. Once one file is gone, B fits and a new session lists it.
    for (int copy = 1; copy < 1000; ++copy) {
        const std::string name = std::to_string(copy);
        OsTestInstallation::Write(Folder(name + ".profile"),
                                  OsCfgReplaceAll(own, "<![CDATA[A]]>", "<![CDATA[" + name + "]]>"));
    }
    Restart();
    EXPECT_EQ(Database()->ProfileSetCurrent("A"), 0);
    SetImage(DB_ID_CONTRAST, DB_BIN_COLOR_FRONT, 8);
    EXPECT_NE(Database()->ProfileCreate("B", nullptr), 0);
    EXPECT_EQ(Database()->ProfileCreate(nullptr, nullptr), 0);  // saves the current one
    std::filesystem::remove(Folder("1.profile"));
    EXPECT_EQ(Database()->ProfileCreate("B", nullptr), 0);
    Restart();
    EXPECT_TRUE(Shown().contains("B"));
}

// What comes back in the next session must not look done.
TEST_F(Profiles, ProtectedFolderIsNoSuccess)
{
    const OsTestLastResort last;
    const OsTestSmallDisk disk(Folder());
    if (!disk)
        GTEST_SKIP() << "needs the right to mount a file system";
    const int usual = Get(DB_ID_TRANSPORTTIMEOUT);
    Set(DB_ID_ADFTIMEOUTENABLED, kDbTrue);
    Set(DB_ID_TRANSPORTTIMEOUT, 100);
    ASSERT_EQ(Database()->ProfileCreate(nullptr, nullptr), 0);
    ASSERT_EQ(Database()->ProfileCreate("A", nullptr), 0);
    // Protected after the machine's values and A are on the disk, so that the calls below have
    // something to remove or rewrite.
    ASSERT_TRUE(disk.Protect());
    EXPECT_NE(Database()->ProfileDelete(nullptr), 0);
    EXPECT_TRUE(Shown().contains("A*"));
    ASSERT_EQ(Database()->ProfileSetCurrent("Default"), 0);
    EXPECT_NE(Database()->ProfileDelete("A"), 0);
    EXPECT_TRUE(Shown().contains("Default*"));
    EXPECT_NE(Database()->ProfileRestoreInstalledProfiles(true), 0);
    Set(DB_ID_TRANSPORTTIMEOUT, usual);
    Set(DB_ID_ADFTIMEOUTENABLED, kDbFalse);
    // The usual values would make profile.share superfluous. It can't be removed here and would
    // bring the 100 back in the next session, so the save has to report a failure.
    EXPECT_NE(Database()->ProfileCreate(nullptr, nullptr), 0);
}

}  // namespace
