/*
 * Checks where the configuration puts its folders and log files: below the data folder, under an
 * override, in a user's home or below a prefix for roaming logs. Most tests build a Folders
 * object, which runs the set-up of COsCfgImpl and lets the resulting values be read. Constants and
 * environment variables decide the outcome, so they have to be in place before that object is
 * made. The last tests call FixLocalLogPath directly, which rewrites a path in its buffer.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <filesystem>
#include <string>

#include "os/config/os_coscfgimpl.h"
#include "tests/support/common/installation.h"

namespace {

// Sets the brand before the directories, whose paths contain it. The reference from operator*
// points into impl, so it holds only as long as the object lives; a temporary is good for one
// statement.
struct Folders {
    explicit Folders(const char* name, EOSCFGENTITY entity) : impl(name, entity)
    {
        impl.GetBrand();
        // No buffer is passed for any path, so the results are read from m_pvalues alone.
        status = impl.SetDirectories(nullptr, 0, nullptr, 0, nullptr, 0, nullptr, 0, nullptr, 0, nullptr, 0);
    }
    const OsCfgValues& operator*() const { return *impl.m_pvalues; }
    COsCfgImpl impl;
    int status;
};

TEST(Folders, OfAProgram)
{
    const OsTestInstallation installation;
    const Folders folders("app1", OS_CFGENTITY_APPLICATION);
    ASSERT_EQ(folders.status, 0);
    const OsCfgValues& values = *folders;
    // The time stamp is read back from the object, since one taken here could differ.
    const std::string log = installation.Var("/app1/app1/log.") + values.m_szLogTimeStamp;
    EXPECT_EQ(values.m_szRootWriteableDirectory, installation.Var());
    EXPECT_EQ(values.m_szRootModelDirectory, installation.Var("/app1"));
    EXPECT_EQ(values.m_szCommonDirectory, installation.Var("/app1/common"));
    EXPECT_EQ(values.m_szUserDirectory, installation.Var("/app1/app1"));
    EXPECT_EQ(values.m_szLogDirectory, log);
    EXPECT_EQ(values.m_szTmpDirectory, log + "/tmp");
    EXPECT_EQ(values.m_szLogFilename, log + "/app1.log");
    EXPECT_EQ(values.m_szConfigFilenameConstIni, installation.Var("/app1/app1/const.ini"));
    EXPECT_STREQ(values.m_szSharedRootCommonDirectory, "/common");
    EXPECT_TRUE(std::filesystem::is_directory(log));
    EXPECT_EQ(folders.impl.Get(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_LOGDIRECTORY), log);
}

TEST(Folders, OfADrvletUnderAnOverride)
{
    const OsTestInstallation installation;
    strcpy(s_osservicesdrvletinfo.szModelDirectory, "m1");
    strcpy(s_osservicesdrvletinfo.szOverrideFolderName, "ov");
    // The placeholder is replaced by the brand, so the logs land in the logs folder of this
    // installation.
    setenv("ZOR_LOGDIR", ("/var/@@@BRAND@@@/logs"), 1);
    const Folders folders("app1", OS_CFGENTITY_DRIVER);
    const OsCfgValues& values = *folders;
    // The override goes between model and program. The common and device folders below stay
    // directly under m1.
    EXPECT_EQ(values.m_szUserDirectory, installation.Var("/m1/ov/app1"));
    EXPECT_EQ(values.m_szRootModelDirectory, installation.Var("/m1/ov"));
    EXPECT_EQ(values.m_szCommonDirectory, installation.Var("/m1/common"));
    EXPECT_EQ(values.m_szLegacyDeviceDirectory, installation.Var("/m1/device"));
    EXPECT_EQ(values.m_szLogDirectory, installation.Var("/logs/log.") + values.m_szLogTimeStamp);
}

TEST(Folders, LieInTheHomeWhenUsersHaveTheirOwn)
{
    const OsTestInstallation installation("UseUsersFolder=yes\n");
    const std::string home = "/tmp/" + installation.Brand();
    setenv("TERM", "xterm", 1);
    setenv("HOME", home.c_str(), 1);
    setenv("ZOR_USERNAME", "alice", 1);
    // HOME names a folder that doesn't exist yet, so the shared data folder is used and the home
    // isn't created.
    EXPECT_EQ((*Folders("app1", OS_CFGENTITY_APPLICATION)).m_szRootWriteableDirectory, installation.Var()) << "no home";
    EXPECT_FALSE(std::filesystem::exists(home));
    std::filesystem::create_directory(home);
    const Folders folders("app1", OS_CFGENTITY_APPLICATION);
    EXPECT_EQ((*folders).m_szRootWriteableDirectory, home + "/.scannerlogs/" + installation.Brand());
    char other[512];
    // Bob's home is taken to lie beside the current one, so /tmp/bob is filled in even though the
    // answer is false. A name that leads out of that folder, like "../etc", leaves the buffer
    // empty.
    EXPECT_FALSE(COsCfg::GetUsersFolder("bob", other, sizeof other, false, true));
    EXPECT_STREQ(other, "/tmp/bob/.pilvo");
    EXPECT_FALSE(COsCfg::GetUsersFolder("../etc", other, sizeof other, false, false));
    EXPECT_STREQ(other, "");
    std::filesystem::remove_all(home);
}

TEST(Folders, AreSharedByProcessesWithoutATerminal)
{
    const OsTestInstallation installation("UseUsersFolder=yes\n");
    unsetenv("TERM");
    // The constant says yes, but without TERM the plain question is answered with no. The same
    // question with true gives 3.
    EXPECT_FALSE(COsCfg::UseUsersFolder(false));
    EXPECT_EQ(COsCfg::UseUsersFolder(true), 3);
    EXPECT_EQ((*Folders("app1", OS_CFGENTITY_APPLICATION)).m_szRootWriteableDirectory, installation.Var());
}

TEST(Folders, MoveLogsBelowThePrefix)
{
    const OsTestInstallation installation("WriteableFolderPrefix=/tmp/zorroaming\n");
    char path[512];
    const auto fix = [&path](const char* from, const char* model, bool force) {
        strcpy(path, from);
        return COsCfg::FixLocalLogPath(path, sizeof path, model, force, false);
    };
    EXPECT_TRUE(fix("/var/x/various/var", nullptr, true));
    // The prefix goes in front of the whole path, and the later "var" parts stay untouched.
    EXPECT_STREQ(path, "/tmp/zorroaming/var/x/various/var");
    // Only the whole folder name /var counts, not a name that merely begins like it. Without
    // force, a path moves only when a model is named, as the next two lines show.
    EXPECT_FALSE(fix("/variable/x", nullptr, true));
    EXPECT_FALSE(fix("/var/x", nullptr, false));
    EXPECT_TRUE(fix("/var/x", "m1", false));
    std::filesystem::remove_all("/tmp/zorroaming");
}

TEST(Folders, AreNotMovedTwiceWhenThePrefixLiesBelowVar)
{
    const OsTestInstallation installation("WriteableFolderPrefix=/var/tmp/zorroaming\n");
    char path[512] = "/var/tmp/zorroaming/var/x";
    // The prefix itself begins with /var, so a path already moved looks like one still to be
    // moved. A second move would give /var/tmp/zorroaming/var/tmp/zorroaming/var/x.
    EXPECT_FALSE(COsCfg::FixLocalLogPath(path, sizeof path, nullptr, /*forceroaming=*/true, /*anymodel=*/true));
    strcpy(path, "/var/x");
    EXPECT_TRUE(COsCfg::FixLocalLogPath(path, sizeof path, nullptr, /*forceroaming=*/true, /*anymodel=*/true));
    EXPECT_STREQ(path, "/var/tmp/zorroaming/var/x");
    std::filesystem::remove_all("/var/tmp/zorroaming");
}

}  // namespace
