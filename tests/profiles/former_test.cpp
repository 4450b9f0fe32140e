// Profiles of former versions of the driver.

#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <regex>

#include "db/profiles/db_cdbprofileitem.h"
#include "os/config/os_coscfg.h"
#include "tests/profiles/profiles_fixture.h"
#include "tests/support/common/smalldisk.h"
#include "tests/support/driver/frontend.h"

namespace {

// A header, sections of four lines, and every value that isn't simply looked up.
constexpr char kFormerWhole[] =
    "\xEF\xBB\xBF[Header]\r\nl_en_usa=Old <one>\r\nid=20050101000000000\r\nfamily=xaqrel\r\ngroup=12\r\nreadonly=no\r\n"
    "[CAP_CAMERAENABLE]\r\na=FALSE\r\nb=TRUE\r\nc=TRUE\r\nd=FALSE\r\n"
    "[ICAP_XRESOLUTION]\r\na=#200\r\nb=#17\r\nc=#300\r\nd=#300\r\n"
    "[ICAP_GRAYSCALE]\r\na=TRUE\r\nb=false\r\n"
    "[ICAP_CONTRAST]\r\na=100\r\nb=19\r\nc=-30\r\nd=x\r\n"
    "[ICAP_FRAMES]\r\na= 12  24 6000 7200 9\r\nb=1 2\r\nc=0 0 600 1200\r\nd=\r\n"
    "[ICAP_ROTATION]\r\na=90\r\nb=45\r\nc=270\r\nd=\r\n"
    "[ICAP_ORIENTATION]\r\na=TWOR_LANDSCAPE\r\nb=twor_landscape\r\nc=x\r\nd=x\r\n"
    "[CAP_BLANKPAGECOMPSIZEBW]\r\na=1\r\n[CAP_BLANKPAGECOMPSIZEGRAY]\r\na=0\r\n[CAP_BLANKPAGECOMPSIZERGB]\r\na=3\r\n"
    "[CAP_TRANSPORTTIMEOUT]\r\na=0\r\n[CAP_ALARMS]\r\na=patchcode\r\n[CAP_PAGESIZELIMIT]\r\na=14400\r\n"
    "[CAP_MULTIFEEDSOUND]\r\na=ding.wav\r\n[CAP_PRINTERWRITESEQUENCESTRING]\r\na=BCFST\r\n"
    "[CAP_PRINTERWRITESEQUENCEMESSAGE6]\r\na=<b>]]>\r\n[ICAP_SUPPORTEDSIZES]\r\na=TWSS_127X177\r\n"
    "[CAP_CAMERAORDER]\r\na=TWCM_BW_BOTH_X\r\n";

// No header, and a line for the bitonal and one for the colour images.
constexpr char kFormerShort[] =
    "[CAP_CAMERAENABLE]\n0=false\n1=true\n[ICAP_XRESOLUTION]\n0=#200\n1=#300\n[ICAP_GRAYSCALE]\n0=true\n";

using Former = ProfilesTest;

// "keyword=value,value" for each setting of a document.
std::string FormerSettings(std::string document)
{
    // Drops the header. Without a database the search gives npos, and the whole text is erased.
    document.erase(0, document.find("<database>"));
    document = std::regex_replace(document, std::regex("<d i='(\\w+)'>"), " $1=");
    // Has to come before the last replacement, which would remove these closing tags and with them
    // the borders between values. For example, "<d i='x'><m>1</m><m>2</m></d>" ends as " x=1,2,".
    document = std::regex_replace(document, std::regex("</(m|v|[fr][bc]00)>"), ",");
    return std::regex_replace(document, std::regex("[\t\n]|</?(profile|database|d|enum|m|v|[fr][bc]00)>"), "");
}

// Compares whole texts, so a setting too many, a missing one and a changed order are all noticed.
TEST_F(Former, EachSectionBecomesItsSettings)
{
    OsTestInstallation::Write(Folder("whole.profile"), kFormerWhole);
    // The same bytes twice, to see that two profiles without a name don't end up sharing one.
    for (const char* const name : {"a.profile", "b.profile"})
        OsTestInstallation::Write(Folder(name), kFormerShort);
    Restart("everything");
    // The former text must survive byte for byte, with its byte order mark and line ends, beside
    // the converted profile.
    EXPECT_EQ(OsTestInstallation::Read(Folder("whole.profile.bck")), kFormerWhole);
    const std::string whole = OsTestInstallation::Read(Folder("whole.profile"));
    // The name contains angle brackets and is therefore kept in a CDATA section. What the former
    // header doesn't have, such as the driver version, appears empty or with a fixed value.
    EXPECT_EQ(whole.substr(0, whole.find("\t<database>")),
              "<profile>\n\t<header>\n\t\t<id><![CDATA[Old <one>]]></id>\n\t\t<driverversion></driverversion>\n"
              "\t\t<family>xaqrel</family>\n\t\t<group>profilenormalsave</group>\n\t\t<readonly>false</readonly>\n"
              "\t\t<hidden>false</hidden>\n\t\t<profileid>20050101000000000</profileid>\n"
              "\t\t<graphicfilename><![CDATA[colordocument.png]]></graphicfilename>\n\t</header>\n");
    EXPECT_EQ(
        FormerSettings(whole),
        " adftimeoutenabled=false, adfunique=true, patchalarm=true, blankimagesize=1,1,3,3,"
        " windowenabled=false,true,true,false, contrast=5,0,-1,0, imageheight=7200,,1200,, imagewidth=6000,,600,,"
        " imageoffsetx=12,1,0,, imageoffsety=24,2,0,, imageformat=bw,bw,gray_8,rgb_24, lowpowermodeunique=true,"
        " multifeedlengthenabled=true, multifeedsound=<![CDATA[ding.wav]]>, multifeedsoundenabled=<![CDATA[true]]>,"
        " imageframelandscape=true,false,false,false, imagerotateorthogonal=90_degrees,0_degrees,270_degrees,0_degrees,"
        " multifeedlength=14400, printerwritesequencemessage6=<![CDATA[<b>]] >]]>, printerwritesequencestring= SY1T,"
        " imagepreset=122x177, adftimeout=0, windowtag=frontbitonal_00,frontcolor_00,rearbitonal_00,rearcolor_00,"
        " imageresolutionx=200_dpi,???,300_dpi,300_dpi,");
    // With two lines instead of four, each one counts for two images: #200 and #300 become 200,
    // 200, 300 and 300.
    EXPECT_EQ(FormerSettings(OsTestInstallation::Read(Folder("a.profile"))),
              " adfunique=true, windowenabled=false,false,true,true, imageformat=bw,bw,gray_8,gray_8,"
              " lowpowermodeunique=true, multifeedlength=, imageresolutionx=200_dpi,200_dpi,300_dpi,300_dpi,");

    const std::set<std::string> shown = Shown();
    // The names are a set, so two of them also means that they differ.
    EXPECT_EQ(std::ranges::count_if(shown, [](const std::string& name) { return name.starts_with("profileall-"); }), 2);
    ASSERT_EQ(Database()->ProfileSetCurrent("Old <one>"), 0);
    // Goes through the database instead of the text, to show that a converted value really takes
    // effect when the profile is chosen.
    EXPECT_EQ(Get(DB_ID_PAGESIZELIMIT), 14400);
}

// Both can be chosen, saved and deleted.
TEST_F(Former, GetsANameOfItsOwn)
{
    // The same text serves as name and id, so that a clash can't be avoided by telling the
    // profiles apart by only one of them.
    const auto former = [](const std::string& name) {
        return "[Header]\nl_en_usa=" + name + "\nid=" + name + "\n" + kFormerShort;
    };
    ASSERT_EQ(Database()->ProfileCreate("Mine", nullptr), 0);
    ASSERT_EQ(Database()->ProfileSetCurrent("Grayscale"), 0);
    // Deletes the current profile, Grayscale. Its name is free then, and the former profile that
    // has it needs no number.
    ASSERT_EQ(Database()->ProfileDelete(nullptr), 0);
    OsTestInstallation::Write(Folder("1.profile"), former("Color"));
    OsTestInstallation::Write(Folder("2.profile"), former("Mine"));
    OsTestInstallation::Write(Folder("3.profile"), former("Grayscale"));
    // The first start converts the profiles and settles their names. The second finds them
    // converted, and must neither number them again nor swap them.
    for (const char* const when : {"now", "earlier"}) {
        Restart();
        EXPECT_EQ(Shown(), (std::set<std::string>{"Black and white", "Color", "Color (2)", "Default*", "Grayscale", "Mine",
                                                  "Mine (2)"}))
            << when;
    }
    ASSERT_EQ(Database()->ProfileSetCurrent("Color (2)"), 0);
    SetImage(DB_ID_CONTRAST, DB_BIN_COLOR_FRONT, 7);
    EXPECT_EQ(Database()->ProfileCreate(nullptr, nullptr), 0);
    // The 7 was saved to the numbered profile only. If both led to the same file, Color would have
    // it too.
    ASSERT_EQ(Database()->ProfileSetCurrent("Color"), 0);
    EXPECT_EQ(GetImage(DB_ID_CONTRAST, DB_BIN_COLOR_FRONT), 0);
    // Shows that the number belongs to the profile on disk and not just to the list in memory.
    Restart();
    ASSERT_EQ(Database()->ProfileSetCurrent("Color (2)"), 0);
    EXPECT_EQ(GetImage(DB_ID_CONTRAST, DB_BIN_COLOR_FRONT), 7);
    EXPECT_EQ(Database()->ProfileDelete(nullptr), 0);
    EXPECT_FALSE(Shown().contains("Color (2)"));
}

// Of the file's own texts, and of what a stranger has put there.
TEST_F(Former, AListIsADocumentWhateverLiesThere)
{
    // The id goes in without any escaping, so an ampersand or a stray byte stands in the file just
    // as a stranger might have written it.
    const auto document = [](const std::string& name, const std::string& id) {
        return "<profile><header><id><![CDATA[" + name + "]]></id><profileid>" + id +
               "</profileid></header><database></database></profile>";
    };
    // The byte FC is a u with two dots in Latin-1 but not valid UTF-8. The list has to show it as
    // C3 BC.
    OsTestInstallation::Write(Folder("latin.profile"), "[Header]\nl_en_usa=B\xFCro\nid=a&b\n" + std::string(kFormerShort));
    // XML 1.0 allows no character 01, not even escaped, so the list shows a question mark in its
    // place.
    OsTestInstallation::Write(Folder("control.profile"), document("Control\x01", "c&d"));
    // The name is split in two because a hexadecimal escape takes every hexadecimal digit that
    // follows, and "be" would be read as part of it. FF and FE don't occur in UTF-8 at all.
    OsTestInstallation::Write(Folder("utf8.profile"), document("\xC3\x9C"
                                                               "ber",
                                                               "\xFF\xFE"));
    Restart();
    EXPECT_TRUE(Shown().contains("B\xC3\xBCro"));
    EXPECT_TRUE(Shown().contains("Control?"));
    EXPECT_TRUE(
        Shown().contains("\xC3\x9C"
                         "ber"));
    const auto isdocument = [&] {
        OsTestInstallation::Write(m_installation.Opt("/list.xml"), Database()->ProfileReportProfileList());
        // xmllint ends with 0 only if the list is well-formed, which is a stricter judge than a
        // search for a few names.
        return system(("xmllint --noout " + m_installation.Opt("/list.xml")).c_str()) == 0;
    };
    EXPECT_TRUE(isdocument());

    // Saved before the crowd of files below, to check afterwards that they don't push it out of
    // the list.
    ASSERT_EQ(Database()->ProfileCreate("Own", nullptr), 0);
    for (int file = 0; file < 1100; ++file) {
        const std::string path = Folder(std::to_string(file) + ".profile");
        OsTestInstallation::Write(path, document(std::string(150, 'x') + std::to_string(file), "x"));
        // Only root can give files away. For other users all files are their own, which is why the
        // last check counts for root alone.
        EXPECT_EQ(geteuid() == 0 ? chown(path.c_str(), 65534, 65534) : 0, 0);
    }
    // A file of one gigabyte with hardly any data on disk. A program that read it whole would need
    // that much memory.
    std::filesystem::resize_file(Folder("0.profile"), 1 << 30);
    Restart();
    EXPECT_TRUE(isdocument());
    EXPECT_TRUE(geteuid() != 0 || Shown().contains("Own"));
}

TEST_F(Former, OfAnotherFamilyIsConvertedOnlyOverAnOlderCopy)
{
    const std::string family = m_installation.Var("/zor_xaqrel");
    const std::string former = family + "/profiles/model/old.profile";
    // Lies in the same folder and must not keep the former profile from being found.
    OsTestInstallation::Write(family + "/profiles/model/a-rubbish.profile", "nothing that any version wrote");
    OsTestInstallation::Write(former, kFormerWhole);
    // An hour leaves no doubt about which is older, even where the file system keeps coarse times.
    std::filesystem::last_write_time(former, std::filesystem::last_write_time(former) - std::chrono::hours(1));
    std::filesystem::create_directories(family + "/driver/log.1");
    // Nothing else in this test tells the program about the family's folder.
    g_poscfg->Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_LOGDIRECTORY, strdup((family + "/driver/log.1").c_str()), true);
    Restart();
    ASSERT_EQ(Database()->ProfileSetCurrent("Old <one>"), 0);
    // Differs from the 14400 in the former profile. If that one were converted again at the next
    // start, the saved 12000 would be lost.
    Set(DB_ID_PAGESIZELIMIT, 12000);
    ASSERT_EQ(Database()->ProfileCreate(nullptr, nullptr), 0);
    Restart();
    ASSERT_EQ(Database()->ProfileSetCurrent("Old <one>"), 0);
    EXPECT_EQ(Get(DB_ID_PAGESIZELIMIT), 12000);
    // The profile in the family's folder is only read; the converted copy and its changes live
    // elsewhere.
    EXPECT_EQ(OsTestInstallation::Read(former), kFormerWhole);
}

TEST_F(Former, KeepsItsNameOnAFullDisk)
{
    // Mounted over the folder of the profiles, so only that folder runs out of space.
    const OsTestSmallDisk disk(Folder());
    if (!disk)
        GTEST_SKIP() << "needs the right to mount a file system";
    OsTestInstallation::Write(Folder("old.profile"), kFormerWhole);
    OsTestInstallation::Write(Folder("filler"), std::string(65536, 'x'));
    Restart();
    // The exact set also rules out a leftover of the attempt, such as a half-written profile or a
    // copy under another name.
    EXPECT_EQ(Files(), (std::set<std::string>{"filler", "old.profile"}));
    EXPECT_EQ(OsTestInstallation::Read(Folder("old.profile")), kFormerWhole);
    std::filesystem::remove(Folder("filler"));
    // A conversion that failed isn't given up: the next start with enough room does it.
    Restart();
    EXPECT_TRUE(Shown().contains("Old <one>"));
}

TEST(FormerProfile, ReachesTheScannerAsADataFileAndFromAPackage)
{
    OsTestFrontEnd application;
    const std::string file = application.installation.Var("/given");
    const auto give = [&](const std::string& text) {
        OsTestInstallation::Write(file, text);
        return application.Status("set", "<id>datafile</id><value>profileall</value><filename>" + file + "</filename>");
    };
    const auto scanned = [&] {
        std::string seen;
        EXPECT_EQ(application.Status("scanbegin"), "success");
        application.TakeAll([&](const std::string& reply) {
            // Overwritten with each reply, so the values of the last one remain.
            seen = application.Element(reply, "imageformat") + " " + application.Element(reply, "imageresolutionx");
        });
        EXPECT_EQ(application.Status("scanend"), "success");
        return seen;
    };
    application.Open("sheet");
    EXPECT_EQ(give(kFormerShort), "success");
    // A refused file must leave the settings of the one before it in force, which the next scan
    // shows.
    EXPECT_EQ(give("no profile of any version"), "fail");
    // The former text switches the bitonal images off and the others on, with grey and #300 for
    // them.
    EXPECT_EQ(scanned(), "gray_8 300_dpi");

    // Leaves the settings of the data file behind. Otherwise the second scan would pass even if
    // the imported profile had no effect.
    ASSERT_EQ(application.Set("profile", "Color"), "success");
    const std::string pack = "python3 '" SUITE_SOURCE_DIR "/tests/profiles/package.py' pack " + file;
    // Each entry for the script is a name, its bytes and an offset, empty for the right one. The
    // line breaks reach it unchanged inside the single quotes.
    ASSERT_EQ(system((pack + " old.profile '[Header]\nl_en_usa=Old\nid=1\n" + kFormerShort + "' ''").c_str()), 0);
    ASSERT_EQ(application.Status("import", "<id>profilelist</id><filename>" + file + "</filename>"), "success");
    ASSERT_EQ(application.Set("profile", "Old"), "success");
    EXPECT_EQ(scanned(), "gray_8 300_dpi");
}

}  // namespace
