// Several instances of velmond: one at a time watches the scanners, and applications notice nothing of the others.

#include "tests/programs/panel.h"

namespace {

// Sets scans of several users against presses of the scanner's button: applications must succeed
// whichever instance has the turn, while a press may start its command only once.
class Turn : public Panel {
protected:
    // Each user scans into a directory of his own, so two users can't stumble over each other's
    // files. A nonzero exit is reported here with the output, and false is returned too, so that a
    // chain with && skips the button press after a failed scan.
    static bool Scans(const std::string& user)
    {
        std::string output;
        const int status = Run(user, {kScanPages, kDriver, "--out", "/tmp/scans-" + user}, &output);
        EXPECT_EQ(status, 0) << output;
        return status == 0;
    }
};

TEST_F(Turn, IsTheConsolesWhileTheUsersServicePauses)
{
    StartScanner({"--usb"});
    const Running service = StartService();
    ASSERT_TRUE(WaitForRegistration());
    // Ends the console in three ways. SIGKILL leaves it no chance to hand anything over, so the
    // service has to notice that end by itself.
    for (const std::string end : {"q", "end of input", "kill -9"}) {
        SCOPED_TRACE(end);
        Running console;
        ASSERT_TRUE(PollsAfter([&] { console = Start(kUser, {kService, "-d", "-c"}); }));
        EXPECT_TRUE(console->WaitFor("the other velmond goes on when this one ends"));
        EXPECT_TRUE(Scans(kUser) && PressStartsOnce());
        ASSERT_TRUE(PollsAfter([&] {
            if (end == "q")
                console->Say(end);
            else if (end == "kill -9")
                console->Stop(SIGKILL);
            else
                console->CloseInput();
        }));
        EXPECT_TRUE(Scans(kUser) && PressStartsOnce());
        EXPECT_EQ(console->Wait(), end == "kill -9" ? 128 + SIGKILL : 0);
    }
}

TEST_F(Turn, IsTheSecondUsersWhenTheFirstOnesServiceHasEnded)
{
    BindButtons({{1, m_note, {}, "To my desk"}}, kRoot);
    StartScanner({"--net", kAddress});
    const Running annas = StartService();
    ASSERT_NO_FATAL_FAILURE(Pair());
    ASSERT_TRUE(PollsAfter([] {}, "http://" + kAddress));
    const Running watcher = StartWatcher();
    EXPECT_TRUE(watcher->WaitFor("connected\n"));

    Login("bert");
    EXPECT_TRUE(Scans("bert")) << "which brings him an instance";
    EXPECT_TRUE(WaitForLog("another velmond watches the scanners"));
    EXPECT_TRUE(Scans("bert") && Scans(kUser) && PressStartsOnce());

    ASSERT_TRUE(PollsAfter([&] { EXPECT_EQ(annas->Stop(SIGTERM), 0); }, "http://" + kAddress));
    EXPECT_TRUE(Scans(kUser) && Scans("bert") && PressStartsOnce());
    EXPECT_TRUE(watcher->WaitFor("button 1\n") && watcher->WaitFor("button 1\n")) << watcher->Output();
    // Two presses, two lines: the first ran as anna while her instance had the turn, the second as
    // bert with his own home once hers had ended.
    EXPECT_EQ(Read(kRan), "anna " + kHome + " \nbert /home/bert \n");
}

// But nobody gives way to somebody there who has no instance.
TEST_F(Turn, IsThatOfWhoeverSitsAtTheDesk)
{
    AddUser("bert");
    std::filesystem::create_directories("/run/systemd/sessions");
    // Stands in for loginctl. Session 1 is anna's and 2 is bert's; the empty loop leaves the last
    // argument in session. With only bert in /tmp/desk, session 1 gets an empty Seat and session 2
    // gets seat0; with both names there, both have a seat.
    Script("loginctl", R"([ $1 != list-sessions ] || exec printf '1 0 anna\n2 0 bert\n'
                          for session; do :; done
                          [ $session = 1 ] && name=anna || name=bert
                          grep -q $name /tmp/desk && seat=seat0 || seat=
                          printf "Name=$name\nState=active\nSeat=$seat\n")");
    setenv("PATH", "/run/bin:/usr/bin:/bin", 1);
    // The desk is written first: whoever is woken by the change in the sessions directory must
    // already find the new names.
    const auto sits = [](const std::string& user) {
        Write("/tmp/desk", user);
        Write("/run/systemd/sessions/.1", "");  // "w" would read one without a dot
    };
    const std::string server = "http://" + kAddress;
    BindButtons({{1, m_note, {}, "To my desk"}}, kRoot);
    StartScanner({"--net", kAddress});
    sits("bert");
    const Running annas = StartService();
    ASSERT_NO_FATAL_FAILURE(Pair());
    ASSERT_TRUE(PollsAfter([] {}, server));
    Login("bert");
    EXPECT_TRUE(Scans(kUser) && PressStartsOnce());

    // His first application brings his instance.
    ASSERT_TRUE(PollsAfter([] { EXPECT_TRUE(Scans("bert")); }, server));
    EXPECT_TRUE(Scans(kUser) && PressStartsOnce());
    ASSERT_TRUE(PollsAfter([&] { sits(kUser); }, server));
    EXPECT_TRUE(Scans("bert") && PressStartsOnce());

    // He comes to a second desk, where he has to wait until she leaves hers.
    EmptyLogs();
    sits(kUser + " bert");
    EXPECT_TRUE(WaitForLog("another velmond watches the scanners"));
    EXPECT_TRUE(PressStartsOnce());
    ASSERT_TRUE(PollsAfter([&] { sits("bert"); }, server));
    EXPECT_TRUE(PressStartsOnce());
    const std::string annasrun = "anna " + kHome + " \n", bertsrun = "bert /home/bert \n";
    // Five presses in the order of the turns: hers while he has no instance, his once he has, hers
    // when she sits down, hers again while both sit, his when she leaves.
    EXPECT_EQ(Read(kRan), annasrun + bertsrun + annasrun + annasrun + bertsrun);
}

}  // namespace
