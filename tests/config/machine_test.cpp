#include <gtest/gtest.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <string>

#include "os/config/os_coscfg.h"
#include "os/config/os_coscfgimpl.h"
#include "tests/support/common/installation.h"

namespace {

TEST(Machine, TellsTheDistribution)
{
    const struct {
        const char* text;
        const char* name;
        int distribution;
    } cases[] = {
        {"PRETTY_NAME=\"x\"\nNAME=\"Ubuntu\"\nVERSION_ID=\"1\"\nVERSION=\"22.04.3 LTS (Jammy Jellyfish)\"\n", "ubuntu2204", 12},
        {"NAME=\"Debian GNU/Linux\"\tVERSION=\"12 (bookworm)\"", "debian gnu/linux1200", 1},
        {"VERSION='v10_sp1'\nNAME='Kylin'", "kylin1000", 6},
        {"NAME=\"openSUSE Leap\"\nVERSION=\"15.5\"", "opensuse leap1505", 11},
        {"NAME=\"Arch Linux\"\nBUILD_ID=rolling\n", nullptr, 0},
    };
    for (const auto& [text, expected, number] : cases) {
        char name[64] = "";
        int distribution = 0;
        EXPECT_EQ(OsCfgParseRelease(text, "NAME=", "VERSION=", name, sizeof name, distribution), expected != nullptr) << text;
        EXPECT_STREQ(name, expected ? expected : "");
        EXPECT_EQ(distribution, number);
    }
}

TEST(Machine, AgreesWithTheSystem)
{
    utsname system{};
    uname(&system);
    int major = 0;
    int minor = 0;
    sscanf(system.release, "%d.%d", &major, &minor);
    char digits[16];
    snprintf(digits, sizeof digits, "%02d%02d", major, minor);
    EXPECT_EQ(std::string(COsCfg::InfoGetString(OS_CFGINFO_OS_KERNELVERSIONSTRING, 0, true)).substr(0, 4), digits);
    EXPECT_EQ(COsCfg::NumberOfProcessors(), sysconf(_SC_NPROCESSORS_ONLN));
    EXPECT_EQ(COsCfg::InfoGetLongLong(OS_CFGINFO_MEM_TOTALPHYSICAL, 0, true),
              static_cast<int64_t>(sysconf(_SC_PHYS_PAGES)) * sysconf(_SC_PAGESIZE));
    EXPECT_TRUE(COsCfg::InfoGetBool(OS_CFGINFO_CPU_IS_SSE2, 0, true));
    const int64_t load = COsCfg::InfoGetLongLong(OS_CFGINFO_MEM_LOAD, 0, true);
    EXPECT_GT(load, 0);
    EXPECT_LE(load, 100);
    char host[256] = "";
    gethostname(host, sizeof host - 1);
    host[strcspn(host, ".")] = 0;
    EXPECT_STREQ(COsCfg::InfoGetString(OS_CFGINFO_NETWORK_HOSTNAME, 0, true), host);
}

TEST(Machine, AnswersOnlyWhatAnItemIs)
{
    EXPECT_STREQ(COsCfg::InfoGetString(OS_CFGINFO_CPU_VENDORSTRING, COsCfg::NumberOfProcessors(), true), "(nodata)");
    EXPECT_STREQ(COsCfg::InfoGetString(OS_CFGINFO_MEM_LOAD, 0, true), "(nodata)");
    EXPECT_EQ(COsCfg::InfoGetLong(OS_CFGINFO_CPU_IS_SSSE3, 0, true), 0U);  // only a flag or a long number
    EXPECT_EQ(COsCfg::InfoGetLongLong(static_cast<EOSCFGINFO>(47), 0, true), 0);
}

TEST(Machine, NamesTheDisplays)
{
    const OsTestInstallation installation;
    const std::string folder = installation.Var("/bin");
    OsTestInstallation::Write(folder + "/lshw", "#!/bin/sh\necho '  *-display'\necho '       product: SVGA II Adapter'\n"
                                                "echo '       vendor: VMware'\necho '       vendor: Other'\n");
    std::filesystem::permissions(folder + "/lshw", std::filesystem::perms::owner_all);
    setenv("PATH", (folder + ":" + getenv("PATH")).c_str(), 1);
    EXPECT_STREQ(COsCfg::GetVideoInfo(), "<reportvideoinfo><videoinfo><description><![CDATA[VMware SVGA II Adapter]]></description>"
                                         "</videoinfo></reportvideoinfo>");
    EXPECT_TRUE(COsCfg::IsVirtualMachine());
}

TEST(Machine, ListsTheEnvironment)
{
    setenv("ZOR_TESTLIST", "a=b", 1);
    bool found = false;
    for (const OsCfgEnv* pair = COsCfg::GetEnvList(); *pair->szName; ++pair)
        found |= strcmp(pair->szName, "ZOR_TESTLIST") == 0 && strcmp(pair->szValue, "a=b") == 0;
    EXPECT_TRUE(found);
}

}  // namespace
