/*
 * Tests how child processes are started, read, written to, stopped, reaped, detached, run as the
 * logged-in user and found by name. ChildRun starts a shell script through COsThread, and
 * ChildLine turns its next line or a failing status into text, so one comparison covers both. The
 * tests that use COsThread create the installation before the services, so the services end first
 * and can still write into its folders. What another process does in its own time is awaited by
 * polling.
 */
#include <fcntl.h>
#include <grp.h>
#include <gtest/gtest.h>
#include <linux/keyctl.h>
#include <pwd.h>
#include <signal.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>
#include <thread>
#include <vector>

#include "os/config/os_coscfg.h"
#include "os/config/os_coscfg_text.h"
#include "os/core/os_process.h"
#include "os/core/os_user.h"
#include "os/core/threads/os_costhread.h"
#include "tests/support/common/command.h"
#include "tests/support/common/installation.h"
#include "tests/support/framework/program.h"

static const char* const kShell = "/bin/sh";

static EOSSTS ChildRun(COsThread& thread, int flags, const std::string& script)
{
    return thread.Spawn(flags, kShell, kShell, "-c", script.c_str(), nullptr);
}

// A line without its line feed; the status when there is none.
static std::string ChildLine(COsThread& thread, int ms, unsigned long size = 100)
{
    // Filled with x, so the terminator found below must have been written by the read. The count
    // includes the line feed: one with its line feed counts 4, and three characters are returned.
    std::string line(size, 'x');
    unsigned long count = 0;
    const EOSSTS status = thread.SpawnReadLine(reinterpret_cast<unsigned char*>(line.data()), size, &count, ms);
    if (status != OS_STS_SUCCESS)
        return "status " + std::to_string(status);
    EXPECT_EQ(line[count], '\0');
    EXPECT_EQ(line[count - 1], '\n');
    return line.substr(0, count - 1);
}

TEST(Child, DeliversItsOutputLineByLine)
{
    const OsTestInstallation installation;
    const OsTestServices services;
    COsThread child;
    EXPECT_EQ(ChildLine(child, 0), "status 1") << "no pipes";
    // The shell stops at read until SpawnWrite sends it a line, and then repeats that line on
    // standard error. ChildLine therefore has to deliver standard error as well as standard
    // output.
    ASSERT_EQ(ChildRun(child, OS_SPAWNFLAGS_STDIO, "printf 'one\\ntwo\\n'; read line; echo $line >&2; exit 7"),
              OS_STS_SUCCESS);
    EXPECT_EQ(ChildRun(child, 0, ":"), OS_STS_FAIL) << "one at a time";
    EXPECT_EQ(ChildLine(child, kTestPatienceMs), "one");
    // The text needs three characters, a line feed and a terminator, five bytes in all. With four
    // the read fails but must leave the line in place, because the next call still gets it.
    EXPECT_EQ(ChildLine(child, kTestPatienceMs, 4), "status 1") << "no room for the end of the text";
    EXPECT_EQ(ChildLine(child, kTestPatienceMs, 5), "two");
    // The child waits for input and prints nothing, so the read runs into its limit of 10 ms.
    EXPECT_EQ(ChildLine(child, 10), "status 5");
    EXPECT_EQ(child.SpawnWait(0), OS_STS_TIMEOUT);
    const std::string answer = "three\n";
    unsigned long count = 0;
    EXPECT_EQ(child.SpawnWrite(reinterpret_cast<const unsigned char*>(answer.data()), answer.size(), &count, 0),
              OS_STS_SUCCESS);
    EXPECT_EQ(ChildLine(child, -1), "three");
    EXPECT_EQ(ChildLine(child, -1), "status 13") << "its end ends a wait without limit";

    // Whoever looks at the process leaves its exit code to us.
    while (COsThread::IsProcessRunning(child.SpawnGetProcessId()))
        std::this_thread::yield();
    // The loop above ends once the process has finished. With true, one that has finished but is
    // not yet reaped still counts, which shows that the loop did not collect the exit code.
    EXPECT_TRUE(COsThread::IsProcessRunning(child.SpawnGetProcessId(), true));
    EXPECT_EQ(child.SpawnWait(-1), OS_STS_SUCCESS);
    EXPECT_EQ(child.SpawnExitCode(), 7);

    ASSERT_EQ(ChildRun(child, OS_SPAWNFLAGS_STDIO, "exec sleep 60"), OS_STS_SUCCESS);
    // The cancel may arrive before or during the read, and the result must be the same. It also
    // stays in force, so the second read returns at once with the same status, although the child
    // is still running.
    std::thread canceller([&] { child.SpawnReadCancel(); });
    EXPECT_EQ(ChildLine(child, -1), "status 8");
    EXPECT_EQ(ChildLine(child, -1), "status 8");
    canceller.join();
    EXPECT_TRUE(child.SpawnIsRunning());
    child.SpawnStop(50);
    EXPECT_FALSE(child.SpawnIsRunning());
    EXPECT_EQ(child.SpawnExitCode(), -1) << "killed";
}

TEST(Child, IsReapedAlsoWhenItOutlivesItsOwner)
{
    const OsTestInstallation installation;
    const OsTestServices services;
    unsigned long long pid;
    {
        // The owner goes away without a wait or a stop, and the child must survive that.
        COsThread owner;
        ASSERT_EQ(ChildRun(owner, 0, "exec sleep 60"), OS_STS_SUCCESS);
        pid = owner.SpawnProcessId();
    }
    ASSERT_EQ(kill(static_cast<pid_t>(pid), SIGKILL), 0) << "it runs on";
    // Ends as soon as the killed process has finished, even while it is still unreaped.
    while (COsThread::IsProcessRunning(pid))
        std::this_thread::yield();
    // The life of this temporary is what has to collect the leftover child. Until someone does,
    // the entry below /proc stays.
    COsThread{};
    EXPECT_FALSE(std::filesystem::exists("/proc/" + std::to_string(pid)));
}

TEST(Child, StartsOnlyWhatCanRun)
{
    const OsTestInstallation installation;
    const OsTestServices services;
    const std::string program = installation.Var("/bin/program");
    OsTestInstallation::Write(program, "#!/bin/sh\nexit 3\n");
    COsThread child;
    EXPECT_EQ(child.Spawn(0, installation.Var("/missing").c_str(), "", nullptr), OS_STS_FAIL);
    // Write permission alone is refused, and the log shows the whole mode: 0100000 for a regular
    // file plus 0200.
    chmod(program.c_str(), 0200);
    EXPECT_EQ(child.Spawn(0, program.c_str(), "", nullptr), OS_STS_FAIL);
    EXPECT_TRUE(installation.IsLogged("Spawn: can't execute...<" + program + "> <" + program + "> 0100200"));
    // Mode 0 is treated differently. Not even root can execute a file without any execute bit, so
    // Spawn has to grant the rights first, and exit code 3 proves that the script ran.
    chmod(program.c_str(), 0);
    EXPECT_EQ(child.Spawn(0, program.c_str(), "", nullptr), OS_STS_SUCCESS) << "installed without any rights";
    EXPECT_EQ(child.SpawnWait(kTestPatienceMs), OS_STS_SUCCESS);
    EXPECT_EQ(child.SpawnExitCode(), 3);
}

TEST(Child, SearchesLibrariesInItsOwnFolder)
{
    const OsTestInstallation installation;
    const OsTestServices services;
    const std::string program = installation.Var("/bin/program");
    OsTestInstallation::Write(program, "#!/bin/sh\necho $LD_LIBRARY_PATH\necho $#\n");
    chmod(program.c_str(), 0755);
    // A long value, so that a shortened copy put back by Spawn would fail the last comparison.
    const std::string ours(2000, ':');
    setenv("LD_LIBRARY_PATH", ours.c_str(), 1);
    COsThread child;
    ASSERT_EQ(child.Spawn(OS_SPAWNFLAGS_STDIO | OS_SPAWNFLAGS_ALTSEARCH, program.c_str(), "", "1", "2", "3", "4", "5", "6",
                          "7", "8", "9", "10", "11", "12", "13", "14", "15", "16", nullptr),
              OS_STS_SUCCESS);
    // The child sees only the folder of its program, without our own value behind it.
    EXPECT_EQ(ChildLine(child, kTestPatienceMs), installation.Var("/bin"));
    EXPECT_EQ(ChildLine(child, kTestPatienceMs), "15") << "further arguments are dropped";
    EXPECT_EQ(getenv("LD_LIBRARY_PATH"), ours);
}

TEST(Child, GetsItsVariablesWithoutAChangeOfOurs)
{
    const OsTestInstallation installation;
    const OsTestServices services;
    // Done before the snapshot, so that its effect on the environment is not taken for one of
    // Spawn.
    COsCfg::ServicesArgumentsClear(OS_CFGARGUMENTSCLEAR_ALL);
    const std::vector<std::string> ours = OsCfgCopyEnvironment();
    COsThread child;
    child.SpawnSetEnv("OWN", "own");
    // A variable from SpawnSetEnv reaches only the next child: the second one prints nothing
    // before the comma. The :+ form prints the word arguments when the variable has a value, so
    // both children must have received that one.
    for (const char* const expected : {"own,arguments", ",arguments"}) {
        ASSERT_EQ(ChildRun(child, OS_SPAWNFLAGS_STDIO, "echo $OWN,${ZOR_OSSERVICESARGUMENTSB64:+arguments}"),
                  OS_STS_SUCCESS);
        EXPECT_EQ(ChildLine(child, kTestPatienceMs), expected);
        EXPECT_EQ(child.SpawnWait(-1), OS_STS_SUCCESS);
    }
    EXPECT_EQ(OsCfgCopyEnvironment(), ours);
}

TEST(Child, WhoseOutputIsReadEndsInTimeWithAllThatItStarted)
{
    // Three ways to outlast a reader: a background process below a waiting shell, a program that
    // has closed its output, and one that never stops writing. Each script first prints the number
    // of the process that must be gone in the end.
    for (const char* const script : {"sleep 600 & echo $!; wait", "echo $$; exec sleep 600 >&-", "echo $$; exec yes"}) {
        const char* const command[] = {kShell, "-c", script, nullptr};
        char output[16] = "";
        // The limit doubles with each try, 50, 100, 200 ms, until the number has arrived. No
        // script ends by itself in that time, so each call has to return -1.
        for (int ms = 50; !*output; ms *= 2)  // a busy machine may not have got so far
            ASSERT_EQ(OsCfgReadProgram(command, output, sizeof output, /*errors=*/false, ms), -1);
        // For the first script this is the sleep and not the shell, so ending only the direct
        // child would not do.
        EXPECT_TRUE(OsTestWaitUntil([&] { return !OsGetProcessFacts(atoi(output)).lives; })) << script;
    }
}

TEST(Child, DetachedProgramIsNoChild)
{
    const OsTestInstallation installation;
    const OsTestServices services;
    const std::string told = installation.Var("/told");
    constexpr int kPort = 700;  // a server's; the program outlives the server
    // dup2 leaves the copy open across an exec, so the child would inherit it unless Spawn closes
    // it.
    ASSERT_EQ(dup2(STDOUT_FILENO, kPort), kPort);
    COsThread child;
    // The file is written under another name and then renamed, so the loop below never finds it
    // half written. The exec keeps the process number for the sleep.
    ASSERT_EQ(ChildRun(child, OS_SPAWNFLAGS_DETACH,
                       "ps -o pid=,sid= $$ > " + told + ".new; mv " + told + ".new " + told + "; exec sleep 60"),
              OS_STS_SUCCESS);
    const unsigned long pid = child.SpawnGetProcessId();
    ASSERT_NE(pid, 0u);
    // Fails at once because the process is not our child, so nobody here has to reap it.
    EXPECT_EQ(waitpid(static_cast<pid_t>(pid), nullptr, WNOHANG), -1);
    EXPECT_EQ(getpgid(static_cast<pid_t>(pid)), getsid(static_cast<pid_t>(pid)));
    EXPECT_NE(getsid(static_cast<pid_t>(pid)), getsid(0));
    while (!std::filesystem::exists(told))
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    // The first number in the file is the script's own. Spawn must report that one and not the
    // number of a process in between.
    EXPECT_EQ(std::stoul(OsTestInstallation::Read(told)), pid);
    const auto descriptors = [pid] {
        const std::filesystem::directory_iterator all("/proc/" + std::to_string(pid) + "/fd");
        return std::distance(begin(all), end(all));
    };
    // Three descriptors are input, output and error. Any more would include the copy made above.
    EXPECT_TRUE(OsTestWaitUntil([&] { return descriptors() == 3; })) << descriptors();  // it may still open its libraries
    close(kPort);
    EXPECT_TRUE(COsThread::KillProcess(pid, kTestPatienceMs, SIGKILL));

    // May be executed by its mode but is no program, so the failure comes only at the execve.
    // Spawn must still return it to the caller and log it.
    const std::string broken = installation.Var("/broken");
    OsTestInstallation::Write(broken, "no program");
    chmod(broken.c_str(), 0755);
    COsThread failing;
    EXPECT_EQ(failing.Spawn(OS_SPAWNFLAGS_DETACH, broken.c_str(), "", nullptr), OS_STS_FAIL);
    EXPECT_TRUE(installation.IsLogged("Spawn: execve failed...<" + broken + ">"));
}

TEST(Child, DetachedFromRootRunsAsTheLoggedInUser)
{
    const passwd* const user = getpwnam("nobody");
    if (geteuid() != 0 || !user)
        GTEST_SKIP() << "needs root and the user nobody";
    const std::string id = std::to_string(user->pw_uid);
    // In some containers not even root changes it.
    const auto login = [](const std::string& number) {
        // Returns what is in force after the write, so the expected text is also right where the
        // write is refused.
        std::ofstream("/proc/self/loginuid") << number;
        return OsTestInstallation::Read("/proc/self/loginuid");
    };
    // Only who has the user's keyring, as at his login, sees this key of his. Some containers have no keys.
    constexpr char kKey[] = "key-of-user";
    // The key has to be made under the user's own id. A separate process takes that id for good,
    // while the test stays root.
    const pid_t owner = fork();
    if (owner == 0) {
        if (setresuid(user->pw_uid, user->pw_uid, user->pw_uid) != 0)
            _exit(1);
        const long key = syscall(SYS_add_key, "user", kKey, "secret", 6, KEY_SPEC_USER_KEYRING);
        // Sets only the rights of a possessor. The same user id without the keyring is not enough
        // to see the key.
        constexpr long kHolderOnly = 0x3f000000;
        constexpr long kSeconds = 60;
        // Exit code 0 means that all three steps worked. Otherwise the expected text leaves out
        // the key.
        _exit(key < 0 || syscall(SYS_keyctl, KEYCTL_SETPERM, key, kHolderOnly) != 0 ||
              syscall(SYS_keyctl, KEYCTL_SET_TIMEOUT, key, kSeconds) != 0);
    }
    int nokeys = 0;
    ASSERT_EQ(waitpid(owner, &nokeys, 0), owner);
    // User, groups, login, folder and key, in the order in which the script prints them. With
    // 65534 as user and group that is 65534 65534 65534 / key-of-user.
    const std::string expected =
        id + " " + std::to_string(user->pw_gid) + " " + login(id) + " / " + (nokeys ? "" : kKey) + "\n";
    // Must follow the line above, which sets the user's login to learn its text. With root's login
    // back, the child shows the user's only if the start sets it.
    login("0");
    const OsTestInstallation installation;
    setenv("ZOR_USERNAME", "nobody", 1);
    // Further groups of root. The script prints all its groups, so one that is passed on would
    // spoil the answer.
    const gid_t groups[] = {0, 1};
    ASSERT_EQ(setgroups(2, groups), 0);
    const OsTestServices services;
    const std::string folder = installation.Var("/told");
    std::filesystem::create_directories(folder);
    // The script writes its answer here with the user's rights, not with root's.
    chmod(folder.c_str(), 0777);
    // The service has threads that begin and end at any time, also at the moment of the fork.
    std::atomic<bool> busy = true;
    std::vector<std::thread> others;
    for (int number = 0; number < 4; ++number)
        others.emplace_back([&busy] {
            while (busy)
                std::thread([] {}).join();
        });
    // Gives root a session keyring with a key of its own, which the script would print if the
    // child kept that keyring.
    syscall(SYS_keyctl, KEYCTL_JOIN_SESSION_KEYRING, nullptr);
    syscall(SYS_add_key, "user", "key-of-root", "secret", 6, KEY_SPEC_SESSION_KEYRING);
    COsThread child;
    // Who joins a control group that its user has frozen stops, as at a pipe that nobody reads.
    const std::string group = folder + "/group";
    ASSERT_EQ(mkfifo(group.c_str(), 0600), 0);
    // A group that does not exist must not prevent the start.
    child.SpawnAddGroup("/nowhere");
    child.SpawnAddGroup(group.c_str());
    // Must return although nobody reads the pipe yet, so Spawn may not wait for the child to join.
    // The script collects its answer before the cd, because $PWD has to show the folder it was
    // started in.
    const EOSSTS started =
        ChildRun(child, OS_SPAWNFLAGS_DETACH | OS_SPAWNFLAGS_LOGGEDINUSER,
                 "told=\"$(id -u) $(id -G) $(cat /proc/self/loginuid) $PWD $(grep -o 'key-of-[a-z]*' /proc/keys)\"; cd " +
                     folder + "; echo \"$told\" > new; mv new told");
    // The threads are joined before the next ASSERT, which leaves the function when it fails.
    // Destroying a thread that is still joinable would end the whole test program.
    busy = false;
    for (std::thread& other : others)
        other.join();
    ASSERT_EQ(started, OS_STS_SUCCESS);
    // Reading the pipe lets the child go on. A 0 written to a control group's list of processes
    // stands for the writer itself.
    EXPECT_TRUE(OsTestCommand({"cat", group}).WaitFor("0"));
    while (!std::filesystem::exists(folder + "/told"))
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    EXPECT_EQ(OsTestInstallation::Read(folder + "/told"), expected) << "all must be the user's";
}

TEST(Child, IsNeverRootsForAUserWithoutAnAccount)
{
    if (geteuid() != 0)
        GTEST_SKIP() << "needs root";
    const OsTestInstallation installation;
    setenv("ZOR_USERNAME", "nobody-of-this-name", 1);  // as while a directory service is silent
    const OsTestServices services;
    COsThread child;
    // The start has to fail. Running the command with root's rights instead would be the wrong way
    // out.
    EXPECT_EQ(ChildRun(child, OS_SPAWNFLAGS_DETACH | OS_SPAWNFLAGS_LOGGEDINUSER, "true"), OS_STS_FAIL);
    EXPECT_FALSE(OsWithUsersRights());
}

TEST(Child, FindsAndKillsProcessesByName)
{
    const OsTestInstallation installation;
    const OsTestServices services;
    // The process number keeps programs of other test runs from being counted.
    const std::string name = "Sleeper" + std::to_string(getpid());
    const std::string program = installation.Var("/bin/" + name);
    std::filesystem::create_directories(installation.Var("/bin"));
    // A copied program runs under its own name, while a script would run as its shell.
    std::filesystem::copy_file("/bin/sleep", program);
    COsThread first, second;
    ASSERT_EQ(first.Spawn(0, program.c_str(), "", "60", nullptr), OS_STS_SUCCESS);
    ASSERT_EQ(second.Spawn(0, program.c_str(), "", "60", nullptr), OS_STS_SUCCESS);

    const auto find = [](const std::string& names, const char* user = nullptr) {
        unsigned long pids[8];
        // The list ends at the first zero or after eight entries. The last argument is the status
        // wanted when nothing is found.
        const EOSSTS status = COsThread::FindProcessByName(names.c_str(), false, pids, 8, user, true, OS_STS_ENDOFLIST);
        int count = 0;
        while (count < 8 && pids[count])
            ++count;
        EXPECT_EQ(status, count ? OS_STS_SUCCESS : OS_STS_ENDOFLIST);
        return count;
    };
    std::string lower = name;
    lower[0] = 's';
    // Names are separated by a bar, and upper and lower case do not matter. A path has to be the
    // whole one, as the next two lines show.
    EXPECT_EQ(find("nobody|" + lower), 2);
    EXPECT_EQ(find(program), 2);
    EXPECT_EQ(find("/bin/" + name), 0);
    // The user may be given as a number too. Text that a shell would run must simply match nobody.
    EXPECT_EQ(find(name, std::to_string(geteuid()).c_str()), 2);
    EXPECT_EQ(find(name, "nobody"), 0);
    EXPECT_EQ(find(name, "$(touch /tmp/x)"), 0);

    const auto pid = static_cast<unsigned long>(first.SpawnGetProcessId());
    EXPECT_NEAR(static_cast<double>(COsThread::GetProcessStartTime(pid)), static_cast<double>(time(nullptr)), 5);
    // SIGCONT does nothing to a running process, so this shows that the result tells whether the
    // process has ended and not whether the signal was sent.
    EXPECT_FALSE(COsThread::KillProcess(pid, 0, SIGCONT)) << "it still runs";
    EXPECT_TRUE(COsThread::KillProcess(pid, kTestPatienceMs, SIGTERM));
    // For kill, 0 would mean the caller's whole process group, so it has to be refused.
    EXPECT_FALSE(COsThread::KillProcess(0, 0, SIGCONT));
    EXPECT_EQ(find(name), 1);
    second.SpawnStop(0);
}
