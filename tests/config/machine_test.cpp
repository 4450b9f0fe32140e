#include <fcntl.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <signal.h>
#include <sys/stat.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <string>

#include "os/config/os_coscfg.h"
#include "os/config/os_coscfgimpl.h"
#include "tests/support/common/command.h"
#include "tests/support/common/installation.h"

namespace {

TEST(Machine, TellsTheDistribution)
{
    const struct {
        const char* text;
        const char* name;
        int distribution;
    } cases[] = {
        {"PRETTY_NAME=\"x\"\nNAME=\"Ubuntu\"\nVERSION_ID=\"1\"\nVERSION=\"22.04.3 LTS (Jammy Jellyfish)\"\n", "ubuntu2204",
         12},
        {"NAME=\"Debian GNU/Linux\"\tVERSION=\"12 (bookworm)\"", "debian gnu/linux1200", 1},
        {"VERSION='v10_sp1'\nNAME='Kylin'", "kylin1000", 6},
        {"NAME=\"openSUSE Leap\"\nVERSION=\"15.5\"", "opensuse leap1505", 11},
        {"NAME=\"Arch Linux\"\nBUILD_ID=rolling\n", nullptr, 0},
    };
    for (const auto& [text, expected, number] : cases) {
        char name[64] = "";
        int distribution = 0;
        EXPECT_EQ(OsCfgParseRelease(text, "NAME=", "VERSION=", name, sizeof name, distribution), expected != nullptr)
            << text;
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
    OsTestInstallation::Write(folder + "/lshw",
                              "#!/bin/sh\necho '  *-display'\necho '       product: SVGA II Adapter'\n"
                              "echo '       vendor: VMware'\necho '       vendor: Other'\n");
    std::filesystem::permissions(folder + "/lshw", std::filesystem::perms::owner_all);
    setenv("PATH", (folder + ":" + getenv("PATH")).c_str(), 1);
    EXPECT_STREQ(COsCfg::GetVideoInfo(),
                 "<reportvideoinfo><videoinfo><description><![CDATA[VMware SVGA II Adapter]]></description>"
                 "</videoinfo></reportvideoinfo>");
    EXPECT_TRUE(COsCfg::IsVirtualMachine());
}

// A program without a terminal gets a window for its questions. The screen is one in memory.
TEST(Machine, OpensAConsole)
{
    for (const char* const desktop : {"/usr/bin/mate-terminal", "/usr/bin/gnome-terminal", "/usr/bin/konsole"})
        if (std::filesystem::exists(desktop))
            GTEST_SKIP() << desktop << " comes first, and needs a desktop";
    const OsTestInstallation installation;
    const std::string answer = installation.Var("/answer");
    std::filesystem::create_directories(installation.Var());
    ASSERT_EQ(mkfifo(answer.c_str(), 0600), 0);
    FILE* const screen = popen("echo $$; exec Xvfb -displayfd 1 -nolisten tcp 2>/dev/null", "r");
    int server = 0;
    int display = -1;
    ASSERT_EQ(fscanf(screen, "%d%d", &server, &display), 2);
    setenv("DISPLAY", (":" + std::to_string(display)).c_str(), 1);

    std::string arguments[] = {"tarnix", "sh", "-c", "test -t 0 && echo \"$0\" >" + answer, "a b"};
    char* pointers[] = {arguments[0].data(), arguments[1].data(), arguments[2].data(), arguments[3].data(),
                        arguments[4].data()};
    EXPECT_FALSE(COsCfg::CreateConsole(1, pointers, false, true));
    EXPECT_TRUE(COsCfg::CreateConsole(5, pointers, false, true));
    pollfd written = {open(answer.c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC), POLLIN, 0};
    char text[16] = "";
    EXPECT_EQ(poll(&written, 1, kTestPatienceMs), 1);
    EXPECT_EQ(read(written.fd, text, sizeof text - 1), 4);
    EXPECT_STREQ(text, "a b\n");
    close(written.fd);
    kill(server, SIGTERM);
    pclose(screen);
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
