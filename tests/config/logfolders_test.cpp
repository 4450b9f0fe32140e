#include <gtest/gtest.h>

#include <filesystem>
#include <set>

#include "os/config/os_coscfg.h"
#include "os/files/os_cosfile.h"
#include "tests/support/common/installation.h"
#include "tests/support/framework/program.h"

TEST(LogFolders, KeepsTheNewestGroupsAndWhatIsInUse)
{
    OsTestInstallation installation;
    setenv("ZOR_CLEANLOGFOLDERS", "0", 1);  // not by itself
    OsTestServices services;
    g_poscfg->Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_LOGBACKUP, "3", false);

    const std::string root = installation.Var("/runs/log.");
    for (const char* run : {"202501011130", "202501011040", "202501011010", "202501011009", "202501010900"})
        OsTestInstallation::Write(root + run + "/x/test.log", "x");
    OsTestInstallation::Write(root + "202501010800/log.lock");
    OsTestInstallation::Write(root + "202501010700/log.lock");
    std::filesystem::create_directories(root + "202501011125/empty");
    COsFile held;
    ASSERT_EQ(held.Open((root + "202501010700/log.lock").c_str(), OS_FILEOPEN_EXISTING, OS_FILEACCESS_READWRITE,
                        OS_FILESHARE_EXCLUSIVE),
              OS_STS_SUCCESS);
    std::filesystem::create_directories(root + "202501011200");
    g_poscfg->ManageLogDirectories((root + "202501011200").c_str());

    std::set<std::string> left;
    for (const auto& entry : std::filesystem::directory_iterator(installation.Var("/runs")))
        left.insert(entry.path().filename().string().substr(4));
    // Groups: 12:00 with 11:30; 10:40 with 10:10; 10:09.
    EXPECT_EQ(left, (std::set<std::string>{"202501011200", "202501011130", "202501011040", "202501011010", "202501011009",
                                           "202501010700"}));

    // A process that also collects the logs of another run keeps both folders, however often it tidies.
    const std::string other = root + "202501011300";
    std::filesystem::create_directories(other);
    g_poscfg->ManageLogDirectories(other.c_str());
    g_poscfg->ManageLogDirectories(other.c_str());
    for (const std::string& run : {root + "202501011200", other}) {
        COsFile second;
        EXPECT_EQ(
            second.Open((run + "/log.lock").c_str(), OS_FILEOPEN_EXISTING, OS_FILEACCESS_READWRITE, OS_FILESHARE_EXCLUSIVE),
            OS_STS_FILE_INUSE);
    }
}
