/*
 * Runs the simulator as a child whose standard input and output are one socket, and talks with it
 * in lines. For USB the constructor may first start the whole test again with preloaded libraries;
 * then it installs what is needed and calls Start, which returns after the child's "ready" line.
 * Do sends a line and gathers the answers up to "ok", where "bad" stands for a refusal as well as
 * for silence. The destructor ends the input and expects status 0, while Kill leaves the object
 * ready for another Start.
 */
#include "tests/support/common/scanner.h"

#include <gtest/gtest.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <sstream>
#include <stdexcept>
#include <utility>
#include <vector>

#include "tests/support/common/command.h"

namespace {

std::string Variable(const char* name)
{
    const char* const value = getenv(name);
    return value ? value : "";
}

bool IsPreloaded()
{
    // The list is looked for in one piece; other libraries may stand before or after it.
    return Variable("LD_PRELOAD").find(OsTestScanner::kPreloads) != std::string::npos;
}

// The pointers lead into the words, which must stay alive and unchanged while they are used. exec
// and spawn need the null at the end.
std::vector<char*> Pointers(std::vector<std::string>& words)
{
    std::vector<char*> pointers;
    for (std::string& word : words)
        pointers.push_back(word.data());
    pointers.push_back(nullptr);
    return pointers;
}

// Process ids have at most 22 bits. 127.0.0.0/10 is left to others.
std::string OwnAddress()
{
    // The upper 6 of 22 bits give 64 to 127. Process 70000 is 1 * 65536 + 17 * 256 + 112 and gets
    // 127.65.17.112.
    const pid_t pid = getpid();
    return "127." + std::to_string(64 + (pid >> 16)) + "." + std::to_string(pid >> 8 & 255) + "." +
           std::to_string(pid & 255);
}

}  // namespace

void OsTestScanner::Preload()
{
    if (IsPreloaded())
        return;
    setenv("LD_PRELOAD", kPreloads, 1);
    // AddressSanitizer otherwise stops a program in which another library is loaded before its
    // own.
    setenv("ASAN_OPTIONS", (Variable("ASAN_OPTIONS") + " verify_asan_link_order=0").c_str(), 1);
    // The kernel separates the arguments by zero bytes, so words with spaces stay whole.
    std::istringstream line(OsTestInstallation::Read("/proc/self/cmdline"));
    std::vector<std::string> words;
    for (std::string word; std::getline(line, word, '\0');)
        words.push_back(word);
    // Stands last, so that it prevails over a filter among the original words.
    words.push_back("--gtest_filter=" + GTEST_FLAG_GET(filter));  // this process may be one test's of several
    // execv throws away what stdio still has in its buffers.
    fflush(nullptr);
    // Returns only when it fails. The process id stays the same, and with it the brand name and
    // the scanner's own address.
    execv(std::filesystem::read_symlink("/proc/self/exe").c_str(), Pointers(words).data());
    throw std::runtime_error("can't start the test again");
}

OsTestScanner::OsTestScanner(const OsTestInstallation& installation, Options options) : m_options(std::move(options))
{
    // execv runs no destructors, so the installation has to be removed here. After the restart the
    // libraries are found and this is passed over.
    if (m_options.usb && !IsPreloaded()) {
        // The test makes them again, under the same names.
        std::filesystem::remove_all(installation.Opt());
        std::filesystem::remove_all(installation.Var());
        Preload();
    }
    if (m_options.net && m_options.address.empty())
        m_options.address = OwnAddress();
    // A simulated device is always ready, which makes libusb complain while it is being opened.
    setenv("LIBUSB_DEBUG", "0", /*overwrite=*/0);
    setenv("ZOR_SIMWIRE", "1", 1);
    if (!m_options.service)
        Install(installation);
    Start();
}

OsTestScanner::~OsTestScanner()
{
    // Kill has already waited for the process and closed the channel.
    if (!m_pid)
        return;
    // The test's other processes may hold the descriptor, too.
    shutdown(m_channel, SHUT_WR);
    // Nothing is killed here: the scanner sees the end of its input, and this waits until it
    // leaves by itself.
    int status = 0;
    waitpid(m_pid, &status, 0);
    close(m_channel);
    EXPECT_EQ(status, 0) << "the scanner's end";
}

// Scanners are found without the service. But the list is only read where the service seems to be installed.
void OsTestScanner::Install(const OsTestInstallation& installation)
{
    if (!std::filesystem::exists(installation.Opt("/zor_pilvo/lib/device.so")))
        installation.AddModel();
    if (m_options.openusb) {
        std::filesystem::create_directory_symlink(SUITE_BUILD_DIR "/openusb", installation.Opt("/zor_pilvo/lib/openusb"));
        setenv("ZOR_USELIBUSB", "0", 1);
    }
    setenv("ZOR_FORCEPROBE", m_options.net ? "1" : "0", 1);
    // m_list stays empty, and Start then passes no --list.
    if (!m_options.net)
        return;
    // Write would empty a file that is already there, hence the check.
    for (const char* const file : {"/velmond/velmond", "/zor_pilvo/lib/deviceevent.so"})
        if (!std::filesystem::exists(installation.Opt(file)))
            OsTestInstallation::Write(installation.Opt(file));
    // The stream opened next makes no folders. It appends, which keeps constants that the test has
    // written.
    std::filesystem::create_directories(installation.Opt("/common/const"));
    std::ofstream(installation.Opt("/common/const/zor_pilvo_const.ini"), std::ios::app)
        << "[driver.dsidentity]\nForceStartDesktopVelmond=0\n[device.dsidentity]\nForceStartDesktopVelmond=0\n";
    m_list = installation.Var("/common/velmond/lists/zor_pilvo.pnp.list");
    OsTestInstallation::Write(m_list);
}

void OsTestScanner::Start()
{
    std::vector<std::string> words = {SUITE_BUILD_DIR "/scanner", "--serial", m_options.serial};
    if (m_options.usb)
        words.push_back("--usb");
    if (m_options.net)
        words.insert(words.end(), {"--net", m_options.address});
    if (m_options.tls)
        words.push_back("--tls");
    if (m_options.unplugged)
        words.push_back("--unplugged");
    if (!m_list.empty())
        words.insert(words.end(), {"--list", m_list});

    int ends[2];
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0)
        throw std::runtime_error("no channel to the scanner");
    m_channel = ends[0];
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    // Both ends close on exec, but copies made by dup2 don't, so the scanner gets just these two.
    posix_spawn_file_actions_adddup2(&actions, ends[1], STDIN_FILENO);
    posix_spawn_file_actions_adddup2(&actions, ends[1], STDOUT_FILENO);
    posix_spawn(&m_pid, words.front().c_str(), &actions, nullptr, Pointers(words).data(), environ);
    posix_spawn_file_actions_destroy(&actions);
    // If the test kept this end, the scanner's death wouldn't show as an end of file in ReadLine.
    close(ends[1]);

    constexpr std::string_view kReady = "ready ";
    const std::string ready = ReadLine();
    if (!ready.starts_with(kReady))
        throw std::runtime_error("the scanner doesn't start");
    // What follows "ready " is the value: "ready /tmp/bed" gives /tmp/bed.
    if (m_options.usb)
        setenv("UMOCKDEV_DIR", ready.c_str() + kReady.size(), 1);
}

void OsTestScanner::Kill()
{
    kill(m_pid, SIGKILL);
    // With the id at 0 the destructor doesn't wait a second time.
    waitpid(std::exchange(m_pid, 0), nullptr, 0);
    close(m_channel);
}

std::string OsTestScanner::Do(const std::string& line)
{
    const std::string text = line + "\n";
    // Without the flag, a scanner that is gone would end the test by SIGPIPE instead of failing
    // the expectation.
    EXPECT_EQ(send(m_channel, text.data(), text.size(), MSG_NOSIGNAL), std::ssize(text));
    std::string printed;
    // Answers are joined without line ends: "a", "b" and "ok" return "ab".
    for (std::string answer; (answer = ReadLine()) != "ok"; printed += answer) {
        if (answer == "bad") {
            ADD_FAILURE() << "the scanner didn't do this: " << line.substr(0, 80);
            break;
        }
    }
    return printed;
}

// "bad" when none comes.
std::string OsTestScanner::ReadLine()
{
    std::string line;
    pollfd watched = {m_channel, POLLIN};
    // Reads single bytes, so that nothing after the line end is lost to the next call. The time
    // limit counts anew for each byte, and a signal only repeats the poll.
    for (char letter; TEMP_FAILURE_RETRY(poll(&watched, 1, kTestPatienceMs)) == 1 && read(m_channel, &letter, 1) == 1;
         line += letter)
        if (letter == '\n')
            return line;
    return "bad";
}

std::string OsTestScanner::Hex(const std::string& bytes)
{
    constexpr char kDigits[] = "0123456789abcdef";
    std::string hex;
    // Unsigned, because a negative char would give an index before the digits. 0xfe becomes "fe".
    for (const unsigned char byte : bytes)
        hex += {kDigits[byte >> 4], kDigits[byte & 15]};
    return hex;
}
