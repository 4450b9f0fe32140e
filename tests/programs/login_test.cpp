// Everybody who logs in has a scanner, whatever his account looks like.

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
        {"carla", "/home/COMPANY/carla"},  // of a directory service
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
        BindButtons({{1, Script("note", "echo \"$(id -un) $(id -Gn) $HOME\" >>" + kRan)}}, name);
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

}  // namespace
