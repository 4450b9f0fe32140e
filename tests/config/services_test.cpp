// Checks what the services leave behind in a process that holds more than one copy of their code:
// the test program, a carrier library and a driver library brought in with dlopen. The tests load
// a copy, drive it through symbols from dlsym, unload it, and then compare what the host program
// can notice, such as variables, signal handler, umask and log folders. ServicesDriver ties open,
// start, stop and unload of the driver to one scope, so a test reads the run folders only after
// that scope has ended.
#define OS_UNIT "services_test"
#include <gtest/gtest.h>

#include <algorithm>
#include <csignal>
#include <filesystem>
#include <future>
#include <map>
#include <set>
#include <sstream>

#include <dlfcn.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include "os/config/os_coscfg.h"
#include "os/core/os_environment.h"
#include "os/core/os_habits.h"
#include "os/files/os_cosfile.h"
#include "tests/support/common/installation.h"
#include "tests/support/framework/program.h"

namespace {

// Keeps whole NAME=value entries, so a failed comparison also shows the value that stayed behind.
// The match is by prefix: ZOR_OSSERVICESARGUMENTSB64 counts as well.
std::set<std::string> ServicesVariables()
{
    std::set<std::string> found;
    for (char** entry = environ; *entry; ++entry)
        if (strncmp(*entry, "ZOR_OSSERVICES", 14) == 0)
            found.insert(*entry);
    return found;
}

// Run folders lie at different depths below Var(), hence the recursive search. The set is sorted
// by path, so begin() is the same folder in repeated calls as long as nothing changes on disk.
std::set<std::string> RunFolders(const OsTestInstallation& installation)
{
    std::set<std::string> found;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(installation.Var()))
        if (entry.path().filename().string().starts_with("log.") && entry.is_directory())
            found.insert(entry.path());
    return found;
}

TEST(Services, AllCopiesTakeTurnsAtTheEnvironment)
{
    void* const carrier = dlopen(SUITE_BUILD_DIR "/tests/test_carrier.so", RTLD_NOW);
    ASSERT_TRUE(carrier);
    const auto set = reinterpret_cast<void (*)(const char*)>(dlsym(carrier, "CarrierSetEnv"));
    std::future<void> change;
    {
        // This program's copy holds the lock while the carrier's copy wants to set a variable on
        // another thread. The timeout shows that the carrier waits for it, so the lock has to work
        // across copies.
        const OsEnvironmentLock lock;
        change = std::async(std::launch::async, set, "ZOR_T");
        EXPECT_EQ(change.wait_for(std::chrono::milliseconds(100)), std::future_status::timeout);
    }
    // Must come after the block: the setter waits for the lock, and a get inside would never
    // return. It must also come before dlclose, because the thread runs code of the carrier.
    change.get();
    EXPECT_EQ(OsCfgEnvText("ZOR_T"), "set");
    dlclose(carrier);
}

// An application's other threads know nothing of our lock.
TEST(Services, AnApplicationMayReadTheEnvironmentMeanwhile)
{
    // Set before the reader starts, since a single lookup that misses it makes the reader's result
    // false for good.
    setenv("ZOR_T", "set", 1);
    std::atomic<bool> ends = false;
    std::future<bool> reader = std::async(std::launch::async, [&] {
        bool found = true;
        while (!ends)
            found &= getenv("ZOR_T") != nullptr;
        return found;
    });
    for (int round = 0; round < 2000; ++round) {
        std::vector<std::string> names;
        // Only seven groups of names exist, so they return after their removal: rounds 1 and 8
        // both use ZOR_T10 to ZOR_T19. The environment grows and shrinks by ten entries while the
        // reader walks through it.
        for (int index = 0; index < 10; ++index)
            names.push_back("ZOR_T" + std::to_string(round % 7) + std::to_string(index));
        for (const std::string& name : names)
            EXPECT_EQ(COsCfg::SetEnv(name.c_str(), "x"), OS_STS_SUCCESS);
        EXPECT_EQ(OsCfgEnvText(names.back().c_str()), "x");
        for (const std::string& name : names)
            EXPECT_EQ(COsCfg::SetEnv(name.c_str(), nullptr), OS_STS_SUCCESS);
        EXPECT_EQ(OsCfgEnvText(names.back().c_str()), "");
    }
    // The reader loops until it sees this, so it has to precede the get.
    ends = true;
    EXPECT_TRUE(reader.get());
}

// What a scanning application lives through: it loads a library of the suite, uses it, unloads it, and does so again.
TEST(Services, LibraryInProgramKeepsToItself)
{
    constexpr int kThreads = 8, kLines = 100;
    OsTestInstallation installation;
    const std::string library = installation.Opt("/zor_m1/lib/carrier.so");
    std::filesystem::create_directories(installation.Opt("/zor_m1/lib"));
    std::filesystem::create_symlink(SUITE_BUILD_DIR "/tests/test_carrier.so", library);

    // From here on the program has settings of its own: umask, SIGCHLD handler, library path and a
    // child. All four are checked again after the library has come and gone twice.
    umask(027);
    signal(SIGCHLD, [](int) {});
    setenv("LD_LIBRARY_PATH", "/nowhere", 1);
    // A child that the suite did not start. If the library reaped it, the waitpid below would fail
    // and exit code 7 would be lost.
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
            // RTLD_NOLOAD finds only what is already in memory, so a null result means that the
            // free really unloaded the library.
            EXPECT_FALSE(dlopen(library.c_str(), RTLD_NOW | RTLD_NOLOAD));
        }
        int status = 0;
        EXPECT_EQ(waitpid(foreign, &status, 0), foreign);
        EXPECT_EQ(WEXITSTATUS(status), 7);
    }
    // The umask and a handler can be read this way only by replacing them, so these two checks
    // also reset both.
    EXPECT_EQ(umask(0), 027u);
    EXPECT_NE(signal(SIGCHLD, SIG_DFL), SIG_DFL);
    EXPECT_STREQ(getenv("LD_LIBRARY_PATH"), "/nowhere");
    EXPECT_EQ(ServicesVariables(), std::set<std::string>());

    ASSERT_EQ(RunFolders(installation).size(), 1u);
    const std::string run = *RunFolders(installation).begin();
    // Eight threads with 100 lines each must give 800 different texts, each once. Lines mixed by
    // two threads would show up as an extra text, a wrong count or a missing full stop.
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
    EXPECT_EQ(std::count_if(child.begin(), child.end(), [](const OsTestLogLine& line) { return line.unit == "child"; }),
              kLines);
}

// The driver in an application that knows nothing of the suite: no services of its own, no variables.
class ServicesDriver {
public:
    explicit ServicesDriver(const OsTestInstallation& installation, const std::string& logging = "on")
        : m_path(installation.Opt("/zor_pilvo/lib/driver.so"))
    {
        // RTLD_LOCAL keeps the driver's symbols out of the lookups of libraries loaded later, so
        // they are reached through this handle.
        m_driver = dlopen(m_path.c_str(), RTLD_LAZY | RTLD_LOCAL);
        EXPECT_TRUE(m_driver) << dlerror();
        Call<void(const char*, bool)>("OsServicesProcessInterfaceOpen")(
            ("<task><interfaceopen><logging>" + logging + "</logging></interfaceopen></task>").c_str(), false);
        Call<void(const char*, int)>("OsServicesStart")(nullptr, 0);
    }
    // The stop is code of the driver and has to run before dlclose. The last check fails if
    // anything still holds a reference to the library.
    ~ServicesDriver()
    {
        Call<void()>("OsServicesStop")();
        dlclose(m_driver);
        EXPECT_FALSE(dlopen(m_path.c_str(), RTLD_NOW | RTLD_NOLOAD)) << "the driver stays loaded";
    }
    // dlsym gives the address of the pointer variable, hence the extra dereference. It reads the
    // driver's own variable, not the g_poscfg of the test program.
    COsCfg* Configuration() { return *static_cast<COsCfg**>(dlsym(m_driver, "g_poscfg")); }

private:
    // Function is a plain function type such as void(), and the name must be one that the driver
    // exports.
    template <class Function>
    Function* Call(const char* name)
    {
        return reinterpret_cast<Function*>(dlsym(m_driver, name));
    }

    std::string m_path;
    void* m_driver;
};

TEST(Services, DriverOpensAgainAfterUnloading)
{
    OsTestInstallation installation;
    installation.AddModel();
    for (int round = 0; round < 2; ++round) {
        ServicesDriver driver(installation);
        EXPECT_TRUE(driver.Configuration());
        // The driver has a configuration now, while the program's own pointer must stay null.
        EXPECT_FALSE(g_poscfg);
    }
    EXPECT_TRUE(installation.IsLogged("### OsServicesStop..."));
    EXPECT_EQ(ServicesVariables(), std::set<std::string>());
}

// Whoever scans all day without a fault finds no folders of logs, and after faults only those of the last runs.
TEST(Services, DriverLeavesNoEmptyRuns)
{
    OsTestInstallation installation;
    installation.AddModel();
    const std::string runs = installation.Var("/zor_pilvo/vizi/log.");
    // Ten older runs, log.202501011000 to log.202501011900, each with a log in it so that none
    // counts as empty.
    for (int hour = 10; hour < 20; ++hour)
        OsTestInstallation::Write(runs + "20250101" + std::to_string(hour) + "00/driver/driver.log", "x");
    {
        ServicesDriver driver(installation, "off");
        // Waits at most 500 times 10 ms, five seconds, and inside the scope, because its end stops
        // the driver.
        for (int wait = 0; wait < 500 && std::filesystem::exists(runs + "202501011000"); ++wait)
            usleep(10000);  // a thread of the driver tidies, the oldest run last
    }
    EXPECT_EQ(RunFolders(installation).size(), 5u);  // with the run itself they were six
}

// Every path kind, folder setting and folder of an installed driver, as its report tells them. The expected lines stand
// in driver_report.txt, with <opt>, <var> and <run> for the places that differ.
TEST(Services, DriverKnowsItsPlaces)
{
    OsTestInstallation installation;
    installation.AddModel();
    setenv("HOME", "/nowhere/home", 1);
    unsetenv("TMPDIR");
    {
        ServicesDriver driver(installation);
    }

    ASSERT_EQ(RunFolders(installation).size(), 1u);
    const std::string run = *RunFolders(installation).begin();
    const std::string report = OsTestInstallation::Read(run + "/driver/zoroscfg_zor_pilvo.txt");
    std::istringstream expected(OsTestInstallation::Read(SUITE_SOURCE_DIR "/tests/config/driver_report.txt"));
    size_t at = 0;
    // The expected lines must appear in this order, but others may stand between them. A missing
    // line leaves the position alone, so the lines after it are still searched from the same
    // place.
    for (std::string line; std::getline(expected, line);) {
        for (const auto& [name, place] :
             {std::pair("<opt>", installation.Opt()), {"<var>", installation.Var()}, {"<run>", run}})
            for (size_t found = line.find(name); found != std::string::npos; found = line.find(name))
                line.replace(found, strlen(name), place);
        // The line ends on both sides make this a match of a whole line. The next search begins at
        // the last character of this line, so its closing line feed can serve as the opening one
        // of the next.
        const size_t found = report.find("\n" + line + "\r\n", at);
        EXPECT_NE(found, std::string::npos) << line;
        at = found == std::string::npos ? at : found + line.size();
    }
}

}  // namespace
