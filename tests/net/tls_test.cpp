/*
 * Checks the TLS side of COsSocket against openssl s_server, and its fallback against a plain
 * COsSocket. Serve starts the openssl partner, ListenPlainly and AcceptPlainly play a peer that
 * doesn't answer the handshake properly, and m_client is the end under test. Connect returns only
 * when the handshake is decided, so tests that must accept and answer meanwhile run it through
 * std::async.
 */
#include <signal.h>

#include <future>

#include "os/core/log/os_coslog.h"
#include "tests/net/nettest.h"

namespace {

class Tls : public NetTest {
protected:
    // Unless the options say otherwise, it sends its input and keeps what it gets in /run/got.
    OsTestCommand& Serve(const std::string& options, int port = 5000)
    {
        // exec puts openssl in the place of the shell, so signals sent to the command's process
        // reach the server itself. The working folder is also where s_server looks for files when
        // it runs with -HTTP.
        return m_network.StartServer({"sh", "-c",
                                      "cd /run && exec openssl s_server -quiet -4 -cert " + m_certificate + " -accept " +
                                          std::to_string(port) + " " + options + " >got"},
                                     port);
    }
    EOSSTS Connect(EOSSOCKETTLS tls = OS_SOCKETTLS_ON, const char* port = "5000")
    {
        return m_client.Connect("127.0.0.1", port, "test", 0, false, 1000, true, false, tls);
    }
    // A peer that knows no TLS.
    void ListenPlainly()
    {
        ASSERT_EQ(m_plain.Create("127.0.0.1", "5000", OS_SOCKETTYPE_TCPIP, "plain"), OS_STS_SUCCESS);
        ASSERT_EQ(m_plain.Listen(5), OS_STS_SUCCESS);
    }
    void AcceptPlainly(COsSocket& peer)
    {
        // The connection gets a socket of its own, so m_plain goes on listening for the next one.
        ASSERT_EQ(peer.Create(nullptr, "0", OS_SOCKETTYPE_TCPIP, "plain", &m_plain), OS_STS_SUCCESS);
        ASSERT_EQ(peer.Accept(kTestPatienceMs), OS_STS_SUCCESS);
    }

    const std::string m_certificate = OsTestNetwork::MakeCertificate();
    COsSocket m_plain;
    COsSocket m_client;
};

class TlsVersions : public Tls, public testing::WithParamInterface<std::string> {};

TEST_P(TlsVersions, CarryMuchBothWays)
{
    g_poslog->SetDebugLevel(0);
    const std::string data = NetTestBytes(16 << 20);
    OsTestInstallation::Write("/run/data", data);
    // With -HTTP the server sends the file as it is and adds no header, so the bytes read must
    // equal the data exactly.
    Serve(GetParam() + " -HTTP", 5001);
    ASSERT_EQ(Connect(OS_SOCKETTLS_TRY, "5001"), OS_STS_SUCCESS);
    ASSERT_EQ(NetTestWrite(m_client, "GET /data HTTP/1.0\r\n\r\n"), OS_STS_SUCCESS);
    // Compared inside EXPECT_TRUE, since EXPECT_EQ would print 16 MiB on a failure.
    EXPECT_TRUE(NetTestRead(m_client, data.size()) == data);
    EXPECT_EQ(NetTestReadStatus(m_client, kTestPatienceMs), OS_STS_PROCESSEXITED);
    m_client.Close(false);

    // The close comes while much is still on its way.
    Serve(GetParam());
    ASSERT_EQ(Connect(), OS_STS_SUCCESS);
    m_client.SetRetry(300);
    ASSERT_EQ(NetTestWrite(m_client, data), OS_STS_SUCCESS);
    m_client.Close(true);
    EXPECT_TRUE(OsTestWaitUntil([&] { return OsTestInstallation::Read("/run/got") == data; }));
}

// The session tickets of TLS 1.3 make the connection readable without any data.
TEST_P(TlsVersions, ReadsEndByTimeOrCancel)
{
    OsTestCommand& server = Serve(GetParam());
    ASSERT_EQ(Connect(), OS_STS_SUCCESS);
    EXPECT_EQ(NetTestReadStatus(m_client, 200), OS_STS_TIMEOUT);
    server.Say("one record");
    EXPECT_EQ(NetTestRead(m_client, 4), "one ");
    char rest[16];
    // The server sent "one record" and a line feed together, and the read of four bytes took only
    // the beginning. The rest may already lie decrypted in the TLS library with nothing left on
    // the descriptor, so a wait on the descriptor alone would time out.
    EXPECT_EQ(m_client.ReadString(rest, sizeof rest, nullptr, 1), OS_STS_SUCCESS);
    EXPECT_STREQ(rest, "record\n");

    auto read = std::async([&] { return NetTestReadStatus(m_client, 600000); });
    // Still waiting after 50 ms, so the cancel meets a read in progress.
    EXPECT_EQ(read.wait_for(std::chrono::milliseconds(50)), std::future_status::timeout);
    m_client.CancelSelect();
    EXPECT_EQ(read.get(), OS_STS_OFFLINE);
}

// The leading dash is cut off because test names may hold only letters, digits and underscores.
INSTANTIATE_TEST_SUITE_P(Tls, TlsVersions, testing::Values("-tls1_2", "-tls1_3"),
                         [](const auto& version) { return version.param.substr(1); });

TEST_F(Tls, APeerThatStallsOrDiesCostsAStatus)
{
    signal(SIGPIPE, SIG_DFL);
    OsTestCommand& server = Serve("");
    ASSERT_EQ(Connect(), OS_STS_SUCCESS);
    m_client.SetSleepTime(1);
    // A stopped server keeps its connection but reads nothing. 64 MiB overfill the buffers, and
    // the write has to give up instead of waiting for ever.
    kill(server.Pid(), SIGSTOP);
    EXPECT_EQ(NetTestWrite(m_client, std::string(64 << 20, 'x')), OS_STS_OFFLINE);
    server.Stop(SIGKILL);
    m_client.Close(true);

    OsTestCommand& second = Serve("", 5001);
    ASSERT_EQ(Connect(OS_SOCKETTLS_ON, "5001"), OS_STS_SUCCESS);
    second.Stop(SIGKILL);
    EXPECT_EQ(NetTestWrite(m_client, std::string(64 << 20, 'x')), OS_STS_OFFLINE);
    // A further write after the failed one must again give a status, although the connection is
    // already broken.
    EXPECT_EQ(NetTestWrite(m_client, std::string(16384, 'x')), OS_STS_OFFLINE);
    m_client.Close(true);
    // signal returns the handler that was set before, so this shows that the socket left the
    // process's SIGPIPE handling as it found it.
    EXPECT_EQ(signal(SIGPIPE, SIG_DFL), SIG_DFL);
}

TEST_F(Tls, OnlyTryFallsBackToAPlainPeer)
{
    Configure(OS_CFGTAG_FORCEDELAYAFTERTLS, "0");
    ListenPlainly();
    // OS_SOCKETTLS_TRY has to come last, because the plain connection it leaves in m_client is
    // used below.
    for (const EOSSOCKETTLS tls : {OS_SOCKETTLS_ON, OS_SOCKETTLS_TRY}) {
        auto connect = std::async([&] { return Connect(tls); });
        COsSocket greeted;
        AcceptPlainly(greeted);
        NetTestWrite(greeted, "<no idea what you mean/>");
        EXPECT_EQ(connect.get(), tls == OS_SOCKETTLS_ON ? OS_STS_FAIL : OS_STS_SUCCESS);
    }
    COsSocket peer;
    // The greeted connection was spent on the failed handshake. The fallback made a second one,
    // which waits in the backlog until it is accepted here.
    AcceptPlainly(peer);
    NetTestWrite(m_client, "plain");
    EXPECT_EQ(NetTestRead(peer, 5), "plain");
}

TEST_F(Tls, AHandshakeWithASilentPeerEnds)
{
    ListenPlainly();
    auto cancelled = std::async([&] { return Connect(OS_SOCKETTLS_TRY); });
    COsSocket peer;
    AcceptPlainly(peer);
    // The first byte is the start of the client's handshake, so the cancel comes when that is
    // under way. A cancelled handshake must fail even with OS_SOCKETTLS_TRY and not fall back.
    NetTestRead(peer, 1);
    m_client.CancelSelect();
    EXPECT_EQ(cancelled.get(), OS_STS_FAIL);

    // Nobody answers or cancels this one, so it has to end by its own limit, not before ten
    // seconds.
    EXPECT_GE(Milliseconds([&] { EXPECT_EQ(Connect(), OS_STS_FAIL); }), 10000);
}

TEST_F(Tls, AMissingLibraryIsLookedForAgain)
{
    // The server runs from the start, so the failures below come from the library and not from a
    // missing peer.
    Serve("");
    Configure(OS_CFGTAG_FORCELIBSSL, "/run/nothing.so");
    EXPECT_EQ(Connect(), OS_STS_FAIL);
    EXPECT_TRUE(m_installation.IsLogged("libssl not installed...</run/nothing.so>"));
    // This library can be loaded but has none of libssl's functions, so a successful load alone
    // mustn't count.
    Configure(OS_CFGTAG_FORCELIBSSL, "libz.so.1");
    EXPECT_EQ(Connect(), OS_STS_FAIL);
    Configure(OS_CFGTAG_FORCELIBSSL, "");
    EXPECT_EQ(Connect(), OS_STS_SUCCESS);
}

}  // namespace
