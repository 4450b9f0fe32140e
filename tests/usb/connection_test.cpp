// A network scanner that leaves, comes back, or moves to another wire.

#include <arpa/inet.h>
#include <sys/socket.h>

#include <future>

#include "tests/usb/transport.h"

namespace {

using testing::ElementsAre;

// Runs a transport client against a test scanner that can be unplugged, killed, moved or made to
// refuse locks, while the device list is rewritten underneath. Open comes first in a test, as it
// creates the scanner, the services and the client that the other helpers use. Then a test
// disturbs the scanner or the list, often during a pending read or lock, and compares the changes
// the client was told of, its lock count and its wire. Several tests wait for a log line before
// the next step, so that they hit a certain moment of the transport's work.
class Connection : public testing::Test {
protected:
    // A failed assertion in here leaves this function but not the test that called it.
    void Open(const OsTestScanner::Options& options, bool listen = true, const std::string& wire = "ETHER")
    {
        m_scanner.emplace(m_installation, options);
        // Taken off the bus before the services start, so that the client begins on the network
        // and a later "plug usb" is news.
        if (options.usb && wire == "ETHER")
            m_scanner->Do("unplug usb");
        m_services.emplace();
        m_client.emplace();
        // Before the open, so that the callback is in place when the connection is made.
        if (listen)
            m_client->Listen();
        ASSERT_EQ(m_client->Open(), OS_STS_SUCCESS);
        ASSERT_EQ(m_client->usb.GetWire(nullptr), wire);
    }
    // Written in place, as the service does.
    void WriteList(const std::string& text) { COsFile::WriteFile(m_scanner->ListFile().c_str(), text.c_str()); }
    std::string List() const { return OsTestInstallation::Read(m_scanner->ListFile()); }
    static std::string Replace(std::string text, const std::string& old, const std::string& by)
    {
        // Goes on behind the inserted text, so a replacement that contains the old text isn't
        // replaced again. The old text must not be empty: it would be found at every position and
        // the loop would not end.
        for (size_t at = 0; (at = text.find(old, at)) != text.npos; at += by.size())
            text.replace(at, old.size(), by);
        return text;
    }

    static EOSSTS LockAsAnotherProgram(COsFile& other)
    {
        // Locks owned by the process would not conflict with those of the transport, which runs in
        // this same process. Owned by the file, they act like those of another program.
        other.SetLocksOwnedByFile(true);
        const std::string path = OsCfgSetting(OS_CFGTAG_DEVICEDIRECTORYLEGACY) + std::string("/usbfeed100010000001.lock");
        // Opens an existing file and creates none, so the transport must have made its lock file
        // before.
        other.Open(path.c_str(), OS_FILEOPEN_EXISTING, OS_FILEACCESS_READWRITE, OS_FILESHARE_READWRITE);
        return other.Lock(0, 1, 0, "other");
    }
    static bool IsFreeForOthers()
    {
        // Goes out of scope on return, so that the lock taken for the probe doesn't stay behind.
        COsFile other;
        return LockAsAnotherProgram(other) == OS_STS_SUCCESS;
    }

    // Changes the second number of the address to 2 and keeps the rest. That number must have a
    // single digit, since five characters are cut off.
    std::string OtherAddress() const { return "127.2" + m_scanner->Address().substr(5); }
    // The same scanner at another address and on another wire, of which the list doesn't tell yet.
    OsTestScanner& Elsewhere()
    {
        const OsTestScanner::Options options = {.net = true, .service = true, .address = OtherAddress()};
        return m_elsewhere.emplace(m_installation, options);
    }
    // With another scanner in front of it.
    std::string MovedList() const
    {
        // Needs Elsewhere first, for the new address. The old entry stays in its place but gets
        // the serial number 10000002, and the moved one follows it. Whoever went by the address or
        // took the first entry would end up with the wrong scanner.
        const std::string list = List();
        const std::string device = list.substr(list.find("<device>"), list.find("</devicelist>") - list.find("<device>"));
        const std::string moved = Replace(Replace(device, m_scanner->Address(), m_elsewhere->Address()), "ether>", "wifi>");
        return Replace(list, device, Replace(device, m_scanner->Serial(), "10000002") + moved);
    }
    // The scanner moves, and refuses the first lock there.
    void MoveAndRefuse()
    {
        // A scanner that is locked isn't moved while it works, so the lock has to go first. The
        // refusal is arranged before the list is written, because the move may begin as soon as
        // the list changes.
        m_client->usb.Unlock();
        Elsewhere().Do("lock notowner 1");
        WriteList(MovedList());
        ASSERT_TRUE(OsTestWaitUntil([&] { return m_installation.IsLogged("DeviceLock failed...16"); }));
    }

    // The order matters at the end of a test: members are destroyed from the last to the first, so
    // the client goes before the services, and both before the scanners and the installation.
    OsTestInstallation m_installation;
    std::optional<OsTestScanner> m_scanner;
    std::optional<OsTestScanner> m_elsewhere;
    std::optional<TransportServices> m_services;
    std::optional<TransportClient> m_client;
};

// For scanners that have USB besides the network. The preload runs once, before the first test of
// this suite, and not for each test.
class ConnectionOfTwoWires : public Connection {
protected:
    static void SetUpTestSuite() { OsTestScanner::Preload(); }
};

TEST_F(Connection, TheOwnerHearsOnceThatItLeftAndOnceThatItIsBack)
{
    Open({.net = true});
    auto read = std::async([&] { return m_client->Read(OS_USBIOCTL_IMAGEFRONT, 100).status; });
    // Gives the read time to be under way, so that the unplugging interrupts it. The result
    // doesn't matter, as the read has nothing to receive yet.
    read.wait_for(std::chrono::milliseconds(50));
    m_scanner->Do("unplug");
    EXPECT_THAT(m_client->Changes(1), ElementsAre("gone"));
    EXPECT_NE(read.get(), OS_STS_SUCCESS);
    EXPECT_EQ(m_client->usb.IsLocked(), 0);

    m_scanner->Do("plug");
    // The news of its leaving may come late.
    EXPECT_THAT(m_client->Changes(2),
                testing::AnyOf(ElementsAre("gone", "back"), ElementsAre("gone", "back", "still there")));
    // The return reports the scanner but doesn't give back the lock that was lost with it.
    EXPECT_EQ(m_client->usb.IsLocked(), 0);
    EXPECT_TRUE(m_client->Works());
    // The same text again still counts as a change of the file. It is told as "still there", and
    // the owner's lock stays.
    WriteList(List());
    EXPECT_EQ(m_client->Changes(3).back(), "still there");
    EXPECT_EQ(m_client->usb.IsLocked(), 1);
}

TEST_F(Connection, AReturnWaitsForAnotherProgramThatHeardOfItFirst)
{
    Open({.net = true});
    m_scanner->Do("unplug");
    ASSERT_THAT(m_client->Changes(1), ElementsAre("gone"));
    COsFile other;
    // Taken while the scanner is away, so the transport finds the lock file occupied when it wants
    // to check the return.
    ASSERT_EQ(LockAsAnotherProgram(other), OS_STS_SUCCESS);
    m_scanner->Do("plug");
    // However long that one keeps it.
    ASSERT_TRUE(OsTestWaitUntil([&] { return m_installation.IsLogged("<devicelock.return>"); }));
    // The return is still waiting for the other program here, and a question about the lock must
    // not wait along with it.
    EXPECT_LT(TransportMs([&] { EXPECT_EQ(m_client->usb.IsLocked(), 0); }), 1000);
    other.Unlock(0, 1);
    EXPECT_THAT(m_client->Changes(2), ElementsAre("gone", "back"));
    EXPECT_EQ(m_client->usb.IsLocked(), 0);
    // After it has told the return, the transport holds no lock on the file, so the other program
    // gets it again.
    EXPECT_EQ(other.Lock(0, 1, 1000, "other"), OS_STS_SUCCESS);
}

TEST_F(Connection, APowerCutThatNoListTellsIsNoticedAndOutlived)
{
    Open({.net = true});
    auto read = std::async([&] { return m_client->Read(OS_USBIOCTL_IMAGEFRONT, 100).status; });
    // Unlike an unplugging, this leaves the list as it is, so the loss has to be noticed on the
    // connection itself.
    m_scanner->Kill();
    EXPECT_THAT(read.get(), testing::AnyOf(OS_STS_PROCESSEXITED, OS_STS_OFFLINE));
    EXPECT_LT(TransportMs([&] { m_client->usb.Unlock(); }), 1000);
    EXPECT_EQ(m_client->usb.IsLocked(), 0);
    m_scanner->Start();
    // Nobody announces the restart, and the owner's next use connects again by itself.
    EXPECT_TRUE(m_client->Works());
}

TEST_F(Connection, AChangeOfTheListLeavesAnOwnerWithoutCallbackHisLock)
{
    Open({.net = true}, /*listen=*/false);
    // Alters a name in the entry but not the address. The device information shows the new name
    // once the list has been read, so waiting for it makes sure that the lock is checked after the
    // change and not before.
    WriteList(Replace(List(), ".local", ".other"));
    ASSERT_TRUE(OsTestWaitUntil([&] { return OsUsbHas(m_client->Read(OS_USBIOCTL_DEVICEINFO, 8192).data, ".other"); }));
    EXPECT_EQ(m_client->usb.IsLocked(), 1);
}

TEST_F(Connection, ACallbackThatRefusesTheScannerLeavesItDisconnectedAndFree)
{
    Open({.net = true});
    // Drops the connection but keeps the transport open, so that the next use has to connect and
    // ask the callback.
    m_client->usb.Close(/*disconnectonly=*/true, __FILE__, __LINE__);
    m_client->usb.Unlock();
    // It may use the transport, also for a transfer that fails.
    const auto refuse = [](void* record) {
        // Reaches the client through the record, because a lambda that captures can't become a
        // plain function pointer.
        auto& client = *static_cast<TransportClient*>(static_cast<OsUsbCallback*>(record)->pvArg);
        EXPECT_TRUE(client.Works());
        // Nothing is sent to this read, so it fails after 10 ms, and its status is what refuses
        // the scanner.
        return client.Read(OS_USBIOCTL_BULKIN, 1, /*timeout=*/10).status;
    };
    m_client->usb.RegisterCallback(OS_USBPIPE_UNDEFINED, OS_USBCALLBACK_CONNECTIONCHANGED, refuse, &*m_client);
    EXPECT_EQ(m_client->Write(OS_USBIOCTL_MGROUT, "x"), OS_STS_OFFLINE);
    EXPECT_EQ(m_client->usb.IsLocked(), 0);
    // Registers the ordinary callback in place of the refusing one, after which the same transport
    // works again.
    m_client->Listen();
    EXPECT_TRUE(m_client->Works());
}

TEST_F(Connection, WhatWorksIsLeftAloneUntilTheLastUnlock)
{
    Open({.net = true});
    // The open left one lock, so there are two now and the scanner is in use until the second
    // unlock.
    ASSERT_EQ(m_client->usb.Lock(0), OS_STS_SUCCESS);
    const std::string list = List();
    // Neither a damaged list nor another name for the same place is news.
    size_t told = 0;
    // An empty list, half a list, and one that calls the wire wifi at an unchanged address. Each
    // adds one "still there", so the count goes 1, 2, 3.
    for (const std::string& text : {std::string(), list.substr(0, list.size() / 2), Replace(list, "ether>", "wifi>")}) {
        WriteList(text);
        ASSERT_EQ(m_client->Changes(++told).size(), told);
    }
    EXPECT_STREQ(m_client->usb.GetWire(nullptr), "WIFI");

    Elsewhere();
    // Both would end the connection if it were free. In use, they are merely logged and the
    // scanner works on.
    const std::pair<std::string, const char*> news[] = {
        {Replace(list, m_scanner->Address(), m_elsewhere->Address()), "has moved, but is in use"},
        {Replace(list, m_scanner->Serial(), "10000002"), "has left the list, but is in use"}};
    for (const auto& [text, line] : news) {
        WriteList(text);
        // The name from the structured binding is copied into a variable of the lambda's own,
        // since not every compiler lets it be captured directly.
        EXPECT_TRUE(OsTestWaitUntil([&, wanted = line] { return m_installation.IsLogged(wanted); }));
        EXPECT_TRUE(m_client->Works());
    }
    // From two locks to one: still in use, so the postponed news stays untold.
    m_client->usb.Unlock();
    EXPECT_TRUE(m_client->Works());
    EXPECT_THAT(m_client->Changes(), ElementsAre("still there", "still there", "still there"));
    // Now the last list applies. It has another serial number at the old address, so the scanner
    // is gone.
    m_client->usb.Unlock();
    EXPECT_THAT(m_client->Changes(4), ElementsAre("still there", "still there", "still there", "gone"));
}

TEST_F(Connection, ALostScannerIsFoundAgainWithoutTheList)
{
    Open({.net = true});
    auto read = std::async([&] { return m_client->Read(OS_USBIOCTL_IMAGEFRONT, 100).status; });
    read.wait_for(std::chrono::milliseconds(50));
    const std::string address = m_scanner->Address();
    m_scanner->Kill();
    EXPECT_EQ(read.get(), OS_STS_OFFLINE);
    EXPECT_THAT(m_client->Changes(1), ElementsAre("gone"));
    // A new scanner at the old address. The test leaves the list alone, so the transport has to
    // find it by trying the address it knows.
    m_elsewhere.emplace(m_installation, OsTestScanner::Options{.net = true, .service = true, .address = address});
    EXPECT_THAT(m_client->Changes(2), ElementsAre("gone", "back"));
    EXPECT_EQ(m_client->usb.IsLocked(), 0);
    EXPECT_TRUE(m_client->Works());
}

// As a booting device may.
TEST_F(Connection, AScannerThatAnnouncesItselfBeforeItAnswersIsBack)
{
    Open({.net = true});
    // Saved before the unplugging, to be put back below as an announcement without a scanner
    // behind it.
    const std::string list = List();
    const std::string address = m_scanner->Address();
    m_scanner->Do("unplug");
    EXPECT_THAT(m_client->Changes(1), ElementsAre("gone"));
    WriteList(list);
    // Makes sure that the first attempt has failed before anything answers. The return must come
    // from a later attempt, and the failed one must not be told.
    ASSERT_TRUE(OsTestWaitUntil([&] { return m_installation.IsLogged("connect: connect failed"); }));
    m_elsewhere.emplace(m_installation, OsTestScanner::Options{.net = true, .service = true, .address = address});
    EXPECT_THAT(m_client->Changes(2), ElementsAre("gone", "back"));
    EXPECT_TRUE(m_client->Works());
}

// While the transport is about to connect, too.
TEST_F(Connection, AReturnLeavesTheOwnerWhatHisOwnLockHasConnected)
{
    Open({.net = true});
    const std::string list = List();
    const std::string address = m_scanner->Address();
    m_scanner->Do("unplug");
    EXPECT_THAT(m_client->Changes(1), ElementsAre("gone"));
    m_elsewhere.emplace(m_installation, OsTestScanner::Options{.net = true, .service = true, .address = address});
    m_elsewhere->Do("lock waking 1");  // for a second
    // On another thread, because the lock is to be waiting for the scanner to wake when the list
    // announces the return.
    auto lock = std::async([&] { return m_client->usb.Lock(1000); });
    ASSERT_TRUE(OsTestWaitUntil([&] { return m_installation.IsLogged("DeviceLock: waking..."); }));
    WriteList(list);
    ASSERT_EQ(lock.get(), OS_STS_SUCCESS);
    // A read over the connection that the lock made. If the return replaced that connection, the
    // 100 bytes streamed below would not arrive.
    auto read = std::async([&] { return m_client->Read(OS_USBIOCTL_IMAGEFRONT, 100).data.size(); });
    EXPECT_THAT(m_client->Changes(2),
                testing::AnyOf(ElementsAre("gone", "back"), ElementsAre("gone", "back", "still there")));
    m_elsewhere->Do("stream imagefront 100");
    EXPECT_EQ(read.get(), 100u);
    EXPECT_EQ(m_client->usb.IsLocked(), 1);
}

// To whoever asks for its lock it was there again.
TEST_F(Connection, AScannerThatLeavesWhileItIsBusyIsStillLookedFor)
{
    Open({.net = true});
    m_scanner->Kill();
    EXPECT_FALSE(m_client->Works());
    EXPECT_THAT(m_client->Changes(1), ElementsAre("gone"));
    m_scanner->Start();
    // Busy for far longer than the lock is willing to wait, so the lock can't succeed in the
    // meantime.
    m_scanner->Do("lock busy 100");
    auto lock = std::async([&] { return m_client->usb.Lock(1000); });
    ASSERT_TRUE(OsTestWaitUntil([&] { return m_installation.IsLogged("DeviceLock: busy..."); }));
    m_scanner->Kill();
    // The lock reports what it met last, although the scanner has died since. That answer must not
    // be mistaken for a return.
    EXPECT_EQ(lock.get(), OS_STS_BUSY);
    const auto searches = [&] {
        return std::ranges::count_if(
            m_installation.Log(), [](const OsTestLogLine& line) { return OsUsbHas(line.text, "connect: connect failed"); });
    };
    // Counted after the lock has ended, so one more failed attempt proves that the search still
    // goes on.
    const auto before = searches();
    EXPECT_TRUE(OsTestWaitUntil([&] { return searches() > before; }));
    EXPECT_THAT(m_client->Changes(), ElementsAre("gone"));
}

// The others live on, but the scanner sends nothing more.
TEST_F(Connection, OneBrokenPipeIsALoss)
{
    Open({.net = true});
    auto read = std::async([&] { return m_client->Read(OS_USBIOCTL_IMAGEFRONT, 100).status; });
    read.wait_for(std::chrono::milliseconds(50));
    constexpr uint16_t kLockInPort = 5001;
    // Looks through the descriptors of this process for the socket whose far end is the lock-in
    // port. Files and sockets without a peer fail in getpeername and are passed over.
    for (const auto& entry : std::filesystem::directory_iterator("/proc/self/fd")) {
        const int descriptor = atoi(entry.path().filename().c_str());
        sockaddr_in peer = {};
        socklen_t size = sizeof peer;
        if (getpeername(descriptor, reinterpret_cast<sockaddr*>(&peer), &size) == 0 && ntohs(peer.sin_port) == kLockInPort)
            shutdown(descriptor, SHUT_RDWR);
    }
    EXPECT_THAT(m_client->Changes(2), ElementsAre("gone", "back"));
    EXPECT_EQ(read.get(), OS_STS_OFFLINE);
    EXPECT_TRUE(m_client->Works());
}

TEST_F(Connection, ALockComesBackOnlyToWhoWaitsForInterruptsAndKeepsIt)
{
    Open({.net = true});
    // Open made a client without the interrupt pipe, and this one replaces it.
    m_client.emplace();
    m_client->Listen();
    ASSERT_EQ(m_client->Open(kTransportInterruptPipe), OS_STS_SUCCESS);
    // Gives back the lock that the open left, so that each case starts at zero.
    m_client->usb.Unlock();
    const struct {
        bool waits;
        int locks;
        int unlocks;
        int kept;
    } cases[] = {{true, 2, 1, 1}, {true, 1, 1, 0}, {false, 2, 0, 0}};
    size_t told = 0;
    for (const auto& [waits, locks, unlocks, kept] : cases) {
        for (int lock = 0; lock < locks; ++lock)
            ASSERT_EQ(m_client->usb.Lock(1000), OS_STS_SUCCESS);
        unsigned char packet[8];
        if (waits) {
            // Succeeds although the scanner has sent nothing: it starts the waiting and doesn't
            // wait itself.
            ASSERT_EQ(m_client->usb.Ioctl(OS_USBIOCTL_INTERRUPT, nullptr, 0, packet, sizeof packet, nullptr, 0),
                      OS_STS_SUCCESS);
        }
        m_scanner->Do("unplug");
        EXPECT_EQ(m_client->Changes(++told).back(), "gone");
        // Unlocks made while the scanner is away still count, and lower what is restored on its
        // return.
        for (int unlock = 0; unlock < unlocks; ++unlock)
            m_client->usb.Unlock();
        m_scanner->Do("plug");
        EXPECT_EQ(m_client->Changes(++told).back(), "back");
        EXPECT_EQ(m_client->usb.IsLocked(), kept) << waits << locks << unlocks;
        // The count alone would not show whether the lock file is really held, so another
        // program's view has to agree.
        EXPECT_EQ(IsFreeForOthers(), !kept);
        for (int unlock = 0; unlock < kept; ++unlock)
            m_client->usb.Unlock();
        EXPECT_TRUE(IsFreeForOthers());
    }
    EXPECT_EQ(m_client->Changes().size(), told);
}

// Its owner holds it, and does nothing that would fail.
TEST_F(Connection, AScannerWithANewAddressIsFollowed)
{
    Open({.net = true});
    Elsewhere();
    WriteList(Replace(List(), m_scanner->Address(), m_elsewhere->Address()));
    ASSERT_TRUE(OsTestWaitUntil([&] { return m_installation.IsLogged("has moved, but is in use"); }));
    // As long as the old address answers, the owner hears nothing of the move. The loss below sets
    // it off.
    EXPECT_THAT(m_client->Changes(), ElementsAre());
    m_scanner->Kill();
    EXPECT_THAT(m_client->Changes(2), ElementsAre("gone", "back"));
    EXPECT_TRUE(m_client->Works());
}

// The parameter tells whether the scanner changes its wire as well, or just its address.
class ConnectionElsewhere : public Connection, public testing::WithParamInterface<bool> {};

// Without a pause.
TEST_P(ConnectionElsewhere, ReachesAnOwnerWhoKeepsTryingTheFormerPlace)
{
    Open({.net = true});
    m_client->usb.Unlock();
    m_scanner->Kill();
    // Keeps the transport busy with attempts at the old address, so that the new list has to get
    // in between them. It stops at the first success or when the patience of the tests is used up,
    // and in the latter case the check after it fails.
    auto lock = std::async([&] {
        const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(kTestPatienceMs);
        while (m_client->usb.Lock(1000) != OS_STS_SUCCESS && std::chrono::steady_clock::now() < end) {
        }
    });
    ASSERT_TRUE(OsTestWaitUntil([&] { return m_installation.IsLogged("connect: connect failed"); }));
    Elsewhere();
    const bool otherwire = GetParam();
    WriteList(otherwire ? MovedList() : Replace(List(), m_scanner->Address(), m_elsewhere->Address()));
    lock.get();
    EXPECT_TRUE(m_client->Works());
}

INSTANTIATE_TEST_SUITE_P(OnAnotherWire, ConnectionElsewhere, testing::Bool());

TEST_F(Connection, ACloseDoesNotWaitForAScannerThatHangs)
{
    Open({.net = true});
    // Accepts a connection and then never answers, like a scanner that hangs.
    COsSocket hanging;
    ASSERT_EQ(hanging.Create(OtherAddress().c_str(), "5000", OS_SOCKETTYPE_TCPIP, "hanging"), OS_STS_SUCCESS);
    ASSERT_EQ(hanging.Listen(1), OS_STS_SUCCESS);
    m_scanner->Kill();
    WriteList(Replace(List(), m_scanner->Address(), OtherAddress()));
    // Once this returns, the transport is connected to the silent socket and waits for it, which
    // is the moment the close has to cut short.
    ASSERT_EQ(hanging.Accept(kTestPatienceMs), OS_STS_SUCCESS);  // it is looked for there
    EXPECT_LT(TransportMs([&] { m_client.reset(); }), 1000);
}

TEST_F(Connection, AMoveThatCannotBeOpenedIsToldWhenItCan)
{
    Open({.net = true});
    MoveAndRefuse();
    // The refused attempt isn't told as a failure of its own: the owner hears one loss and one
    // return.
    EXPECT_THAT(m_client->Changes(2), ElementsAre("gone", "back"));
    EXPECT_EQ(m_client->usb.IsLocked(), 0);
    EXPECT_TRUE(m_client->Works());
    EXPECT_STREQ(m_client->usb.GetWire(nullptr), "WIFI");
    // The list has another scanner in front, so the serial number shows that the right entry was
    // followed.
    EXPECT_EQ(m_client->usb.GetOsUsbFind()->szSerialNumber, m_scanner->Serial());
}

TEST_F(Connection, ALockAfterAMoveThatFailedLeavesItOpen)
{
    Open({.net = true});
    MoveAndRefuse();
    // Tries without waiting until the lock succeeds, whether the transport or this call opens the
    // scanner at its new place. Either way the move is told just once.
    ASSERT_TRUE(OsTestWaitUntil([&] { return m_client->usb.Lock(0) == OS_STS_SUCCESS; }));
    EXPECT_THAT(m_client->Changes(2), ElementsAre("gone", "back"));
    EXPECT_TRUE(m_client->Works());
}

TEST_F(Connection, ACloseDoesNotWaitForAMove)
{
    Open({.net = true});
    m_client->usb.Unlock();
    // Keeps the move waiting far longer than the close below may take.
    Elsewhere().Do("lock waking 100");
    WriteList(MovedList());
    ASSERT_TRUE(OsTestWaitUntil([&] { return m_installation.IsLogged("DeviceLock: waking..."); }));
    // In the middle of the move there is no connection to lock, and a lock without patience says
    // so at once.
    EXPECT_EQ(m_client->usb.Lock(0), OS_STS_OFFLINE);
    EXPECT_LT(TransportMs([&] { m_client.reset(); }), 1000);
}

TEST_F(Connection, ACloseFromTheInterruptCallbackEndsAMove)
{
    Open({.net = true});
    m_client.emplace();
    ASSERT_EQ(m_client->Open(kTransportInterruptPipe), OS_STS_SUCCESS);
    // One when the callback has been entered, two when the close in it has returned.
    std::atomic<int> step = 0;
    const auto close = [](void* argument) {
        const auto& record = *static_cast<OsUsbCallback*>(argument);
        auto& reached = *static_cast<std::atomic<int>*>(record.pvArg);
        ++reached;
        // Stays in the callback until the move has taken the connection away, so that the close
        // falls into the middle of the move.
        OsTestWaitUntil([&] { return record.posusb->SetDeviceConnection(OS_USBCONNECTION_CONNECTED) == OS_STS_OFFLINE; });
        record.posusb->Close(/*disconnectonly=*/false, __FILE__, __LINE__);
        ++reached;
        return OS_STS_SUCCESS;
    };
    m_client->usb.RegisterCallback(OS_USBPIPE_INTERRUPT, OS_USBCALLBACK_INTERRUPT, close, &step);
    unsigned char packet[8];
    ASSERT_EQ(m_client->usb.Ioctl(OS_USBIOCTL_INTERRUPT, nullptr, 0, packet, sizeof packet, nullptr, 0), OS_STS_SUCCESS);
    m_scanner->Do("send interrupt 01");
    ASSERT_TRUE(OsTestWaitUntil([&] { return step == 1; }));
    // Sets the scanner free to move, but not before the callback is running, or the close could
    // come too early.
    m_client->usb.Unlock();
    Elsewhere();
    WriteList(MovedList());
    ASSERT_TRUE(OsTestWaitUntil([&] { return step == 2; }));
    // It is closed, not open on the new wire.
    EXPECT_TRUE(OsTestWaitUntil([&] { return m_client->Open() == OS_STS_SUCCESS; }));
    EXPECT_TRUE(m_client->Works());
}

TEST_F(ConnectionOfTwoWires, TwoOwnersBothFollowItToUsb)
{
    Open({.usb = true, .net = true});
    m_client->usb.Unlock();
    TransportClient other;
    other.Listen();
    ASSERT_EQ(other.Open(), OS_STS_SUCCESS);
    // Neither owner keeps a lock, so both are free to move and compete for the one USB interface.
    other.usb.Unlock();
    m_scanner->Do("lock waking 1");  // the first keeps the interface for a second
    m_scanner->Do("plug usb");
    EXPECT_THAT(m_client->Changes(2), ElementsAre("gone", "back"));
    EXPECT_THAT(other.Changes(2), ElementsAre("gone", "back"));
}

TEST_F(ConnectionOfTwoWires, AnOwnerWhoOpenedItOnUsbGoesOnOverTheNetworkWhenTheCableIsPulled)
{
    // With USB as the expected wire, Open leaves the cable in.
    Open({.usb = true, .net = true}, /*listen=*/true, "USBSCAN/2.0");
    WriteList("<devicelist></devicelist>");  // doesn't count as long as the scanner is on the bus
    EXPECT_TRUE(m_client->Works());
    m_client->usb.Unlock();
    m_scanner->Do("unplug usb");
    EXPECT_THAT(m_client->Changes(2), ElementsAre("gone", "back"));
    EXPECT_STREQ(m_client->usb.GetWire(nullptr), "ETHER");
    EXPECT_EQ(m_client->usb.Lock(1000), OS_STS_SUCCESS);
    EXPECT_TRUE(m_client->Works());
}

// As after a power cut, which its announcement outlives.
TEST_F(ConnectionOfTwoWires, ALostOneStaysOnUsbUntilItAnswersOnTheNetwork)
{
    Open({.usb = true, .net = true});
    // Made while the scanner is on the network and in the list, with an address at which just a
    // silent socket will listen.
    const std::string announced = Replace(List(), m_scanner->Address(), OtherAddress());
    m_client->usb.Unlock();
    m_scanner->Do("plug usb");
    ASSERT_THAT(m_client->Changes(2), ElementsAre("gone", "back"));
    COsSocket silent;
    ASSERT_EQ(silent.Create(OtherAddress().c_str(), "5000", OS_SOCKETTYPE_TCPIP, "silent"), OS_STS_SUCCESS);
    ASSERT_EQ(silent.Listen(10), OS_STS_SUCCESS);
    m_scanner->Do("unplug");
    WriteList(announced);
    ASSERT_EQ(silent.Accept(kTestPatienceMs), OS_STS_SUCCESS);  // it is asked there
    // Having accepted the connection isn't an answer, so the wire hasn't changed yet.
    EXPECT_STREQ(m_client->usb.GetWire(nullptr), "USBSCAN/2.0");

    // Which takes 20 s, unless it comes back on the bus.
    m_scanner->Do("plug usb");
    EXPECT_LT(TransportMs([&] { EXPECT_THAT(m_client->Changes(4), ElementsAre("gone", "back", "gone", "back")); }), 10000);
}

TEST_F(ConnectionOfTwoWires, ItMovesToUsbAsSoonAsAnotherComputerLetsGo)
{
    Open({.usb = true, .net = true});
    m_client->usb.Unlock();
    // Arranged before the plugging, so that the first attempt on USB meets a busy scanner and has
    // to be repeated.
    m_scanner->Do("lock busy 3");
    m_scanner->Do("plug usb");
    EXPECT_THAT(m_client->Changes(2), ElementsAre("gone", "back"));
    EXPECT_STREQ(m_client->usb.GetWire(nullptr), "USBSCAN/2.0");
    EXPECT_EQ(m_client->usb.IsLocked(), 0);  // the unlock that ends the move drops unread replies
    EXPECT_TRUE(m_client->Works());
}

TEST_F(ConnectionOfTwoWires, ACloseWaitsOnlyBrieflyForAMoveToAScannerThatHangs)
{
    Open({.usb = true, .net = true});
    m_client->usb.Unlock();
    // Ten minutes, far beyond the 20 s limit below, so a close that waited for the reply would be
    // noticed.
    m_scanner->Do("stall lockin 600000");
    m_scanner->Do("plug usb");
    // The move has asked for the device lock and is now stuck on the reply.
    ASSERT_TRUE(OsTestWaitUntil([&] { return m_installation.IsLogged("device lock requested...<OpenAndDeviceLock>"); }));
    EXPECT_LT(TransportMs([&] { m_client.reset(); }), 20000);
}

TEST_F(ConnectionOfTwoWires, TheOwnerMayCloseFromHisCallback)
{
    Open({.usb = true, .net = true});
    m_client->usb.Unlock();
    std::atomic<int> closed = 0;
    const auto close = [](void* argument) {
        const auto& record = *static_cast<OsUsbCallback*>(argument);
        record.posusb->Close(/*disconnectonly=*/false, __FILE__, __LINE__);
        // Counted after the close has returned, so the waits below also show that closing from the
        // callback doesn't block on itself.
        ++*static_cast<std::atomic<int>*>(record.pvArg);
        return OS_STS_SUCCESS;
    };
    m_client->usb.RegisterCallback(OS_USBPIPE_UNDEFINED, OS_USBCALLBACK_CONNECTIONCHANGED, close, &closed);
    m_scanner->Do("plug usb");  // told by the list
    ASSERT_TRUE(OsTestWaitUntil([&] { return closed == 1; }));
    m_client.emplace();
    ASSERT_EQ(m_client->Open(), OS_STS_SUCCESS);
    m_client->usb.RegisterCallback(OS_USBPIPE_UNDEFINED, OS_USBCALLBACK_CONNECTIONCHANGED, close, &closed);
    m_scanner->Do("unplug usb");  // told by the bus
    EXPECT_TRUE(OsTestWaitUntil([&] { return closed == 2; }));
    m_client.reset();
    // A fresh client can open the scanner, so the closed ones have left nothing locked.
    EXPECT_EQ(TransportClient().Open(), OS_STS_SUCCESS);
}

TEST_F(ConnectionOfTwoWires, ItMovesToUsbBetweenTwoUsesAndBackWhenTheCableIsPulled)
{
    Open({.usb = true, .net = true});
    // Keeps the scanner in use over the network while the cable is plugged in.
    auto read = std::async([&] { return m_client->Read(OS_USBIOCTL_IMAGEFRONT, 100); });
    read.wait_for(std::chrono::milliseconds(100));
    m_scanner->Do("plug usb");
    EXPECT_TRUE(OsTestWaitUntil([&] { return m_installation.IsLogged("has moved, but is in use"); }));
    // The pending read still gets its 100 bytes on the old wire, so the move was postponed and not
    // forced.
    m_scanner->Do("stream imagefront 100");
    EXPECT_EQ(read.get().data.size(), 100u);
    // The last unlock starts the postponed move.
    m_client->usb.Unlock();
    EXPECT_THAT(m_client->Changes(2), ElementsAre("gone", "back"));
    EXPECT_STREQ(m_client->usb.GetWire(nullptr), "USBSCAN/2.0");
    EXPECT_EQ(m_client->usb.Lock(1000), OS_STS_SUCCESS);
    EXPECT_TRUE(m_client->Works());

    // This time the owner holds a lock, but the wire itself is lost, so the change doesn't wait
    // for an unlock.
    m_scanner->Do("unplug usb");
    EXPECT_THAT(m_client->Changes(4), ElementsAre("gone", "back", "gone", "back"));
    EXPECT_STREQ(m_client->usb.GetWire(nullptr), "ETHER");
    // The lock went with the cable and has to be taken anew on the network.
    EXPECT_EQ(m_client->usb.Lock(1000), OS_STS_SUCCESS);
    EXPECT_TRUE(m_client->Works());
}

}  // namespace
