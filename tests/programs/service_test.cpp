// The life of velmond: who may start it, what it tells its library, and what ends it.

#include <fstream>

#include "tests/programs/programs.h"

// Each test starts the real program in a sandbox, with a simulated library in place of the
// device's. What the service does is read from outside: from its exit status, its log, the calls
// that the library has noted in kTasks, and the file kOnline, which is there while the service
// works. Who is logged in is set with Login and LogoutAll or by scripts that stand in for the
// system's commands.
class Service : public Programs {
protected:
    // As /proc tells the four ids of a process.
    static std::string Repeated(uid_t user)
    {
        // For user 1000 this gives a tab and "1000" four times and a line end, just as the line
        // "Uid:" goes on: real, effective, saved and file system id.
        std::string text;
        for (int count = 0; count < 4; ++count)
            text += "\t" + std::to_string(user);
        return text + "\n";
    }
};

TEST_F(Service, RunsOnceAndEndsOnEachSignalWithoutTraces)
{
    for (const int signal : {SIGTERM, SIGINT, SIGHUP}) {
        // A settled start also empties the list of calls, so the full comparison below sees this
        // run alone.
        const Running service = StartSettledService();
        // The second start finds the first, and ends with 0 at once instead of running beside it.
        EXPECT_EQ(Run(kUser, {kService, "-d"}), 0);
        EXPECT_THAT(Find(kService), testing::ElementsAre(service->Pid()));
        EXPECT_TRUE(fs::exists(kOnline));

        EXPECT_EQ(service->Stop(signal), 0);
        EXPECT_EQ(Commands("service"), "interfaceopen userchanged monitorbegin monitorend interfaceclose ");
        EXPECT_THAT(Read(kTasks), HasSubstr("<loggedin>true</loggedin><sessionid>-1</sessionid><username>anna</username>"));
        for (const std::string& file : {kOnline, kPnpList, kLists + "usb.list"})
            EXPECT_FALSE(fs::exists(file)) << file;
        // The pipe ends only when the last process that has it is gone, so a forgotten child would
        // show here.
        EXPECT_TRUE(service->WaitForEndOfOutput()) << "a child is left";
        EXPECT_THAT(Find(fs::canonical("/usr/bin/udevadm")), testing::IsEmpty());
    }
}

TEST_F(Service, EndsOnASignalWhileItIsStillStarting)
{
    const int limit = StopLimit();
    // It asks who is logged in once before its worker starts, and once more from the worker.
    for (const char* const call : {"1", "2"}) {
        Write("/tmp/calls", "", kUser);
        // Each call adds a line, and the one whose number is looked for hangs. With "2" the first
        // call answers "anna" and the second sleeps.
        Script("w", std::string("echo >>/tmp/calls; [ $(wc -l </tmp/calls) = ") + call + " ] && sleep 1000; echo anna");
        const Running service = Start(kUser, {"PATH=/run/bin:/usr/bin:/bin", kService, "-d"});
        // Each echo writes a single line end, so the size in bytes is the number of calls.
        EXPECT_TRUE(OsTestWaitUntil([&] { return std::to_string(fs::file_size("/tmp/calls")) == call; }));
        EXPECT_EQ(service->Stop(SIGTERM, limit), 0) << call;
        EXPECT_FALSE(fs::exists(kOnline));
    }
    EXPECT_THAT(Commands("service"), testing::EndsWith("monitorend interfaceclose "));
}

TEST_F(Service, EndsOnASignalWhileNobodyAnswersWhetherTheSessionLives)
{
    const int limit = StopLimit();
    fs::create_directories("/run/systemd/sessions");
    // It exists beforehand, so waiting for its text can't meet a missing file, and it is anna's so
    // that her service's script can write to it.
    Write("/tmp/asked", "", kUser);
    Script("loginctl", "echo asked >/tmp/asked; sleep 1000");
    setenv("PATH", "/run/bin:/usr/bin:/bin", 1);
    const Running service = StartService();
    // A change in this folder makes the service ask loginctl. The signal is sent only after the
    // script has noted the question and hangs.
    Write("/run/systemd/sessions/c1", "");
    ASSERT_TRUE(WaitForText("/tmp/asked", "asked"));
    EXPECT_EQ(service->Stop(SIGTERM, limit), 0);
    EXPECT_TRUE(service->WaitForEndOfOutput()) << "a child is left";
}

TEST_F(Service, EndsWithoutALibraryThatHangs)
{
    // Its thread is still there at the end.
    setenv("TSAN_OPTIONS", (std::string(getenv("TSAN_OPTIONS")) + " report_thread_leaks=0").c_str(), 1);
    Write(kScript, "takes service.monitorend 1000000\n", kRoot, 0666);
    // The call of monitorend is still waiting then, so the service must stop waiting for it and
    // end with 0 all the same.
    EXPECT_EQ(StartService()->Stop(SIGTERM), 0);
    Write(kScript, "", kRoot, 0666);
    fs::remove(kOnline);  // tells when the next one is there
    EXPECT_EQ(StartService()->Stop(SIGTERM), 0) << "something of the first is in the way";
}

TEST_F(Service, EndsByItselfWithoutItsLibrary)
{
    fs::remove("/opt/pilvo/velmond/device.so");
    // Run returns only when the program has ended, so it has given up by itself, and without an
    // error status.
    EXPECT_EQ(Run(kUser, {kService, "-d"}), 0);
    EXPECT_THAT(Logs(), HasSubstr("***Load failed***"));
}

TEST_F(Service, ReloadsForEachChangeOfAFilterAndEndsWithTheLast)
{
    const Running service = StartSettledService();
    // The filter is read once, when the lambda is made. Each call therefore replaces the device of
    // the call before: after ten calls the file has 7779 but none of 7770 to 7778.
    const auto pair = [usb = Read(kFilter)](int number) {
        const std::string device =
            "<device><group>models</group><devicetype>adf</devicetype><folder>zor_pilvo</folder>"
            "<velmond>true</velmond><staticip><vid>0xfeed</vid><pid>0x1000</pid><ipdns>127.0.0.9</ipdns>"
            "<serialnumber>777" +
            std::to_string(number) + "</serialnumber></staticip></device>\n";
        Write(kFilter, std::string(usb).insert(usb.find("</devicelist>"), device), kUser, 0666);
    };
    for (int number = 0; number < 10; ++number)
        pair(number);
    // The changes come faster than reloads may, so the service can skip some, but never the last.
    EXPECT_TRUE(WaitForLog("<serialnumber>7779<"));
    EXPECT_THAT(Commands("service"), HasSubstr("monitorend interfaceclose interfaceopen "));
    EXPECT_TRUE(OsTestWaitUntil([] { return fs::exists(kOnline); }));

    // A reload that is asked for meanwhile doesn't take the stop back.
    kill(service->Pid(), SIGTERM);
    // Each look writes the filter again and so asks for another reload, until the service has
    // ended.
    EXPECT_TRUE(OsTestWaitUntil([&] { return pair(0), service->Wait(0) == 0; }));
}

TEST_F(Service, HasStandardStreamsAlsoWhenItsStarterHasNone)
{
    // With exec the service takes the place of the shell, so Pid() is its own number. The three
    // redirections close its input, output and error stream.
    const Running service = Start(kUser, {"sh", "-c", "exec " + kService + " -d <&- >&- 2>&-"});
    ASSERT_TRUE(OsTestWaitUntil([] { return fs::exists(kOnline); }));
    // Had they stayed closed, the next files opened would get the numbers 0 to 2, and stray output
    // would land in them.
    for (const char* const stream : {"0", "1", "2"})
        EXPECT_EQ(fs::read_symlink("/proc/" + std::to_string(service->Pid()) + "/fd/" + stream), "/dev/null");
}

TEST_F(Service, IsStartedOnceByThoseWhoNeedIt)
{
    std::vector<Running> programs;
    // The indexes 0, 2 and 4 scan, 1 and 3 connect. All five are started before any is waited for,
    // so they compete to start the service.
    for (int index = 0; index < 5; ++index)
        programs.push_back(Start(kUser, index % 2 ? Words{kConnect} : Words{kScanPages, kDriver, "--out", "/tmp/scans"}));
    for (const Running& program : programs) {
        EXPECT_NE(program->Wait(), OsTestCommand::kStillRuns);
        // A service that inherited the output of its starter would keep that pipe open long after
        // the starter has ended.
        EXPECT_TRUE(program->WaitForEndOfOutput()) << "the service holds the pipe";
    }
    EXPECT_TRUE(OsTestWaitUntil([] { return fs::exists(kOnline); }));
    EXPECT_EQ(Find(kService).size(), 1u);
    EXPECT_EQ(std::distance(fs::directory_iterator("/var/pilvo/velmond/velmond"), {}), 1) << "each run has a log folder";
}

TEST_F(Service, IsTheUsersOwnWhenRootNeedsIt)
{
    EXPECT_EQ(Run(kRoot, {kConnect}), 0);
    ASSERT_EQ(Find(kService).size(), 1u);
    const std::string process = "/proc/" + std::to_string(Find(kService).front());
    // The entry in /proc belongs to the user as whom the process runs.
    EXPECT_EQ(OwnerOf(process), OwnerOf(kHome));
    EXPECT_EQ(fs::read_symlink(process + "/cwd"), kHome);
    // The variables are separated by zeros. One is put in front so that the first variable is
    // found, too, and the whole entry has to match, not just the end of a longer name.
    for (const std::string& variable : {"HOME=" + kHome, "USER=" + kUser, "LOGNAME=" + kUser})
        EXPECT_THAT('\0' + Read(process + "/environ"), HasSubstr('\0' + variable + '\0'));
}

TEST_F(Service, IsTheUsersOwnWhenRootStartsIt)
{
    Write("/etc/secret", "secret", kRoot, 0600);
    for (const std::string option : {"", " -c"}) {
        // The shell of root opens the secret as number 9. If the service kept it, a process of
        // anna would have a file that she may not read herself.
        const Running service = Start(kRoot, {"sh", "-c", "exec " + kService + " -d" + option + " 9</etc/secret"});
        ASSERT_TRUE(OsTestWaitUntil([] { return fs::exists(kOnline); })) << service->Output();
        const std::string process = "/proc/" + std::to_string(service->Pid());
        // All four ids have to be hers, as root in the saved one would be a way back.
        EXPECT_THAT(Read(process + "/status"), HasSubstr("Uid:" + Repeated(OwnerOf(kHome))));
        EXPECT_THAT('\0' + Read(process + "/environ"), HasSubstr('\0' + ("HOME=" + kHome) + '\0'));
        for (const auto& opened : fs::directory_iterator(process + "/fd"))
            EXPECT_NE(fs::read_symlink(opened), "/etc/secret");
        service->Stop(option.empty() ? SIGTERM : SIGKILL);
        // After SIGKILL the service can't remove the file itself, and the next round would take it
        // for a sign that the new one is ready.
        fs::remove(kOnline);
    }
    // A directory service is silent.
    EXPECT_EQ(Run(kRoot, {"ZOR_USERNAME=carla", kService, "-d"}), 254);
    EXPECT_THAT(Logs(), HasSubstr("root can't become the user whom this service is for...<carla>"));
}

// After a power cut its event is still there, and any process may have the number that stands in it.
TEST_F(Service, StartsWhateverTheDeadAndOthersHaveLeft)
{
    const std::string common = "/var/pilvo/common/";
    const Running first = StartService();
    const pid_t pid = first->Pid();
    // SIGKILL leaves no time to tidy up, like a power cut.
    first->Stop(SIGKILL);
    for (const pid_t child : Find(fs::canonical("/usr/bin/udevadm")))  // its session keeps the number taken
        kill(child, SIGKILL);
    fs::remove(kOnline);
    std::string event, lock;
    // The event and its lock have the same words in their names, and only the ending tells them
    // apart.
    for (const auto& file : fs::recursive_directory_iterator(common))
        if (const std::string path = file.path(); path.find("#singleinstance" + kUser) != std::string::npos)
            (path.ends_with(".lock") ? lock : event) = path;
    ASSERT_TRUE(!event.empty() && !lock.empty());
    Running other;
    ASSERT_TRUE(OsTestWaitUntil([&] {
        // The kernel gives the next process the number after this one, so pid - 1 yields the dead
        // service's number. Another process may be quicker, hence the repetition.
        std::ofstream("/proc/sys/kernel/ns_last_pid") << pid - 1;
        other = std::make_unique<OsTestCommand>(Words{"sleep", "1000"});
        return other->Pid() == pid;
    }));
    // The leftovers must neither keep the service from starting nor keep it from noticing a second
    // one.
    const auto starts = [] {
        const Running service = StartService();
        EXPECT_EQ(Run(kUser, {kService, "-d"}), 0);
        EXPECT_EQ(Find(kService).size(), 1u);
        EXPECT_EQ(service->Stop(SIGTERM), 0);
    };
    starts();

    AddUser("bert");
    fs::remove(lock);
    // Now the lock file is bert's, and he holds it, so anna's service can neither wait for it nor
    // count on it.
    Write(lock, "", "bert", 0666);
    const Running holder = Lock(lock, "bert");
    starts();

    // Worse still, folders of bert stand where the two files belong. As they aren't empty and only
    // he may enter, anna can't clear them away.
    for (const std::string& path : {event, lock}) {
        fs::remove(path);
        Write(path + "/inner", "", "bert");
        fs::permissions(path, fs::perms::owner_all);
        EXPECT_EQ(chown(path.c_str(), OwnerOf(path + "/inner"), 0), 0);
    }
    EXPECT_EQ(StartService()->Stop(SIGTERM), 0);
}

TEST_F(Service, AdmitsOnlyTheOneWhoIsLoggedIn)
{
    constexpr int kRefused = 250;
    const std::string other = "guido_the_user_17";  // long, and with the words of a heading
    AddUser(other);
    EXPECT_EQ(Run(other, {kService, "-d"}), kRefused);
    // The environment and the terminal both speak for anna, but the process is the other user's,
    // and that decides.
    EXPECT_EQ(Run(kRoot, {"ZOR_USERNAME=" + kUser, "su", other, "-c", kService + " -d"}), kRefused) << "in her terminal";
    Login(other);
    // With two people logged in even the first is refused, and the log names the other.
    EXPECT_EQ(Run(kUser, {kService, "-d"}), kRefused);
    EXPECT_TRUE(WaitForLog("Cannot run desktop mode for: anna (" + other + " is logged in, too)"));

    LogoutAll();
    Login(other);
    // Two logins of one person are still one person.
    Login(other);
    EXPECT_EQ(StartService(other)->Stop(SIGTERM), 0);

    // A desktop without terminals.
    LogoutAll();
    // The heading, the blank line and the closing count must not be taken for users, nor gdm for a
    // person, or anna would be refused.
    Script("loginctl", "printf ' UID USER LINGER\\n 116 gdm no\\n1000 anna no\\n\\n2 users listed.\\n'");
    setenv("PATH", "/run/bin:/usr/bin:/bin", 1);
    EXPECT_EQ(StartService()->Stop(SIGTERM), 0);

    // Somebody has logged out, and his terminals are still listed.
    Login(kUser);
    Login(other);
    for (const std::string state : {"closing", "lingering", "online"}) {
        // The loop leaves the last argument in "name", the user who is asked about. Who is closing
        // or lingering doesn't count as logged in, while "online" does.
        Script("loginctl", "for name; do :; done; [ $name = anna ] && echo State=active || echo State=" + state);
        if (state == "online")
            EXPECT_EQ(Run(kUser, {kService, "-d"}), kRefused);
        else
            EXPECT_EQ(StartService()->Stop(SIGTERM), 0) << state;
    }
}

TEST_F(Service, EndsWithItsUsersSessionAndRunsNoPlantedScript)
{
    fs::create_directories("/run/systemd/sessions");
    const std::string change = "/run/systemd/sessions/.c1";  // "w" would read one without a dot
    Write("/tmp/c1", "Name=anna\nSeat=seat0\nState=active\n");
    Write("/tmp/c2", "Name=bert\nSeat=seat0\nState=active\n");
    Write("/tmp/c3", "Name=anna\nSeat=\nState=active\nClass=manager\n");  // her own services, which outlive her logout
    Write("/tmp/asked", "");
    // For list-sessions it prints the three sessions. Otherwise the loop leaves the last argument,
    // the session, whose file it shows. "asked" comes after the answer, so a test that sees it
    // knows that the answer was given.
    Script("loginctl", R"([ $1 != list-sessions ] || exec printf ' c1 1000 anna\n c2 1001 bert\n c3 1000 anna\n'
                          for session; do :; done; cat /tmp/$session; echo asked >/tmp/asked)");
    setenv("PATH", "/run/bin:/usr/bin:/bin", 1);
    const Running service = StartService();
    for (const auto& run : fs::directory_iterator("/var/pilvo/velmond/velmond")) {
        // The removal succeeds only if the service has put its script there. Another user's takes
        // its place and must never be run.
        ASSERT_TRUE(fs::remove(run.path() / "activesession.sh"));
        Write(run.path() / "activesession.sh", "#!/bin/sh\ntouch /tmp/planted\n", "nobody", 0755);
    }

    // Also while somebody else works at this desk, or when he is logged in from afar.
    for (const std::string state : {"Seat=seat0\nState=active", "Seat=seat0\nState=online", "Seat=\nState=active"}) {
        Write("/tmp/c1", "Name=anna\n" + state + "\n");
        // Emptied before the change is made, or the answer of the round before would end the wait.
        Write("/tmp/asked", "");
        Write(change, "");
        ASSERT_TRUE(WaitForText("/tmp/asked", "asked"));
        // Half a second in which a wrong decision would end the service.
        EXPECT_EQ(service->Wait(500), OsTestCommand::kStillRuns) << state;
        EXPECT_TRUE(fs::exists(kOnline)) << state;
    }
    // Anna's only other session is that of her manager, which stays active but must not keep the
    // service alive.
    Write("/tmp/c1", "Name=anna\nSeat=\nState=closing\n");
    Write(change, "");
    EXPECT_EQ(service->Wait(), 0);
    EXPECT_FALSE(fs::exists("/tmp/planted"));

    // The login manager doesn't answer, or no longer after the first question.
    const Running unknown = StartService();
    // The number tells how many questions are answered. With "0" the first already gets nothing;
    // with "1" the list comes, but what is asked next stays open. Silence must not be taken for a
    // logout.
    for (const auto& [answers, asked] : {std::pair("0", "silent\n"), {"1", "silent\nsilent\nsilent\n"}}) {
        Write("/tmp/asked", "");
        Script("loginctl", "echo silent >>/tmp/asked; [ $(wc -l </tmp/asked) -le " + std::string(answers) + " ] && echo c1");
        Write(change, "");
        ASSERT_TRUE(WaitForText("/tmp/asked", asked));
        EXPECT_EQ(unknown->Wait(500), OsTestCommand::kStillRuns) << answers;
    }
    EXPECT_EQ(unknown->Stop(SIGTERM), 0);
}

TEST_F(Service, FollowsOnlyFreshMessagesForItsUser)
{
    const std::string stop = "<action>stop</action>";
    ASSERT_EQ(StartService()->Stop(SIGTERM), 0);
    // Posted while no service runs, so the next one has to see that this stop isn't meant for it.
    Post(stop);
    const Running service = StartSettledService();
    // Opening for appending and closing changes no byte, but counts as a write to whoever watches
    // the file. The message still has its old time and is passed over.
    fclose(fopen(kMessages.c_str(), "a"));
    EXPECT_TRUE(WaitForLog("already processed this message"));
    const struct {
        std::string body;
        std::string outer;
        std::string logged;
    } ignored[] = {
        {stop + "<user>bert</user>", "desktop", "Message not for us, only for: bert"},
        {stop + "<notuser>ANNA</notuser>", "desktop", "Message for everyone but us"},
        {stop, "service", "Invalid outer tag"},
        {"<action>Stop</action>", "desktop", "unsupported action: Stop"},
    };
    for (const auto& [body, outer, logged] : ignored) {
        Post(body, outer);
        EXPECT_TRUE(WaitForLog(logged)) << logged;
    }
    // Cut off and with an endless time, this must not harm the service, as the messages after it
    // show.
    Write(kMessages, "<message><time>" + std::string(100000, '9'), kRoot, 0666);

    Post("<action>pause</action><user>Anna</user>");
    EXPECT_TRUE(WaitForText(kTasks, "service.interfaceclose"));
    // A pause closes the library and takes the file away, but the process stays, or the start
    // below would reach nobody.
    EXPECT_FALSE(fs::exists(kOnline));
    Post("<action>start</action>");
    EXPECT_TRUE(OsTestWaitUntil([] { return fs::exists(kOnline); }));
    EXPECT_EQ(Run(kRoot, {kService, "-ox"}), 0);
    EXPECT_EQ(service->Wait(), 0);
}

TEST_F(Service, IsKilledWhenItDoesNotStop)
{
    const Running service = StartService();
    // A stopped process can't act on a message or on SIGTERM, but SIGKILL ends it nevertheless.
    kill(service->Pid(), SIGSTOP);
    EXPECT_EQ(Run(kRoot, {kService, "-ox", "-wx", "1"}), 0);
    EXPECT_EQ(service->Wait(), 128 + SIGKILL);
}

TEST_F(Service, AsTheComputersOnlyInstanceStopsThoseOfOtherUsers)
{
    const Running annas = StartSettledService();
    LogoutAll();
    Login("bert");
    // Anna's service still runs from this file. Removing the name leaves it its program, whereas
    // writing into a running one is refused by the kernel.
    fs::remove(kService);
    fs::copy_file(SUITE_BUILD_DIR "/tests/test_desktop", kService);
    fs::permissions(kService, fs::perms(0755));
    const Running berts = Start("bert", {kService});
    // Nobody sends anna's service a signal here: the start of bert's has to end it, and in good
    // order.
    EXPECT_EQ(annas->Wait(), 0);
    EXPECT_TRUE(WaitForText(kTasks, "service.registerbegin"));
    EXPECT_EQ(berts->Stop(SIGTERM), 0);
    EXPECT_THAT(Commands("service"), testing::EndsWith("registerbegin registerend interfaceclose "));
}

TEST_F(Service, InAConsoleEndsOnQAndWithItsInput)
{
    for (const bool quits : {true, false}) {
        const Running console = Start(kUser, {kService, "-d", "-c"});
        EXPECT_TRUE(console->WaitFor("VELMOND v1.7 21-Jul-2025 (") && console->WaitFor("vel>>> ")) << console->Output();
        EXPECT_TRUE(OsTestWaitUntil([] { return fs::exists(kOnline); }));
        // Only Q ends the console, so the whole word must lead back to the prompt.
        console->Say("quit");
        EXPECT_TRUE(console->WaitFor("vel>>> "));
        // Blanks around the letter don't matter. In the second round the end of the input has to
        // do the same, as nobody could type Q any more.
        quits ? console->Say(" Q ") : console->CloseInput();
        EXPECT_EQ(console->Wait(), 0);
        EXPECT_FALSE(fs::exists(kOnline));
    }
}
