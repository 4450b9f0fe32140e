// Several instances of velmond: one at a time watches the scanners, and applications notice nothing of the others.

#include "tests/programs/panel.h"

namespace {

class Turn : public Panel {
protected:
    static bool Scans(const std::string& user, const std::string& variable = "TERM=xterm")
    {
        std::string output;
        const int status = Run(user, {variable, kScanPages, kDriver, "--out", "/tmp/scans-" + user}, &output);
        EXPECT_EQ(status, 0) << output;
        return status == 0;
    }
};

TEST_F(Turn, IsTheConsolesWhileTheUsersServicePauses)
{
    StartScanner({"--usb"});
    const Running service = StartService();
    ASSERT_TRUE(WaitForRegistration());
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
    const std::string unchecked = "ZOR_DISABLEDESKTOPCHECK=1";
    BindButtons({{1, m_note, {}, "To my desk"}}, kRoot);
    StartScanner({"--net", kAddress});
    const Running annas = StartService();
    ASSERT_NO_FATAL_FAILURE(Pair());
    ASSERT_TRUE(PollsAfter([] {}, "http://" + kAddress));
    const Running watcher = StartWatcher();
    EXPECT_TRUE(watcher->WaitFor("connected\n"));

    Login("bert");
    EXPECT_TRUE(Scans("bert"));
    const Running berts = Start("bert", {unchecked, kService, "-d"});
    EXPECT_TRUE(WaitForLog("another velmond watches the scanners"));
    EXPECT_TRUE(Scans("bert", unchecked) && Scans("bert") && Scans(kUser) && PressStartsOnce());

    ASSERT_TRUE(PollsAfter([&] { EXPECT_EQ(annas->Stop(SIGTERM), 0); }, "http://" + kAddress));
    EXPECT_TRUE(Scans(kUser) && Scans("bert") && PressStartsOnce());
    EXPECT_TRUE(watcher->WaitFor("button 1\n") && watcher->WaitFor("button 1\n")) << watcher->Output();
    EXPECT_EQ(Read(kRan), "anna " + kHome + " \nbert /home/bert \n");
    EXPECT_EQ(berts->Stop(SIGTERM), 0);
    EXPECT_FALSE(std::filesystem::exists(kOnline));
}

}  // namespace
