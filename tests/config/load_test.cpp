#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdio>
#include <filesystem>
#include <string>

#include "os/config/os_coscfg.h"
#include "os/core/os_user.h"
#include "tests/support/common/installation.h"
#include "tests/support/framework/program.h"

namespace {

TEST(Load, TakesEachSettingFromItsOwnFile)
{
    const OsTestInstallation installation;
    OsTestInstallation::Write(
        installation.Opt("/common/const/test_const.ini"),
        "ForceMaxMsg=1\n[other.dsIdentity]\nForceMaxMsg=2\n[TEST.dsidentity]\nForceProbe= 9 \nDebugFilter=x\n"
        "ForceProbeSleep =1\n[test.Images]\nN0=1\n");
    OsTestInstallation::Write(installation.Var("/common/debug/test_debug.ini"),
                              "[test.dsidentity]\r\nDebugFilter=os_coscfg\r\n;DebugSockets=1\r\nForceProbe=5\r\n");
    const OsTestServices services;
    const struct {
        const char* tag;
        const char* expected;
    } cases[] = {{"forceprobe", "9 "},         {"ForceMaxMsg", "10"}, {"ForceProbeSleep", "500"},
                 {"DebugFilter", "os_coscfg"}, {"DebugSockets", "0"}, {"ForceNetAdapterIndex", ""}};
    for (const auto& [tag, expected] : cases)
        EXPECT_STREQ(g_poscfg->Get("dsidentity", tag), expected) << tag;
    EXPECT_STREQ(g_poscfg->Get("Brand", "CompanyNameShort"), installation.Brand().c_str());
    EXPECT_STREQ(g_poscfg->Get("zor_all.ds", "JpegQuantization_Y_45"), "");
    EXPECT_EQ(std::string(g_poscfg->Get("ZOR_ALL.DS", "JpegQuantization_Y_100")).size(), 128U);
}

// An installation may leave the constants in each program's writeable folder.
TEST(Load, TakesUnprotectedConstants)
{
    const OsTestInstallation installation("UseProtectedConstIni=no\n");
    OsTestInstallation::Write(installation.Var("/test/test/const.ini"), "[dsIdentity]\nForceProbe=9\n");
    const OsTestServices services;
    EXPECT_STREQ(g_poscfg->Get("dsidentity", "ForceProbe"), "9");
}

// Everybody can write there. What is named here would run as this process's user, so not even the logged-in user names it to
// root.
TEST(Load, TakesLibrariesAndProgramsOnlyFromItsOwnUsersFile)
{
    const OsTestInstallation installation("UseProtectedConstIni=no\n");
    setenv("ZOR_USERNAME", "daemon", 1);
    const std::string path = installation.Var("/test/test/const.ini");
    const struct {
        const char* owner;
        mode_t mode;
        bool taken;
    } cases[] = {{"nobody", 0644, false},
                 {"daemon", 0644, false},
                 {"root", 0666, false},
                 {"root", 0664, false},
                 {"root", 0644, true}};
    for (const auto& [owner, mode, taken] : cases) {
        SCOPED_TRACE(std::string(owner) + " " + std::to_string(mode));
        OsTestInstallation::Write(path, "[dsIdentity]\nForceProbe=9\nforcelibcurl=x\nForceLibssl=x\nForcePlaySound=x\n");
        ASSERT_EQ(chown(path.c_str(), OsFindUserAccount(owner)->user, 0) | chmod(path.c_str(), mode), 0);
        const OsTestServices services;
        EXPECT_STREQ(g_poscfg->Get("dsidentity", "ForceProbe"), "9");
        for (const char* const tag : {"ForceLibcurl", "ForceLibssl", "ForcePlaySound"})
            EXPECT_STREQ(g_poscfg->Get("dsidentity", tag), taken ? "x" : "") << tag;
    }
    EXPECT_TRUE(installation.IsLogged("ForceLibssl not trusted (check the file's owner and mode)...<" + path + ">"));
}

// All can read a log, and whole pictures would stand in it.
TEST(Load, ShowsPicturesOnlyWhenItsOwnUserAsks)
{
    const OsTestInstallation installation;
    const std::string path = installation.Var("/common/debug/test_debug.ini");
    for (const bool own : {false, true}) {
        OsTestInstallation::Write(
            path, "[test.dsidentity]\nDebugFilter=os_coscfg\nDebugSockets=1\nDebugDisplayLength=200000000\n");
        ASSERT_EQ(chown(path.c_str(), own ? geteuid() : OsFindUserAccount("nobody")->user, 0), 0);
        const OsTestServices services;
        EXPECT_STREQ(g_poscfg->Get("dsidentity", "DebugFilter"), "os_coscfg");
        EXPECT_STREQ(g_poscfg->Get("dsidentity", "DebugSockets"), own ? "1" : "0");
        EXPECT_STREQ(g_poscfg->Get("dsidentity", "DebugDisplayLength"), own ? "200000000" : "512");
    }
}

// A program's own settings stand beside those of the framework.
TEST(Load, FillsTheCallersTables)
{
    const OsTestInstallation installation;
    OsTestInstallation::Write(installation.Opt("/common/const/test_const.ini"),
                              "[test.Mine]\nColor=red\n[test.dsidentity]\nColor=blue\n");
    static const OsCfgLookup sections[] = {{"dsIdentity", 1001}, {"Mine", 1002}, {nullptr, 1000}};
    static const OsCfgLookup tags[] = {{"Color", 1001}, {nullptr, 1000}};
    static OsCfgCell cells[3 * 2];
    char arguments[256];
    snprintf(arguments, sizeof arguments,
             "<arguments><cfgsectionptr>%p</cfgsectionptr><cfgtagptr>%p</cfgtagptr><cfgdataptr>%p</cfgdataptr></arguments>",
             static_cast<const void*>(sections), static_cast<const void*>(tags), static_cast<void*>(cells));
    OsServicesStart(arguments, 0);
    EXPECT_STREQ(g_poscfg->Get(1002, 1001), "red");
    EXPECT_STREQ(g_poscfg->Get("DSIDENTITY", "color"), "blue");
    EXPECT_STREQ(g_poscfg->Get("dsidentity", "ForceProbe"), "3");  // no such tag of the caller's
    EXPECT_STREQ(g_poscfg->Get(1002, 1003), "");
    EXPECT_EQ(g_poscfg->Set(1003, 1001, "x", false), OS_STS_BADARG);
    EXPECT_EQ(g_poscfg->Set("Mine", "nothing", "x", false), OS_STS_FILE_NOTFOUND);
    OsServicesStop();
}

TEST(Load, ReportsEverythingAndChangesNothing)
{
    const OsTestInstallation installation;
    const OsTestServices services(0);
    const std::string folder = installation.Var("/report");
    g_poscfg->Set("dsidentity", "PdfrasterPfxPassword00", "tellnobody", false);
    setenv("ACCESS_TOKEN", "tellnobody", 1);
    OsTestInstallation::Write(folder + "/zoroscfg.txt");  // by whoever would read it
    ASSERT_EQ(g_poscfg->Dump(folder.c_str()), OS_STS_SUCCESS);
    EXPECT_EQ(std::filesystem::status(folder + "/zoroscfg.txt").permissions() & std::filesystem::perms(0777),
              std::filesystem::perms(0600));
    EXPECT_FALSE(std::filesystem::exists(installation.Var("/common/velmond")));

    const std::string report = OsTestInstallation::Read(folder + "/zoroscfg.txt");
    EXPECT_EQ(report.find("tellnobody"), std::string::npos);
    const auto dotted = [](std::string name, size_t column) { return "\r\n" + name.append(column - name.size(), '.'); };
    const std::string lines[] = {
        "\r\nZOR_COMPANYNAMESHORT=" + installation.Brand() + "\r\n",
        "\r\nACCESS_TOKEN\r\n",
        dotted("readablefoldername", 38) + installation.Brand() + "\r\n",
        dotted("OS_CFGINFO_CPU_TOTAL", 38) + std::to_string(COsCfg::NumberOfProcessors()) + "\r\n",
        dotted("OS_PATH_WRITEABLE_FOLDER_VELMOND_LISTS", 84) + installation.Var("/common/velmond/lists\r\n"),
        "\r\n[test.dsidentity]\r\nHomeDirectory                                    <",
        "\r\nm_szRootWriteableDirectory          = <" + installation.Var(">\r\n"),
        "\r\n*** There are no local items ************************\r\n",
    };
    for (const std::string& line : lines)
        EXPECT_NE(report.find(line), std::string::npos) << line;
}

}  // namespace
