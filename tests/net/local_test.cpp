/*
 * Tests COsSocket between processes, over shared memory and over message queues. Pair sets up both
 * ends: the client's process takes address and port from two files that the server's side writes,
 * and then runs the body given by the test. LocalChannel's tests run for both kinds, LocalQueues
 * holds what is true of queues alone, and LocalOneWay connects two sockets within one process to
 * check the one-way types.
 */
#include <signal.h>
#include <sys/mount.h>

#include <filesystem>
#include <future>
#include <optional>

#include "os/core/log/os_coslog.h"
#include "tests/net/nettest.h"
#include "tests/support/common/process.h"

namespace {

// A server in this process, and its client in another one.
class LocalChannel : public testing::TestWithParam<EOSSOCKETTYPE> {
protected:
    // Leaves m_server connected to a client that runs the given body in its own process. The
    // ASSERTs here end only this function, not the test that called it.
    void Pair(const std::function<void(COsSocket& socket)>& client)
    {
        // The client is set up before this process has services or a socket, and makes its own of
        // both.
        m_client.emplace([&] {
            const OsTestServices services;
            COsSocket socket;
            ASSERT_EQ(socket.Connect(OsTestInstallation::Read("/run/address").c_str(),
                                     OsTestInstallation::Read("/run/port").c_str()),
                      OS_STS_SUCCESS);
            client(socket);
        });
        m_services.emplace();
        m_server.emplace();
        ASSERT_EQ(m_server->Create(nullptr, "", GetParam(), "gui"), OS_STS_SUCCESS);
        char address[32];
        char port[1024];
        ASSERT_EQ(m_server->GetAddress(address, sizeof address, port, sizeof port), OS_STS_SUCCESS);
        OsTestInstallation::Write("/run/address", address);
        OsTestInstallation::Write("/run/port", port);
        // Only now may the client run on: it reads both files at once, so they must be complete.
        m_client->Go();
        ASSERT_EQ(m_server->Accept(kTestPatienceMs), OS_STS_SUCCESS);
        // Tells the server whose end to watch for; a queue by itself gives no sign that its other
        // side has died.
        m_server->MonitorChildProcess(m_client->Pid());
    }

    bool UsesQueues() const { return GetParam() == OS_SOCKETTYPE_MESSAGEQUEUE_READWRITE; }

    static std::vector<std::filesystem::path> Queues()
    {
        // create_directory is true only when it made the directory, so the queue file system is
        // mounted once, on the first call. After that each queue shows up there as a file.
        if (std::filesystem::create_directory("/run/queues")) {
            EXPECT_EQ(mount("none", "/run/queues", "mqueue", 0, nullptr), 0);
        }
        return {std::filesystem::directory_iterator("/run/queues"), {}};
    }

    // Members are destroyed from the last to the first: the server's socket goes before the
    // services, and those before the client, the installation and the network.
    OsTestNetwork m_network;
    OsTestInstallation m_installation;
    std::optional<OsTestProcess> m_client;
    std::optional<OsTestServices> m_services;
    std::optional<COsSocket> m_server;
};

// More than a ring or a queue holds.
TEST_P(LocalChannel, CarriesBothWays)
{
    const std::string data = NetTestBytes(500 * 1024);
    // The client reads all 512000 bytes before it writes any, so both ends must pass on data while
    // the other is still at work; neither can leave everything in a buffer.
    Pair([&](COsSocket& socket) { EXPECT_EQ(NetTestWrite(socket, NetTestRead(socket, data.size())), OS_STS_SUCCESS); });
    EXPECT_EQ(NetTestWrite(*m_server, data), OS_STS_SUCCESS);
    EXPECT_TRUE(NetTestRead(*m_server, data.size()) == data);
    // What happens in the client's process reaches this one as its exit status.
    EXPECT_EQ(m_client->Wait(), 0);
    m_server->Close(true);
    // Neither a queue nor a file named after the channel may remain once the server has closed.
    EXPECT_TRUE(Queues().empty());
    for (const auto& file : std::filesystem::recursive_directory_iterator(m_installation.Var()))
        EXPECT_EQ(file.path().filename().string().find("gui_pid"), std::string::npos) << file;
}

// Once a second each end looks whether the other lives: no wake-up may get lost over that.
TEST_P(LocalChannel, KeepsUpABriskExchange)
{
    Pair([](COsSocket& socket) {
        g_poslog->SetDebugLevel(0);
        // The echo goes on until a write fails, which happens when the server's end is gone.
        while (NetTestWrite(socket, NetTestRead(socket, 1024)) == OS_STS_SUCCESS) {
        }
    });
    g_poslog->SetDebugLevel(0);
    const std::string message = NetTestBytes(1024);
    // Runs for two to three seconds, as time() counts whole ones, and so spans more than one of
    // those looks.
    for (const time_t end = time(nullptr) + 3; time(nullptr) < end;) {
        ASSERT_EQ(NetTestWrite(*m_server, message), OS_STS_SUCCESS);
        ASSERT_EQ(NetTestRead(*m_server, message.size()), message);
    }
}

TEST_P(LocalChannel, EitherEndCancelsItsRead)
{
    const auto cancel = [](COsSocket& socket) {
        // The read would last ten minutes, so only the cancel can end it in time. The 50 ms before
        // it show that the read is really blocked.
        auto read = std::async([&] { return NetTestReadStatus(socket, 600000); });
        EXPECT_EQ(read.wait_for(std::chrono::milliseconds(50)), std::future_status::timeout);
        socket.CancelSelect();
        EXPECT_EQ(read.get(), OS_STS_CANCEL);
    };
    Pair([&](COsSocket& socket) {
        // The client first waits for "your turn", so the server's cancel is over before the client
        // tries its own.
        EXPECT_EQ(NetTestReadStatus(socket, kTestPatienceMs), OS_STS_SUCCESS);
        cancel(socket);
    });
    cancel(*m_server);
    NetTestWrite(*m_server, "your turn");
    EXPECT_EQ(m_client->Wait(), 0);
}

TEST_P(LocalChannel, AKilledPeerIsNoticed)
{
    Pair([](COsSocket& socket) {
        NetTestWrite(socket, std::string(1024, 'l'));
        NetTestReadStatus(socket, 600000);
    });
    // The message proves that the client is connected and running before it is killed.
    EXPECT_EQ(NetTestRead(*m_server, 1024).size(), 1024u);
    kill(m_client->Pid(), SIGKILL);
    // The queues learn of the death from the process that is watched, while shared memory reports
    // a plain failure.
    EXPECT_EQ(NetTestReadStatus(*m_server, 600000), UsesQueues() ? OS_STS_PROCESSEXITED : OS_STS_FAIL);
    if (!UsesQueues()) {
        // More than the ring holds, so that the write can't succeed by leaving its data there.
        EXPECT_EQ(NetTestWrite(*m_server, NetTestBytes(500000)), OS_STS_FAIL);
    }
    // The wait status of a process killed by a signal is the signal's number, 9 here. It can be
    // had only once, so the socket must not have collected it while watching the client.
    EXPECT_EQ(m_client->Wait(), SIGKILL) << "its status stays with who started it";
}

INSTANTIATE_TEST_SUITE_P(Local, LocalChannel,
                         testing::Values(OS_SOCKETTYPE_SHAREDMEMORY_READWRITE, OS_SOCKETTYPE_MESSAGEQUEUE_READWRITE));

// A class of its own, because the suite is instantiated for the queue type alone.
class LocalQueues : public LocalChannel {};

TEST_P(LocalQueues, CutDataIntoMessages)
{
    Pair([](COsSocket& socket) { NetTestWrite(socket, NetTestBytes(2500)); });
    // The client has ended before anything is read: its messages must outlast it, although the
    // queues' names are already gone.
    EXPECT_EQ(m_client->Wait(), 0);
    EXPECT_TRUE(Queues().empty()) << "nobody can come after the client";
    unsigned char message[4096];
    size_t count = 0;
    // A buffer one byte short of a full message is refused. Nothing may be taken from the queue by
    // that, as the loop still expects all three messages.
    EXPECT_EQ(m_server->Read(message, 1023, &count, 1), OS_STS_BADARG);
    // 2500 bytes make 1024 + 1024 + 452.
    for (const size_t size : {1024, 1024, 452}) {
        EXPECT_EQ(m_server->Read(message, sizeof message, &count, 1), OS_STS_SUCCESS);
        EXPECT_EQ(count, size);
    }
    // The client's end is reported only after its last message was read.
    EXPECT_EQ(m_server->Read(message, sizeof message, &count, 1), OS_STS_PROCESSEXITED);
}

TEST_P(LocalQueues, ArePrivateAndMadeOnce)
{
    m_services.emplace();
    COsSocket first;
    COsSocket second;
    // The port names two queues, one for each direction.
    ASSERT_EQ(first.Create("/run", "r1;w1", GetParam(), "gui"), OS_STS_SUCCESS);
    EXPECT_EQ(second.Create("/run", "r1;w1", GetParam(), "gui"), OS_STS_FAIL);
    // One name isn't enough for a channel that goes both ways. Neither failed attempt may add a
    // queue or remove those of the first socket, hence the two below.
    EXPECT_EQ(second.Create("/run", "r2", GetParam(), "gui"), OS_STS_FAIL);
    ASSERT_EQ(Queues().size(), 2u);
    for (const auto& queue : Queues())
        EXPECT_EQ(std::filesystem::status(queue).permissions(), std::filesystem::perms(0600));
    // Closing removes the queues' names even though no client ever came.
    first.Close(false);
    EXPECT_TRUE(Queues().empty());
}

INSTANTIATE_TEST_SUITE_P(Local, LocalQueues, testing::Values(OS_SOCKETTYPE_MESSAGEQUEUE_READWRITE));

class LocalOneWay : public NetTest {};

TEST_F(LocalOneWay, TheNameTellsAClientItsDirection)
{
    // The type is the server's view: with READONLY the server reads and the client has to write.
    for (const EOSSOCKETTYPE type : {OS_SOCKETTYPE_SHAREDMEMORY_READONLY, OS_SOCKETTYPE_SHAREDMEMORY_WRITEONLY,
                                     OS_SOCKETTYPE_MESSAGEQUEUE_READONLY, OS_SOCKETTYPE_MESSAGEQUEUE_WRITEONLY}) {
        SCOPED_TRACE(type);
        COsSocket server;
        COsSocket client;
        char address[32];
        char port[512];
        ASSERT_EQ(server.Create(nullptr, "0", type, "one"), OS_STS_SUCCESS);
        server.GetAddress(address, sizeof address, port, sizeof port);
        // A port that names no channel fails, and must leave the client fit for the proper Connect
        // that follows.
        EXPECT_EQ(client.Connect(address, "/run/x.socket"), OS_STS_FAIL);
        ASSERT_EQ(client.Connect(address, port), OS_STS_SUCCESS);
        ASSERT_EQ(server.Accept(kTestPatienceMs), OS_STS_SUCCESS);
        const bool serverReads = type == OS_SOCKETTYPE_SHAREDMEMORY_READONLY || type == OS_SOCKETTYPE_MESSAGEQUEUE_READONLY;
        COsSocket& reader = serverReads ? server : client;
        EXPECT_EQ(NetTestWrite(serverReads ? client : server, NetTestBytes(1024)), OS_STS_SUCCESS);
        EXPECT_EQ(NetTestRead(reader, 1024), NetTestBytes(1024));
        // The end that reads can't write, whichever of the two it is.
        EXPECT_EQ(NetTestWrite(reader, "back"), OS_STS_FAIL);
    }
}

}  // namespace
