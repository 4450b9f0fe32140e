#include <gtest/gtest.h>

#include <cstring>
#include <filesystem>
#include <string>

#include "os/config/os_coscfg.h"
#include "os/config/os_coscfgimpl.h"
#include "tests/support/common/installation.h"
#include "tests/support/framework/program.h"

namespace {

std::string Path(EOSPATH kind, const char* model = nullptr, const char* find2 = nullptr, const char* put2 = nullptr)
{
    char path[512];
    EXPECT_EQ(COsCfg::GetPath(path, sizeof path, kind, model ? "XMODELDIRX" : nullptr, model, find2, put2), OS_STS_SUCCESS);
    return path;
}

TEST(Path, LiesInTheInstallationOrItsData)
{
    const OsTestInstallation installation("WriteableFolderPrefix=/tmp/zorprefix\n");
    strcpy(s_osservicesdrvletinfo.szModelDirectory, "m1");
    strcpy(s_osservicesdrvletinfo.szModelDirectoryReal, "m1real");
    const std::string data = "/tmp/zorprefix/var/" + installation.Brand();
    const std::string lib = installation.Opt("/m1real/lib");
    const struct {
        EOSPATH kind;
        std::string expected;
    } cases[] = {
        {OS_PATH_READABLE_FOLDER_BRAND, installation.Opt()},
        {OS_PATH_READABLE_FILE_COMMON_CONSTINI, installation.Opt("/common/const.ini")},
        {OS_PATH_READABLE_FILE_VELMONDEXE, installation.Opt("/velmond/velmond")},
        {OS_PATH_READABLE_FILE_MODELDIR_DRIVERDLL, lib + "/driver.so"},
        {OS_PATH_READABLE_FILE_MODELDIR_QUARN, lib + "/quarn"},
        {OS_PATH_READABLE_FILE_MODELDIR_PDFRAS_PDFRAS_WRITER, lib + "/pdfras/libpdfras_writer.so"},
        {OS_PATH_READABLE_FILE_XMODELDIRX_DEVICEDLL, installation.Opt("/XMODELDIRX/lib/device.so")},
        {OS_PATH_WRITEABLE_FOLDER_ROOT, "/var"},
        {OS_PATH_WRITEABLE_FOLDER_LEGACY, "/tmp/zorprefix/var"},
        {OS_PATH_WRITEABLE_FOLDER_BRAND_ROAMING, data},
        {OS_PATH_WRITEABLE_FOLDER_BRAND_USER, installation.Var()},
        {OS_PATH_WRITEABLE_FILE_PNPLIST, data + "/common/pnp.list"},
        {OS_PATH_WRITEABLE_FILE_VELMOND_USBLIST, data + "/common/velmond/lists/usb.list"},
        {OS_PATH_WRITEABLE_FILE_VELMOND_MODELDIR_BUTTONS, data + "/common/velmond/filters/m1.buttons"},
        {OS_PATH_WRITEABLE_FILE_VELMOND_XBRANDX_XMODELDIRX_PNPLIST,
         "/tmp/zorprefix/var/XBRANDX/common/velmond/lists/XMODELDIRX.pnp.list"},
        {OS_PATH_SPECIALFOLDER_SYSTEMDIR, "/opt"},
    };
    for (const auto& [kind, expected] : cases)
        EXPECT_EQ(Path(kind), expected) << COsCfg::GetNameFromEospath(kind);
    EXPECT_TRUE(std::filesystem::is_directory(data + "/common/velmond/lists"));
    EXPECT_FALSE(std::filesystem::exists("/tmp/zorprefix/var/XBRANDX"));
    std::filesystem::remove_all("/tmp/zorprefix");
}

TEST(Path, FillsInThePlaceholders)
{
    const OsTestInstallation installation;
    EXPECT_EQ(Path(OS_PATH_READABLE_FILE_XMODELDIRX_DEVICEDLL, "m1"), installation.Opt("/m1/lib/device.so"));

    constexpr EOSPATH kSerial = OS_PATH_WRITEABLE_FOLDER_XMODELDIRX_DATA_XSERIALNUMBERX;
    EXPECT_EQ(Path(kSerial, "m1"), installation.Var("/m1/data/XSERIALNUMBERX"));
    EXPECT_FALSE(std::filesystem::exists(installation.Var("/m1")));
    EXPECT_EQ(Path(kSerial, "m1", "XSERIALNUMBERX", "0012"), installation.Var("/m1/data/0012"));
    EXPECT_TRUE(std::filesystem::is_directory(installation.Var("/m1/data/0012")));
    // A scanner can call itself anything.
    EXPECT_EQ(Path(kSerial, "m1", "XSERIALNUMBERX", "../..\\x/..y"), installation.Var("/m1/data/__/__/x/..y"));
}

TEST(Path, RefusesWhatItCannotResolve)
{
    const OsTestInstallation installation;
    char path[512];
    for (const int kind : {-1, 0, 136, 5000}) {
        memset(path, 'x', sizeof path);
        EXPECT_EQ(COsCfg::GetPath(path, sizeof path, static_cast<EOSPATH>(kind)), OS_STS_FAIL);
        EXPECT_EQ(std::string(path, sizeof path), std::string(sizeof path, '\0'));
    }
    EXPECT_EQ(COsCfg::GetPath(nullptr, 10, OS_PATH_READABLE_FOLDER_BRAND), OS_STS_FAIL);
    // Never half a path.
    const std::string longmodel(500, 'm');
    EXPECT_EQ(Path(OS_PATH_READABLE_FILE_XMODELDIRX_DEVICEDLL, longmodel.c_str()), "");
    COsCfg::GetPath(path, 8, OS_PATH_READABLE_FILE_VELMONDEXE);
    EXPECT_STREQ(path, "");
}

// Each process works its constants file out once, so each case is a test.
void ExpectConstantsFile(const std::string& existing, const std::string& expected)
{
    const OsTestInstallation installation;
    setenv("ZOR_USERNAME", "alice", 1);
    strcpy(s_szUniqueName, "driver");
    if (!existing.empty())
        OsTestInstallation::Write(installation.Opt("/common/const/" + existing));
    EXPECT_EQ(Path(OS_PATH_READABLE_FILE_PROTECTED_CONSTINI), installation.Opt("/common/const/" + expected));
}
TEST(Path, NamesTheConstantsAfterTheProcess)
{
    ExpectConstantsFile("", "driver_const.ini");
}
TEST(Path, PrefersTheConstantsOfTheUser)
{
    ExpectConstantsFile("alice_driver_const.ini", "alice_driver_const.ini");
}
TEST(Path, PrefersTheConstantsOfTheProgram)
{
    ExpectConstantsFile("test_config_driver_const.ini", "test_config_driver_const.ini");
}
TEST(Path, TakesConstantsThatEndInTxt)
{
    ExpectConstantsFile("driver_const.ini.txt", "driver_const.ini.txt");
}

TEST(Path, KeepsDebuggingInTheDataFolder)
{
    const OsTestInstallation installation;
    strcpy(s_szUniqueName, "driver");
    EXPECT_EQ(Path(OS_PATH_WRITEABLE_FILE_UNPROTECTED_DEBUGINI), installation.Var("/common/debug/driver_debug.ini"));
}

TEST(Path, KeepsDebuggingWithTheConstantsWhenAsked)
{
    const OsTestInstallation installation("UseDebugIni=no\n");
    strcpy(s_szUniqueName, "driver");
    EXPECT_EQ(Path(OS_PATH_WRITEABLE_FILE_UNPROTECTED_DEBUGINI), installation.Opt("/common/const/driver_const.ini"));
}

TEST(Path, RenamesACommonConstantsFileThatEndsInTxt)
{
    const OsTestInstallation installation;
    OsTestInstallation::Write(installation.Opt("/common/const.ini.txt"), "TlsSecurityLevel=2\n");
    EXPECT_EQ(COsCfg::TlsSecurityLevel(), 2);
    EXPECT_TRUE(std::filesystem::exists(installation.Opt("/common/const.ini")));
}

TEST(Path, TakesAChosenProfilesFolder)
{
    const OsTestInstallation installation;
    COsCfg::SetZorProfilesDir(nullptr);
    COsCfg::SetZorProfilesDir("<task><profilesdir>/tmp/{MODELDIR}/p</profilesdir></task>");
    COsCfg::SetZorProfilesDir("<task><profilesdir>/tmp/later</profilesdir></task>");
    EXPECT_STREQ(COsCfg::GetZorProfilesDir(), "/tmp//p");  // no configuration, no model
    std::filesystem::remove("/tmp/p");
}

TEST(Path, TellsModelsWithTheCommonButtonsFile)
{
    const OsTestInstallation installation;
    const OsTestServices services;
    EXPECT_FALSE(COsCfg::UseLegacyButtons(""));
    EXPECT_TRUE(COsCfg::UseLegacyButtons("m1"));
    OsTestInstallation::Write(installation.Opt("/vecfgmgr/vecfgmgr.exe"));
    EXPECT_TRUE(COsCfg::UseLegacyButtons("m1"));
    OsTestInstallation::Write(installation.Var("/m1/drvlet/vecfgmgr/scanner.txt"), "<button>false</button>");
    EXPECT_TRUE(COsCfg::UseLegacyButtons("m1"));
    OsTestInstallation::Write(installation.Var("/m1/drvlet/vecfgmgr/scanner.txt"), "<button>true</button>");
    EXPECT_FALSE(COsCfg::UseLegacyButtons("m1"));
}

}  // namespace
