// The transport on USB, with each of its two libraries.

#include <signal.h>
#include <sys/fsuid.h>

#include <future>
#include <set>

#include "tests/usb/transport.h"

namespace {

using testing::ElementsAre;

// The byte at each offset comes from OsTestStreamByte alone, so a pattern begins with each shorter
// one: BusPattern(100000).substr(40000) is what must follow a read of 40000 bytes. Lost, doubled
// or swapped bytes can thus show up in a plain comparison.
std::string BusPattern(size_t size)
{
    std::string bytes(size, '\0');
    for (size_t offset = 0; offset < size; ++offset)
        bytes[offset] = static_cast<char>(OsTestStreamByte(offset));
    return bytes;
}

// A base class only for the sake of order: bases are constructed before members, so Preload has
// run when Bus makes m_installation and m_scanner. A call in SetUp or in a constructor's body
// would come after both.
struct BusPreloaded {
    BusPreloaded() { OsTestScanner::Preload(); }
};

// Each test runs once per library name. BusPreloaded has to stay the first base, and the
// parameter's base has to precede the members, because m_scanner's initializer already asks
// GetParam.
class Bus : BusPreloaded, public testing::TestWithParam<std::string> {
protected:
    // Listens before a test opens anything, so that the first "gone" or interrupt can't be missed.
    // A test that asks a second client for its Changes must call Listen on that one itself.
    void SetUp() override { m_client->Listen(); }

    // Locked by the lock file alone, and with a true interrupt pipe.
    static void DescribeWithoutLockPipes(TransportClient& client)
    {
        // Wipes what Find described, so that no entry for a lock pipe is left beside the three set
        // below. In a USB endpoint address the top bit means towards the computer: 0x85 and 0x8a
        // are read, 0x0b is written.
        std::ranges::fill(client.open.aosusbopenpipe, OsUsbOpenPipe{});
        client.open.aosusbopenpipe[0] = {OS_USBPIPE_INTERRUPT, 0x85, OS_USBPIPEFLAGS_PAUSE};
        client.open.aosusbopenpipe[1] = {OS_USBPIPE_MGRIN, 0x8a};
        client.open.aosusbopenpipe[2] = {OS_USBPIPE_MGROUT, 0x0b};
    }
    // The order matters: Find fills in the open structure, then its pipes are replaced, and only
    // then is it opened. It returns void because ASSERT_EQ needs that; a failed one leaves this
    // function, not the calling test.
    void OpenWithInterruptPipe()
    {
        ASSERT_EQ(m_client->Find(), OS_STS_SUCCESS);
        DescribeWithoutLockPipes(*m_client);
        ASSERT_EQ(m_client->usb.OpenAndLock(&m_client->open, true), OS_STS_SUCCESS);
    }
    // The buffer is a member because the transport goes on using it after this call has returned.
    // The size may be at most that of m_armed, 16 bytes.
    EOSSTS Arm(unsigned long size)
    {
        return m_client->usb.Ioctl(OS_USBIOCTL_INTERRUPT, nullptr, 0, m_armed, size, nullptr, 0);
    }

    // A read that waits for the scanner when this returns.
    std::future<TransportClient::Result> WaitingRead(EOSUSBIOCTL operation, const std::string& endpoint)
    {
        // Counts the lines instead of asking whether there is one, as earlier reads of the same
        // endpoint have left theirs in the log. The blank after the name keeps a longer name that
        // begins alike from matching.
        const auto submitted = [&] {
            return std::ranges::count_if(m_installation.Log(), [&](const OsTestLogLine& line) {
                return OsUsbHas(line.text, "USBARG: ioctl:" + endpoint + " ");
            });
        };
        // Taken before the thread starts; otherwise the new read's line could already be in the
        // count, and the wait below would see no increase.
        const auto before = submitted();
        // The launch policy is needed: a deferred call would run only at get(), and its line would
        // never appear while this function waits for it. The scanner has nothing to send yet, so
        // the read stays pending.
        auto read = std::async(std::launch::async, [this, operation] { return m_client->Read(operation, 1 << 20); });
        EXPECT_TRUE(OsTestWaitUntil([&] { return submitted() > before; }));
        EXPECT_TRUE(m_client->Works());  // which takes longer than a submission
        return read;
    }

    // As on a bad cable: the device stays, and does from then on what the line says.
    void FailATransfer(const std::string& line = "")
    {
        // There must be a transfer under way that can fail, hence the waiting read. The optional
        // line goes out before "fail", so that the scanner already behaves that way when the
        // transport starts to recover.
        auto read = WaitingRead(OS_USBIOCTL_IMAGEFRONT, "imagefront");
        if (!line.empty())
            m_scanner.Do(line);
        m_scanner.Do("fail");
        EXPECT_EQ(read.get().status, OS_STS_OFFLINE);
    }

    // As the device that is open tells it.
    static std::string SerialNumber(TransportClient& client, size_t room = 255)
    {
        // A standard USB request: 0x80 reads from the device, 6 is GET_DESCRIPTOR, the next two
        // bytes ask for index 3 of type 3 (string), 0x09 0x04 is the language 0x0409, and 255 is
        // the greatest length wanted.
        unsigned char setup[] = {0x80, 6, 3, 3, 0x09, 0x04, 255, 0};
        std::string units(room, '\0');
        unsigned long count = 0;
        EXPECT_EQ(client.usb.Ioctl(OS_USBIOCTL_CONTROL, setup, sizeof setup, client.Bytes(units), room, &count, 0),
                  OS_STS_SUCCESS);
        std::string text;
        // A string descriptor starts with its length and type, and then has two bytes per
        // character, low byte first. With room for 8 bytes the loop takes offsets 2, 4 and 6,
        // which gives three characters.
        for (size_t at = 2; at < count; at += 2)
            text += units[at];
        return text;
    }

    // The order of the members is that of their needs: the scanner is made from the installation.
    // They are destroyed in reverse, so the client goes first, while m_armed, the scanner and the
    // installation still exist.
    const OsTestInstallation m_installation;
    OsTestScanner m_scanner{m_installation, {.usb = true, .openusb = GetParam() == "libopenusb"}};
    const TransportServices m_services;
    unsigned char m_armed[16] = {};
    std::unique_ptr<TransportClient> m_client = std::make_unique<TransportClient>();
};

TEST_P(Bus, MovesMessagesOfManyChunksAndKeepsToTheCallersBuffer)
{
    ASSERT_EQ(m_client->Open(), OS_STS_SUCCESS);
    EXPECT_TRUE(m_installation.IsLogged(GetParam() == "libusb" ? "libusb_open done: 0" : "openusb_open_device done: 0"));
    EXPECT_STREQ(m_client->usb.GetWire(nullptr), "USBSCAN/2.0");

    const std::string pattern = BusPattern(100000);
    m_scanner.Do("stream imagefront 100000");
    // The first read takes less than the scanner has sent. The remaining 60000 bytes must be kept
    // for the next one, which returns them although its buffer has room for far more.
    EXPECT_TRUE(m_client->Read(OS_USBIOCTL_IMAGEFRONT, 40000).data == pattern.substr(0, 40000));
    EXPECT_TRUE(m_client->Read(OS_USBIOCTL_IMAGEFRONT, 1 << 20).data == pattern.substr(40000));
    // The stream is used up by now, so this read can only run out of time. The one after it is
    // refused for its size, with a failure and not a timeout.
    EXPECT_EQ(m_client->Read(OS_USBIOCTL_IMAGEFRONT, 512, /*timeout=*/20).status, OS_STS_TIMEOUT);
    EXPECT_EQ(m_client->Read(OS_USBIOCTL_IMAGEFRONT, 8 << 20).status, OS_STS_FAIL);

    EXPECT_EQ(SerialNumber(*m_client), m_scanner.Serial());
    // Eight bytes of room hold the two-byte head and three characters; the transport must stop
    // there, though the request itself asks for 255.
    EXPECT_EQ(SerialNumber(*m_client, /*room=*/8), m_scanner.Serial().substr(0, 3));
    EXPECT_EQ(m_client->Do(OS_USBIOCTL_CONTROL), OS_STS_FAIL);
    EXPECT_EQ(m_client->Do(OS_USBIOCTL_RESETALL), OS_STS_SUCCESS);
    EXPECT_TRUE(m_client->Works());
    // Neither the refused calls nor the reset may be told to the caller as a departure of the
    // scanner.
    EXPECT_THAT(m_client->Changes(), ElementsAre());
}

// As Linux makes the device file of a scanner that it doesn't know.
TEST(BusRights, TheLogSaysWhoMayOpenTheScanner)
{
    // This test has no fixture, so the preload is made by hand, and as there it must come before
    // the installation and the scanner.
    const BusPreloaded preloaded;
    const OsTestInstallation installation;
    OsTestScanner scanner(installation, {.usb = true});
    const TransportServices services;
    // Opens the simulated device tree to everybody and then closes just the device files to all
    // but their owner, so that the open below fails at the device file and not at a directory
    // above it.
    OsTestCommand close({"sh", "-c", "chmod -R a+rwX $UMOCKDEV_DIR && chmod 600 $UMOCKDEV_DIR/dev/bus/usb/*/*"});
    ASSERT_EQ(close.Wait(), 0) << close.Output();
    TransportClient client;
    ASSERT_EQ(client.Find(), OS_STS_SUCCESS);
    // Changes the identity for file access of this thread only, and with it root's power to pass
    // over file modes. It comes after Find, which still needs to succeed, and is taken back before
    // the log is read and everything is cleaned up.
    setfsuid(65534);
    EXPECT_NE(client.usb.OpenAndLock(&client.open, true), OS_STS_SUCCESS);
    setfsuid(0);
    EXPECT_TRUE(installation.IsLogged("usermod -aG scanner"));
}

TEST_P(Bus, ASlowScannerGetsEveryByteOnce)
{
    ASSERT_EQ(m_client->Open(), OS_STS_SUCCESS);
    const std::string pattern = BusPattern(2 << 20);
    // Shorter than the stall of 700 below, so the write meets its timeout in the middle of the
    // message and must carry on from there.
    m_client->usb.SetTimeout(OS_USBPIPE_MGROUT, 500);
    auto write = std::async(std::launch::async, [&] { return m_client->Write(OS_USBIOCTL_MGROUT, pattern); });
    // The scanner sends back what it gets on mgrout. Once some of it has arrived, the write is
    // surely under way, and the stall hits a running transfer instead of one that hasn't begun.
    std::string mirrored = m_client->Read(OS_USBIOCTL_MGRIN, 16384).data;
    m_scanner.Do("stall mgrout 700");
    ASSERT_EQ(write.get(), OS_STS_SUCCESS);
    // Asks for what is still missing, as the first read may have brought fewer than 16384 bytes. A
    // chunk sent twice or left out makes the comparison fail.
    mirrored += m_client->Read(OS_USBIOCTL_MGRIN, pattern.size() - mirrored.size()).data;
    EXPECT_TRUE(mirrored == pattern);

    // Now the stall is far longer than the timeout and nothing at all gets through, so here the
    // write has to give up.
    m_client->usb.SetTimeout(OS_USBPIPE_MGROUT, 20);
    m_scanner.Do("stall mgrout 60000");
    EXPECT_EQ(m_client->Write(OS_USBIOCTL_MGROUT, "never taken"), OS_STS_TIMEOUT);
}

TEST_P(Bus, ACancelEndsTheReadThatRunsAndNoOther)
{
    ASSERT_EQ(m_client->Open(), OS_STS_SUCCESS);
    // Both reads are waiting when the cancel comes, so a cancel that went to all pipes would also
    // end the rear one.
    auto front = WaitingRead(OS_USBIOCTL_IMAGEFRONT, "imagefront");
    auto rear = WaitingRead(OS_USBIOCTL_IMAGEREAR, "imagerear");
    EXPECT_EQ(m_client->Do(OS_USBIOCTL_CANCELIOIMAGEFRONT), OS_STS_SUCCESS);
    EXPECT_EQ(front.get().status, OS_STS_CANCEL);

    // The rear read is still alive and gets its 5 bytes. The 7 for the front must reach a new
    // read: none may vanish into the cancelled one.
    m_scanner.Do("stream imagerear 5");
    m_scanner.Do("stream imagefront 7");
    EXPECT_EQ(rear.get().data, BusPattern(5));
    EXPECT_EQ(m_client->Read(OS_USBIOCTL_IMAGEFRONT, 512).data, BusPattern(7));
}

TEST_P(Bus, FollowsItsOwnScannerThroughRepluggings)
{
    ASSERT_EQ(m_client->Open(), OS_STS_SUCCESS);
    // The twin is there before the own scanner leaves, so the transport has another device to fall
    // for during the whole absence.
    m_scanner.Do("twin 10000002");
    auto read = WaitingRead(OS_USBIOCTL_IMAGEFRONT, "imagefront");
    m_scanner.Do("unplug");
    EXPECT_EQ(read.get().status, OS_STS_OFFLINE);
    EXPECT_THAT(m_client->Changes(1), ElementsAre("gone"));
    EXPECT_EQ(m_client->usb.IsLocked(), 0);
    EXPECT_EQ(m_client->Write(OS_USBIOCTL_MGROUT, "hello"), OS_STS_OFFLINE);

    // Neither a twin nor a return that can't be locked is told, or spoils the next one.
    m_scanner.Do("twin 10000003");
    m_scanner.Do("lock notowner 1000");
    m_scanner.Do("plug");
    // Waits until the refusal has really happened; an earlier unplug would end the return before
    // the lock was tried.
    ASSERT_TRUE(OsTestWaitUntil([&] { return m_installation.IsLogged("unable to acquire device lock...<16>"); }));
    m_scanner.Do("unplug");
    m_scanner.Do("lock notowner 0");
    m_scanner.Do("plug");
    // Two plugs but one "back": the return whose lock was refused must not have been told.
    ASSERT_THAT(m_client->Changes(2), ElementsAre("gone", "back"));

    // Quicker than the transport can follow.
    m_scanner.Do("unplug");
    m_scanner.Do("plug");
    ASSERT_THAT(m_client->Changes(4), ElementsAre("gone", "back", "gone", "back"));
    // After a return the device is open but not locked, so it is locked before use. The serial
    // number then shows that it isn't one of the twins.
    ASSERT_EQ(m_client->usb.Lock(0), OS_STS_SUCCESS);
    EXPECT_TRUE(m_client->Works());
    EXPECT_EQ(SerialNumber(*m_client), m_scanner.Serial());
}

TEST_P(Bus, AReturnWaitsForWhoeverClaimedTheScannerFirst)
{
    ASSERT_EQ(m_client->Open(), OS_STS_SUCCESS);
    // Gives the interface free, since the second client in this process couldn't open the scanner
    // otherwise.
    m_client->usb.Unlock();
    TransportClient other;
    other.Listen();
    ASSERT_EQ(other.Open(), OS_STS_SUCCESS);
    // Whoever is first keeps the interface until the other has been refused.
    for (TransportClient* const client : {m_client.get(), &other})
        client->usb.SetDisconnectWontUnlock(true);
    m_scanner.Do("unplug");
    m_scanner.Do("plug");
    ASSERT_TRUE(OsTestWaitUntil([&] { return m_installation.IsLogged("usb_claim_interface failed"); }));
    // Three changes are two times "gone" and one "back". The client with two entries is the one
    // that came back first; its unlock lets the other follow.
    ASSERT_TRUE(OsTestWaitUntil([&] { return m_client->Changes().size() + other.Changes().size() == 3; }));
    (other.Changes().size() == 2 ? other : *m_client).usb.Unlock();
    EXPECT_THAT(m_client->Changes(2), ElementsAre("gone", "back"));
    EXPECT_THAT(other.Changes(2), ElementsAre("gone", "back"));
}

TEST_P(Bus, AReturnWaitsForAnotherProgramHoweverLongItScans)
{
    // Without lock pipes the lock file is what keeps others out, so holding that file is enough to
    // play another program.
    OpenWithInterruptPipe();
    m_scanner.Do("unplug");
    ASSERT_THAT(m_client->Changes(1), ElementsAre("gone"));
    COsFile other;
    // The other program is played within the same process. Locks owned by a process don't exclude
    // that process itself; those owned by the open file do.
    other.SetLocksOwnedByFile(true);
    const auto files = OsUsbListing(OsCfgSetting(OS_CFGTAG_DEVICEDIRECTORYLEGACY) + std::string("/*.lock"));
    other.Open(files.at(0).szPath, OS_FILEOPEN_EXISTING, OS_FILEACCESS_READWRITE, OS_FILESHARE_READWRITE);
    ASSERT_EQ(other.Lock(0, 1, 0, "other"), OS_STS_SUCCESS);
    m_scanner.Do("plug");
    ASSERT_TRUE(OsTestWaitUntil([&] { return m_installation.IsLogged("<devicelock.return>"); }));
    // While the return waits for the file, a caller's question must still be answered at once and
    // not wait along with it.
    EXPECT_LT(TransportMs([&] { EXPECT_EQ(m_client->usb.IsLocked(), 0); }), 1000);
    other.Unlock(0, 1);
    EXPECT_THAT(m_client->Changes(2), ElementsAre("gone", "back"));
}

TEST_P(Bus, AReturnOutlastsAnotherComputerAndHoldsUpNobody)
{
    ASSERT_EQ(m_client->Open(), OS_STS_SUCCESS);
    // Runs on over both rounds, as Changes keeps the whole history: the first round ends with
    // "gone" at 1 and "back" at 2, the second with 3 and 4.
    size_t told = 0;
    for (const std::string refusal : {"notowner", "busy"}) {
        const auto refusals = [&] {
            return std::ranges::count_if(m_installation.Log(), [&](const OsTestLogLine& line) {
                return OsUsbHas(line.text, "scanner reports " + refusal + "...(ref");
            });
        };
        m_scanner.Do("unplug");
        ASSERT_EQ(m_client->Changes(++told).back(), "gone");
        m_scanner.Do("lock " + refusal + " 1000");
        m_scanner.Do("plug");
        // More than one refusal shows that the transport asks again and didn't give up after the
        // first. The 1000 refusals ordered above keep it from getting through meanwhile.
        ASSERT_TRUE(OsTestWaitUntil([&] { return refusals() > 1; }));
        EXPECT_LT(TransportMs([&] { EXPECT_EQ(m_client->usb.IsLocked(), 0); }), 20000);
        m_scanner.Do("lock " + refusal + " 0");
        ASSERT_EQ(m_client->Changes(++told).back(), "back");
    }
}

// No news of its return will come.
TEST_P(Bus, AfterAFailedTransferTheScannerIsThereForAllAgain)
{
    ASSERT_EQ(m_client->Open(), OS_STS_SUCCESS);
    FailATransfer();
    EXPECT_THAT(m_client->Changes(2), ElementsAre("gone", "back"));
    EXPECT_EQ(m_client->usb.IsLocked(), 0);
    // The first client still has the scanner open, but holds no lock after the return, so another
    // can take it. This one is gone again at the end of the statement, before Works needs the
    // scanner.
    EXPECT_EQ(TransportClient().Open(), OS_STS_SUCCESS);
    EXPECT_TRUE(m_client->Works());
}

// Its firmware hangs: it takes each task, and doesn't answer.
TEST_P(Bus, AScannerThatHangsHoldsUpNobodyForLong)
{
    ASSERT_EQ(m_client->Open(), OS_STS_SUCCESS);
    FailATransfer("stall lockin 600000");
    // From here on the return is in progress and meets the silent lock pipe, so the time measured
    // next includes any waiting for it.
    ASSERT_TRUE(OsTestWaitUntil([&] { return m_installation.IsLogged("Device has been added"); }));
    EXPECT_LT(TransportMs([&] { EXPECT_EQ(m_client->usb.IsLocked(), 0); }), 20000);
    m_scanner.Do("stall lockin 0");
    EXPECT_THAT(m_client->Changes(2), ElementsAre("gone", "back"));
}

TEST_P(Bus, AReplyThatComesTooLateIsNotTheNextAnswer)
{
    ASSERT_EQ(m_client->Open(), OS_STS_SUCCESS);
    m_client->usb.Unlock();
    // The timeout of 100 against a stall of 2000 makes both attempts give up, and leaves their two
    // replies to arrive later.
    m_client->usb.SetTimeout(OS_USBPIPE_LOCKIN, 100);
    m_scanner.Do("stall lockin 2000");
    for (int attempt = 0; attempt < 2; ++attempt)
        EXPECT_EQ(m_client->usb.Lock(0), OS_STS_TIMEOUT);
    m_client->usb.SetTimeout(OS_USBPIPE_LOCKIN, kTestPatienceMs);
    // The next request is to be refused, once. If a late "success" were taken for its answer, the
    // first Lock below would succeed instead of reporting NOTOWNER; the second one then succeeds
    // truly.
    m_scanner.Do("lock notowner 1");
    EXPECT_EQ(m_client->usb.Lock(0), OS_STS_NOTOWNER);
    EXPECT_EQ(m_client->usb.Lock(0), OS_STS_SUCCESS);
    EXPECT_TRUE(m_client->Works());
}

// Each of its answers comes when the question has been given up.
TEST_P(Bus, ASlowScannerComesBackAllTheSame)
{
    ASSERT_EQ(m_client->Open(), OS_STS_SUCCESS);
    FailATransfer("think 14000");
    EXPECT_THAT(m_client->Changes(2), ElementsAre("gone", "back"));
    m_scanner.Do("think 0");
    EXPECT_EQ(m_client->usb.IsLocked(), 0);  // the unlock that ends the return drops unread replies
    EXPECT_TRUE(m_client->Works());
}

// As after a program that was killed while it waited.
TEST_P(Bus, AnAnswerToAnotherProgramMisleadsOnlyOnce)
{
    TransportClient other;
    for (TransportClient* const client : {m_client.get(), &other}) {
        ASSERT_EQ(client->Open(), OS_STS_SUCCESS);
        // Each client unlocks before the next one opens, as within one process the claimed
        // interface would shut the other out.
        client->usb.Unlock();
    }
    m_client->usb.SetTimeout(OS_USBPIPE_LOCKIN, 100);
    m_scanner.Do("think 1000");
    // Gives up long before the answer, which takes 1000, so that the answer is still to come when
    // the other client asks.
    EXPECT_EQ(m_client->usb.Lock(0), OS_STS_TIMEOUT);
    EXPECT_EQ(other.usb.Lock(0), OS_STS_SUCCESS);
    other.usb.Unlock();
    m_scanner.Do("think 0");
    m_scanner.Do("lock notowner 1");
    // The ordered refusal must be what this client reads now; an answer left from before would
    // show as success.
    EXPECT_EQ(other.usb.Lock(0), OS_STS_NOTOWNER);
}

// One that leaves while it is being opened doesn't tell its serial number any more.
TEST_P(Bus, AScannerThatLeavesWhileItIsOpenedIsNotTakenForAnother)
{
    ASSERT_EQ(m_client->Open(), OS_STS_SUCCESS);
    m_scanner.Do("unplug");
    ASSERT_THAT(m_client->Changes(1), ElementsAre("gone"));
    // Keeps the returns in the loop from being completed, so that no "back" is told until the last
    // plug.
    m_scanner.Do("lock busy 1000");
    const std::string opened = GetParam() == "libusb" ? "libusb_open done: 0" : "openusb_open_device done: 0";
    const auto opens = [&] {
        return std::ranges::count_if(m_installation.Log(),
                                     [&](const OsTestLogLine& line) { return OsUsbHas(line.text, opened); });
    };
    for (int round = 0; round < 8; ++round) {
        const auto before = opens();
        m_scanner.Do("plug");
        ASSERT_TRUE(OsTestWaitUntil([&] { return opens() > before; }));
        // Leaves at a different moment of the opening in each round, from 0 to 3.5 milliseconds
        // after the library's open was logged.
        usleep(round * 500);
        m_scanner.Do("unplug");
    }
    m_scanner.Do("lock busy 0");
    m_scanner.Do("twin 10000002");
    m_scanner.Do("plug");
    // The eight short visits must have left no trace: one "gone" from the start and one "back" at
    // the end. The twin, plugged in first, must not have been taken for the scanner.
    ASSERT_THAT(m_client->Changes(2), ElementsAre("gone", "back"));
    EXPECT_EQ(m_client->usb.Lock(1000), OS_STS_SUCCESS);
    EXPECT_EQ(SerialNumber(*m_client), m_scanner.Serial());
}

TEST_P(Bus, OpensTheDeviceOfTheEntry)
{
    m_scanner.Do("twin 10000002");
    // A set, as the order in which the two are found doesn't matter. Had the same device been
    // opened twice, it would hold just one serial number.
    std::set<std::string> opened;
    for (const bool second : {false, true}) {
        ASSERT_EQ(m_client->Find(), OS_STS_SUCCESS);
        if (second) {
            ASSERT_EQ(m_client->usb.FindNextConnected(&m_client->open.osusbfind, "models"), OS_STS_SUCCESS);
            // The open goes by this handle, so it must be moved to the entry that was just found,
            // or the first device would be opened again.
            m_client->open.pvHandle = m_client->open.osusbfind.pvOsUsbInfo;
        }
        DescribeWithoutLockPipes(*m_client);
        ASSERT_EQ(m_client->usb.OpenAndLock(&m_client->open, true), OS_STS_SUCCESS);
        opened.insert(SerialNumber(*m_client));
        m_client->usb.Close(/*disconnectonly=*/false, __FILE__, __LINE__);
    }
    EXPECT_THAT(opened, ElementsAre("10000001", "10000002"));
}

TEST_P(Bus, InterruptsArriveCutToTheArmedLengthAlsoAfterAReplugging)
{
    OpenWithInterruptPipe();
    // An empty buffer is refused, and so is a second arming while the first still holds. One
    // arming serves for many interrupts.
    EXPECT_EQ(Arm(0), OS_STS_FAIL);
    ASSERT_EQ(Arm(4), OS_STS_SUCCESS);
    EXPECT_EQ(Arm(4), OS_STS_FAIL);
    m_scanner.Do("send interrupt " + OsTestScanner::Hex("abc"));
    m_scanner.Do("send interrupt " + OsTestScanner::Hex("12345678"));
    // With 4 bytes armed, "abc" arrives whole and "12345678" as "1234". The rest is dropped, and
    // doesn't turn up before "back" later on.
    EXPECT_THAT(m_client->Interrupts(2), ElementsAre("abc", "1234"));

    m_scanner.Do("unplug");
    m_scanner.Do("plug");
    ASSERT_THAT(m_client->Changes(2), ElementsAre("gone", "back"));
    // There is no new Arm after the return: the old arming must still hold, with the same length
    // of 4.
    m_client->usb.DeviceIsReady();
    m_scanner.Do("send interrupt " + OsTestScanner::Hex("back"));
    EXPECT_THAT(m_client->Interrupts(3), ElementsAre("abc", "1234", "back"));

    EXPECT_EQ(m_client->Do(OS_USBIOCTL_CANCELIOINTERRUPT), OS_STS_SUCCESS);
    // Only four bytes were armed, so the fifth must be untouched even after the message of eight.
    EXPECT_EQ(m_armed[4], 0);
    ASSERT_EQ(Arm(sizeof m_armed), OS_STS_SUCCESS);
    m_scanner.Do("send interrupt " + OsTestScanner::Hex("and again"));
    // With 16 bytes armed nothing is cut, but the nine bytes come in two interrupts, eight and
    // one.
    EXPECT_THAT(m_client->Interrupts(5), ElementsAre("abc", "1234", "back", "and agai", "n"));

    // A cancel also reaches the thread while it waits for the scanner.
    m_scanner.Do("unplug");
    m_client->Changes(3);
    EXPECT_LT(TransportMs([&] { m_client->Do(OS_USBIOCTL_CANCELIOINTERRUPT); }), 4000);
}

// Whose first open fails, as the plug has no contact yet.
TEST_P(Bus, AKeptLockComesBackWithAScannerThatLeavesWhileItIsOpened)
{
    OpenWithInterruptPipe();
    ASSERT_EQ(Arm(4), OS_STS_SUCCESS);
    // Each attempt to open asks for the lock file and logs it, so these lines count the attempts,
    // also those that fail later.
    const auto opens = [&] {
        return std::ranges::count_if(m_installation.Log(), [](const OsTestLogLine& line) {
            return OsUsbHas(line.text, "device lock requested...<OpenAndDeviceLock>");
        });
    };
    const auto before = opens();
    m_scanner.Do("unplug");
    ASSERT_THAT(m_client->Changes(1), ElementsAre("gone"));
    m_scanner.Do("plug");
    ASSERT_TRUE(OsTestWaitUntil([&] { return opens() > before; }));
    m_scanner.Do("unplug");
    m_scanner.Do("plug");
    // Needs two attempts, the interrupted one and its successor. "back" alone could be the work of
    // the first, and the last change is looked at because that one may have been told too.
    ASSERT_TRUE(OsTestWaitUntil([&] { return opens() > before + 1 && m_client->Changes().back() == "back"; }));
    EXPECT_EQ(m_client->usb.IsLocked(), 1);
}

TEST_P(Bus, SignalsToItsThreadsChangeNothing)
{
    // An empty handler rather than SIG_IGN, since an ignored signal interrupts nothing. No flags
    // are set, so system calls aren't restarted on their own and may return early.
    const struct sigaction ignore = {{[](int) {}}};
    sigaction(SIGUSR1, &ignore, nullptr);
    // Without an open device the event thread sleeps in the library.
    ASSERT_EQ(m_client->Open(), OS_STS_SUCCESS);
    m_scanner.Do("unplug");
    m_scanner.Do("lock notowner 1000");  // it is looked for again after a second
    m_scanner.Do("plug");
    ASSERT_TRUE(OsTestWaitUntil([&] { return m_installation.IsLogged("unable to acquire device lock...<16>"); }));
    for (int round = 0; round < 50; ++round) {
        // Goes over all threads of the process, including the test's own, fifty times about a
        // millisecond apart, to hit them in their waits.
        for (const auto& task : std::filesystem::directory_iterator("/proc/self/task"))
            tgkill(getpid(), std::stoi(task.path().filename()), SIGUSR1);
        usleep(1000);
    }
    m_scanner.Do("unplug");
    m_scanner.Do("lock notowner 0");
    m_scanner.Do("plug");
    ASSERT_THAT(m_client->Changes(2), ElementsAre("gone", "back"));
    ASSERT_EQ(m_client->usb.Lock(0), OS_STS_SUCCESS);  // the unlock that ends the return drops unread replies
    EXPECT_TRUE(m_client->Works());
}

TEST_P(Bus, ACloseEndsTransfersAndLeavesNothing)
{
    // Opened and closed once before counting, or the threads and descriptors that stay for the
    // life of the process would look like leftovers.
    ASSERT_EQ(TransportClient().Open(), OS_STS_SUCCESS);  // what a process starts once
    const auto threads = TransportCount("/proc/self/task");
    const auto descriptors = TransportCount("/proc/self/fd");

    ASSERT_EQ(m_client->Open(), OS_STS_SUCCESS);
    auto read = WaitingRead(OS_USBIOCTL_IMAGEFRONT, "imagefront");
    EXPECT_LT(TransportMs([&] { m_client->usb.Close(/*disconnectonly=*/false, __FILE__, __LINE__); }), 1000);
    // A read in another thread must be ended by the close, with a result of its own, and not be
    // left waiting.
    EXPECT_EQ(read.get().status, OS_STS_CANCEL);
    EXPECT_EQ(TransportClient().Open(), OS_STS_SUCCESS);

    // The same object once more, without a new Init.
    ASSERT_EQ(m_client->usb.FindFirstConnected(&m_client->open.osusbfind, "models"), OS_STS_SUCCESS);
    m_client->open.pvHandle = m_client->open.osusbfind.pvOsUsbInfo;
    DescribeWithoutLockPipes(*m_client);
    ASSERT_EQ(m_client->usb.OpenAndLock(&m_client->open, true), OS_STS_SUCCESS);
    ASSERT_EQ(Arm(8), OS_STS_SUCCESS);
    m_scanner.Do("send interrupt " + OsTestScanner::Hex("open"));
    EXPECT_THAT(m_client->Interrupts(1), ElementsAre("open"));
    // Destroyed without a Close and with the interrupt still armed: the destructor has to end that
    // as well.
    EXPECT_LT(TransportMs([&] { m_client.reset(); }), 1000);
    EXPECT_LT(TransportMs([] { EXPECT_EQ(TransportClient().Find(), OS_STS_SUCCESS); }), 5000);

    // A finished thread may stay listed for a moment, so this is waited for. Descriptors are
    // compared at once and must match exactly.
    EXPECT_TRUE(OsTestWaitUntil([&] { return TransportCount("/proc/self/task") <= threads; }));
    EXPECT_EQ(TransportCount("/proc/self/fd"), descriptors);
    EXPECT_EQ(COsUsb::IsBusy(nullptr), 0);
}

TEST_P(Bus, AFailedOpenOrTheLastUnlockLeavesTheScannerToOthers)
{
    // Each line prepares one bad answer to the lock request, with the status that Open must give.
    // The third does hold "success", but behind 2048 blanks; the last one names another device
    // than the one opened.
    const std::pair<std::string, EOSSTS> refusals[] = {
        {"lock notowner 1", OS_STS_NOTOWNER},
        {"send lockin " + OsTestScanner::Hex("garbage"), OS_STS_BUSY},
        {"send lockin " + OsTestScanner::Hex(std::string(2048, ' ') + "<status>success</status>"), OS_STS_BUSY},
        {"send lockin " + OsTestScanner::Hex("<status>success</status><vid>0x1234</vid><pid>0x1000</pid>"), OS_STS_OFFLINE},
    };
    for (const auto& [line, status] : refusals) {
        SCOPED_TRACE(line.substr(0, 40));
        m_scanner.Do(line);
        EXPECT_EQ(m_client->Open(), status);
        EXPECT_EQ(m_client->usb.IsLocked(), 0);
        // A failed open may leave neither the lock file nor the interface taken, which a second
        // client's success proves.
        EXPECT_EQ(TransportClient().Open(), OS_STS_SUCCESS);
    }

    // Within one process only the claim of the interface excludes.
    ASSERT_EQ(m_client->usb.OpenAndLock(&m_client->open, true), OS_STS_SUCCESS);
    // Locks nest: these five come on top of the one from OpenAndLock, so the scanner is free only
    // after the loop below has undone them all.
    for (int nested = 0; nested < 5; ++nested)
        EXPECT_EQ(m_client->usb.Lock(0), OS_STS_SUCCESS);
    TransportClient other;
    EXPECT_EQ(other.Open(), OS_STS_BUSY);
    EXPECT_TRUE(m_client->Works());
    while (m_client->usb.IsLocked())
        m_client->usb.Unlock();
    ASSERT_EQ(other.Open(), OS_STS_SUCCESS);
    EXPECT_EQ(m_client->usb.Lock(0), OS_STS_BUSY);
    EXPECT_TRUE(other.Works());
    auto waiting = std::async(std::launch::async, [&] { return m_client->usb.Lock(10000); });
    // Gives the other thread time to begin waiting before the unlock. The lock may wait up to
    // 10000, so it must succeed once the scanner is free.
    waiting.wait_for(std::chrono::milliseconds(50));
    other.usb.Unlock();
    EXPECT_EQ(waiting.get(), OS_STS_SUCCESS);
    EXPECT_THAT(m_client->Changes(), ElementsAre());
}

TEST_P(Bus, WorksAfterEachKindOfReset)
{
    for (const auto& [policy, reclaim] : {std::pair{"10", "0"}, {"12", "0"}, {"13", "1"}}) {
        // Set before the client is made, so that its Init and open already see the values.
        setenv("ZOR_FORCEUSBRESET", policy, 1);
        setenv("ZOR_OPENUSBRESET", reclaim, 1);
        TransportClient client;
        ASSERT_EQ(client.Open(), OS_STS_SUCCESS) << policy;
        EXPECT_TRUE(client.Works()) << policy;
        // Only the last pair, with reclaim "1", may leave the mark in the file; after the others
        // it must be empty.
        EXPECT_EQ(OsTestInstallation::Read(OsCfgSetting(OS_CFGTAG_DEVICEDIRECTORYLEGACY) + std::string("/usbresetskip")),
                  *reclaim == '1' ? "skip" : "");
    }
    const char* const reset = GetParam() == "libusb" ? "libusb_reset_device done: 0" : "openusb_reset done: 0";
    // Looked for after all three rounds, as no single policy is expected to log every one of these
    // lines.
    for (const char* const line : {"IOCTL_RESET_PIPE is disabled", reset, "Reset (ClearHalt)...8", "ClaimInterface...0 0"})
        EXPECT_TRUE(m_installation.IsLogged(line)) << line;
}

// The parameter is also the suffix of the test's name, as in
// On/Bus.OpensTheDeviceOfTheEntry/libusb, so it may hold only letters, digits and underscores. The
// tests compare it with these very strings.
INSTANTIATE_TEST_SUITE_P(On, Bus, testing::Values("libusb", "libopenusb"), [](const auto& test) { return test.param; });

}  // namespace
