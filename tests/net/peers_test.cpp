// Any user can connect to a port of the loopback.

#include <pwd.h>

#include <filesystem>

#include "os/core/log/os_coslogcollector.h"
#include "os/core/threads/os_costhread.h"
#include "tests/net/nettest.h"

namespace {

class Peers : public NetTest {
protected:
    // Connects as that user, sends the text, and waits until the server hangs up.
    OsTestCommand& Visit(const std::string& user, const std::string& host, const std::string& port, const std::string& text)
    {
        // bash hands the words after the script to it as $0, $1 and $2, so host, port and text
        // aren't parsed as shell code. "connected" is printed only after the text was sent, and
        // cat then keeps the connection open.
        OsTestCommand& visitor = m_visitors.emplace_back(std::vector<std::string>{
            "setpriv", "--reuid", user, "bash", "-c", "exec 3<>/dev/tcp/$0/$1; echo -n \"$2\" >&3; echo connected; cat <&3",
            host, port, text});
        EXPECT_TRUE(visitor.WaitFor("connected")) << visitor.Output();
        return visitor;
    }

    // A list, because a reference returned by Visit must stay valid when further visitors are
    // added.
    std::list<OsTestCommand> m_visitors;
};

TEST_F(Peers, OnlyOurOwnUserIsTakenForAStartedProgram)
{
    // The second form is the same address mapped into IPv6. The visitor's end is then an IPv6
    // socket, and its user must be found all the same.
    for (const std::string host : {"127.0.0.1", "::ffff:127.0.0.1"}) {
        SCOPED_TRACE(host);
        COsSocket server;
        COsThread starter;
        char port[16];
        ASSERT_EQ(server.Create("127.0.0.1", "0", OS_SOCKETTYPE_TCPIP, "test"), OS_STS_SUCCESS);
        ASSERT_EQ(server.Listen(5), OS_STS_SUCCESS);
        server.GetAddress(nullptr, 0, port, sizeof port);

        Visit("nobody", host, port, "evil");
        // The connection of nobody is turned away and the wait goes on, so the call ends by time
        // and not with an error.
        EXPECT_EQ(server.Accept(50, &starter), OS_STS_TIMEOUT);
        // The end of one who has left reads as root's.
        OsTestNetwork::Run("setpriv --reuid nobody bash -c 'echo -n gone >/dev/tcp/" + host + "/" + port + "'");
        Visit("root", host, port, "ours");
        // The visitor who has left is ahead in the queue. One call has to pass over him and reach
        // ours, as the text read below proves.
        ASSERT_EQ(server.Accept(kTestPatienceMs, &starter), OS_STS_SUCCESS);
        EXPECT_EQ(NetTestRead(server, 4), "ours");
    }
    EXPECT_TRUE(
        m_installation.IsLogged("turned away a peer that isn't our user's..." + std::to_string(getpwnam("nobody")->pw_uid)));
}

TEST_F(Peers, AnotherUsersLogsStayBelowTheDataFolder)
{
    COsLogCollector collector(LOGCOLLECTORMODE_CENTRAL, nullptr);
    ASSERT_EQ(collector.Start(nullptr, true), OS_STS_SUCCESS);
    // Visitors may come only when the collector is up, which shows in the lock that a client can
    // test.
    ASSERT_TRUE(OsTestWaitUntil([] { return COsLogCollector(LOGCOLLECTORMODE_CENTRALCLIENT, nullptr).LockTest(); }));
    // The path of b.log begins with the data folder, but its dots lead out again, so comparing the
    // beginnings of paths isn't enough. Root may write outside the folder.
    const struct {
        const char* user;
        std::string log;
        bool written;
    } cases[] = {{"nobody", "/run/theirs/a.log", false},
                 {"nobody", m_installation.Var("/../../run/theirs/b.log"), false},
                 {"nobody", m_installation.Var("/theirs/c.log"), true},
                 {"root", "/run/ours/d.log", true}};
    for (const auto& [user, log, written] : cases) {
        // The visitor ends only when the collector hangs up, so Wait keeps the file from being
        // read too early.
        Visit(user, "127.0.0.1", "41114", "<log><logfile>" + log + "</logfile></log>text|||EEXXIITT|||").Wait();
        EXPECT_EQ(OsTestInstallation::Read(log), written ? "text" : "") << log;
    }
    EXPECT_FALSE(std::filesystem::exists("/run/theirs"));
}

}  // namespace
