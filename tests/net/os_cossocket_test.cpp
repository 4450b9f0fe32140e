/*
 * Runs COsSocket against itself over the loopback, with both ends in the test's own process. Pair
 * connects m_client to m_server in the order listen, connect, accept; one thread is enough,
 * because the kernel completes a connection into the backlog before anyone accepts it. The tests
 * then close, cancel, disturb or flood the connection and check the status that comes back. Where
 * an end has to act during a wait, a second thread plays it.
 */
#include "os/net/os_cossocket.h"

#include <gtest/gtest.h>
#include <signal.h>

#include <atomic>
#include <chrono>
#include <cstring>
#include <string>
#include <thread>

#include "os/core/threads/os_costhread.h"
#include "tests/support/common/command.h"
#include "tests/support/common/installation.h"
#include "tests/support/framework/program.h"

namespace {

class OsSocket : public testing::Test {
protected:
    // A server at a free port of the loopback, which waits for its client.
    void Listen()
    {
        // Port 0 lets the kernel choose a free one. GetAddress then stores the real address and
        // port, which Connect uses, so this must run before Connect.
        ASSERT_EQ(m_server.Create("127.0.0.1", "0", OS_SOCKETTYPE_TCPIP, "test"), OS_STS_SUCCESS);
        ASSERT_EQ(m_server.Listen(5), OS_STS_SUCCESS);
        ASSERT_EQ(m_server.GetAddress(m_addr, sizeof(m_addr), m_port, sizeof(m_port)), OS_STS_SUCCESS);
    }
    EOSSTS Connect(COsSocket& client) { return client.Connect(m_addr, m_port, "test", 0, false, kTestPatienceMs); }
    void Pair()
    {
        Listen();
        ASSERT_EQ(Connect(m_client), OS_STS_SUCCESS);
        ASSERT_EQ(m_server.Accept(kTestPatienceMs), OS_STS_SUCCESS);
    }

    OsTestInstallation m_installation;
    OsTestServices m_services;
    COsSocket m_server;
    COsSocket m_client;
    char m_addr[64];
    char m_port[16];
};

void IgnoreSignal(int) {}

TEST_F(OsSocket, TalksUntilOneEndCloses)
{
    Pair();
    EXPECT_STREQ(m_addr, "127.0.0.1");
    size_t count = 0;
    char text[10];
    EXPECT_EQ(m_client.WriteString("abc", &count), OS_STS_SUCCESS);
    EXPECT_EQ(count, 3u);
    // Filled with x so that a missing terminator after the three characters would show.
    memset(text, 'x', sizeof(text));
    EXPECT_EQ(m_server.ReadString(text, sizeof(text), &count, kTestPatienceMs), OS_STS_SUCCESS);
    EXPECT_EQ(count, 3u);
    EXPECT_STREQ(text, "abc");
    // The text has been taken, so nothing is left to read. An empty connection gives
    // OS_STS_OFFLINE for a timeout of 0, but OS_STS_TIMEOUT once a wait of 20 ms has run out.
    EXPECT_EQ(m_server.ReadString(text, sizeof(text), &count, 0), OS_STS_OFFLINE);
    EXPECT_EQ(m_server.ReadString(text, sizeof(text), &count, 20), OS_STS_TIMEOUT);

    EXPECT_EQ(m_client.Close(true), OS_STS_SUCCESS);
    // The two ends differ: the peer of a closed socket learns that the other side is gone, while
    // reading from the closed socket itself is a bad argument.
    EXPECT_EQ(m_server.ReadString(text, sizeof(text), &count, kTestPatienceMs), OS_STS_PROCESSEXITED);
    EXPECT_EQ(m_client.ReadString(text, sizeof(text), &count, 20), OS_STS_BADARG);

    // A peer that is gone costs an answer, not the process.
    signal(SIGPIPE, SIG_DFL);
    // The first write after the close can still succeed, since the kernel learns only from the
    // peer's reset that nobody is there. Hence the repetition, bounded at 1000; with SIGPIPE at
    // its default, an unguarded write would kill the test.
    EOSSTS status = OS_STS_SUCCESS;
    for (int i = 0; i < 1000 && status == OS_STS_SUCCESS; ++i)
        status = m_server.WriteString("anybody there?", &count);
    EXPECT_EQ(status, OS_STS_OFFLINE);
}

TEST_F(OsSocket, FurtherConnectionsShareAListener)
{
    Listen();
    {
        COsSocket second;
        COsSocket client;
        char port[16];
        // Given m_server as its listener, this socket opens no port of its own, and the port it
        // reports is m_server's.
        ASSERT_EQ(second.Create(nullptr, "0", OS_SOCKETTYPE_TCPIP, "test", &m_server), OS_STS_SUCCESS);
        second.GetAddress(nullptr, 0, port, sizeof(port));
        EXPECT_STREQ(port, m_port);
        EXPECT_EQ(second.Accept(10), OS_STS_TIMEOUT);
        ASSERT_EQ(Connect(client), OS_STS_SUCCESS);
        EXPECT_EQ(second.Accept(kTestPatienceMs), OS_STS_SUCCESS);
    }
    // second is destroyed by now. The listener it shared must have survived that, or this connect
    // would be refused.
    EXPECT_EQ(Connect(m_client), OS_STS_SUCCESS);
    EXPECT_EQ(m_server.Accept(kTestPatienceMs), OS_STS_SUCCESS);
    // After its own Accept, m_server no longer holds a listening descriptor.
    EXPECT_EQ(m_server.GetSocketListen(), -1);
}

TEST_F(OsSocket, APeerThatEndsBeforeItConnectsIsNotWaitedFor)
{
    Listen();
    COsThread peer;
    // The process ends at once without connecting, so Accept has to notice its end instead of
    // waiting out the timeout.
    ASSERT_EQ(peer.Spawn(0, "/bin/true", "/bin/true", nullptr), OS_STS_SUCCESS);
    EXPECT_EQ(m_server.Accept(kTestPatienceMs, &peer), OS_STS_PROCESSEXITED);
}

TEST_F(OsSocket, WaitsEndByCancelNotBySignal)
{
    struct sigaction action = {};
    // Without SA_RESTART the signal interrupts a blocking system call with EINTR, which the wait
    // has to survive.
    action.sa_handler = IgnoreSignal;
    sigaction(SIGUSR1, &action, nullptr);
    const auto disturb = [](COsSocket& socket) {
        // pthread_self() is evaluated in the calling thread, not in the new one, so the signals
        // hit the thread that is about to wait. After five of them, some 10 ms later, the cancel
        // follows.
        return std::thread([thread = pthread_self(), &socket] {
            for (int i = 0; i < 5; ++i) {
                pthread_kill(thread, SIGUSR1);
                std::this_thread::sleep_for(std::chrono::milliseconds(2));
            }
            socket.CancelSelect();
        });
    };
    Listen();
    // An Accept with timeout 0 has to wait for the cancel as well, unlike a read with 0, which
    // returns at once.
    for (const unsigned timeout : {60000u, 0u}) {
        std::thread other = disturb(m_server);
        EXPECT_EQ(m_server.Accept(timeout), OS_STS_CANCEL);
        other.join();
    }
    ASSERT_EQ(Connect(m_client), OS_STS_SUCCESS);
    ASSERT_EQ(m_server.Accept(kTestPatienceMs), OS_STS_SUCCESS);
    unsigned char byte;
    size_t count;
    std::thread other = disturb(m_client);
    EXPECT_EQ(m_client.Read(&byte, 1, &count, 60000), OS_STS_OFFLINE);
    other.join();
    // Here the cancel comes before the read, which must still end at once and not after 60
    // seconds.
    m_client.CancelSelect();
    EXPECT_EQ(m_client.Read(&byte, 1, &count, 60000), OS_STS_OFFLINE);
}

TEST_F(OsSocket, ConnectsAgainAfterAClose)
{
    Pair();
    // Both objects are used again, so Close must leave them fit for a new Create and Connect.
    // Listen fetches the new port.
    m_client.Close(false);
    m_server.Close(false);
    Listen();
    ASSERT_EQ(Connect(m_client), OS_STS_SUCCESS);
    ASSERT_EQ(m_server.Accept(kTestPatienceMs), OS_STS_SUCCESS);
    size_t count;
    char text[8];
    EXPECT_EQ(m_server.WriteString("again", &count), OS_STS_SUCCESS);
    EXPECT_EQ(m_client.ReadString(text, sizeof(text), &count, kTestPatienceMs), OS_STS_SUCCESS);
    EXPECT_STREQ(text, "again");
}

TEST_F(OsSocket, ARefusedConnectIsLoggedOnRequestOnly)
{
    Listen();
    // The port was free a moment ago and has no listener now, so a connect to it is refused.
    m_server.Close(false);
    const auto errors = [this] {
        int count = 0;
        for (const OsTestLogLine& line : m_installation.Log())
            count += line.kind == 'E' && line.text.find("connect failed") != std::string::npos;
        return count;
    };
    // The last argument turns the error line off. The next call leaves it at its default and adds
    // exactly one.
    EXPECT_EQ(m_client.Connect(m_addr, m_port, "test", 0, false, kTestPatienceMs, false), OS_STS_FAIL);
    EXPECT_EQ(errors(), 0);
    EXPECT_EQ(m_client.Connect("no.dotted.address", m_port, "test", 0, false, 50), OS_STS_FAIL);
    EXPECT_EQ(errors(), 1);
}

TEST_F(OsSocket, FullBuffersAreWaitedFor)
{
    Pair();
    // Fifty million bytes are more than the socket buffers take, so the writer has to wait for the
    // reader again and again. A Write may accept only part, so the loop goes on from the count it
    // reports.
    const std::string data(50'000'000, 'd');
    std::atomic<size_t> read = 0;
    std::thread reader([&] {
        std::string buffer(100'000, '\0');
        size_t count = 0;
        while (read < data.size() && m_server.Read(reinterpret_cast<unsigned char*>(buffer.data()), buffer.size(), &count,
                                                   kTestPatienceMs) == OS_STS_SUCCESS)
            read += count;
    });
    for (size_t sent = 0, count = 0; sent < data.size(); sent += count)
        ASSERT_EQ(m_client.Write(reinterpret_cast<const unsigned char*>(data.data()) + sent, data.size() - sent, &count),
                  OS_STS_SUCCESS);
    reader.join();
    EXPECT_EQ(read, data.size());

    size_t send = 0;
    size_t receive = 0;
    // The call succeeds, yet both sizes read back as 16 MiB and not as the 1000 and 2000 asked
    // for.
    EXPECT_EQ(m_client.SetBufferSizes(1000, 2000), OS_STS_SUCCESS);
    EXPECT_EQ(m_client.GetBufferSizes(&send, &receive), OS_STS_SUCCESS);
    EXPECT_EQ(send, 16777216u);
    EXPECT_EQ(receive, 16777216u);
}

}  // namespace
