/*
 * Tests how COsCfg finds the user behind a root process, and how its System call runs commands.
 * For the first, the program starts itself again below a shell with a chosen command line; that
 * copy sees ZOR_TESTANSWER, writes its answer to the named file and returns, and the first process
 * compares the text.
 */
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <thread>

#include "os/config/os_coscfg.h"
#include "tests/support/common/installation.h"
#include "tests/support/common/network.h"

namespace {

// The answer of a process whose parent has this command line, in this environment.
std::string AskChild(const char* parentname, const std::string& environment)
{
    // Resolved here because inside the shell the same link would name the shell.
    const std::string self = std::filesystem::read_symlink("/proc/self/exe");
    const std::string output = "/tmp/zoruser" + std::to_string(getpid());
    // ZOR_USERNAME is dropped first, so only a value in environment counts. The closing true keeps
    // the shell from replacing itself with the program, which would then lose the parent it is to
    // look at.
    const std::string command = "env -u ZOR_USERNAME " + environment + " ZOR_TESTANSWER=" + output + " '" + self +
                                "' --gtest_filter=User.IsFoundBehindRoot >/dev/null 2>&1; true";
    const pid_t child = fork();
    if (child == 0) {
        // parentname becomes argv[0] and so the first word of the shell's command line.
        execl("/bin/sh", parentname, "-c", command.c_str(), nullptr);
        _exit(1);
    }
    waitpid(child, nullptr, 0);
    FILE* const file = fopen(output.c_str(), "r");
    char text[600] = "";
    if (file) {
        // Reads at most 599 bytes, which leaves room for the terminator. Without a file the answer
        // stays empty.
        text[fread(text, 1, sizeof text - 1, file)] = 0;
        fclose(file);
        remove(output.c_str());
    }
    return text;
}

void Answer(const char* output)
{
    char desktop[512];
    char home[512];
    COsCfg::GetSpecialFolder(desktop, sizeof desktop, OS_SPECIALFOLDER_CURRENTUSER_DESKTOP);
    COsCfg::GetSpecialFolder(home, sizeof home, OS_SPECIALFOLDER_CURRENTUSER_PROFILE);
    FILE* const file = fopen(output, "w");
    fprintf(file, "%s|%s|%s", COsCfg::GetUsername(), desktop, home);
    fclose(file);
}

TEST(User, IsFoundBehindRoot)
{
    if (const char* const output = getenv("ZOR_TESTANSWER"))
        return Answer(output);  // this is the child

    const OsTestNetwork apart;
    OsTestNetwork::Overlay("/etc");
    OsTestNetwork::Overlay("/home");
    OsTestNetwork::Run(
        "echo zorbob:x:4242:4242::/home/COMPANY/bob:/bin/sh >>/etc/passwd; install -do 4242 /home/COMPANY/bob");
    const std::string answer = "zorbob|/home/COMPANY/bob/Desktop|/home/COMPANY/bob";
    // Children inherit this id, so writing it here decides whose login they see. 4294967295 is the
    // kernel's value for no login.
    const auto login = [](const char* uid) { OsTestInstallation::Write("/proc/self/loginuid", uid); };
    login("4242");
    EXPECT_EQ(AskChild("sh", "HOME=/root"), answer);
    // Without a login, the path of the program that started it tells whose it is.
    login("4294967295");
    EXPECT_EQ(AskChild("/home/COMPANY/bob/bin/app", "HOME=/root"), answer);
    // A name that was handed over counts without a search, and folders outside /root stay.
    EXPECT_EQ(AskChild("sh", "ZOR_USERNAME=alice HOME=/tmp/rooted"), "alice|/tmp/rooted/Desktop|/tmp/rooted");
}

TEST(User, RunsCommands)
{
    EXPECT_EQ(COsCfg::System("  exit 3  "), 3);
    // The shell kills itself here: an end by signal gives -1, not an exit code.
    EXPECT_EQ(COsCfg::System("kill -9 $$"), -1);
    EXPECT_EQ(COsCfg::System(""), -1);
    EXPECT_EQ(COsCfg::System(static_cast<const char*>(nullptr)), -1);
}

TEST(User, LeavesTheHostProgramItsChildHandler)
{
    const auto handler = [](int) {};
    signal(SIGCHLD, handler);
    // The two commands overlap. If each call saved and restored the handler on its own, one could
    // put back what the other had set.
    std::thread longer([] { COsCfg::System("sleep 0.2"); });
    std::thread shorter([] { COsCfg::System("sleep 0.1"); });
    longer.join();
    shorter.join();
    EXPECT_EQ(signal(SIGCHLD, SIG_DFL), static_cast<sighandler_t>(handler));
}

}  // namespace
