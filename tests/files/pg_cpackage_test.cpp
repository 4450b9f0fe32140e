/*
 * Runs CPackage through its whole course: a script with [PACKAGE] and [FILE] sections is parsed,
 * the data files it names are packed into one package, and that package is opened again to be
 * queried, streamed or unpacked. The fixture holds a single CPackage whose current file and
 * transfer position carry over from call to call, so the order of calls matters. Two helpers turn
 * its output buffers into strings that can be compared. The later tests hand it altered packages
 * and faulty scripts and expect a refusal.
 */
#include "os/files/pg_cpackage.h"

#include <gtest/gtest.h>

#include <cstring>
#include <filesystem>
#include <string>

#include "tests/support/common/installation.h"
#include "tests/support/framework/program.h"

namespace {

// The two SCANNER files stand on either side of the ZIRIV one, so a stream for SCANNER has to skip
// a file in the middle. Quotes, a comment line and a comment behind a value must all be gone from
// the values read back.
constexpr char kScript[] =
    "; what the scanner needs\r\n"
    "[PACKAGE]\r\n"
    "DESCRIPTION = \"Colours of the year\"\r\n"
    "TYPE = COLORTABLE\r\n"
    "VERSION = 1.2 ; the second\r\n"
    "MODEL = 600\r\n"
    "[FILE]\r\nNAME=a.bin\r\nDESTINATION=SCANNER\r\nTYPE=GAMMA\r\nDESCRIPTION=first\r\nVERSION=1\r\n"
    "[FILE]\r\nNAME=b.bin\r\nDESTINATION=ZIRIV\r\nTYPE=INFO\r\nDESCRIPTION=second\r\nVERSION=2\r\n"
    "[FILE]\r\nNAME=c.bin\r\nDESTINATION=SCANNER\r\nTYPE=COLOR_CC\r\nDESCRIPTION=third\r\nVERSION=3\r\n";

class PackageFile : public testing::Test {
protected:
    std::string Path(const std::string& name) const { return m_installation.Var("/pg/" + name); }
    void Make(const std::string& name, const std::string& text) const { OsTestInstallation::Write(Path(name), text); }
    std::string Get(EPGFIELD field, size_t length = 256)
    {
        // The filling shows whether Get ends its text with a zero: without one the question marks
        // would stay and the comparison would fail. File data has no such end, so it is returned
        // in the full length asked for.
        std::string text(length, '?');
        EXPECT_EQ(m_package.Get(field, text.data(), length), PG_STS_SUCCESS);
        return field == PG_FIELD_DATA ? text : text.c_str();
    }
    // Everything for one destination, with a '|' behind each file.
    std::string Stream(EPGDESTINATION destination, size_t length)
    {
        std::string text;
        int percent = 0;
        // Only a percent of 100 ends the loop, also for a destination without files. The '|' comes
        // from the end flag: "second" in packets of 4 arrives as "seco" and "nd", and the flag
        // with the latter gives "second|".
        while (percent < 100) {
            std::string packet(length, '\0');
            size_t read = 0;
            bool end = false;
            if (m_package.GetPacket(packet.data(), length, &read, &percent, &end, destination) != PG_STS_SUCCESS)
                return "failed";
            text += packet.substr(0, read) + (end ? "|" : "");
        }
        return text;
    }
    void PackAll()
    {
        Make("colours.script", kScript);
        Make("a.bin", m_first);
        Make("b.bin", "second");
        Make("c.bin", "third");
        // OpenFile has to come first, since Pack takes no arguments and works on the script just
        // read. The package appears beside the script under the same base name.
        ASSERT_EQ(m_package.OpenFile(Path("colours.script").c_str()), PG_STS_SUCCESS);
        ASSERT_EQ(m_package.Pack(), PG_STS_SUCCESS);
        ASSERT_EQ(m_package.OpenPackage(Path("colours.qvpgct").c_str()), PG_STS_SUCCESS);
    }

    OsTestInstallation m_installation;
    OsTestServices m_services;
    // The 16 characters after the 70 dashes are what PG_FIELD_CONTENTSVERSION must return, and
    // "rest" proves that it stops there. The whole is 70 + 16 + 4 = 90 bytes long.
    std::string m_first = std::string(70, '-') + "version of data!" + "rest";
    CPackage m_package;
};

TEST_F(PackageFile, IsPackedFromAScript)
{
    PackAll();
    // A head of 32769 bytes is followed by the bare data: 90 for the first file, then 6 for
    // "second" and 5 for "third", which makes 32870.
    EXPECT_EQ(std::filesystem::file_size(Path("colours.qvpgct")), 32769 + m_first.size() + 11);
    EXPECT_EQ(Get(PG_FIELD_PACKAGEDESCRIPTION), "Colours of the year");
    EXPECT_EQ(Get(PG_FIELD_PACKAGEVERSION), "1.2");
    EXPECT_EQ(Get(PG_FIELD_PACKAGEMODEL), "600");
    EXPECT_EQ(Get(PG_FIELD_PACKAGETYPE), "1");
    EXPECT_EQ(Get(PG_FIELD_CONTENTSVERSION), "version of data!");
    EXPECT_EQ(m_package.FileNext(), PG_STS_SUCCESS);
    EXPECT_EQ(Get(PG_FIELD_NAME), "b.bin");
    EXPECT_EQ(Get(PG_FIELD_DATA, 6), "second");
    EXPECT_EQ(m_package.FileNext(), PG_STS_SUCCESS);
    EXPECT_EQ(m_package.FileNext(), PG_STS_FAIL);
    EXPECT_EQ(Get(PG_FIELD_MESSAGE), "No more Files");

    // Without the removal the files written by PackAll would satisfy the checks below even if
    // Unpack did nothing.
    for (const char* name : {"a.bin", "b.bin", "c.bin"})
        std::filesystem::remove(Path(name));
    EXPECT_EQ(m_package.Unpack(), PG_STS_SUCCESS);
    EXPECT_EQ(OsTestInstallation::Read(Path("a.bin")), m_first);
    EXPECT_EQ(OsTestInstallation::Read(Path("c.bin")), "third");
}

TEST_F(PackageFile, StreamsOneDestination)
{
    PackAll();
    // The lengths cover a file of 90 bytes cut into 13 packets with a short last one, one that
    // fits exactly, and a packet with room for more. Even the last must not mix two files, or a
    // '|' would be lost.
    for (const size_t length : {7u, 90u, 1000u})
        EXPECT_EQ(Stream(PG_DESTINATION_SCANNER, length), m_first + "|third|");
    EXPECT_EQ(Stream(PG_DESTINATION_ZIRIV, 4), "second|");
    EXPECT_EQ(Stream(PG_DESTINATION_NONE, 4), "");

    char byte;
    size_t read;
    int percent;
    bool end;
    EXPECT_EQ(m_package.GetPacket(&byte, 1, &read, &percent, &end, PG_DESTINATION_SCANNER), PG_STS_SUCCESS);
    // The byte just read leaves a transfer half done. This call without a buffer abandons it, so
    // the next stream starts over.
    EXPECT_EQ(m_package.GetPacket(nullptr, 0, nullptr, nullptr, nullptr, PG_DESTINATION_SCANNER), PG_STS_SUCCESS);
    EXPECT_EQ(Stream(PG_DESTINATION_SCANNER, 50), m_first + "|third|");  // from the begin
}

TEST_F(PackageFile, DamagedOnesAreRefused)
{
    PackAll();
    const std::string good = OsTestInstallation::Read(Path("colours.qvpgct"));
    Make("short.qvpgct", good.substr(0, good.size() - 1));
    EXPECT_EQ(m_package.OpenPackage(Path("short.qvpgct").c_str()), PG_STS_FAIL);
    EXPECT_EQ(Get(PG_FIELD_MESSAGE), "Corrupt package (data missing): " + Path("short.qvpgct"));
    Make("version.qvpgct", "\2" + good.substr(1));
    EXPECT_EQ(m_package.OpenPackage(Path("version.qvpgct").c_str()), PG_STS_FAIL);

    for (const char* name : {"../x", "..", "a/b", "a\\b"}) {
        std::string outside = good;
        // The first file's name lies at offset 1 + 256. Six bytes are "a.bin" with its zero, and
        // each new name is padded to six, so the package keeps its size and still opens; the name
        // is refused only by Unpack.
        outside.replace(1 + 256, 6, std::string(name).append(6 - strlen(name), '\0'));
        Make("outside.qvpgct", outside);
        ASSERT_EQ(m_package.OpenPackage(Path("outside.qvpgct").c_str()), PG_STS_SUCCESS);
        EXPECT_EQ(m_package.Unpack(), PG_STS_FAIL);
    }
    EXPECT_FALSE(std::filesystem::exists(Path("../x")));
}

TEST_F(PackageFile, FaultsInScripts)
{
    const std::string package = "DESCRIPTION=x\n";
    for (const auto& [text, message] :
         {std::pair<std::string, std::string>{"TYPE=FIRMWARE\n", "Missing 2: TYPE=FIRMWARE"},
          {package + "[FILE]\nNAME=a\nDESTINATION=NONE\nTYPE=INFO\nDESCRIPTION=d\n", "Missing VERSION for file 1"},
          {"TYPE=REBOOT", "Invalid value on line 1: TYPE=REBOOT"},
          {"\n\nNAME=a", "Invalid field on line 3: NAME=a"},
          {"COLOR=red", "Unrecognized field on line 1: COLOR=red"},
          {package + "[FILE]\nDESTINATION=MOON", "Unrecognized value on line 3: DESTINATION=MOON"},
          {"[FILES]", "Unexpected '[' on line 1: [FILES]"},
          {"nothing", "Unexpected line 1: nothing"}}) {
        Make("bad.script", text);
        EXPECT_EQ(m_package.OpenFile(Path("bad.script").c_str()), PG_STS_FAIL);
        EXPECT_EQ(Get(PG_FIELD_MESSAGE), message);
    }
    std::string many = package;
    // Each round adds a section with all five fields, so none of the messages about an absent
    // field applies.
    for (int i = 0; i < 128; ++i)
        many += "[FILE]\nNAME=a\nDESTINATION=NONE\nTYPE=INFO\nDESCRIPTION=d\nVERSION=1\n";
    Make("many.script", many);
    EXPECT_EQ(m_package.OpenFile(Path("many.script").c_str()), PG_STS_FAIL);
}

}  // namespace
