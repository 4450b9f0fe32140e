// The device lock: never two owners, and no lock left behind by a failure.

#include <signal.h>

#include <future>

#include "tests/support/common/process.h"
#include "tests/usb/transport.h"

namespace {

// The name joins vendor id, product id and serial number, so the default scanner has
// usbfeed100010000001.lock.
std::string LockFile(const std::string& serial = "10000001")
{
    return std::string(OsCfgSetting(OS_CFGTAG_DEVICEDIRECTORYLEGACY)) + "/usbfeed1000" + serial + ".lock";
}

// As a program that knows nothing of ours sees it.
bool LockFileIsFree()
{
    // Tries for a lock on one byte without waiting. It has to run in another process, because such
    // record locks belong to a process and never conflict with those it already holds itself.
    const std::string take = "import fcntl,sys; fcntl.lockf(open(sys.argv[1],'r+'), fcntl.LOCK_EX|fcntl.LOCK_NB, 1)";
    // The mode r+ does not create a file, so a missing one would make the command fail and look
    // like a held lock.
    EXPECT_TRUE(std::filesystem::exists(LockFile()));
    return system(("python3 -c \"" + take + "\" " + LockFile() + " 2>/dev/null").c_str()) == 0;
}

// The installation is declared before the scanner that is built from it, and so also outlives it.
class DeviceLock : public testing::Test {
protected:
    OsTestInstallation m_installation;
    OsTestScanner m_scanner{m_installation, {.net = true}};
};

TEST_F(DeviceLock, CountsAndOutlivesOtherTransportsOfTheProcess)
{
    // Declared before the client, so the services are still there when the client is destroyed.
    const TransportServices services;
    TransportClient client;
    ASSERT_EQ(client.Open(), OS_STS_SUCCESS);
    EXPECT_EQ(client.usb.Lock(0), OS_STS_SUCCESS);
    // Open took the lock once and Lock(0) a second time, so the count is 2 and two unlocks are
    // needed to free the file.
    EXPECT_EQ(client.usb.IsLocked(), 2);
    {
        // A second transport in the same process may lock too. Its destruction at the end of the
        // block must not free the file under the first one, which the checks after the block
        // prove.
        TransportClient other;
        ASSERT_EQ(other.Find(), OS_STS_SUCCESS);
        EXPECT_EQ(other.usb.Lock(0), OS_STS_SUCCESS);
    }
    // A lock held by the asking process itself does not count as busy. The test with two processes
    // gets 1 from the same call.
    EXPECT_EQ(COsUsb::IsBusy(nullptr), 0);
    // Takes the count from 2 to 1, so another program must still find the file locked.
    client.usb.Unlock();
    EXPECT_FALSE(LockFileIsFree());
    EXPECT_TRUE(client.Works());

    // The first of these two calls takes the count from 1 to 0. The second is one too many and
    // must leave it at 0, or the next lock would be counted wrongly.
    client.usb.Unlock();
    client.usb.Unlock();
    EXPECT_EQ(client.usb.IsLocked(), 0);
    EXPECT_TRUE(LockFileIsFree());
    // The scanner names its ports only once; a transfer takes the lock by itself.
    EXPECT_TRUE(client.Works());
    EXPECT_EQ(client.usb.IsLocked(), 1);
}

TEST_F(DeviceLock, ASecondProcessWaitsUntilTheFirstIsKilled)
{
    const std::string owned = m_installation.Var("/owned");
    // The child builds its own services and client, and writes the file only after its open has
    // succeeded. Seeing that file therefore means that the lock is held. It then sleeps until it
    // is killed, so no destructor unlocks anything.
    OsTestProcess first([&] {
        const TransportServices services;
        TransportClient client;
        ASSERT_EQ(client.Open(), OS_STS_SUCCESS);
        OsTestInstallation::Write(owned);
        pause();
    });
    first.Go();
    ASSERT_TRUE(OsTestWaitUntil([&] { return std::filesystem::exists(owned); }));
    const TransportServices services;
    TransportClient client;
    EXPECT_EQ(client.Open(), OS_STS_BUSY);
    // A wait with a limit has to use up its 100 ms before it reports busy, and must leave no count
    // behind.
    EXPECT_GE(TransportMs([&] { EXPECT_EQ(client.usb.Lock(100), OS_STS_BUSY); }), 100);
    EXPECT_EQ(client.usb.IsLocked(), 0);
    EXPECT_EQ(COsUsb::IsBusy(nullptr), 1);
    EXPECT_EQ(COsUsb::IsBusy("/tmp"), -1);

    // A close ends a wait without a limit.
    auto waiting = std::async([&] { return client.usb.Lock(-1); });
    // One close could come before the other thread has begun to wait and would then be lost on it.
    // Closing again after each 50 ms without a result makes the test independent of that timing.
    while (waiting.wait_for(std::chrono::milliseconds(50)) != std::future_status::ready)
        client.usb.Close(false, __FILE__, __LINE__);
    EXPECT_NE(waiting.get(), OS_STS_SUCCESS);

    waiting = std::async([&] { return client.usb.Lock(-1); });
    // The system drops the file locks of a process that dies, so the waiting call gets the lock
    // without any help from the dead owner.
    kill(first.Pid(), SIGKILL);
    EXPECT_EQ(waiting.get(), OS_STS_SUCCESS);
    // The first Open ended as busy, so holding the lock is not enough for a transfer; the device
    // has still to be opened.
    EXPECT_EQ(client.usb.OpenAndLock(&client.open, true), OS_STS_SUCCESS);
    EXPECT_TRUE(client.Works());
}

TEST_F(DeviceLock, AFileThatCannotBeOpenedNeverCountsAsLocked)
{
    const TransportServices services;
    // A directory in the place of the lock file makes opening it for writing fail, whatever rights
    // the tests run with.
    std::filesystem::create_directories(LockFile());
    TransportClient client;
    EXPECT_EQ(client.Open(), OS_STS_FAIL);
    EXPECT_EQ(client.usb.Lock(0), OS_STS_FAIL);
    std::filesystem::remove(LockFile());
    // The same client succeeds once the directory is gone, so the earlier failures left nothing in
    // it that blocks a new try.
    EXPECT_EQ(client.usb.OpenAndLock(&client.open, true), OS_STS_SUCCESS);
    EXPECT_FALSE(LockFileIsFree());
}

// Slashes and backslashes become underscores while dots stay: /../x\..\y turns into _.._x_.._y,
// which is one file name and no path.
TEST(DeviceLockFile, StaysInItsFolderWhateverTheSerialNumber)
{
    const OsTestInstallation installation;
    const OsTestScanner scanner(installation, {.net = true, .serial = "/../x\\..\\y"});
    const TransportServices services;
    TransportClient client;
    ASSERT_EQ(client.Open(), OS_STS_SUCCESS);
    EXPECT_TRUE(std::filesystem::exists(LockFile("_.._x_.._y")));
}

// The line is a command for the simulated scanner, which sets how it will answer; the status is
// what the first open must then return.
struct LockAnswer {
    const char* name;
    std::string line;
    EOSSTS status;
};

// The test library finds this function by the argument's type and prints the short name in place
// of the raw bytes of the struct.
void PrintTo(const LockAnswer& answer, std::ostream* out)
{
    *out << answer.name;
}

// The hexadecimal form lets replies with control characters, spaces or broken bytes fit into a
// one-line command.
std::string LockReplyOf(const std::string& text)
{
    return "send lockin " + OsTestScanner::Hex(text);
}

class DeviceLockAnswer : public DeviceLock, public testing::WithParamInterface<LockAnswer> {};

TEST_P(DeviceLockAnswer, EndsInALockOrLeavesNone)
{
    const TransportServices services;
    // Given before the client opens, since the opening itself asks the scanner for the lock.
    m_scanner.Do(GetParam().line);
    TransportClient client;
    ASSERT_EQ(client.Open(), GetParam().status);
    // After a failed open neither the count nor the file may show a lock. The prepared answers are
    // used up by then: two busy answers still end in success and three end as busy, so the open
    // after that meets a normal scanner and succeeds.
    if (GetParam().status != OS_STS_SUCCESS) {
        EXPECT_EQ(client.usb.IsLocked(), 0);
        EXPECT_TRUE(LockFileIsFree());
        EXPECT_EQ(client.usb.OpenAndLock(&client.open, true), OS_STS_SUCCESS);
    }
    // Reached on both paths, after a first success as well as after the repeated open, so the
    // count is 1 either way.
    EXPECT_EQ(client.usb.IsLocked(), 1);
    EXPECT_TRUE(client.Works());
}

// clang-format off
INSTANTIATE_TEST_SUITE_P(Each, DeviceLockAnswer, testing::Values(
    LockAnswer{"BusyTwice",     "lock busy 2",     OS_STS_SUCCESS},
    LockAnswer{"BusyThrice",    "lock busy 3",     OS_STS_BUSY},
    LockAnswer{"Waking",        "lock waking 3",   OS_STS_SUCCESS},
    LockAnswer{"NotOwner",      "lock notowner 1", OS_STS_NOTOWNER},
    LockAnswer{"HangsUpOnce",   "lock close 1",    OS_STS_SUCCESS},
    LockAnswer{"HangsUpThrice", "lock close 3",    OS_STS_BUSY},
    LockAnswer{"WrongEcho",     "echo 1",          OS_STS_BUSY},
    LockAnswer{"NeverAwake",    LockReplyOf("<status>waking</status><wakingcount>3</wakingcount>"),       OS_STS_BUSY},
    LockAnswer{"Garbage",       LockReplyOf("\xff<status\x01><vid"),                                      OS_STS_BUSY},
    LockAnswer{"TooLong",       LockReplyOf(std::string(2048, ' ') + "<status>success</status>"),         OS_STS_BUSY},
    LockAnswer{"OtherIds",      LockReplyOf("<status>success</status><vid>0xfeed</vid><pid>9999</pid>"),  OS_STS_OFFLINE},
    LockAnswer{"DeadDataPort",  LockReplyOf("<status>success</status><reportinquiry><bulkin>9</bulkin>"), OS_STS_BUSY}));
// clang-format on

}  // namespace
