// Everybody who logs in has a scanner, whatever his account looks like.

#include <pwd.h>

#include "tests/programs/panel.h"

namespace {

struct Account {
    std::string name;
    std::string home;
};

using Accounts = Panel;

TEST_F(Accounts, EachHasAServiceScansAndButtons)
{
    const Account accounts[] = {
        {"bert", "/home/bert"},
        {"COMPANY\\carla", "/home/COMPANY/carla"},  // of a directory service
        {"dora", "/var/people/d"},
        {"emil", "/home/emily"},  // renamed, while the home kept its name
    };
    ASSERT_EQ(Run(kRoot, {kService, "-oi"}), 0);
    Write(kScript, "paper 2400 3000\nsheets 1\n", kRoot);
    for (const auto& [name, home] : accounts) {
        SCOPED_TRACE(name);
        LogoutAll();
        AddUser(name, home);
        Login(name);
        Write(kRan, "", kRoot, 0666);
        BindButtons({{1, Script("note", "printf '%s\\n' \"$(id -un) $(id -Gn) $HOME\" >>" + kRan)}}, name);
        StartScanner({"--usb", "--net", kAddress}, name);

        std::string output;
        ASSERT_EQ(Run(name, {"sh", "-lc", "true"}), 0);
        ASSERT_TRUE(OsTestWaitUntil([] { return std::filesystem::exists(kOnline); }));
        ASSERT_EQ(Run(name, {kConnect, "-n", kAddress}, &output), 0) << output;
        const auto works = [&](const std::string& wire) {
            EXPECT_EQ(Run(name, {kScanPages, kDriver, "--out", home + "/" + wire}, &output), 0) << wire << output;
            EXPECT_TRUE(PressStartsOnce()) << wire;
        };
        ASSERT_TRUE(WaitForRegistration());
        works("usb");
        ASSERT_TRUE(PollsAfter([&] { Tell("unplug usb"); }, "http://" + kAddress));
        works("network");
        EXPECT_EQ(Read(kRan), name + " " + name + " " + home + "\n" + name + " " + name + " " + home + "\n");
        EXPECT_EQ(Run(kRoot, {kService, "-ox"}), 0);
    }
}

TEST_F(Accounts, GiveWayToTheInstanceWhoseProgramsCanOpenAWindow)
{
    BindButtons({{1, Script("window", "echo \"$DISPLAY\" >>" + kRan)}});
    StartScanner({"--usb"});
    const Running early = StartService();
    ASSERT_TRUE(WaitForRegistration());
    Running late;
    ASSERT_TRUE(PollsAfter([&] { late = Start(kUser, {"DISPLAY=:5", kService, "-d"}); }));
    EXPECT_EQ(early->Wait(), 0);
    for (const std::string display : {"DISPLAY=:6", "TERM=xterm"})
        EXPECT_EQ(Run(kUser, {display, kService, "-d"}), 0);
    EXPECT_TRUE(PressStartsOnce());
    EXPECT_EQ(Read(kRan), ":5\n");
}

TEST_F(Accounts, KeepTheirServiceWhateverIsTypedAtThePrompt)
{
    ASSERT_EQ(Run(kRoot, {kService, "-oi"}), 0);
    const Running shell = Start(kUser, {"setsid", "--ctty", "bash", "-li"}, /*terminal=*/true);
    ASSERT_TRUE(OsTestWaitUntil([] { return std::filesystem::exists(kOnline); })) << shell->Output();
    for (const char* const key : {"\x03", "\x1a"})
        shell->Say(key);
    shell->Say("echo typed $((40 + 2))");
    EXPECT_TRUE(shell->WaitFor("typed 42"));
    const std::vector<pid_t> services = Find(kService);
    ASSERT_EQ(services.size(), 1u);
    EXPECT_THAT(Read("/proc/" + std::to_string(services.front()) + "/status"), testing::HasSubstr("State:\tS"));
    shell->Say("exit");
    shell->Wait();
    EXPECT_EQ(Find(kService), services);
    EXPECT_EQ(Run(kRoot, {kService, "-ox"}), 0);
}

TEST_F(Accounts, ReachTheirDesktopAlsoThroughAServiceOfRoot)
{
    const std::string runtime = "/run/user/" + std::to_string(getpwnam(kUser.c_str())->pw_uid);
    Write(runtime + "/bus", "");
    BindButtons({{1, Script("desktop", "echo \"$XDG_RUNTIME_DIR $DBUS_SESSION_BUS_ADDRESS\" >>" + kRan)}});
    StartScanner({"--usb"}, kRoot);
    const Running service = StartService(kRoot);
    ASSERT_TRUE(WaitForRegistration());
    EXPECT_TRUE(PressStartsOnce());
    EXPECT_EQ(Read(kRan), runtime + " unix:path=" + runtime + "/bus\n");
}

}  // namespace
