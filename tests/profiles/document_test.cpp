// Profile files as they are found and handed in: damaged, partial, written by hand, and the file of the values that belong
// to the machine.

#include "db/core/db_cfg.h"
#include "db/profiles/db_cdbprofileitem.h"
#include "drv/drv_services.h"
#include "os/core/text/os_coslocale.h"
#include "os/xml/os_cosxml.h"
#include "os/xml/os_cosxmltask.h"
#include "tests/profiles/profiles_fixture.h"

namespace {

using ProfileFiles = ProfilesTest;
using Names = std::set<std::string>;

// The name goes into CDATA, so it may hold markup characters but not "]]>". Values and header are
// put in as they stand, so a test can pass unknown or broken elements.
std::string Document(const std::string& name, const std::string& values, const std::string& header = "")
{
    return "<profile>\n<header><id><![CDATA[" + name + "]]></id>" + header + "</header>\n<database>" + values +
           "</database>\n</profile>\n";
}

// One bad file must not take the others away, and stays for whoever can mend it.
TEST_F(ProfileFiles, DamagedOnesAreLeftOut)
{
    // The row "cut" takes 60 characters of this one. The header with its complete id ends after
    // 53, so the text breaks off inside "<database>": a readable name alone doesn't get a profile
    // listed.
    const std::string good = Document("Good", "");
    const std::string marked = Document("Marked", "");
    const struct {
        const char* file;
        std::string text;
    } files[] = {
        {"good", good},
        {"mark", "\xEF\xBB\xBF" + marked},
        {"empty", ""},
        {"short", "<profile></prof>"},
        {"rubbish", "neither a document nor\r\n[a former] profile"},
        {"blanks", "    " + good},  // no document begins that late
        {"cut", good.substr(0, 60)},
        {"root", "<profiles><header><id>x</id></header></profiles>"},
        {"childless", "<profile>nothing at all</profile>"},
        {"headless", "<profile><database></database></profile>"},
    };
    for (const auto& file : files)
        OsTestInstallation::Write(Folder(std::string(file.file) + ".profile"), file.text);
    OsTestInstallation::Write(Folder("profile.share"), "<profile><header></header><database><d i='papersource'><m>adf</m>");
    Restart();
    EXPECT_EQ(Shown(), (Names{"Black and white", "Color", "Default*", "Good", "Grayscale", "Marked"}));
    for (const auto& file : files)
        EXPECT_EQ(OsTestInstallation::Read(Folder(std::string(file.file) + ".profile")), file.text) << file.file;
}

TEST_F(ProfileFiles, ValuesThatTheScannerLacksKeepTheirDefault)
{
    // Taken before the profile exists, as the rear has to end up with this value: its 1024 digits
    // are no usable number. The profile sets sidesdifferent, since otherwise the rear would follow
    // the front's 7.
    const int contrast = GetImage(DB_ID_CONTRAST, DB_BIN_COLOR_REAR);
    OsTestInstallation::Write(Folder("a.profile"),
                              Document("A",
                                       "<d i='nosuchsetting'><m>1</m></d><d><m>1</m></d><other/>"
                                       "<d i='sidesdifferent'><m>true</m></d>"
                                       "<d i='contrast'><fc00>7</fc00><fc11>8</fc11><fc-1>8</fc-1><xx>8</xx><rc00>" +
                                           std::string(1024, '9') +
                                           "</rc00></d>"
                                           "<d i='imageresolutionx'><fc00>17_dpi</fc00></d>"
                                           "<d i='multifeedlength'><m>999999999</m></d>"
                                           "<d i='snaptosize'><enum><v>a4</v><v>nosuchsize</v><v>a5</v></enum></d>"));
    Restart();
    ASSERT_EQ(Database()->ProfileSetCurrent("A"), 0);
    // The 7 arrives although unknown settings, one without a name and unknown cameras stand around
    // it: a bad piece is skipped by itself.
    EXPECT_EQ(GetImage(DB_ID_CONTRAST, DB_BIN_COLOR_FRONT), 7);
    EXPECT_EQ(GetImage(DB_ID_CONTRAST, DB_BIN_COLOR_REAR), contrast);
    CDbDatum* const length = Database()->Find(DB_ID_PAGESIZELIMIT);
    EXPECT_EQ(Database()->GetCurrentLong(length), Database()->RangeGetCurrentMax(length));
    CDbDatum* const sizes = Database()->Find(DB_ID_SNAPTOSIZE);
    // An assertion, since an item is read by index next. Of the three sizes the unknown one is
    // dropped and the others close up.
    ASSERT_EQ(Database()->EnumGetCurrentItemCount(sizes), 2);
    EXPECT_EQ(Database()->EnumGetCurrentItem(sizes, 0), DB_ID_SUPPORTEDSIZES_ENUM_A4);
    EXPECT_FALSE(Database()->TestDbState(DB_STATE_PROFILE));
}

// Drivers used to store what the user had changed last for the front alone.
TEST_F(ProfileFiles, SidesThatGoTogetherHaveTheFrontsValues)
{
    // The document doesn't say that the sides differ, so the rear's 3 gives way to the front's 7.
    // This adjustment while loading must not look like a change by the user.
    OsTestInstallation::Write(Folder("a.profile"), Document("A", "<d i='contrast'><fc00>7</fc00><rc00>3</rc00></d>"));
    Restart();
    ASSERT_EQ(Database()->ProfileSetCurrent("A"), 0);
    EXPECT_EQ(GetImage(DB_ID_CONTRAST, DB_BIN_COLOR_REAR), 7);
    EXPECT_FALSE(Database()->ProfileIsModified());
}

// Saved for the rear side, which the next scanner lacks: it then scans what it would by itself.
TEST_F(ProfileFiles, ProfileOfAnotherModelLeavesACameraOn)
{
    Restart("everything");
    Set(DB_ID_INPUTDOCUMENT, DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR);
    Set(DB_ID_TOGGLEPATCH, DB_ID_TOGGLEPATCH_ENUM_BOTHSIDE);
    ASSERT_EQ(Database()->ProfileCreate("A", nullptr), 0);
    // The flatbed lacks the rear side, so a profile that scans the rear alone would leave it with
    // no camera on. The front goes on instead, and that must not count as a modification.
    Restart("flatbed");
    ASSERT_EQ(Database()->ProfileSetCurrent("A"), 0);
    EXPECT_TRUE(Database()->GetCameraEnable(DB_BIN_COLOR_FRONT));
    EXPECT_FALSE(Database()->ProfileIsModified()) << "by what had to follow";
}

// An application hands in files of its own.
TEST_F(ProfileFiles, PartialDocumentChangesOnlyWhatItHolds)
{
    const std::string file = m_installation.Var("/given.xml");
    const std::string text = Document("x", "<d i='contrast'><fc00>5</fc00></d><d i='sidesdifferent'><m>true</m></d>");
    OsTestInstallation::Write(file, text);
    // The document doesn't mention the rear, so this 9 tells the two groups apart: it survives the
    // printer group and gives way to the default 0 under "profileall".
    SetImage(DB_ID_CONTRAST, DB_BIN_COLOR_REAR, 9);
    const auto apply = [&](const char* group, size_t size) {
        return Database()->ProfileSetCurrent(group, file.c_str(), static_cast<unsigned>(size));
    };
    EXPECT_EQ(apply("profileiaprinter", text.size()), 0);
    EXPECT_EQ(GetImage(DB_ID_CONTRAST, DB_BIN_COLOR_FRONT), 5);
    EXPECT_EQ(GetImage(DB_ID_CONTRAST, DB_BIN_COLOR_REAR), 9);
    EXPECT_TRUE(Database()->ProfileIsModified());
    EXPECT_EQ(apply("profileall", text.size()), 0);
    EXPECT_EQ(GetImage(DB_ID_CONTRAST, DB_BIN_COLOR_REAR), 0) << "everything else returns to its default";

    EXPECT_EQ(apply("profileall", text.size() + 1), 1) << "more than there is";
    // The text ends in 23 characters of closing tags and line ends; without the last 20 it stops
    // at "</d".
    EXPECT_EQ(apply("profileall", text.size() - 20), 1) << "cut";
    OsTestInstallation::Write(file, "Name=no profile of any version\n");
    EXPECT_EQ(apply("profileall", 0), 1);
    EXPECT_FALSE(Database()->TestDbState(DB_STATE_PROFILE));

    const std::string report = Database()->ProfileReportDataFile("profileiaprinter");
    const size_t begin = report.find("<filename>") + 10;
    const std::string data = OsTestInstallation::Read(report.substr(begin, report.find("</filename>") - begin));
    // The reported size is that of the whole file and so includes the closing zero byte checked
    // below.
    EXPECT_NE(report.find("<datasize>" + std::to_string(data.size())), std::string::npos);
    EXPECT_NE(data.find("<d i='printerdateformat'>"), std::string::npos);
    EXPECT_EQ(data.find("<d i='contrast'>"), std::string::npos);
    EXPECT_EQ(data.back(), '\0');
}

TEST_F(ProfileFiles, MachineWideValuesOutliveTheChoiceOfAProfile)
{
    const int usual = Get(DB_ID_TRANSPORTTIMEOUT);
    // An installed profile is chosen so that a needless copy would show: if the time-out counted
    // as part of the profile, saving would put a version of Color into the folder.
    ASSERT_EQ(Database()->ProfileSetCurrent("Color"), 0);
    Set(DB_ID_ADFTIMEOUTENABLED, kDbTrue);
    Set(DB_ID_TRANSPORTTIMEOUT, 100);
    EXPECT_EQ(Database()->ProfileCreate(nullptr, nullptr), 0);
    EXPECT_EQ(Files(), Names{"profile.share"}) << "no copy of the profile for that";
    EXPECT_EQ(Database()->ProfileSetCurrent("Default"), 0);
    EXPECT_EQ(Get(DB_ID_TRANSPORTTIMEOUT), 100);
    Restart();
    EXPECT_EQ(Get(DB_ID_TRANSPORTTIMEOUT), 100);
    std::string share = OsTestInstallation::Read(Folder("profile.share"));
    // The 5 covers ">100<" with its brackets. The new number still fits a 32-bit int but lies
    // above the range, and has to come out as the maximum.
    OsTestInstallation::Write(Folder("profile.share"), share.replace(share.find(">100<"), 5, ">2147483647<"));
    Restart();
    EXPECT_EQ(Get(DB_ID_TRANSPORTTIMEOUT), Database()->RangeGetCurrentMax(Database()->Find(DB_ID_TRANSPORTTIMEOUT)));

    Set(DB_ID_TRANSPORTTIMEOUT, usual);
    Set(DB_ID_ADFTIMEOUTENABLED, kDbFalse);
    // With both values back at their usual state there is nothing to store, and the save removes
    // profile.share.
    EXPECT_EQ(Database()->ProfileCreate(nullptr, nullptr), 0);
    EXPECT_TRUE(Files().empty());
}

TEST_F(ProfileFiles, TextsInThemAreNeitherMarkupNorPaths)
{
    OsTestInstallation::Write(Folder("a.profile"), Document("A", "<d i='multifeedsound'><m>..\\..\\secret</m></d>",
                                                            "<profileid><![CDATA[<]]></profileid>"));
    Restart();
    EXPECT_EQ(COsXml().DocumentLoad(Database()->ProfileReportProfileList()), OS_STS_SUCCESS);
    ASSERT_EQ(Database()->ProfileSetCurrent("A"), 0);
    EXPECT_FALSE(strstr(Database()->GetCurrentStringFromId(DB_ID_MULTIFEEDSOUND), ".."));
}

// Profile ids become file names.
TEST_F(ProfileFiles, IdCantLeadOutOfTheFolder)
{
    OsTestInstallation::Write(Folder("profile.shared"), Document("Shared", "", "<profileid>../../escaped</profileid>"));
    Restart();
    ASSERT_EQ(Database()->ProfileSetCurrent("Shared"), 0);
    // The change gives the save something to write. It then has to fail, because the id would lead
    // two folders up.
    SetImage(DB_ID_CONTRAST, DB_BIN_COLOR_FRONT, 7);
    EXPECT_EQ(Database()->ProfileCreate(nullptr, nullptr), 1);
    EXPECT_FALSE(std::filesystem::exists(Folder("../../escaped.profile")));

    // Nor can a file's name, where a backslash parts folders, too.
    OsTestInstallation::Write(Folder("../victim.profile"), Document("Victim", ""));
    // Where a backslash is an ordinary character, this file lies in the profile folder itself.
    // Reading it as a separator would fetch the victim from the folder above.
    OsTestInstallation::Write(Folder("..\\victim.profile"), "");
    EXPECT_FALSE(Shown().contains("Victim"));
}

TEST_F(ProfileFiles, NameIsShownInTheUsersLanguage)
{
    std::string names =
        "<l_en_usa>Colour</l_en_usa><l_en_usa>twice</l_en_usa><l_de_deu>Farbe</l_de_deu><l_ja_jpn>カラー</l_ja_jpn>";
    // en_usa counts once although it is there twice, so three languages plus x0 to x28 make 32.
    // x29 is one too many, and asking for it yields the text of the chosen language.
    for (int i = 0; i < 40; ++i)
        names += "<l_x" + std::to_string(i) + ">x</l_x" + std::to_string(i) + ">";
    const std::string file = m_installation.Var("/named.profile");
    OsTestInstallation::Write(file, Document("Stored", "", names));
    COsXmlTask task(nullptr, 65536);
    CDbProfileItem item(OS_CFGPATHMODE_USER, file.c_str(), nullptr, Database(), &task);
    ASSERT_EQ(item.Load(false, true, false, false, false), 0);
    const struct {
        const char* language;
        const char* asked;
        const char* text;
    } cases[] = {
        {"de_deu", nullptr, "Farbe"},     {"jp_jpn", nullptr, "カラー"}, {"fr_fra", nullptr, "Colour"},
        {"de_deu", "l_EN_USA", "Colour"}, {"de_deu", "x28", "x"},        {"de_deu", "x29", "Farbe"},  // the 33rd
    };
    // The asked language goes first, in upper or lower case and with or without "l_", then the
    // chosen one, then en_usa. Of a repeated language the first text counts. jp_jpn has to find
    // the element l_ja_jpn.
    for (const auto& one : cases) {
        ASSERT_EQ(g_poslocale->SetLanguage(one.language), 0);
        EXPECT_STREQ(item.GetLocaleText(one.asked), one.text) << one.language << " " << (one.asked ? one.asked : "");
    }
}

// What an administrator forbids stays as it is on the disk.
TEST(LockedProfiles, NothingIsWritten)
{
    OsTestInstallation installation;
    installation.AddModel();
    ASSERT_TRUE(DrvServicesAcquire(nullptr));
    // Set between acquiring the services and opening the database, which has to meet the setting
    // when it starts.
    g_poscfg->Set(DB_CFGSECTION_DSIDENTITY, DB_CFGTAG_FORCEPROFILECONFIG, "0x109", false);
    {
        OsTestDatabase database;
        EXPECT_EQ(std::string(database->ProfileReportProfileList()).find("<value>"), std::string::npos)
            << "the default profile is hidden, and no installed one is loaded";
        database->SetCurrentLongFromIdBin(DB_ID_CONTRAST, DB_BIN_COLOR_FRONT, 7);
        // Saving the current profile reports success although nothing reaches the disk, while
        // creating one gives 1 and deleting gives 14.
        EXPECT_EQ(database->ProfileCreate(nullptr, nullptr), 0);
        EXPECT_EQ(database->ProfileCreate("A", nullptr), 1);
        EXPECT_EQ(database->ProfileDelete(nullptr), 14);
        for (const auto& entry : std::filesystem::directory_iterator(installation.Var("/zor_pilvo/profiles")))
            EXPECT_FALSE(entry.is_regular_file()) << entry.path();
    }
    // The inner block has closed the database by now; it must go before the services are released.
    DrvServicesRelease();
}

}  // namespace
