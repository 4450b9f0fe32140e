// The buttons of a scanner on USB, whose lock the service holds while it waits for a press.

#include <filesystem>

#include "tests/programs/panel.h"

namespace {

// Each test runs the service against a simulated scanner: Begin starts both and returns once the
// scanner has the buttons, Tell then makes the scanner act, and the logs, the written files and
// the started programs show how the service reacted. Settings and buttons that the first
// registration needs have to be written before Begin. Hold plays another process that has the
// lock, so that a test can decide when the service gets it.
class UsbPanel : public Panel {
protected:
    // The ASSERT leaves only this method, so callers wrap it in ASSERT_NO_FATAL_FAILURE, or they
    // would go on without a registered panel. A test that binds buttons beforehand must keep one
    // named "To my desk", since that name is what is waited for.
    void Begin(const std::string& user = kUser)
    {
        StartScanner({"--usb"});
        m_service = StartService(user);
        // The name arrives percent-encoded, so each blank of "To my desk" is %20 here.
        ASSERT_TRUE(WaitForRegistration("\"Text\":\"To%20my%20desk\""));
    }

    static bool HasPages(const std::string& folder)
    {
        // The order matters: is_empty throws for a path that doesn't exist.
        return std::filesystem::exists(folder) && !std::filesystem::is_empty(folder);
    }

    // A process that has the lock of those files below /var/pilvo, until its input ends.
    static Running Hold(const std::string& name)
    {
        // An exclusive lockf needs a file open for writing, hence "r+". The read at the end blocks
        // until the input is closed; then the process ends and the kernel drops its locks. Because
        // of "-u" the line "holds" comes at once and not at the end.
        Running holder = Start(kUser, {"python3", "-uc", R"(
import fcntl, glob, sys
files = [open(name, "r+") for name in glob.glob("/var/pilvo/**/" + sys.argv[1], recursive=True)]
for file in files:
    fcntl.lockf(file, fcntl.LOCK_EX, 1)
print("holds", len(files))
sys.stdin.read())",
                                       name});
        // lockf waits until the lock is free, so this line also proves that the service has let go
        // of it. A pattern without a match would print "holds 0" and fail here.
        EXPECT_TRUE(holder->WaitFor("holds 1")) << holder->Output();
        return holder;
    }

    // A member, so that the service outlives Begin. Tests that start another one stop the old one
    // first.
    Running m_service;
};

TEST_F(UsbPanel, APressStartsTheUsersProgramWhichScans)
{
    // "$?" is the exit status of the scan, which stands just before it, so m_note writes 0 only
    // after a scan that worked. The quotes around "$2" keep "two words" one argument.
    const std::string scan = Script("scan", kScanPages + " " + kDriver + " --out \"$1\"\n" + m_note + " $? \"$2\"");
    BindButtons({{1, m_note, {}, "To my desk"}, {2, scan, {"/tmp/pages", "two words"}}});
    ASSERT_NO_FATAL_FAILURE(Begin());
    const Running application = StartWatcher();
    // The application has to be connected before the press, as it is to be told of the button,
    // too.
    ASSERT_TRUE(application->WaitFor("connected\n"));

    ASSERT_TRUE(PressStartsOnce("press 2"));
    EXPECT_EQ(Read(kRan), "anna " + kHome + " 0 two words\n");
    EXPECT_TRUE(HasPages("/tmp/pages"));
    EXPECT_TRUE(application->WaitFor("button 2\n"));

    Tell("press 5");  // isn't bound
    EXPECT_TRUE(PressStartsOnce());
    EXPECT_TRUE(application->WaitFor("button 1\n"));

    // By hand, under another name, and while another application sees to the service's start.
    const Running starter = Hold("startvel.lock");
    std::filesystem::create_symlink(kScanPages, "/run/bin/myscan");
    std::string output;
    // The service waits for presses meanwhile, so this scan succeeds only if it lets the
    // application have the scanner.
    EXPECT_EQ(Run(kUser, {"/run/bin/myscan", kDriver, "--out", "/tmp/byhand"}, &output), 0) << output;
    EXPECT_TRUE(HasPages("/tmp/byhand"));
    EXPECT_TRUE(PressStartsOnce());

    BindButtons({{3, m_note, {}, "Changed"}});
    // The service has to notice the new file while it runs. Button 3 is pressed only when the
    // scanner knows it.
    ASSERT_TRUE(WaitForRegistration("Changed"));
    EXPECT_TRUE(PressStartsOnce("press 3"));
    // The four calls of PressStartsOnce make four starts, so neither button 5 nor the scan by hand
    // has added one.
    EXPECT_EQ(Starts(), 4);
}

TEST_F(UsbPanel, AServiceOfRootStartsItAsTheUserWhoCanInterruptIt)
{
    const std::string closed = Script("closed", m_note);
    // Without any execute bit not even root can run the file. The service has to report that, and
    // the check below shows that it doesn't change the mode to help itself.
    std::filesystem::permissions(closed, std::filesystem::perms::none);
    // "$$" is the shell of the script itself, also inside the parentheses. A signal mask is
    // inherited through fork and exec, so a signal that the service blocks would stay blocked in
    // the program unless the mask is cleared first. All zeros means that none is.
    BindButtons({{1, Script("signals", m_note + " $(grep SigBlk /proc/$$/status)"), {}, "To my desk"}, {2, closed}});
    ASSERT_NO_FATAL_FAILURE(Begin(kRoot));
    Tell("press 2");
    EXPECT_TRUE(WaitForLog("Spawn: can't execute...<" + closed));
    EXPECT_EQ(std::filesystem::status(closed).permissions(), std::filesystem::perms::none);
    ASSERT_TRUE(PressStartsOnce());
    EXPECT_EQ(Read(kRan), "anna " + kHome + " SigBlk: 0000000000000000\n");
}

TEST_F(UsbPanel, AServiceOfRootSendsOnlyImagesThatTheUserCanRead)
{
    // A service of root could read both files itself, so it has to ask whether anna can: she owns
    // the face, while the secret is for root and its group.
    Write("/etc/secret.png", "secret", kRoot, 0640);
    Write(kHome + "/face.png", "face", kUser, 0600);
    std::string buttons = Read(kButtons);
    buttons.insert(buttons.find("</button>"), "<filename>/etc/secret.png</filename>");
    // The size includes the closing zero: 12 characters and 1 make 13, so the text goes behind the
    // tag and the one character after it. This counts on the tag being the start of the file.
    Write(kButtons, buttons.insert(sizeof "<ocpbuttons>", "<displayimage>" + kHome + "/face.png</displayimage>"));
    ASSERT_NO_FATAL_FAILURE(Begin(kRoot));
    // "ZmFjZQ==" is "face" in Base64. The button with the unreadable picture is still registered,
    // but with an empty image.
    EXPECT_TRUE(WaitForRegistration(R"("DisplayImage":"ZmFjZQ==")"));
    EXPECT_TRUE(WaitForRegistration(R"("Image":"")"));
}

TEST_F(UsbPanel, WaitsForAProcessThatKeepsTheLockButCanBeEndedMeanwhile)
{
    BindButtons(
        {{1, m_note, {}, "To my desk"}, {2, Script("parent", m_note + "; until [ -e /tmp/held ]; do sleep 0.05; done")}});
    const int limit = StopLimit();
    ASSERT_NO_FATAL_FAILURE(Begin());
    // Makes the lock change hands: the program of button 2 runs until /tmp/held exists, Hold takes
    // the lock in that time, and only then may the program end. The service now wants its lock
    // back and finds it taken. The logs are emptied before the program is released, so that the
    // awaited message is from this round.
    const auto handover = [&] {
        std::filesystem::remove("/tmp/held");
        EXPECT_TRUE(PressStartsOnce("press 2"));
        Running child = Hold("usbfeed*.lock");
        EmptyLogs();
        Write("/tmp/held", "");
        EXPECT_TRUE(WaitForLog("device lock failed"));
        return child;
    };
    // Closing the input ends the holder, and the service has to get the lock by itself and serve
    // the next press.
    handover()->CloseInput();
    EXPECT_TRUE(PressStartsOnce());

    // This holder keeps the lock to the end of the test, so both stops below hit a service that
    // waits for it: one that had the lock before and one that never got it.
    const Running child = handover();
    EXPECT_EQ(m_service->Stop(SIGTERM, limit), 0);
    m_service = StartService();
    EXPECT_TRUE(WaitForLog("UsbOpen: Lock failed"));
    EXPECT_EQ(m_service->Stop(SIGTERM, limit), 0);
}

TEST_F(UsbPanel, LetsApplicationsScanAlthoughTheScannerDoesNotAnswerIt)
{
    Write(kScript, "paper 400 300\nsheets 1\n", kRoot);
    ASSERT_NO_FATAL_FAILURE(Begin());
    EmptyLogs();
    Tell("http DELETE silent 9999");
    BindButtons({{1, m_note, {}, "Changed"}});
    // Changed buttons make the service delete the old registration. Once the request is in the log
    // it hangs unanswered, and the scan below has to work all the same.
    ASSERT_TRUE(WaitForLog("req <DELETE>"));
    std::string output;
    EXPECT_EQ(Run(kUser, {kScanPages, kDriver, "--out", "/tmp/pages"}, &output), 0) << output;
    Tell("http DELETE 500 0");
    ASSERT_TRUE(WaitForRegistration("Changed"));
    EXPECT_TRUE(PressStartsOnce());
}

TEST_F(UsbPanel, GoesOnAfterAPressThatBouncedOrWhoseProgramFailed)
{
    Set("ForceButtonDebounceTime", "3");
    // Mode 0644 has no execute bit, so starting it fails.
    Write("/run/bin/broken", "", kRoot, 0644);
    BindButtons({{1, m_note, {}, "To my desk"}, {2, "/run/bin/broken"}});
    ASSERT_NO_FATAL_FAILURE(Begin());
    Tell("press 2");
    ASSERT_TRUE(WaitForLog("COsMonitorCache::Spawn failed"));
    // A press within the debounce time is dropped, so one press might start nothing. The comma
    // presses again at each look and yields the count.
    EXPECT_TRUE(OsTestWaitUntil([&] { return Tell("press 1"), Starts() > 0; }));
    EXPECT_TRUE(WaitForLog("debouncing..."));
}

// The scanner keeps the presses that it can't deliver.
TEST_F(UsbPanel, APressWhileTheProgramRunsStartsNothingLater)
{
    Set("ForceButtonDebounceTime", "1");
    BindButtons({{1, Script("long", "echo >>" + kRan + "; sleep 3"), {}, "To my desk"}});
    ASSERT_NO_FATAL_FAILURE(Begin());
    ASSERT_TRUE(PressStartsOnce());
    // The first press and these four make five, hence the 5 that is awaited in the log. Only then
    // does the count of starts tell that none of the four was made up for later.
    for (int press = 0; press < 4; ++press)
        Tell("press 1");
    EXPECT_TRUE(WaitForLog("EventSeqNum=5&"));
    EXPECT_EQ(Starts(), 1);
    EXPECT_TRUE(OsTestWaitUntil([&] { return Tell("press 1"), Starts() > 1; }));
}

TEST_F(UsbPanel, WorksAgainAfterReplugging)
{
    ASSERT_NO_FATAL_FAILURE(Begin());
    const Running application = StartWatcher();
    // The number changes each time, so the service can't go on with what it knew of the scanner
    // before.
    for (const std::string serial : {"10000001", "10000002"}) {
        ASSERT_TRUE(application->WaitFor("connected\n"));
        Tell("unplug");
        ASSERT_TRUE(application->WaitFor("disconnected\n"));
        Tell("set SerialNum " + serial);
        ASSERT_TRUE(PollsAfter([&] { Tell("plug"); }));
        EXPECT_TRUE(PressStartsOnce()) << serial;
        EXPECT_TRUE(WaitForText(kPnpList, serial));
    }
    ASSERT_TRUE(WaitForLog("EventSeqNum=1&"));  // the program has ended
    EXPECT_EQ(m_service->Stop(SIGTERM), 0);
    // An ended service leaves no registration behind in the scanner.
    EXPECT_EQ(Tell("registration"), "\n");
}

// The scanner stays on the bus, so no arrival comes.
TEST_F(UsbPanel, WorksSoonAfterEachSleepOfTheComputer)
{
    // Well below the 30000 set next, so a service that merely sat out that time would fail.
    constexpr int kSoonMs = 10000;
    Set("ForceHttpEventTimeoutPostCoolDown", "30000");  // as in life
    ASSERT_NO_FATAL_FAILURE(Begin());
    ASSERT_TRUE(WaitForLog("&LP>"));
    for (int round = 0; round < 3; ++round) {
        // Otherwise a line from an earlier round would satisfy the waits below.
        EmptyLogs();
        Tell("sleep");
        ASSERT_TRUE(WaitForLog("UsbOpen: enter"));
        Tell("fail");  // before the channel has registered
        ASSERT_TRUE(WaitForLog("&LP>", kSoonMs)) << round;
        ASSERT_TRUE(PressStartsOnce()) << round;
        ASSERT_TRUE(WaitForLog("EventSeqNum=1&"));  // the program has ended
    }
}

// While GET fails at once, the pause before the next opening grows, here up to 4000 ms. After a
// poll and a press that worked, a new failure is met with 1000 ms.
TEST_F(UsbPanel, OpensAScannerEverMoreRarelyThatFailsAgainAtOnce)
{
    ASSERT_NO_FATAL_FAILURE(Begin());
    Tell("http GET 0 9999");
    Tell("fail");
    ASSERT_TRUE(WaitForLog("opened again in 4000 ms"));
    Tell("http GET 0 0");
    ASSERT_TRUE(PollsAfter([] {}));
    ASSERT_TRUE(PressStartsOnce());
    ASSERT_TRUE(WaitForLog("EventSeqNum=1&"));  // the program has ended
    Tell("fail");
    EXPECT_TRUE(WaitForLog("opened again in 1000 ms"));
}

TEST_F(UsbPanel, LeavesTheScannerAloneOnceNoButtonIsBound)
{
    constexpr int kBeforeTheNextLookMs = 5000;
    Write(kScript, "paper 400 300\nsheets 1\n", kRoot);
    ASSERT_NO_FATAL_FAILURE(Begin());
    const auto unbind = [&] {
        std::filesystem::remove(kButtons);
        // The limit makes sure that the removal itself is noticed and not just found at the next
        // regular look.
        return OsTestWaitUntil([&] { return Tell("registration") == "\n"; }, kBeforeTheNextLookMs);
    };
    // Read before the first removal, as the second round needs the same buttons again.
    const std::string buttons = Read(kButtons);
    EXPECT_TRUE(unbind());
    Write(kButtons, buttons);
    ASSERT_TRUE(WaitForRegistration());
    EXPECT_TRUE(unbind());
    std::string output;
    EXPECT_EQ(Run(kUser, {kScanPages, kDriver, "--out", "/tmp/pages"}, &output), 0) << output;
}

TEST_F(UsbPanel, LeavesAButtonsFileAsItIsWhoseProgramIsNotThere)
{
    Set("ForceHttpEventTimeoutPostCoolDown", "500");
    ASSERT_NO_FATAL_FAILURE(Begin());
    const std::string buttons = Read(kButtons);
    std::filesystem::rename(m_note, m_note + ".away");
    // The same text once more: writing the file makes the service look at it while the program is
    // away.
    Write(kButtons, buttons);
    ASSERT_TRUE(OsTestWaitUntil([&] { return Tell("registration") == "\n"; }));
    EXPECT_TRUE(WaitForLog("these programs aren't found, so the panel doesn't show their buttons... #1 <" + m_note + ">"));
    EXPECT_EQ(Read(kButtons), buttons);
    std::filesystem::rename(m_note + ".away", m_note);
    // Nothing has written the buttons file since, so the service has to find the returned program
    // by itself.
    ASSERT_TRUE(WaitForRegistration());
    EXPECT_TRUE(PressStartsOnce());
}

TEST_F(UsbPanel, WorksOnTheNextScannerOfTheModelOnceTheFirstHasGone)
{
    StartScanner({"--usb", "--unplugged"});
    // The scanner itself begins unplugged, so its twin is the first one that the service meets.
    Tell("twin 10000002");
    ASSERT_EQ(StartService()->Stop(SIGTERM), 0);  // the first one starts afresh for its filter
    m_service = StartService();
    ASSERT_TRUE(WaitForText(kPnpList, "10000002"));
    Tell("plug");
    ASSERT_TRUE(PollsAfter([&] { Tell("twin"); }));
    EXPECT_TRUE(PressStartsOnce());
}

// The service forgets who has the scanner when that leaves, and when it starts anew itself. Of another user's program it
// sees neither the file nor, behind a link, the name.
TEST_F(UsbPanel, GivesTheScannerToAnApplicationThatWasOpenBefore)
{
#ifdef __SANITIZE_THREAD__
    GTEST_SKIP() << "python can't load a library that needs the sanitizer";
#endif
    ASSERT_NO_FATAL_FAILURE(Begin());
    Set("ForceStartDesktopVelmond", "0");  // or ben has a service, too, which may be the next to have its turn
    AddUser("ben");
    // The capital X gives the right to enter folders without making plain files executable. Ben's
    // process needs the simulated devices, too.
    Run(kRoot, {"chmod", "-R", "a+rwX", getenv("UMOCKDEV_DIR")});
    // ctypes takes a result for an int unless restype says otherwise, which would cut the pointer
    // to the reply. The session is opened at once, but a scan is made only for each line of input,
    // so the test can restart the service in between.
    const Running application = Start("ben", {"python3", "-uc", R"(
import ctypes, re, sys
entry = ctypes.CDLL(sys.argv[1]).DriverEntry
entry.restype = ctypes.c_char_p
def do(command):
    reply = entry(f"<task id='00000000000000000001' reply='0'><{command}></{command}></task>".encode())
    print(command, *re.findall("<status>(.*?)<", reply.decode()), flush=True)
do("interfaceopen")
do("sessionbegin")
for line in sys.stdin:
    do("scanbegin")
    do("scanend"))",
                                              kDriver});
    ASSERT_TRUE(application->WaitFor("sessionbegin success"));
    EXPECT_EQ(m_service->Stop(SIGTERM), 0);
    // The new service never saw the session begin, yet has to give way to its scan.
    ASSERT_TRUE(PollsAfter([&] { m_service = StartService(); }));
    application->Say("");
    ASSERT_TRUE(application->WaitFor("scanend")) << application->Output();
    EXPECT_THAT(application->Output(), testing::HasSubstr("scanbegin success"));
    // Killed in the middle of its session, the application can't sign off, and the service has to
    // take the scanner back nevertheless.
    EXPECT_EQ(application->Stop(SIGTERM), 128 + SIGTERM);
    EXPECT_TRUE(PressStartsOnce());
}

TEST_F(UsbPanel, BeginsSoonAfterTheApplicationThatHeldTheScannerHasEnded)
{
    Set("ForceNetInitializeButtonMonitoringDelay", "10000");  // as in life: no new start of the monitoring is waited for
    StartScanner({"--usb"});
    m_service = StartService();
    ASSERT_TRUE(WaitForRegistration());
    Tell("unplug");
    // The lock can be had now because the service lets go of it while the scanner is unplugged.
    const Running holder = Hold("usbfeed*.lock");
    Tell("plug");
    ASSERT_TRUE(WaitForLog("UsbOpen: Lock failed"));
    ASSERT_TRUE(PollsAfter([&] { holder->CloseInput(); }));
    // So the release of the lock itself has set the service going, and no timed new start.
    EXPECT_THAT(Logs(), testing::Not(testing::HasSubstr("ReconnectionThread waking up")));
    EXPECT_TRUE(PressStartsOnce());
}

}  // namespace
