// A scanner has one owner at a time.

#include <signal.h>

#include <filesystem>

#include "os/usb/os_cosusb.h"
#include "tests/support/common/command.h"
#include "tests/support/common/process.h"
#include "tests/wire/wire_fixture.h"

namespace {

class Owner : public WireTest {
protected:
    // By a program that knows nothing of the suite.
    bool CanLockFile() const
    {
        // The file's place below the folder is not fixed, so the whole tree is searched by the
        // beginning of its name.
        std::string file;
        for (const auto& entry : std::filesystem::recursive_directory_iterator(installation.Var()))
            if (entry.path().filename().string().starts_with("usbfeed1000"))
                file = entry.path();
        EXPECT_NE(file, "");
        // Asks for the first byte without waiting. If another process holds it, lockf raises an
        // exception and the exit status is not 0. It takes a separate process, since such locks do
        // not conflict within one; its own lock ends with it.
        const std::string program =
            "import fcntl; fcntl.lockf(open('" + file + "', 'r+'), fcntl.LOCK_EX | fcntl.LOCK_NB, 1)";
        return system(("python3 -c \"" + program + "\" 2>/dev/null").c_str()) == 0;
    }
};

TEST_P(Owner, KeepsOthersOutUntilItIsKilled)
{
    const std::string scanning = installation.Var("/scanning");
    // Both processes are set up before this one opens its session, and their work starts with Go.
    OsTestProcess first([&] {
        Open("sheet\npause 60000\n");
        ASSERT_EQ(Status("scanbegin"), "success");
        ASSERT_EQ(Element(Next(), "status"), "success");
        // Neither may cost the process its lock.
        std::make_unique<COsUsb>().reset();
        // Closing any descriptor of a file gives up all record locks that the process has on it,
        // so even a short-lived second object or a mere query could lose the lock.
        COsUsb::IsBusy(nullptr);
        // Tells the test that the scan is running and that the two steps above are over; from here
        // the process just holds the scanner.
        OsTestInstallation::Write(scanning);
        pause();
    });
    OsTestProcess latecomer([] {
        EXPECT_EQ(Status("interfaceopen", "<callername>late</callername>"), "busy");
        Status("interfaceclose");
    });
    Open();
    // An open session alone does not own the scanner, so the lock is still free.
    EXPECT_TRUE(CanLockFile());

    first.Go();
    ASSERT_TRUE(OsTestWaitUntil([&] { return std::filesystem::exists(scanning); }));
    latecomer.Go();
    EXPECT_EQ(Status("scanbegin"), "busy");
    EXPECT_FALSE(CanLockFile());
    EXPECT_EQ(latecomer.Wait(), 0);

    // SIGKILL lets no destructor run, so it is the system that frees the lock. The session opened
    // before must then be able to scan without a new open.
    kill(first.Pid(), SIGKILL);
    first.Wait();
    EXPECT_EQ(RunScan("sheets 2\n"), "front1 rear1 front2 rear2 endofoutput");
}

TEST_P(Owner, KeepsOthersOutOfItsCalibration)
{
    const std::string calibrating = installation.Var("/calibrating");
    OsTestProcess first([&] {
        Open("sheet\ntakes calibraterun 6000\n");
        ASSERT_EQ(Status("calibratebegin"), "success");
        ASSERT_EQ(Status("calibraterun"), "success");
        // Written between calibraterun and calibrateend, so the checks for "busy" fall into the
        // calibration; the "done" file marks its end.
        OsTestInstallation::Write(calibrating);
        EXPECT_EQ(Status("calibrateend"), "success");
        OsTestInstallation::Write(calibrating + "done");
        pause();
    });
    Open();
    first.Go();
    ASSERT_TRUE(OsTestWaitUntil([&] { return std::filesystem::exists(calibrating); }));
    EXPECT_EQ(Status("scanbegin"), "busy");
    EXPECT_EQ(Status("resetscanner"), "busy");
    ASSERT_TRUE(OsTestWaitUntil([&] { return std::filesystem::exists(calibrating + "done"); }));
    // The first process still has its session open, but the end of the calibration has given the
    // scanner back.
    EXPECT_EQ(RunScan("sheet\n"), "front1 rear1 endofoutput") << "while the other session goes on";
    kill(first.Pid(), SIGKILL);
    first.Wait();
}

TEST_P(Owner, HearsTheScannersRefusals)
{
    Open();
    // These refusals run out after two and one answers, so the module has to try again and the
    // application sees none of them.
    for (const char* const passing : {"lock busy 2", "lock waking 1"}) {
        scanner->Do(passing);
        EXPECT_EQ(RunScan("sheet\n"), "front1 rear1 endofoutput") << passing;
    }
    scanner->Do("lock notowner 1000");
    EXPECT_EQ(Status("scanbegin"), "notowner");
    // A refusal by the scanner must not leave the file locked, or other programs would be shut out
    // by a session that owns nothing.
    EXPECT_TRUE(CanLockFile());
    scanner->Do("lock notowner 0");
    EXPECT_EQ(RunScan("sheet\n"), "front1 rear1 endofoutput");
}

// All open it at the same moment.
TEST_P(Owner, IsThereForEveryProgramAfterEachReturn)
{
    // Files serve as signals between the processes: "/0one" says that program one is ready for
    // round 0, "/0back" that the scanner has returned.
    const auto file = [this](int round, const std::string& who) {
        return installation.Var("/" + std::to_string(round) + who);
    };
    const auto await = [](const std::string& path) {
        return OsTestWaitUntil([&] { return std::filesystem::exists(path); });
    };
    constexpr int kRounds = 2;
    const auto follow = [&](const std::string& name) {
        Open("sheet\n");
        for (int round = 0; round < kRounds; ++round) {
            OsTestInstallation::Write(file(round, name));
            ASSERT_TRUE(await(file(round, "back")));
            // The other program may own the scanner at this moment, so a refusal is no error; the
            // wait goes on until it is this one's turn.
            ASSERT_TRUE(OsTestWaitUntil([] { return Status("scanbegin") == "success"; })) << round;
            EXPECT_EQ(TakeAll(), "front1 rear1 endofoutput");
            // Gives the scanner to the other program, which may be waiting for it in the same
            // round.
            EXPECT_EQ(Status("scanend"), "success");
        }
        EXPECT_EQ(Status("interfaceclose"), "success");
    };
    OsTestProcess programs[] = {OsTestProcess([&] { follow("one"); }), OsTestProcess([&] { follow("two"); })};
    programs[0].Go();
    ASSERT_TRUE(await(file(0, "one")));  // a session's begin has the scanner for itself
    programs[1].Go();
    for (int round = 0; round < kRounds; ++round) {
        // The scanner goes away when both programs are ready, and "back" is written after its
        // return, so neither begins a scan too early.
        ASSERT_TRUE(await(file(round, "one")) && await(file(round, "two")));
        scanner->Do("unplug");
        scanner->Do("plug");
        OsTestInstallation::Write(file(round, "back"));
    }
    for (OsTestProcess& program : programs)
        EXPECT_EQ(program.Wait(), 0);
}

INSTANTIATE_TEST_SUITE_P(On, Owner, testing::Values("usb", "network"), WireTest::Name);

}  // namespace
