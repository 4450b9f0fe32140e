// The transport on the network, beside a client with plain sockets. Both take turns with the same scanner.

#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <sys/resource.h>
#include <sys/socket.h>

#include <cstdlib>
#include <cstring>
#include <map>
#include <thread>

#include "bench/transport/rows.h"
#include "os/core/os_guards.h"
#include "sim/scanner/pipes.h"
#include "tests/usb/transport.h"

namespace {

// 268,435,456 bytes. Divided by the size of a message this gives the number of reads, 256 for
// messages of 1 MiB.
constexpr size_t kNetworkStream = 256 << 20;
constexpr size_t kNetworkMessage = 200;

// Connects, echoes and locks as the transport does, and checks nothing.
class PlainClient {
public:
    explicit PlainClient(std::string address) : m_address(std::move(address)) {}

    void Lock()
    {
        // The order of kPipes matters. Exchange writes to LockOut and reads from LockIn, so both
        // must be connected when the loop comes to LockIn; pipes after it are connected once the
        // lock is held. Entries without a port are passed over.
        for (const PipeFacts& facts : kPipes) {
            if (facts.port)
                Connect(facts);
            if (facts.pipe == Pipe::LockIn)
                m_lockid = Exchange("<task><resourcelock><userid>me</userid></resourcelock></task>");
        }
    }
    void Unlock()
    {
        // The exchange waits for the reply before the sockets are closed, so the scanner has
        // answered the unlock by then.
        Exchange("<task><resourceunlock><lockid>" + std::to_string(m_lockid) + "</lockid></resourceunlock></task>");
        m_sockets.clear();
    }
    void Write(Pipe pipe, const std::string& text)
    {
        // The total counts the header too: a text of 200 bytes makes 216, with 16 as the header's
        // own size.
        const Header header = {static_cast<uint32_t>(sizeof(Header) + text.size()), 1, sizeof(Header), 0, m_lockid};
        // Header and text go out in one send. With TCP_NODELAY two sends could leave as two
        // packets.
        const std::string frame = std::string(reinterpret_cast<const char*>(&header), sizeof(header)) + text;
        send(m_sockets[pipe].Get(), frame.data(), frame.size(), 0);
    }
    // The frame's lock id.
    int32_t Read(Pipe pipe)
    {
        Header header{};
        Receive(pipe, &header, sizeof(header));
        // The header has said how much follows. The rest must fit into m_buffer, which has room
        // for kImageMessageBytes.
        Receive(pipe, m_buffer.data(), header.total - sizeof(header));
        return header.lockid;
    }

private:
    // 16 bytes without padding, sent and received as they lie in memory, so the order of the
    // fields is the order on the wire.
    struct Header {
        uint32_t total;
        uint16_t version;
        uint16_t size;
        uint32_t reserved;
        int32_t lockid;
    };

    void Connect(const PipeFacts& facts)
    {
        const sockaddr_in place = {AF_INET, htons(facts.port), {inet_addr(m_address.c_str())}};
        const int descriptor = socket(AF_INET, SOCK_STREAM, 0);
        // The map's entry owns the descriptor from here on, also when the connect below fails.
        m_sockets[facts.pipe].Reset(descriptor);
        const int on = 1;
        setsockopt(descriptor, IPPROTO_TCP, TCP_NODELAY, &on, sizeof(on));
        ASSERT_EQ(connect(descriptor, reinterpret_cast<const sockaddr*>(&place), sizeof(place)), 0);
        // 11 bytes with the terminating zero. Waiting for them to come back shows that the scanner
        // serves this connection before the next step.
        char echo[] = "1234567890";
        send(descriptor, echo, sizeof(echo), 0);
        Receive(facts.pipe, echo, sizeof(echo));
    }
    int32_t Exchange(const std::string& task)
    {
        Write(Pipe::LockOut, task);
        return Read(Pipe::LockIn);
    }
    void Receive(Pipe pipe, void* buffer, size_t size)
    {
        // MSG_WAITALL blocks until the whole size is there, since a stream may deliver a frame in
        // pieces.
        ASSERT_EQ(recv(m_sockets[pipe].Get(), buffer, size, MSG_WAITALL), static_cast<ssize_t>(size));
    }

    const std::string m_address;
    std::map<Pipe, OsDescriptor> m_sockets;
    std::vector<char> m_buffer = std::vector<char>(kImageMessageBytes);
    int32_t m_lockid = 0;
};

void NetworkIdleRow()
{
    rusage before;
    rusage after;
    getrusage(RUSAGE_SELF, &before);
    std::this_thread::sleep_for(std::chrono::seconds(10));
    getrusage(RUSAGE_SELF, &after);
    const auto us = [](const rusage& usage) {
        // User and system time together in microseconds: 1 s and 250,000 us make 1,250,000.
        return (usage.ru_utime.tv_sec + usage.ru_stime.tv_sec) * 1000000 + usage.ru_utime.tv_usec + usage.ru_stime.tv_usec;
    };
    // A voluntary context switch is a thread that went to sleep. This thread's own sleep is one of
    // them and is taken off: from 5 to 8 leaves 2.
    printf("%-36s %ld wake-ups beside the sleeper's own, %ld us\n", "open and idle for 10 s",
           after.ru_nvcsw - before.ru_nvcsw - 1, us(after) - us(before));
}

TEST(Transport, Network)
{
    if (const char* const preloaded = getenv("LD_PRELOAD"); preloaded && strstr(preloaded, "umockdev"))
        GTEST_SKIP() << "measured before: the part on USB has begun this program anew";
    const OsTestInstallation installation;
    OsTestScanner scanner(installation, {.net = true});
    const TransportServices services(/*debug=*/0);
    auto client = std::make_unique<TransportClient>();
    COsUsb& usb = client->usb;
    PlainClient plain(scanner.Address());
    ASSERT_EQ(client->Open(), OS_STS_SUCCESS);
    // Open leaves the scanner locked. It is released here because the two sides take turns and
    // each locks for itself.
    usb.Unlock();

    std::vector<unsigned char> buffer(kImageMessageBytes);
    const auto transfer = [&](EOSUSBIOCTL operation, size_t size) {
        ASSERT_EQ(usb.Ioctl(operation, nullptr, 0, buffer.data(), size, nullptr, 0), OS_STS_SUCCESS);
    };
    // Prepares both sides of a row alike: lock, give the scanner its order if there is one,
    // measure, unlock. Only the middle part is timed, so the cost of locking stays out of the
    // figures.
    const auto row = [&](const char* work, int times, int per, const char* target, const std::string& line, auto ours,
                         auto theirs) {
        const auto locked = [&](auto lock, auto side, auto unlock) {
            lock();
            if (!line.empty())
                scanner.Do(line);
            const double ms = BenchMs(times, side);
            unlock();
            return ms;
        };
        BenchRow(
            work, per, target, [&] { return locked([&] { usb.Lock(0); }, ours, [&] { usb.Unlock(); }); },
            [&] { return locked([&] { plain.Lock(); }, theirs, [&] { plain.Unlock(); }); });
    };

    // The divisor 1 prints the time of the whole stream. The next row divides by its 2000 trips,
    // so 120 ms would be printed as 0.060 ms. The ratio is the same either way.
    row(
        "read 256 MiB in frames of 1 MiB", kNetworkStream / buffer.size(), 1, "at most 1.11",
        "stream imagefront " + std::to_string(kNetworkStream), [&] { transfer(OS_USBIOCTL_IMAGEFRONT, buffer.size()); },
        [&] { plain.Read(Pipe::ImageFront); });
    constexpr int kTrips = 2000;
    row(
        "200 bytes there and back", kTrips, kTrips, "at most 1.5", "",
        [&] {
            transfer(OS_USBIOCTL_MGROUT, kNetworkMessage);
            transfer(OS_USBIOCTL_MGRIN, kNetworkMessage);
        },
        [&] {
            plain.Write(Pipe::MgrOut, std::string(kNetworkMessage, 'x'));
            plain.Read(Pipe::MgrIn);
        });
    constexpr int kLocks = 20;
    // Goes past row(), which would already hold the lock that is measured here.
    BenchRow(
        "Lock and Unlock", kLocks, "at most 2, and below 10 ms",
        [&] { return BenchMs(kLocks, [&] { EXPECT_EQ(usb.Lock(0) + usb.Unlock(), 0); }); },
        [&] { return BenchMs(kLocks, [&] { plain.Lock(), plain.Unlock(); }); });

    // The idle time is to be measured with the connections open, hence the lock first.
    usb.Lock(0);
    NetworkIdleRow();
    // usb refers into the client, so nothing may use it after this reset.
    printf("%-36s %9.3f ms (below 50)\n", "close and destroy", BenchMs(1, [&] { client.reset(); }));
}

}  // namespace
