// velmond installs and uninstalls itself.

#include <atomic>
#include <thread>

#include "tests/programs/programs.h"

// Each test begins with nothing in the program's folder: the constructor moves the files to a
// source folder, and Setup() installs them from there as a chosen user. Tests that need another
// folder, PATH or signal setting call Run() directly.
class Installer : public Programs {
protected:
    static inline const std::string kFolder = "/opt/pilvo/velmond/";
    static inline const std::string kSource = "/tmp/setup/";

    Installer()
    {
        // Without the recursive option this copies the files directly in the folder and no
        // subfolders.
        fs::copy(kFolder, kSource);
        fs::remove_all(kFolder);
    }

    // As from an unpacked download: by a relative path, and with a careless mask.
    static int Setup(const std::string& options, const std::string& user = kRoot)
    {
        // With mask 0, what is created stays writable for everyone unless the installer sets the
        // mode itself. The options are read by the shell, so they may hold several words or even a
        // pipe.
        return Run(user, {"sh", "-c", "umask 0; cd " + kSource + " && exec ./velmond " + options});
    }

    static std::string LoginScript() { return Starter("/etc/profile.d", "scanner.sh"); }
    static std::string DesktopEntry() { return Starter("/etc/xdg/autostart", "scanner.desktop"); }
    static std::string Starter(const std::string& folder, const std::string& ending)
    {
        // With an error code a missing folder gives an empty range instead of an exception, and
        // the result is "".
        std::error_code missing;
        for (const auto& file : fs::directory_iterator(folder, missing))
            if (file.path().string().ends_with(ending))
                return file.path();
        return "";
    }

    static bool ComesOnline()
    {
        // Two running services don't count as online, so a leftover beside the new one makes this
        // fail.
        return OsTestWaitUntil([] { return fs::exists(kOnline) && Find(kService).size() == 1; });
    }
};

TEST_F(Installer, LeavesWhatEveryLoginRunsToRootAlone)
{
    // These belong to an ordinary user and anyone may write to them. The installed copies must
    // inherit neither.
    Write(kSource + "notes/inner.txt", "", kUser, 0666);
    Write(kSource + "readme.txt", "text", kUser, 0666);
    ASSERT_EQ(Setup("-i"), 0);
    EXPECT_TRUE(ComesOnline());
    // The subfolder is created, but the file in it is not copied.
    EXPECT_TRUE(fs::is_empty(kFolder + "notes"));
    for (const std::string& path : {LoginScript(), DesktopEntry(), kFolder, kService, kFolder + "device.so",
                                    kFolder + "notes", kFolder + "readme.txt"}) {
        EXPECT_EQ(OwnerOf(path), 0u) << path;
        EXPECT_EQ(fs::status(path).permissions() & (fs::perms::group_write | fs::perms::others_write), fs::perms::none)
            << path;
    }

    // Root's instance is the user's, also while it is paused.
    EXPECT_EQ(Run(kUser, {kService, "-d"}), 0);
    Post("<action>pause</action>");
    EXPECT_TRUE(OsTestWaitUntil([] { return !fs::exists(kOnline); }));
    EXPECT_EQ(Run(kUser, {kService, "-d"}), 0);

    EXPECT_EQ(Setup("-ox"), 0);
    EXPECT_THAT(Find(kService), testing::IsEmpty());
    // A login shell reads /etc/profile, which runs the scripts in /etc/profile.d. No other command
    // here starts the service.
    EXPECT_EQ(Run(kUser, {"sh", "-l", "-c", "true"}), 0);
    EXPECT_TRUE(ComesOnline());

    // Each desktop does that with the entry.
    EXPECT_EQ(Setup("-ox"), 0);
    // sed takes the command from the entry's Exec line, and the shell runs it in the background.
    EXPECT_EQ(Run(kUser, {"sh", "-c", "$(sed -n 's/^Exec=//p' " + DesktopEntry() + ") &"}), 0);
    EXPECT_TRUE(ComesOnline());
}

// Somebody has made them with "sudo mkdir -p", for a buttons or a debug file.
TEST_F(Installer, OpensTheSharedFoldersThatRootHasClosed)
{
    const std::string common = "/var/pilvo/common";
    const fs::perms closed = fs::perms(0755);
    // Both ways of installing have to pass, each from the same closed folders, which are built
    // anew in every round.
    for (const Words& command : {Words{SUITE_SOURCE_DIR "/tools/install_tree", SUITE_BUILD_DIR},
                                 Words{"sh", "-c", "cd " + kSource + " && ./velmond -oi"}}) {
        fs::remove_all(common);
        fs::create_directories(common + "/velmond");
        fs::permissions(common, closed);
        fs::create_directory("/etc/closed");
        fs::permissions("/etc/closed", closed);
        fs::create_symlink("/etc/closed", common + "/debug");
        // lchown changes the owner of the link, not of the folder it points to.
        EXPECT_EQ(lchown((common + "/debug").c_str(), OwnerOf(kHome), OwnerOf(kHome)), 0);
        ASSERT_EQ(Run(kRoot, command), 0);
        // The last two folders didn't exist before, so they are created open, while the first two
        // are opened afterwards.
        for (const std::string folder : {"", "/velmond", "/velmond/filters", "/velmond/lists"})
            EXPECT_EQ(fs::status(common + folder).permissions(), fs::perms(0777)) << command[0] << folder;
        // The link must not be followed: opening its target would give everyone write access to a
        // folder elsewhere.
        EXPECT_EQ(fs::status("/etc/closed").permissions(), closed) << command[0];
        fs::remove_all("/etc/closed");
    }
}

TEST_F(Installer, KeepsTheAdministratorsConstants)
{
    const std::string constants = "/opt/pilvo/common/const.ini", own = "TlsSecurityLevel=2";  // without a line's end
    const Words install = {SUITE_SOURCE_DIR "/tools/install_tree", SUITE_BUILD_DIR};
    Write(constants, own, kRoot);
    ASSERT_EQ(Run(kRoot, install), 0);
    const std::string installed = Read(constants);
    // Added constants have to start on a new line. Otherwise the first would be joined to the
    // administrator's value, which has no line end.
    EXPECT_THAT(installed, testing::AllOf(testing::StartsWith(own + "\n"), HasSubstr("\nServicePassword=")));
    ASSERT_EQ(Run(kRoot, install), 0);
    // A second installation adds nothing again: the file stays the same to the byte.
    EXPECT_EQ(Read(constants), installed);
}

TEST_F(Installer, FailsForAnOrdinaryUser)
{
    EXPECT_EQ(Setup("-i", kUser), 254);
    // With SIGCHLD ignored, Linux discards the status of ended children, so waiting for one fails.
    // That must not turn the refusal into a success.
    EXPECT_EQ(Run(kUser, {"env", "-C", kSource, "--ignore-signal=CHLD", "./velmond", "-i"}), 254);
    EXPECT_EQ(LoginScript(), "");
    ASSERT_EQ(Setup("-oind"), 0);
    EXPECT_EQ(Setup("-uf", kUser), 254);
    EXPECT_TRUE(fs::exists(kService));
}

TEST_F(Installer, FailsWhenTheProcessThatInstallsIsKilled)
{
    // That process is the one to run the login script, with the first "sh" in its PATH.
    Script("sh", "for pid in $(pgrep -f '^" + kSource + "velmond'); do kill -KILL $pid; done");
    // This can't use Setup(), which needs an ordinary "sh" itself. The first process is called
    // "./velmond" and doesn't match the pattern, which begins with the full path. It survives and
    // has to report the loss of the other.
    EXPECT_EQ(Run(kRoot, {"env", "-C", kSource, "PATH=/run/bin:/usr/bin:/bin", "./velmond", "-i"}), 254);
}

TEST_F(Installer, InstallsFromAFolderWithAnOddName)
{
    fs::rename(kSource, "/tmp/a b|c");
    // env passes the folder as one argument, so no shell splits it at the space or the '|'.
    EXPECT_EQ(Run(kRoot, {"env", "-C", "/tmp/a b|c", "./velmond", "-oi"}), 0);
    EXPECT_TRUE(fs::exists(kService));
}

TEST_F(Installer, KeepsWhatIsNewer)
{
    const auto withversion = [](std::string file, const std::string& version) {
        // Changes the last occurrence, by a text of equal length, so nothing else in the binary
        // moves. A file without that version would throw.
        return file.replace(file.rfind("01070000"), version.size(), version);
    };
    const std::string program = Read(kSource + "velmond");
    const std::string newer = withversion(program, "01080000");
    Write(kSource + "old.txt", "source");
    Write(kSource + "new.txt", "source");
    Write(kService, newer, kRoot, 0755);
    for (const auto& [name, age] : {std::pair{"old.txt", -1}, {"new.txt", 1}}) {
        Write(kFolder + name, "installed", kRoot);
        // The time is set relative to the source file: -1 makes the installed file an hour older,
        // so it is replaced, and 1 makes it newer, so it is kept.
        fs::last_write_time(kFolder + name, fs::last_write_time(kSource + name) + std::chrono::hours(age));
    }
    ASSERT_EQ(Setup("-oind"), 0);
    // Compared inside EXPECT_TRUE, so a failure doesn't print two whole binaries.
    EXPECT_TRUE(Read(kService) == newer);
    EXPECT_EQ(Read(kFolder + "old.txt"), "source");
    EXPECT_EQ(Read(kFolder + "new.txt"), "installed");
    EXPECT_EQ(LoginScript(), "");
    EXPECT_THAT(Find(kService), testing::IsEmpty());

    // 01060000 is below the 01070000 of the source, so this one is replaced.
    Write(kService, withversion(program, "01060000"), kRoot, 0755);
    ASSERT_EQ(Setup("-oi"), 0);
    EXPECT_TRUE(Read(kService) == program);

    fs::copy_file("/bin/true", kService, fs::copy_options::overwrite_existing);
    EXPECT_EQ(Setup("-oi"), 254) << "it has no version";
}

TEST_F(Installer, LeavesNoFormerServiceRunning)
{
    ASSERT_EQ(Setup("-oind"), 0);
    std::atomic<bool> installed = false;
    std::thread applications([&] {  // which need a service, and start one as soon as there is none
        while (!installed)
            Run(kUser, {kService, "-d"});
    });
    EXPECT_TRUE(ComesOnline());
    // From the thread's start to join() only EXPECT is used. An ASSERT would return early, and
    // destroying a thread that is still joinable ends the whole test program.
    EXPECT_EQ(Setup("-i"), 0);
    installed = true;
    // Linux adds " (deleted)" to the path of a running program whose file has been removed or
    // replaced, so this finds services of the former build.
    EXPECT_THAT(Find(kService + " (deleted)"), testing::IsEmpty());
    // The flag is set before this, so the loop starts at most the call it has already begun.
    EXPECT_EQ(Setup("-ox"), 0);
    applications.join();
}

TEST_F(Installer, ReplacesAServiceThatCantBeTold)
{
    ASSERT_EQ(Setup("-oi"), 0);
    const Running former = StartService();
    // While the lock is held, the service can't be reached by a message, and the installer needs
    // another way to end it.
    const Running holder = Lock(kMessages, kUser);
    EXPECT_EQ(Setup("-i"), 0);
    // Waiting zero time shows that the former service had ended before Setup() returned.
    EXPECT_EQ(former->Wait(0), 0);
    EXPECT_TRUE(ComesOnline());
    EXPECT_EQ(Setup("-uf"), 0);
    EXPECT_THAT(Find(kService + " (deleted)"), testing::IsEmpty());
}

// An administrator who upgrades over ssh, for example.
TEST_F(Installer, GivesEachUserHisServiceBack)
{
    ASSERT_EQ(Setup("-oi"), 0);
    AddUser("bert");
    AddUser("carl");
    const std::string unchecked = "ZOR_DISABLEDESKTOPCHECK=1";
    fs::create_symlink(kService, "/tmp/Uid: 0");  // what a process is called tells nothing about whose it is
    // "exec -a" gives the process the service's path as its first argument, while the kernel names
    // it after the link, "Uid: 0". In /proc that name stands above the real Uid line, so a
    // careless search for "Uid:" would take this user for root.
    const Running former = Start("bert", {unchecked, "DISPLAY=:7", "DBUS_SESSION_BUS_ADDRESS=unix:path=/tmp/bus", "bash",
                                          "-c", "exec -a " + kService + " '/tmp/Uid: 0' -d"});
    ASSERT_TRUE(ComesOnline());
    // What only bears its name gets nothing, least of all root's rights.
    const Running impostor = Start("carl", {"bash", "-c", "echo runs; exec -a " + kService + " python3 - -d"});
    // The text is printed just before exec, so the process exists when the installation begins.
    // python3 then waits for its input.
    ASSERT_TRUE(impostor->WaitFor("runs")) << impostor->Output();
    EXPECT_EQ(Setup("-i"), 0);
    EXPECT_EQ(former->Wait(), 0);
    ASSERT_TRUE(ComesOnline());
    // Having the service's name and its "-d" is not enough to be stopped.
    EXPECT_EQ(impostor->Wait(0), OsTestCommand::kStillRuns);
    const std::string process = "/proc/" + std::to_string(Find(kService).front());
    // Root ran the installation, but the new service belongs to the user whose service was
    // stopped.
    EXPECT_EQ(OwnerOf(process), OwnerOf("/home/bert"));
    for (const std::string variable : {"DISPLAY=:7", "DBUS_SESSION_BUS_ADDRESS=unix:path=/tmp/bus", "HOME=/home/bert"})
        EXPECT_THAT('\0' + Read(process + "/environ"), HasSubstr('\0' + variable + '\0'));
    EXPECT_THAT(Read(process + "/environ"), Not(HasSubstr("SUDO_")));

    // Meanwhile his directory service has fallen silent.
    EXPECT_EQ(Run(kRoot, {"sed", "-i", "/^bert:/d", "/etc/passwd"}), 0);
    EXPECT_EQ(Setup("-i"), 254);
    EXPECT_THAT(Logs(), HasSubstr("no account found of the user whose service was stopped"));
    // Stopping needs no account, so it still works.
    EXPECT_EQ(Setup("-ox"), 0);
    EXPECT_EQ(Run(kRoot, {"ZOR_USERNAME=bert", kService, "-i"}), 254);
}

// As a package's script does it for the image of another computer; a container's service lives as far away.
TEST_F(Installer, LeavesTheServicesOfAnotherSystemAlone)
{
    ASSERT_EQ(Setup("-oi"), 0);
    const Running service = StartService();
    // The image has its own /run and /var but shares the programs and /proc. The service is
    // therefore visible from inside and has the same path, and must still be recognised as
    // belonging to another root.
    const std::string image =
        "mkdir -p /run/image/run /run/image/var && cd /run/image && cp /run/tsan.supp run && "
        "for folder in /bin /dev /etc /lib* /opt /proc /usr; do mkdir .$folder && mount --rbind $folder .$folder; done && ";
    EXPECT_EQ(Run(kRoot, {"sh", "-c", image + "chroot . " + kService + " -ox"}), 0);
    EXPECT_EQ(service->Wait(0), OsTestCommand::kStillRuns);
    EXPECT_EQ(Setup("-ox"), 0);
    EXPECT_EQ(service->Wait(), 0);
}

TEST_F(Installer, UninstallsBesideAServiceThatIsJustStarting)
{
    // With no model left, "-u" really uninstalls instead of leaving everything in place.
    fs::remove_all("/opt/pilvo/zor_pilvo");
    // The delays, in milliseconds, let the uninstaller meet the service at different points of its
    // start.
    for (const int delay : {0, 100, 200, 300}) {
        ASSERT_EQ(Setup("-oi"), 0);
        const Running service = Start(kUser, {kService, "-d"});
        usleep(1000 * delay);
        const auto begin = std::chrono::steady_clock::now();
        EXPECT_EQ(Run(kRoot, {kService, "-u"}), 0);
        // Waiting for each other they would take ten seconds, and then one would kill the other.
        EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(20));
        EXPECT_EQ(service->Wait(), 0);
        EXPECT_FALSE(fs::exists(kFolder) || !LoginScript().empty());
    }
}

TEST_F(Installer, UninstallsWhenNoModelIsLeftOrByForce)
{
    ASSERT_EQ(Setup("-oi"), 0);
    Running service = StartSettledService();
    const std::string rule = "/etc/udev/rules.d/60-pilvo-scanner.rules";
    Write(rule, "", kRoot);
    EXPECT_EQ(Setup("-u"), 0);
    // A model is still installed, so "-u" succeeds without changing anything, and the service goes
    // on.
    EXPECT_EQ(service->Wait(0), OsTestCommand::kStillRuns);
    EXPECT_TRUE(fs::exists(kOnline) && fs::exists(kPnpList) && fs::exists(LoginScript()) && fs::exists(rule));

    EXPECT_EQ(Setup("-uf"), 0);
    EXPECT_EQ(service->Wait(), 0);
    EXPECT_FALSE(fs::exists(LoginScript()) || fs::exists(DesktopEntry()) || fs::exists(kFolder));
    EXPECT_TRUE(fs::exists(rule)) << "the model scans without the service, too";

    fs::remove_all("/opt/pilvo/zor_pilvo");
    ASSERT_EQ(Setup("-oi"), 0);
    // This removes the login script and the rule but leaves the program, so that a later "-u" can
    // remove the rest.
    EXPECT_EQ(Setup("-u -nd"), 0);
    EXPECT_TRUE(LoginScript().empty() && fs::exists(kService));
    EXPECT_FALSE(fs::exists(rule));
    EXPECT_EQ(Run(kRoot, {kService, "-u"}), 0);
    EXPECT_FALSE(fs::exists(kFolder));
}

TEST_F(Installer, PausesTheServiceUntilAFileIsDeleted)
{
    ASSERT_EQ(Setup("-oi"), 0);
    // With its name it has 130005 bytes. Linux takes 131072 for one string with 4 KiB pages, so
    // hardly anything can be added to it when the service's environment is handed on.
    const std::string huge = "HUGE=" + std::string(130'000, 'x');  // nearly what the system takes
    const Running service = Start(kUser, {huge, "DISPLAY=:7", kService, "-d"});
    ASSERT_TRUE(ComesOnline());
    Write("/tmp/updating", "");
    // cat ends when every copy of the pipe's writing end is closed. A process that waits in the
    // background and still held it would keep this call from returning. The status is that of cat.
    EXPECT_EQ(Setup("-uxrw -f /tmp/updating | cat"), 0) << "who reads its output doesn't wait either";
    EXPECT_EQ(service->Wait(), 0);
    EXPECT_TRUE(WaitForLog("wait for file to be deleted: <300> </tmp/updating>"));
    // As long as the file exists, no service may come back.
    EXPECT_FALSE(fs::exists(kOnline));
    fs::remove("/tmp/updating");
    ASSERT_TRUE(ComesOnline());
    const std::string variables = '\0' + Read("/proc/" + std::to_string(Find(kService).front()) + "/environ");
    // The length is given because the text contains null characters: one in front, ten characters,
    // and the closing one make 12.
    EXPECT_THAT(variables, testing::AllOf(HasSubstr(std::string("\0DISPLAY=:7", 12)), Not(HasSubstr("ZOR_FORMER"))));

    // An application may have started the former build meanwhile.
    const pid_t former = Find(kService).front();
    // /tmp is never deleted, so the wait must run out and the call fails. The service has to come
    // back all the same, as a new process.
    EXPECT_EQ(Setup("-wf 1 -uw -f /tmp"), 254);
    EXPECT_TRUE(ComesOnline());
    EXPECT_NE(Find(kService).front(), former);
}
