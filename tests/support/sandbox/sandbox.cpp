/*
 * Builds a whole computer for a test: users, an installed tree, services, a simulated scanner, and
 * the files by which they are steered. Outside a sandbox the constructor replaces the process with
 * the same test inside one; inside, it adds and logs in a user, installs the programs and prepares
 * the environment that later programs inherit. Programs run as a chosen user through Start, and
 * their progress is followed by polling files and output. The destructor turns sanitizer reports
 * into failures and prints the logs of a failed test.
 */
#include "tests/support/sandbox/sandbox.h"

#include <gtest/gtest.h>
#include <pwd.h>
#include <signal.h>
#include <sys/stat.h>
#include <unistd.h>

#include <chrono>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <sstream>

#include "tests/support/common/installation.h"
#include "tests/support/common/scanner.h"

namespace fs = std::filesystem;

static const std::string kSandboxTool = SUITE_SOURCE_DIR "/tools/sandbox";
static const std::string kSandboxReports = "/run/reports";  // of the sanitizers: the service's error output goes nowhere

// A hurried sandbox hands these to Set one by one, so a test can still replace any of them
// afterwards by the same name.
static const std::map<std::string, std::string> kSandboxHurried = {
    {"ForceButtonDebounceTime", "0"},
    {"ForceHttpEventTimeoutPostCoolDown", "300"},
    {"ForceHttpEventTimeoutSettling", "100"},
    {"ForceHttpEventTimeoutWaiting", "200"},
    {"ForceNetInitializeButtonChangingWires", "100"},
    {"ForceNetInitializeButtonMonitoringDelay", "200"},
    {"ForceNetStaticipProbe", "300"},
    {"ForceNetStaticipRetryTimeout", "200"},
    {"ForceStartDesktopVelmondTimeout", "2000"},
};

// Doesn't come back: the new program takes the place of this one.
[[noreturn]] static void StartAgainInSandbox()
{
    std::vector<std::string> words = {kSandboxTool, "--keep", SUITE_BUILD_DIR, fs::read_symlink("/proc/self/exe")};
    std::istringstream line(OsTestInstallation::Read("/proc/self/cmdline"));
    // Drops the program's own name, which the resolved path above has replaced already; the
    // remaining arguments are kept as they were.
    line.ignore(line.str().size(), '\0');
    for (std::string word; std::getline(line, word, '\0');)
        words.push_back(word);
    // Inside a running test just that one is repeated. Coming last, this filter wins over one
    // given by the caller: test Wakes of suite Net becomes --gtest_filter=Net.Wakes.
    if (const testing::TestInfo* const test = testing::UnitTest::GetInstance()->current_test_info())
        words.push_back(std::string("--gtest_filter=") + test->test_suite_name() + "." + test->name());
    // The pointers lead into the strings of words, so that list may not change any more.
    std::vector<char*> arguments;
    for (std::string& word : words)
        arguments.push_back(word.data());
    arguments.push_back(nullptr);
    // Text still in the buffers would be lost with the old program.
    fflush(nullptr);
    execv(arguments[0], arguments.data());
    abort();
}

// Failing preparations throw with the command's output, so the test doesn't go on in a half-made
// sandbox.
static void SandboxDo(const OsTestSandbox::Words& words)
{
    OsTestCommand command(words);
    if (command.Wait() != 0)
        throw std::runtime_error(words.front() + " failed: " + command.Output());
}

// What the caller has set stays in front. The added text begins with a blank, which parts it from
// the former options.
static void SandboxAppend(const char* variable, const std::string& text)
{
    const char* const former = getenv(variable);
    setenv(variable, ((former ? former : "") + text).c_str(), 1);
}

// Folders may vanish during the walk, so errors are taken as codes and don't throw. A file that
// can't be looked at any more is left out.
static std::vector<fs::path> SandboxFiles(const std::string& folder)
{
    std::vector<fs::path> files;
    std::error_code error;  // the programs delete folders meanwhile
    for (fs::recursive_directory_iterator entry(folder, error), end; entry != end; entry.increment(error)) {
        if (std::error_code ignored; entry->is_regular_file(ignored))
            files.push_back(*entry);
        if (*entry == fs::path(SUITE_SOURCE_DIR))  // the real one, wherever it is
            entry.disable_recursion_pending();
    }
    return files;
}

OsTestSandbox::OsTestSandbox(bool hurried)
{
    if (!getenv("ZOR_SANDBOX"))
        StartAgainInSandbox();
    // The user must exist before the login, and before the account is looked up for the login id.
    AddUser(kUser, kHome);
    Login(kUser);
    // The kernel hands the login id on to child processes, so the programs started from here count
    // as belonging to this user's login.
    std::ofstream("/proc/self/loginuid") << getpwnam(kUser.c_str())->pw_uid;
    SandboxDo({SUITE_SOURCE_DIR "/tools/install_tree", SUITE_BUILD_DIR});
    for (const std::string& folder : {kSandboxReports, kLists, kFilters})
        fs::create_directories(folder);
    // Programs of several users write their reports and logs here.
    SandboxDo({"chmod", "-R", "777", kSandboxReports, "/var/pilvo"});
    // Other users may not get into the build folder.
    for (const char* const program : {"scanpages", "watchscanner", "scanner"})
        if (const fs::path built = fs::path(SUITE_BUILD_DIR) / program; fs::is_regular_file(built))
            SandboxDo({"install", "-D", "-t", "/run/bin", built});
    fs::copy_file(SUITE_SOURCE_DIR "/tests/tsan.supp", "/run/tsan.supp");

    // Relative: a sanitizer would make the folders of a path as it starts, before umockdev's preload can be called.
    fs::current_path(kSandboxReports);
    const std::string reports = " log_path=report";
    // The address sanitizer refuses to start when another library is loaded ahead of it, as a
    // preload is; the option turns that check off.
    SandboxAppend("ASAN_OPTIONS", reports + " verify_asan_link_order=0");
    SandboxAppend("UBSAN_OPTIONS", reports);
    SandboxAppend("TSAN_OPTIONS", reports + " suppressions=/run/tsan.supp");
    Write(kScript, "paper 2400 3000\nsheets 1\n", kRoot, 0666);  // large pages take minutes on a busy computer
    Write(kTasks, "", kRoot, 0666);
    // Set in our own environment, so the programs started later inherit it.
    setenv("ZOR_SIMSCRIPT", kScript.c_str(), 1);
    setenv("ZOR_SIMWIRE", "1", 1);
    if (!hurried)
        return;
    setenv("ZOR_DEBUG", "3", 1);  // details, and a library that is loaded again keeps its log
    for (const auto& [name, value] : kSandboxHurried)
        Set(name, value);
}

OsTestSandbox::~OsTestSandbox()
{
    // Each is where its program was: a service goes to its user's home, and the installer is started in its own folder.
    for (const std::string& folder : {kSandboxReports, std::string("/home"), std::string("/tmp")})
        for (const fs::path& report : SandboxFiles(folder))
            if (report.stem() == "report")
                ADD_FAILURE() << Read(report);
    if (!testing::Test::HasFailure())
        return;
    const char* const wanted = getenv("SANDBOX_LOG_BYTES");
    // The end of each log is shown: of 10000 bytes the last 3000, of 500 all of them.
    const size_t shown = wanted ? strtoul(wanted, nullptr, 10) : 3000;
    for (const fs::path& file : SandboxFiles("/var/pilvo"))
        if (const std::string text = Read(file); file.extension() == ".log")
            std::cout << "==== " << file << "\n" << text.substr(text.size() - std::min(text.size(), shown)) << "\n";
}

// ---- The computer ----

void OsTestSandbox::AddUser(const std::string& name, const std::string& home)
{
    SandboxDo({kSandboxTool, "--add", name, home.empty() ? "/home/" + name : home});
}

void OsTestSandbox::Login(const std::string& name)
{
    SandboxDo({kSandboxTool, "--login", name});
}

// Emptying the file removes all login records at once and leaves the file itself in place.
void OsTestSandbox::LogoutAll()
{
    fs::resize_file("/run/utmp", 0);
}

// Each call writes the three files anew with everything set so far, the same settings in the
// section of each program. A name that is set again gets the new value.
void OsTestSandbox::Set(const std::string& name, const std::string& value)
{
    m_settings[name] = value;
    std::string text;
    for (const char* const program : {"velmond", "tarnix", "driver", "device", "deviceevent", "test"}) {
        text += std::string("[") + program + ".dsidentity]\n";
        for (const auto& [key, setting] : m_settings)
            text += key + "=" + setting + "\n";
    }
    for (const char* const owner : {"velmond", "zor_pilvo", "test"})
        Write(std::string("/opt/pilvo/common/const/") + owner + "_const.ini", text, kRoot);
}

void OsTestSandbox::UseLegacyModel()
{
    // The libraries land side by side in one folder, which must be there already: install makes
    // none without -D.
    for (const fs::path& library : SandboxFiles(SUITE_BUILD_DIR "/legacy"))
        SandboxDo({"install", "-t", kLibraries, library});
}

// ---- Programs ----

OsTestSandbox::Running OsTestSandbox::Start(const std::string& user, const Words& words, bool terminal)
{
    Words all = {kSandboxTool, "--as", user};
    all.insert(all.end(), words.begin(), words.end());
    return std::make_unique<OsTestCommand>(all, terminal);
}

int OsTestSandbox::Run(const std::string& user, const Words& words, std::string* output)
{
    constexpr int kPairingMs = 120000;  // the longest that a program takes: tarnix, when it fails twice
    const Running command = Start(user, words);
    // A program that reads its input then meets the end instead of waiting for more.
    command->CloseInput();
    const int status = command->Wait(kPairingMs);
    // The output is handed over even when the program failed or didn't end in time.
    if (output)
        *output = command->Output();
    return status;
}

OsTestSandbox::Running OsTestSandbox::StartService(const std::string& user)
{
    // In a session of its own, as every program that needs it starts it. A stopped process in ours would go on, after a
    // SIGHUP, when the shell that began this run ends.
    Running service = Start(user, {"setsid", kService, "-d"});
    // Also ends when the service has ended, so a failed start is told at once and not after the
    // whole wait. Wait(0) just asks.
    OsTestWaitUntil([&] { return fs::exists(kOnline) || service->Wait(0) != OsTestCommand::kStillRuns; });
    EXPECT_TRUE(fs::exists(kOnline)) << "velmond isn't online; status " << service->Wait(0) << "\n" << service->Output();
    return service;
}

// The limit follows the speed of the computer: an idle service is started and stopped, and its
// time counts tenfold on top of 2000 ms. A stop of 150 ms gives 3500.
int OsTestSandbox::StopLimit()
{
    constexpr int kQuietMs = 2000;
    constexpr int kTimesIdle = 10;
    const Running idle = StartService();
    // Taken after the service is online, so its start doesn't count.
    const auto begin = std::chrono::steady_clock::now();
    EXPECT_EQ(idle->Stop(SIGTERM), 0);
    const auto taken = std::chrono::steady_clock::now() - begin;
    return kQuietMs + kTimesIdle * static_cast<int>(std::chrono::duration_cast<std::chrono::milliseconds>(taken).count());
}

OsTestSandbox::Running OsTestSandbox::StartWatcher(const std::string& user)
{
    Running watcher = Start(user, {kWatchScanner, kDriver});
    // A scanner that is there already is told of before that word.
    EXPECT_TRUE(OsTestWaitUntil([&] { return watcher->Output().find("watching\n") != std::string::npos; }))
        << watcher->Output();
    return watcher;
}

std::vector<pid_t> OsTestSandbox::Find(const std::string& program)
{
    std::vector<pid_t> found;
    for (const fs::directory_entry& process : fs::directory_iterator("/proc"))
        if (std::error_code error; fs::read_symlink(process.path() / "exe", error) == program)
            if (const pid_t pid = atoi(process.path().filename().c_str()))
                found.push_back(pid);
    return found;
}

// ---- The simulated scanner ----

void OsTestSandbox::StartScanner(const Words& options, const std::string& user)
{
    // The former scanner goes before the new one starts; the assignment below alone would do it
    // the other way round.
    m_scanner.reset();
    unsetenv("UMOCKDEV_DIR");  // newer ones end every program that looks into it once its scanner has gone
    Words words = {"/run/bin/scanner"};
    words.insert(words.end(), options.begin(), options.end());
    m_scanner = Start(user, words);
    std::string folder;
    ASSERT_TRUE(m_scanner->WaitFor("ready") && m_scanner->WaitFor("\n", kTestPatienceMs, &folder)) << m_scanner->Output();
    // Without a path in the answer no device folder is simulated, and both variables are left as
    // they are. Programs started before this don't see the new values, so the scanner comes first.
    if (const size_t begin = folder.find('/'); begin != std::string::npos) {
        setenv("UMOCKDEV_DIR", folder.c_str() + begin, 1);
        setenv("LD_PRELOAD", OsTestScanner::kPreloads, 1);
    }
}

// Needs a started scanner. Its answer is complete with "ok" on a line, and without one in time the
// test fails but goes on.
std::string OsTestSandbox::Tell(const std::string& line)
{
    std::string printed;
    m_scanner->Say(line);
    EXPECT_TRUE(m_scanner->WaitFor("ok\n", kTestPatienceMs, &printed)) << line << "\n" << m_scanner->Output();
    return printed;
}

bool OsTestSandbox::WaitForRegistration(const std::string& text)
{
    // The scanner is asked anew in each round, so a registration that comes later is seen.
    return OsTestWaitUntil([&] { return Tell("registration").find(text) != std::string::npos; });
}

// ---- Files ----

void OsTestSandbox::BindButtons(const std::vector<Button>& buttons, const std::string& owner)
{
    std::string text = "<ocpbuttons>\n";
    for (const Button& button : buttons) {
        text += "\t<button>\n\t\t<buttonnumber>" + std::to_string(button.number) + "</buttonnumber>\n\t\t<text>" +
                button.text + "</text>\n\t\t<owner>any</owner>\n\t\t<papersource>adf</papersource>\n\t\t<program>" +
                button.program + "</program>\n";
        // Arguments may hold "<" and "&" because of the CDATA section, but not its closing mark.
        // The button's text and program go in unescaped.
        for (const std::string& argument : button.arguments)
            text += "\t\t<argument><![CDATA[" + argument + "]]></argument>\n";
        text += "\t</button>\n";
    }
    Write(kButtons, text + "</ocpbuttons>\n", owner);
}

std::string OsTestSandbox::Script(const std::string& name, const std::string& lines)
{
    const std::string path = "/run/bin/" + name;
    // Owned by root and executable for everybody, so a program of any user can start it.
    Write(path, "#!/bin/sh\n" + lines + "\n", kRoot, 0755);
    return path;
}

// Owner and mode come before the text, whose writing is what a watch sees.
void OsTestSandbox::Write(const std::string& path, const std::string& text, const std::string& owner, int mode)
{
    const passwd* const account = getpwnam(owner.c_str());
    fs::create_directories(fs::path(path).parent_path());
    // Where the system protects /tmp, root may not create what is somebody else's file already.
    FILE* const file = fopen(path.c_str(), fs::exists(path) && truncate(path.c_str(), 0) == 0 ? "r+e" : "we");
    // Leaves before a missing account or file would be used.
    ASSERT_TRUE(account && file) << owner << " " << path;
    // The single bar makes both calls happen, and a -1 from either of them spoils the sum.
    EXPECT_EQ(fchown(fileno(file), account->pw_uid, account->pw_gid) | fchmod(fileno(file), mode), 0);
    fwrite(text.data(), 1, text.size(), file);
    fclose(file);
}

std::string OsTestSandbox::Read(const std::string& path)
{
    return OsTestInstallation::Read(path);
}

bool OsTestSandbox::WaitForText(const std::string& path, const std::string& text, int ms)
{
    return OsTestWaitUntil([&] { return Read(path).find(text) != std::string::npos; }, ms);
}

std::string OsTestSandbox::Logs()
{
    // The logs follow one another as the walk finds the files, not by time, so an order of events
    // across two logs can't be read from it.
    std::string text;
    for (const fs::path& file : SandboxFiles("/var/pilvo"))
        if (file.extension() == ".log")
            text += Read(file);
    return text;
}

bool OsTestSandbox::WaitForLog(const std::string& text, int ms)
{
    // Every round reads all logs again, and a text that was there before the call counts at once.
    return OsTestWaitUntil([&] { return Logs().find(text) != std::string::npos; }, ms);
}
