#define OS_UNIT "services_test"
#include <gtest/gtest.h>

#include <csignal>
#include <filesystem>
#include <map>
#include <set>

#include <dlfcn.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include "os/config/os_coscfg.h"
#include "os/core/os_habits.h"
#include "os/files/os_cosfile.h"
#include "tests/support/common/installation.h"
#include "tests/support/framework/program.h"

namespace {

std::set<std::string> ServicesVariables()
{
    std::set<std::string> found;
    for (char** entry = environ; *entry; ++entry)
        if (strncmp(*entry, "ZOR_OSSERVICES", 14) == 0)
            found.insert(*entry);
    return found;
}

std::set<std::string> RunFolders(const OsTestInstallation& installation)
{
    std::set<std::string> found;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(installation.Var()))
        if (entry.path().filename().string().starts_with("log.") && entry.is_directory())
            found.insert(entry.path());
    return found;
}

}  // namespace

// What a scanning application lives through: it loads a library of the suite, uses it, unloads it, and does so again.
TEST(Services, LibraryInProgramKeepsToItself)
{
    constexpr int kThreads = 8, kLines = 100;
    OsTestInstallation installation;
    const std::string library = installation.Opt("/zor_m1/lib/carrier.so");
    std::filesystem::create_directories(installation.Opt("/zor_m1/lib"));
    std::filesystem::create_symlink(SUITE_BUILD_DIR "/tests/test_carrier.so", library);

    umask(027);
    signal(SIGCHLD, [](int) {});
    setenv("LD_LIBRARY_PATH", "/nowhere", 1);
    const pid_t foreign = fork();
    if (foreign == 0)
        _exit(7);

    {
        OsTestServices services;
        for (int round = 0; round < 2; ++round) {
            COsFile file;
            ASSERT_EQ(file.SharedLibraryLoad(library.c_str(), OS_FILEOPEN_CREATE), OS_STS_SUCCESS);
            const auto run = reinterpret_cast<int (*)(const char*, int, int)>(file.SharedLibraryGetProc("CarrierRun"));
            ASSERT_TRUE(run);
            EXPECT_EQ(run(SUITE_BUILD_DIR "/tests/test_child", kThreads, kLines), 5);
            file.SharedLibraryFree();
            EXPECT_FALSE(dlopen(library.c_str(), RTLD_NOW | RTLD_NOLOAD));
        }
        int status = 0;
        EXPECT_EQ(waitpid(foreign, &status, 0), foreign);
        EXPECT_EQ(WEXITSTATUS(status), 7);
    }
    EXPECT_EQ(umask(0), 027u);
    EXPECT_NE(signal(SIGCHLD, SIG_DFL), SIG_DFL);
    EXPECT_STREQ(getenv("LD_LIBRARY_PATH"), "/nowhere");
    EXPECT_EQ(ServicesVariables(), std::set<std::string>());

    ASSERT_EQ(RunFolders(installation).size(), 1u);
    const std::string run = *RunFolders(installation).begin();
    std::map<std::string, int> lines;
    for (const OsTestLogLine& line : OsTestInstallation::ReadLog(run + "/carrier/carrier_zor_m1.log"))
        if (line.text.starts_with("thread"))
            ++lines[line.text];
    // The second load's log replaces the first one's.
    EXPECT_EQ(lines.size(), size_t{kThreads * kLines});
    for (const auto& [text, count] : lines) {
        EXPECT_EQ(count, 1) << text;
        EXPECT_TRUE(text.ends_with(".")) << text;
    }
    const auto child = OsTestInstallation::ReadLog(run + "/child/child_zor_m1.log");
    EXPECT_EQ(std::count_if(child.begin(), child.end(), [](const OsTestLogLine& line) { return line.unit == "child"; }), kLines);
}

// A plain application knows nothing of the suite: no services of its own, no variables.
TEST(Services, DriverOpensAgainAfterUnloading)
{
    OsTestInstallation installation;
    installation.AddModel();
    const std::string path = installation.Opt("/zor_pilvo/lib/driver.so");
    for (int round = 0; round < 2; ++round) {
        void* const driver = dlopen(path.c_str(), RTLD_LAZY | RTLD_LOCAL);
        ASSERT_TRUE(driver) << dlerror();
        const auto open = reinterpret_cast<void (*)(const char*, bool)>(dlsym(driver, "OsServicesProcessInterfaceOpen"));
        const auto start = reinterpret_cast<void (*)(const char*, int)>(dlsym(driver, "OsServicesStart"));
        const auto stop = reinterpret_cast<void (*)()>(dlsym(driver, "OsServicesStop"));
        ASSERT_TRUE(open && start && stop);
        open("<task><interfaceopen><logging>on</logging></interfaceopen></task>", false);
        start(nullptr, 0);
        EXPECT_TRUE(*static_cast<COsCfg**>(dlsym(driver, "g_poscfg")));
        EXPECT_FALSE(g_poscfg);
        stop();
        dlclose(driver);
        EXPECT_FALSE(dlopen(path.c_str(), RTLD_NOW | RTLD_NOLOAD));
    }
    EXPECT_TRUE(installation.IsLogged("### OsServicesStop..."));
    EXPECT_EQ(ServicesVariables(), std::set<std::string>());
}
