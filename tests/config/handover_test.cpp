#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>

#include "os/config/os_coscfg.h"
#include "os/core/log/os_coslog.h"
#include "os/core/memory/os_cosmem.h"
#include "tests/support/common/installation.h"
#include "tests/support/framework/program.h"

namespace {

std::string Base64(const std::string& text)
{
    std::string encoded(text.size() * 2 + 8, '\0');
    int count = 0;
    COsMem::ConvertToBase64(encoded.data(), encoded.size(), &count, text.data(), text.size(), false);
    encoded.resize(count);
    return encoded;
}

std::string HeldArguments()
{
    char document[4096];
    COsCfg::ServicesArgumentsGet(document, sizeof(document), false);
    return document;
}

bool Holds(const std::string& text, const std::string& part)
{
    return text.find(part) != std::string::npos;
}

}  // namespace

TEST(Handover, InterfaceOpenTakesItsLevelFromTheDebugFile)
{
    OsTestInstallation installation;
    OsTestInstallation::Write(installation.Var("/common/debug/scan_debug.ini"),
                              "[other.dsidentity]\nDebug=7\n[Scan.dsIdentity]\nx=1\nDEBUG=0x20\n");
    const char* const task =
        "<task><interfaceopen><callername>scan</callername><logging>on</logging></interfaceopen></task>";
    OsServicesProcessInterfaceOpen(task, false);
    const std::string arguments = HeldArguments();
    EXPECT_TRUE(Holds(arguments, "<loglevel>32</loglevel>")) << arguments;
    EXPECT_TRUE(Holds(arguments, "<logpath><![CDATA[" + installation.Var("/scan/log."))) << arguments;
    EXPECT_TRUE(Holds(arguments, "<callersuniquename>scan</callersuniquename>")) << arguments;

    // Held arguments stay, unless the task refuses them.
    OsServicesProcessInterfaceOpen("<interfaceopen><callername>two</callername></interfaceopen>", false);
    EXPECT_EQ(HeldArguments(), arguments);
    OsServicesProcessInterfaceOpen("<interfaceopen><callername>two</callername><inherit>false</inherit></interfaceopen>",
                                   false);
    EXPECT_TRUE(Holds(HeldArguments(), installation.Var("/two/log.")));

    // Its name chooses a folder, not a place.
    OsServicesProcessInterfaceOpen(
        "<interfaceopen><callername>../../a/b</callername><inherit>false</inherit></interfaceopen>", false);
    EXPECT_TRUE(Holds(HeldArguments(), installation.Var("/_._.._a_b/log."))) << HeldArguments();
}

TEST(Handover, DrvletTakesOverWhatItsHostDecided)
{
    OsTestInstallation installation;
    setenv("ZOR_DRVLETINFOB64",
           Base64("<drvletinfo><modeldir>zor_m2</modeldir><drvletapp>/x/app</drvletapp></drvletinfo>").c_str(), 1);
    setenv("ZOR_OSSERVICESOVERRIDEB64",
           Base64("<o><callersuniquename>vecfgmgr-drvlet-app</callersuniquename><modeldir>no</modeldir></o>").c_str(), 1);
    setenv("ZOR_OSSERVICESARGUMENTSB64", Base64("<arguments><logpath>/nowhere</logpath></arguments>").c_str(), 1);
    OsTestServices services;
    EXPECT_STREQ(COsCfg::GetDrvletModeldir(), "zor_m2");
    EXPECT_STREQ(COsCfg::GetDrvletType(), "drvlet-app");
    EXPECT_STREQ(g_poscfg->Get(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_APPLICATION), "/x/app");
    EXPECT_EQ(getenv("ZOR_OSSERVICESOVERRIDEB64"), nullptr);
    EXPECT_EQ(getenv("ZOR_OSSERVICESARGUMENTSB64"), nullptr);
}

// A mask chooses what is logged, here and in the children.
TEST(Handover, ChildrenGetTheWholeDebugMask)
{
    OsTestInstallation installation;
    OsTestInstallation::Write(installation.Var("/common/debug/test_debug.ini"), "[test.dsidentity]\nDebug=0x20\n");
    OsTestServices services(8);
    EXPECT_EQ(g_poslog->GetDebugLevel(), 40);
    COsCfg::ServicesArgumentsSetAndLock(true);
    COsCfg::ServicesArgumentsSetAndLock(false);
    EXPECT_TRUE(Holds(HeldArguments(), "<loglevel>40</loglevel>"));
}

TEST(Handover, UserCanForbidInheritance)
{
    OsTestInstallation installation;
    setenv("ZOR_OSSERVICESARGUMENTSB64", Base64("<arguments></arguments>").c_str(), 1);
    EXPECT_EQ(HeldArguments(), "<arguments></arguments>");
    setenv("ZOR_OSSERVICESARGUMENTSDISABLED", "1", 1);
    EXPECT_EQ(HeldArguments(), "");
    EXPECT_EQ(getenv("ZOR_OSSERVICESARGUMENTSDISABLED"), nullptr);
}

TEST(Handover, EnvironmentValues)
{
    char value[8];
    setenv("ZOR_T", "1234567", 1);
    EXPECT_EQ(COsCfg::GetEnv("ZOR_T", "x", sizeof(value), value), OS_STS_SUCCESS);
    EXPECT_STREQ(value, "1234567");
    EXPECT_EQ(COsCfg::GetEnv("ZOR_T", "x", 7, value), OS_STS_LOWMEMORY);
    EXPECT_EQ(COsCfg::GetEnvLong("ZOR_T", 3), 1234567);
    EXPECT_TRUE(COsCfg::GetEnvBool("ZOR_T", true));
    setenv("ZOR_T", "", 1);
    EXPECT_EQ(COsCfg::GetEnvLong("ZOR_T", -3), -3);
    EXPECT_EQ(COsCfg::SetEnv("ZOR_T", nullptr), OS_STS_SUCCESS);
    EXPECT_EQ(COsCfg::ExistEnv("ZOR_T"), 1);
    EXPECT_EQ(COsCfg::SetEnv("", "x"), OS_STS_BADARG);
}
