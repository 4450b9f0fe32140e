/*
 * Checks how constants are read from const.ini and kept in memory, and how a protected file of
 * constants is made from older ones. Each test sets up an installation with its own files and then
 * asks COsCfg, whose answers come from a copy in memory until a new reading is demanded. Other
 * tests look at which models log locally and which TWAIN manager is accepted.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <filesystem>
#include <string>

#include "os/config/os_coscfg.h"
#include "tests/support/common/installation.h"
#include "tests/support/framework/devicelibrary.h"
#include "tests/support/framework/program.h"

namespace {

TEST(Constants, ReadsKeysAndValues)
{
    // Spaces around key and value are cut off and capitals don't matter, so "KEY" finds " Key =
    // Value ". The first of two equal keys wins, a key without a sign has an empty value, and "=x"
    // can't be found under an empty key.
    const OsTestInstallation installation("\r\n; Comment=1\n[section]\n=x\n Key = Value \r\nFlag\nkey=second\nEmpty=\n");
    const struct {
        const char* key;
        const char* expected;
        bool found;
    } cases[] = {{"KEY", "Value", true},     {"Flag", "", true},         {"Empty", "", true},
                 {"Comment", "none", false}, {"missing", "none", false}, {"", "none", false}};
    for (const auto& [key, expected, isthere] : cases) {
        // Starts out as the opposite of what is expected, so the call has to set it in both cases.
        bool found = !isthere;
        EXPECT_STREQ(COsCfg::SysConstGetValue(key, "none", &found), expected) << key;
        EXPECT_EQ(found, isthere) << key;
    }
    EXPECT_STREQ(COsCfg::SysConstGetValue("missing"), "");
}

TEST(Constants, KeepsValuesWhileTheFileIsReadAgain)
{
    const OsTestInstallation installation("Key=old\n");
    const char* const old = COsCfg::SysConstGetValue("Key");
    OsTestInstallation::Write(installation.Opt("/common/const.ini"), "Key=new\n");
    // The changed file isn't noticed until SysConstGetAll(true) reads it again. The old pointer
    // must stay valid even then, because callers may still hold it.
    EXPECT_STREQ(COsCfg::SysConstGetValue("Key"), "old");
    EXPECT_STREQ(COsCfg::SysConstGetAll(true), "Key=new");
    EXPECT_STREQ(COsCfg::SysConstGetValue("Key"), "new");
    EXPECT_STREQ(old, "old");
}

TEST(Constants, TakeDefaultsFromAnEmptyFile)
{
    const OsTestInstallation installation(" \r\n\t\n");
    EXPECT_STREQ(COsCfg::SysConstGetAll(false), "");
    EXPECT_EQ(COsCfg::TlsSecurityLevel(), 1);
}

TEST(Constants, FindsTheModelsThatLogLocally)
{
    const OsTestInstallation installation;
    const auto add = [&installation](const std::string& model, const std::string& config) {
        OsTestWriteDeviceLibrary(installation.Opt("/" + model + "/lib/deviceevent.so"), config);
    };
    add("m1", "<velmond>true</velmond><uselocalfolder>true</uselocalfolder>");
    add("m2", "<velmond>true</velmond>");
    add("m3", "<velmond>false</velmond>");
    COsCfg::SetLocalLogFlags();
    // The first two calls ask by name with -1 as the number, the third by number without a name.
    EXPECT_TRUE(COsCfg::GetLocalLogFlag("m1", -1, nullptr, 0, nullptr));
    EXPECT_FALSE(COsCfg::GetLocalLogFlag("m2", -1, nullptr, 0, nullptr));
    EXPECT_FALSE(COsCfg::GetLocalLogFlag(nullptr, 2, nullptr, 0, nullptr));
    EXPECT_EQ(COsCfg::NeedLocalAndRoaming(), 3);
}

TEST(Constants, AreWrittenFromOlderFiles)
{
    const OsTestInstallation installation;
    const OsTestServices services;
    const std::string constants = installation.Opt("/common/const/m1_const.ini");
    // Before=1 stands ahead of any section and isn't carried over, nor is the commented line.
    OsTestInstallation::Write(installation.Var("/m1/driver/const.ini"),
                              "Before=1\n[DsIdentity]\n Debug = 5 \n;Commented=1\nForceProbe=7\n");
    const std::string everybodys = installation.Var("/m1/driver/app/const.ini.txt");
    // A=b is taken over from here, but ForceLibcurl of the same section appears in neither result.
    OsTestInstallation::Write(everybodys, "[Images]\r\nDevsave=true\r\n[Other]\r\nA=b\r\nForceLibcurl=his.so");
    std::filesystem::permissions(everybodys, std::filesystem::perms(0666));
    // Files in a log folder are no source, so this 8 must not turn up.
    OsTestInstallation::Write(installation.Var("/m1/driver/log.1/const.ini"), "[dsidentity]\nForceProbe=8\n");

    // Only models with an extension of the driver have such a file.
    EXPECT_EQ(COsCfg::GenerateProtectedConstiniModeldir("m1", false, false, nullptr), OS_STS_SUCCESS);
    // The call reports success but writes nothing as long as driverext.so is missing.
    EXPECT_EQ(OsTestInstallation::Read(constants), "");
    OsTestInstallation::Write(installation.Opt("/m1/lib/driverext.so"));
    EXPECT_EQ(COsCfg::GenerateProtectedConstiniModeldir("m1", false, false, nullptr), OS_STS_SUCCESS);
    // The name of a section is made from the folder below the model and the old section, in small
    // letters: [Other] in driver/app becomes [driver.app.other].
    EXPECT_EQ(OsTestInstallation::Read(constants), "[driver.app.other]\nA=b\n\n[driver.dsidentity]\nForceProbe=7\n");
    // Settings for debugging go to a file of their own and are switched off on the way: Devsave
    // from true to false, Debug from 5 to 0.
    EXPECT_EQ(OsTestInstallation::Read(installation.Var("/common/debug/m1_debug.ini")),
              "[driver.app.images]\nDevsave=false\n\n[driver.dsidentity]\nDebug=0\n");

    // What is there stays, unless somebody insists.
    OsTestInstallation::Write(installation.Var("/m1/driver/const.ini"), "[dsidentity]\nForceProbe=9\n");
    COsCfg::GenerateProtectedConstiniModeldir("m1", false, false, nullptr);
    EXPECT_EQ(OsTestInstallation::Read(constants).find("ForceProbe=9"), std::string::npos);
    // The second argument insists on writing anew, so the 9 now replaces the 7. The model may also
    // be given as a path.
    COsCfg::GenerateProtectedConstiniModeldir(installation.Var("/m1").c_str(), true, false, nullptr);
    EXPECT_NE(OsTestInstallation::Read(constants).find("ForceProbe=9"), std::string::npos);
    // The third argument removes the old const.ini, but const.ini.txt stays.
    COsCfg::GenerateProtectedConstiniModeldir("m1", false, true, nullptr);
    EXPECT_FALSE(std::filesystem::exists(installation.Var("/m1/driver/const.ini")));
    EXPECT_TRUE(std::filesystem::exists(everybodys));
}

TEST(Constants, FindsTheTwainManagerOfAnyModel)
{
    const OsTestInstallation installation;
    char path[512];
    const std::string library = installation.Opt("/m2/lib/twaindsm/libtwaindsm.so");
    OsTestInstallation::Write(library);
    setenv("ZOR_ALTERNATEDSM", library.c_str(), 1);
    EXPECT_TRUE(COsCfg::GetTwainDsm(path, sizeof path, false));
    EXPECT_EQ(path, library);
    setenv("ZOR_ALTERNATEDSM", "/nowhere/libtwaindsm.so", 1);
    EXPECT_FALSE(COsCfg::GetTwainDsm(path, sizeof path, false));
    // A refusal empties the buffer, so the path found before can't be mistaken for an answer.
    EXPECT_STREQ(path, "");
}

}  // namespace
