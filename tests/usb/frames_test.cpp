// Transfers over the network.

#include <arpa/inet.h>

#include <future>
#include <regex>

#include "os/usb/os_usbsockets.h"
#include "tests/usb/transport.h"

namespace {

using testing::ElementsAre;
using testing::FieldsAre;

// Builds the 16 bytes that precede the data of a frame. The total counts them too: 16 is an empty
// frame and 22 carries six bytes. The length is passed along because the words contain zero bytes,
// which would end a C string.
std::string FramesHeader(uint32_t total)
{
    const uint32_t words[] = {total, 1 | 16 << 16, 0, 0};
    return {reinterpret_cast<const char*>(words), sizeof(words)};
}

// The same bytes that the scanner sends on a stream command. They depend on the position, so a
// lost, doubled or swapped piece shows.
std::string FramesPattern(size_t size)
{
    std::string bytes(size, '\0');
    for (size_t i = 0; i < size; ++i)
        bytes[i] = static_cast<char>(OsTestStreamByte(i));
    return bytes;
}

class Frames : public testing::Test {
protected:
    void SetUp() override
    {
        m_client.Listen();
        ASSERT_EQ(m_client.Open(kTransportInterruptPipe), OS_STS_SUCCESS);
    }
    // Sends the bytes as they are, without a header. This lets a test send half a frame, a wrong
    // header or several frames at once, while the send command takes only the data.
    void Raw(const std::string& pipe, const std::string& bytes)
    {
        m_scanner.Do("raw " + pipe + " " + OsTestScanner::Hex(bytes));
    }
    // Returns before a packet has come. The transport goes on using m_packet, whose 8 bytes are
    // also the longest packet it can deliver.
    EOSSTS Arm(TransportClient& client)
    {
        return client.usb.Ioctl(OS_USBIOCTL_INTERRUPT, nullptr, 0, m_packet.data(), m_packet.size(), nullptr, 0);
    }

    OsTestInstallation m_installation;
    OsTestScanner m_scanner{m_installation, {.net = true}};
    TransportServices m_services;
    // Stands before m_client and so outlives it, since an armed interrupt may still write here
    // until the client is gone.
    std::vector<unsigned char> m_packet = std::vector<unsigned char>(8);
    TransportClient m_client;
};

TEST_F(Frames, AreReadInTheCallersPiecesOnEachPipeApart)
{
    const std::string bytes = FramesPattern(100);
    m_scanner.Do("stream imagefront 100");
    m_scanner.Do("stream imagefront 5");
    // Announces far more than the 100 bytes that follow, so the reads must hand out data before a
    // frame is complete. Taking turns between the two pipes shows that each keeps its own place.
    Raw("imagerear", FramesHeader(UINT32_MAX) + bytes);
    for (size_t at = 0; at < 90; at += 30) {
        EXPECT_EQ(m_client.Read(OS_USBIOCTL_IMAGEFRONT, 30).data, bytes.substr(at, 30));
        EXPECT_EQ(m_client.Read(OS_USBIOCTL_IMAGEREAR, 30).data, bytes.substr(at, 30));
    }
    // Asks for 30 but gets the 10 left of the first frame: a read does not run on into the next
    // one.
    EXPECT_EQ(m_client.Read(OS_USBIOCTL_IMAGEFRONT, 30).data, bytes.substr(90));
    EXPECT_EQ(m_client.Read(OS_USBIOCTL_IMAGEFRONT, 30).data, bytes.substr(0, 5));

    // A variable read takes what is there, and leaves the rest of the frame.
    Raw("bulkin", FramesHeader(16 + 6) + "ab");
    EXPECT_EQ(m_client.Read(OS_USBIOCTL_BULKINVARIABLE, 30).data, "ab");
    // Completes the six bytes announced above, then adds an empty frame and one with a single
    // byte. The empty frame is a successful read of nothing and is not skipped.
    Raw("bulkin", "cdef" + FramesHeader(16) + FramesHeader(16 + 1) + "g");
    for (const char* const expected : {"cdef", "", "g"})
        EXPECT_THAT(m_client.Read(OS_USBIOCTL_BULKIN, 30), FieldsAre(OS_STS_SUCCESS, expected));
}

TEST_F(Frames, ABadHeaderOrACancelLosesTheConnectionUntilTheNextTransfer)
{
    // A total of 4 is less than the header itself. The second case stops after 8 of the 16 header
    // bytes, so that only the timeout can end the read. The third is a cancel.
    const std::pair<std::function<void()>, int> troubles[] = {
        {[&] { Raw("bulkin", FramesHeader(4)); }, 0},
        {[&] { Raw("bulkin", FramesHeader(20).substr(0, 8)); }, 200},
        {[&] {
             // One that comes before the read ends nothing.
             const size_t before = m_client.Changes().size();
             // A cancel that comes before the read has no effect, and the test cannot tell when
             // the read has begun, so it cancels until a new change is reported.
             OsTestWaitUntil([&] {
                 m_client.Do(OS_USBIOCTL_CANCELIOBULKIN);
                 return m_client.Changes().size() > before;
             });
         },
         0},
    };
    for (const auto& [trouble, timeout] : troubles) {
        m_client.usb.SetTimeout(OS_USBPIPE_BULKIN, timeout);
        if (timeout)
            trouble();
        auto read = std::async([&] { return m_client.Read(OS_USBIOCTL_BULKIN, 30); });
        // The wait gives the read time to begin, and its result does not matter. Trouble without a
        // timeout is made only now, while half a header has to be there beforehand.
        if (read.wait_for(std::chrono::milliseconds(20)); !timeout)
            trouble();
        EXPECT_THAT(read.get(), FieldsAre(OS_STS_OFFLINE, ""));
        EXPECT_EQ(m_client.usb.IsLocked(), 0);
        EXPECT_TRUE(m_client.Works());
    }
    // One loss and one return for each trouble, so neither is reported twice.
    EXPECT_THAT(m_client.Changes(), ElementsAre("gone", "back", "gone", "back", "gone", "back"));
}

TEST_F(Frames, ACancelEndsNoLaterRead)
{
    // With no transfer pending, a cancel must leave no mark behind that would end the read or the
    // interrupt that follows.
    m_client.Do(OS_USBIOCTL_CANCELIOBULKIN);
    m_client.Do(OS_USBIOCTL_CANCELIOINTERRUPT);
    m_scanner.Do("send bulkin 41");
    EXPECT_THAT(m_client.Read(OS_USBIOCTL_BULKIN, 30), FieldsAre(OS_STS_SUCCESS, "A"));
    ASSERT_EQ(Arm(m_client), OS_STS_SUCCESS);
    m_scanner.Do("send interrupt 42");
    EXPECT_THAT(m_client.Interrupts(1), ElementsAre("B"));
    EXPECT_THAT(m_client.Changes(), ElementsAre());
}

TEST_F(Frames, ARetryRecordTriesAgainOnANewConnection)
{
    int32_t record[2] = {3, 0};
    m_client.usb.Ioctl(OS_USBIOCTL_RETRYBULKIN, reinterpret_cast<unsigned char*>(record), sizeof(record), nullptr, 0,
                       nullptr, 0);
    // One read lives through the loss. The wrong header costs it the first connection, and it gets
    // its data from the second. The A is sent only after Works, so that it goes out on the new
    // connection.
    auto read = std::async([&] { return m_client.Read(OS_USBIOCTL_BULKIN, 30); });
    Raw("bulkin", FramesHeader(4));
    m_client.Changes(1);
    ASSERT_TRUE(m_client.Works());
    m_scanner.Do("send bulkin 41");
    EXPECT_THAT(read.get(), FieldsAre(OS_STS_SUCCESS, "A"));
}

TEST_F(Frames, ASlowScannerGetsEveryByteOnce)
{
    const std::string bytes = FramesPattern(15 << 20);
    m_scanner.Do("stall mgrout 1500");
    ASSERT_EQ(m_client.Write(OS_USBIOCTL_MGROUT, bytes), OS_STS_SUCCESS);
    // The buffer has room for one MiB more than was written, so doubled bytes would show. The
    // comparison is inside EXPECT_TRUE to keep a failure from printing 15 MiB.
    EXPECT_TRUE(m_client.Read(OS_USBIOCTL_MGRIN, 16 << 20).data == bytes);
    EXPECT_TRUE(m_client.Works());
}

TEST_F(Frames, WhatTheScannerHasNoPortForFails)
{
    EXPECT_EQ(m_client.Write(OS_USBIOCTL_BULKOUTINTERRUPT, "x"), OS_STS_FAIL);
    EXPECT_EQ(m_client.Do(OS_USBIOCTL_CONTROL), OS_STS_FAIL);
    EXPECT_EQ(m_client.Do(OS_USBIOCTL_LAST), OS_STS_FAIL);
    EXPECT_TRUE(m_client.Works());
}

TEST_F(Frames, InterruptsArriveCutToTheArmedLengthAlsoAfterALoss)
{
    ASSERT_EQ(Arm(m_client), OS_STS_SUCCESS);
    m_scanner.Do("stream interrupt 100");
    m_scanner.Do("send interrupt 4142");
    // One arming serves both packets. The first is cut from 100 to 8 bytes and its rest is
    // dropped, or the second would not begin with AB.
    EXPECT_THAT(m_client.Interrupts(2), ElementsAre(FramesPattern(8), "AB"));

    m_scanner.Do("unplug");
    EXPECT_EQ(m_client.Interrupts(3).back(), "error");
    m_client.Changes(1);
    m_scanner.Do("plug");
    m_client.Changes(2);
    ASSERT_EQ(m_client.usb.Lock(1000), OS_STS_SUCCESS);  // the return closes the connections with its own unlock
    ASSERT_TRUE(m_client.Works());
    ASSERT_EQ(Arm(m_client), OS_STS_SUCCESS);
    m_scanner.Do("send interrupt 43");
    EXPECT_EQ(m_client.Interrupts(4).back(), "C");
}

TEST_F(Frames, ACloseEndsTransfersAndLeavesNothing)
{
    // Closed before counting, so the numbers below hold nothing of this client's connection.
    m_client.usb.Close(false, __FILE__, __LINE__);
    const auto threads = TransportCount("/proc/self/task");
    const auto descriptors = TransportCount("/proc/self/fd");
    {
        TransportClient client;
        client.Listen();
        ASSERT_EQ(client.Open(kTransportInterruptPipe), OS_STS_SUCCESS);
        ASSERT_EQ(Arm(client), OS_STS_SUCCESS);
        // Leaves three transfers stuck in different places: one has no header yet, one has 4 of
        // its 84 bytes, and one writes to a scanner that does not read for 20 seconds.
        Raw("imagefront", FramesHeader(100) + "half");
        m_scanner.Do("stall mgrout 20000");
        std::future<EOSSTS> transfers[] = {
            std::async([&] { return client.Read(OS_USBIOCTL_BULKIN, 100).status; }),
            std::async([&] { return client.Read(OS_USBIOCTL_IMAGEFRONT, 100).status; }),
            std::async([&] { return client.Write(OS_USBIOCTL_MGROUT, std::string(15 << 20, 'x')); }),
        };
        transfers[0].wait_for(std::chrono::milliseconds(200));
        // Far less than the stall, so the close has to break off the transfers and cannot wait for
        // them.
        EXPECT_LT(TransportMs([&] { client.usb.Close(false, __FILE__, __LINE__); }), 1000);
        for (auto& transfer : transfers)
            EXPECT_NE(transfer.get(), OS_STS_SUCCESS);
        // A close of one's own is not reported as a loss or as a failed interrupt.
        EXPECT_TRUE(client.Changes().empty() && client.Interrupts().empty());
    }
    // A thread may take a moment to vanish from the table, so this one is polled.
    EXPECT_TRUE(OsTestWaitUntil([&] { return TransportCount("/proc/self/task") <= threads; }));
    EXPECT_EQ(TransportCount("/proc/self/fd"), descriptors);

    // The scanner is free, and a closed transport can be opened again.
    m_scanner.Do("stall mgrout 0");
    ASSERT_EQ(m_client.Open(), OS_STS_SUCCESS);
    EXPECT_TRUE(m_client.Works());
    m_scanner.Do("unplug");
    EXPECT_THAT(m_client.Changes(1), ElementsAre("gone"));
}

// As the kernel tells it: each connection asks the scanner's computer after five idle seconds.
TEST_F(Frames, EveryPipeWouldNoticeThatTheNetworkIsGone)
{
    char address[16];
    snprintf(address, sizeof address, "%08X:13", inet_addr(m_scanner.Address().c_str()));
    const auto count = [&](const std::string& timer) {
        const std::regex pipe(" [0-9A-F:]+ " + (address + timer));
        const std::string table = OsTestInstallation::Read("/proc/net/tcp");
        return std::distance(std::sregex_iterator(table.begin(), table.end(), pipe), {});
    };
    const auto pipes = count(".. 01 ");
    EXPECT_GE(pipes, 8);
    // State 01 is an established connection. Timer 02 with less than 0x200 ticks left, at 100 a
    // second, runs out within about five seconds.
    EXPECT_TRUE(OsTestWaitUntil([&] { return count(".. 01 [0-9A-F:]+ 02:00000[01]") == pipes; }));
}

// But for the lock's: without it nothing more comes.
TEST_F(Frames, APipeThatTheScannerHasClosedIsNotBrokenWhenItForgetsIt)
{
    for (const EOSUSBPIPE kind : {OS_USBPIPE_MGRIN, OS_USBPIPE_LOCKOUT}) {
        COsSocket scanner;
        char port[8];
        ASSERT_EQ(scanner.Create("127.0.0.1", "0", OS_SOCKETTYPE_TCPIP, "scanner"), OS_STS_SUCCESS);
        ASSERT_EQ(scanner.Listen(1), OS_STS_SUCCESS);
        scanner.GetAddress(nullptr, 0, port, sizeof port);
        const auto pipe = std::make_shared<OsUsbPipeSocket>(/*outward=*/false);
        // Succeeds before the Accept, since the system completes connections for a listening
        // socket by itself.
        ASSERT_EQ(pipe->socket.Connect("127.0.0.1", port), OS_STS_SUCCESS);
        ASSERT_EQ(scanner.Accept(kTestPatienceMs), OS_STS_SUCCESS);
        OsUsbSockets sockets;
        sockets.Put(kind, pipe);
        scanner.Close(/*graceful=*/true);
        ASSERT_TRUE(OsTestWaitUntil([&] { return sockets.HasEnded(); }));
        // An orderly close only means that no more data comes, which does not count as broken for
        // either pipe. After the reset below, only the lock's pipe does.
        EXPECT_FALSE(sockets.FindBroken());
        pipe->socket.WriteString("x", nullptr);  // the answer is a reset
        ASSERT_TRUE(OsTestWaitUntil([&] { return pipe->socket.IsBroken(); }));
        EXPECT_EQ(sockets.FindBroken().has_value(), kind == OS_USBPIPE_LOCKOUT);
    }
}

TEST_F(Frames, AnEchoMayArriveInPieces)
{
    COsSocket server;
    char port[8];
    ASSERT_EQ(server.Create("127.0.0.1", "0", OS_SOCKETTYPE_TCPIP, "echo"), OS_STS_SUCCESS);
    ASSERT_EQ(server.Listen(1), OS_STS_SUCCESS);
    server.GetAddress(nullptr, 0, port, sizeof port);
    // Needs a thread of its own, as a deferred task would not run while the client waits for the
    // answer. The future's destructor waits for it, and it is destroyed before the server socket.
    const auto answer = std::async(std::launch::async, [&] {
        server.Accept(kTestPatienceMs);
        for (const char* const piece : {"12", "3456"}) {
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
            // The second piece is five bytes long because the terminating zero belongs to the
            // echo, which makes seven in all.
            server.Write(reinterpret_cast<const unsigned char*>(piece), *piece == '1' ? 2 : 5, nullptr);
        }
    });
    COsSocket client;
    ASSERT_EQ(client.Connect("127.0.0.1", port), OS_STS_SUCCESS);
    EXPECT_EQ(OsUsbEcho(client, "123456", "lockout", kTestPatienceMs, /*ping=*/false), OS_STS_SUCCESS);
}

TEST_F(Frames, TheTraceShowsBytesButNoPin)
{
    m_scanner.Do("send bulkin 010aff00");
    m_client.Read(OS_USBIOCTL_BULKIN, 30);
    EXPECT_TRUE(m_installation.IsLogged("USBGET: 01 0a ff 00"));
    m_client.Write(OS_USBIOCTL_MGROUT, "<securitypin>7777</securitypin>");
    // The header of the written frame: 0x2f is 47, the 16 header bytes plus 31 characters of text.
    EXPECT_TRUE(m_installation.IsLogged("USBPUT: 2f 00 00 00 01 00 10 00 00 00 00 00"));
    // The bytes of the closing bracket and the four sevens, so the content must not be logged even
    // though the header is.
    EXPECT_FALSE(m_installation.IsLogged("3e 37 37 37 37"));
}

TEST(FramesWithTls, TravelTheSameWay)
{
    const OsTestInstallation installation;
    // The fixture's scanner has no TLS, so this test builds its own. At 8 MiB the data spans many
    // TLS records, which hold at most 16 KiB each, and must come back joined without a gap.
    const OsTestScanner scanner(installation, {.net = true, .tls = true});
    const TransportServices services;
    TransportClient client;
    ASSERT_EQ(client.Open(), OS_STS_SUCCESS);
    const std::string bytes = FramesPattern(8 << 20);
    EXPECT_EQ(client.Write(OS_USBIOCTL_MGROUT, bytes), OS_STS_SUCCESS);
    EXPECT_TRUE(client.Read(OS_USBIOCTL_MGRIN, bytes.size()).data == bytes);
}

}  // namespace
