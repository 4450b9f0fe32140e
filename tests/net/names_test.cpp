/*
 * Checks name look-ups, pings, hardware addresses and the socket side log inside a network that
 * the test controls. Names are answered either by the name server that m_network starts or by a
 * UDP socket which a test binds to port 53 of the loopback, so that it can damage or withhold the
 * reply. LookUp folds status and output of the resolver into one word, which lets cases be written
 * as pairs of name and address. A test that plays the server itself runs LookUp through
 * std::async, because the look-up blocks until it is answered.
 */
#include <arpa/inet.h>
#include <sys/socket.h>

#include <future>
#include <thread>

#include "os/config/os_coscfg_ask.h"
#include "os/core/os_guards.h"
#include "os/monitor/os_cosmonitor.h"
#include "os/net/os_cosdnsresolver.h"
#include "tests/net/nettest.h"

namespace {

using namespace std::string_literals;

class Names : public NetTest {
protected:
    // "none" for a failure, which leaves nothing in the output.
    static std::string LookUp(const char* name)
    {
        // Starts with text that is no address, so a failed look-up that leaves the buffer alone is
        // noticed: *address would be non-zero while the status is OS_STS_FAIL.
        char address[32] = "stale";
        const EOSSTS status = COsDnsResolver::DnsLookup(name, address, sizeof address);
        EXPECT_EQ(status, *address ? OS_STS_SUCCESS : OS_STS_FAIL) << name;
        return *address ? address : "none";
    }
};

TEST_F(Names, ComeFromTheNameServer)
{
    // words.test exists but has only a text record, so a reply without an address has to count as
    // a failure too.
    m_network.StartNameServer({"--txt-record=words.test,hello"});
    const char* const cases[][2] = {
        {"scan1.test", "127.3.4.5"}, {"alias.test", "127.3.4.5"}, {"10.1.2.3", "10.1.2.3"}, {"010.1.2.3", "none"},
        {"nobody.test", "none"},     {"words.test", "none"},      {"localhost", "none"},    {"", "none"}};
    for (const auto& [name, address] : cases)
        EXPECT_EQ(LookUp(name), address) << name;

    char text[256];
    // GetIPv4 resolves localhost although DnsLookup above refuses it.
    EXPECT_EQ(COsSocket::GetIPv4("localhost", text, sizeof text), OS_STS_SUCCESS);
    EXPECT_STREQ(text, "127.0.0.1");
    EXPECT_EQ(COsSocket::GetIPv4("nobody.test", text, sizeof text), OS_STS_FAIL);
    EXPECT_EQ(COsSocket::GetDnsName("127.3.4.5", text, sizeof text), OS_STS_SUCCESS);
    EXPECT_STREQ(text, "scan1.test");
}

TEST_F(Names, OfDiscoveredScannersNeedNoNameServer)
{
    OsTestInstallation::Write(
        OsCfgPath(OS_PATH_WRITEABLE_FILE_VELMOND_NETLIST),
        "<devicelist><device><staticip><mdnsname>Scan1._scanner._tcp.local</mdnsname><ipv4>10.0.0.1</ipv4>"
        "</staticip></device><device><ether><ipv4><![CDATA[10.1.2.3]]></ipv4>"
        "<mdnsname><![CDATA[Scan1._scanner._tcp.local]]></mdnsname></ether></device></devicelist>");
    EXPECT_EQ(LookUp("scan1"), "none") << "only the process that discovers trusts the list";
    // Set only after the look-up above, which has to fail with the same list already in place.
    s_u32ForceMonitorMask = OS_MONITORMASK_DISCOVERY;
    EXPECT_EQ(LookUp("scan1"), "10.1.2.3");
    EXPECT_EQ(LookUp("SCAN1.local"), "10.1.2.3");
    EXPECT_EQ(LookUp("scan2"), "none");
}

// A long reply comes over TCP, and the system tells its whole length although it stored only the begin.
TEST_F(Names, AnOverlongReplyDoesNoHarm)
{
    std::vector<std::string> records;
    for (int number = 0; number < 400; ++number)
        records.push_back("--host-record=many.test,10.0." + std::to_string(number / 200) + "." +
                          std::to_string(number % 200));
    m_network.StartNameServer(records);
    EXPECT_EQ(LookUp("many.test"), "none");
    // An ordinary look-up afterwards shows that the long reply left the resolver usable.
    EXPECT_EQ(LookUp("scan1.test"), "127.3.4.5");
}

TEST_F(Names, ADamagedReplyGivesNoAddress)
{
    const OsDescriptor server(socket(AF_INET, SOCK_DGRAM, 0));
    const sockaddr_in own = {AF_INET, htons(53), {htonl(INADDR_LOOPBACK)}};
    ASSERT_EQ(bind(server.Get(), reinterpret_cast<const sockaddr*>(&own), sizeof own), 0);
    // The s suffix keeps the zero bytes, at which a plain C string would end. The cases append
    // length and data: four bytes as announced, four announced but two present, and two announced
    // and present, which is too short for an IPv4 address.
    const std::string record = "\xc0\x0c\0\1\0\1\0\0\0\x3c"s;
    const std::pair<std::string, const char*> cases[] = {
        {record + "\0\4\x0a\1\2\3"s, "10.1.2.3"}, {record + "\0\4\x0a\1"s, "none"}, {record + "\0\2\x0a\1"s, "none"}};
    for (const auto& [answer, address] : cases) {
        auto lookup = std::async(LookUp, "scan1.test");
        std::string message(512, '\0');
        sockaddr client;
        socklen_t size = sizeof client;
        message.resize(recvfrom(server.Get(), message.data(), message.size(), 0, &client, &size));
        // The question itself becomes the reply. Its first two bytes, the id, stay so that the
        // resolver accepts it; the next six become the response flags and the counts of one
        // question and one answer.
        message.replace(2, 6, "\x81\x80\0\1\0\1"s) += answer;
        sendto(server.Get(), message.data(), message.size(), 0, &client, size);
        EXPECT_EQ(lookup.get(), address);
    }
}

TEST_F(Names, ASilentServerHoldsNobodyWhoMustEnd)
{
    const OsDescriptor server(socket(AF_INET, SOCK_DGRAM, 0));
    const sockaddr_in own = {AF_INET, htons(53), {htonl(INADDR_LOOPBACK)}};
    ASSERT_EQ(bind(server.Get(), reinterpret_cast<const sockaddr*>(&own), sizeof own), 0);
    auto first = std::async(LookUp, "scan1.test");
    char question[512];
    // Once the question has arrived, the first look-up is surely waiting, so the guard below meets
    // a look-up in progress and not one still to begin.
    ASSERT_GT(recv(server.Get(), question, sizeof question, 0), 0);
    const long waited = Milliseconds([&] {
        // While the guard lives, both the waiting look-up and a new one must fail soon. A dotted
        // address needs no server and still works.
        const OsLookUpsOff off;
        EXPECT_EQ(first.get(), "none");
        EXPECT_EQ(LookUp("scan1.test"), "none");
        EXPECT_EQ(LookUp("10.1.2.3"), "10.1.2.3");
    });
    EXPECT_LT(waited, 5000) << "half of what the resolver takes";
}

TEST_F(Names, APingHearsOnlyItsOwnEcho)
{
    m_network.AddAdapter();
    // This ping gets no answer. The loop sends others meanwhile, at least one, so that foreign
    // echo replies arrive while it waits and must not be taken for its own.
    auto silent = std::async([] { return COsSocket::Ping("10.77.0.2", 2, 150); });
    do
        EXPECT_EQ(COsSocket::Ping("127.0.0.1", 1, kTestPatienceMs), OS_STS_SUCCESS);
    while (silent.wait_for(std::chrono::milliseconds(10)) == std::future_status::timeout);
    EXPECT_EQ(silent.get(), OS_STS_TIMEOUT);
    EXPECT_EQ(COsSocket::Ping("nobody.test", 1, 10), OS_STS_FAIL);

    OsTestNetwork::Run("echo 1 >/proc/sys/net/ipv4/icmp_echo_ignore_all");
    EXPECT_EQ(COsSocket::Ping("127.0.0.1", 1, 50), OS_STS_TIMEOUT) << "its own request is no answer";
}

TEST_F(Names, AdaptersAreKnownByTheirHardwareAddress)
{
    m_network.AddAdapter();
    OsTestNetwork::Run("ip link set enscan0 address 0a:bb:cc:00:00:01");
    // The address was set in lower case with colons, the prefix has upper case and dashes. The
    // loopback's hardware address is all zeros, which must not match.
    EXPECT_TRUE(COsSocket::CheckMacAddressPrefix("0A-BB-CC"));
    EXPECT_FALSE(COsSocket::CheckMacAddressPrefix("00-00-00"));
}

TEST_F(Names, TheSideLogTakesFailuresAndDetails)
{
    // With errno 0 the level 1 call leaves no line, while the level 2 call does. The third column
    // is errno in decimal, 32 for EPIPE, and logging must leave errno as it was.
    errno = 0;
    SideLog(1, "src/unit", 6, "nothing failed");
    SideLog(2, "src/unit", 7, "detail %d", 1);
    errno = EPIPE;
    SideLog(1, "src/unit", 8, "failure");
    EXPECT_EQ(errno, EPIPE);
    EXPECT_EQ(OsTestInstallation::Read(OsCfgSetting(OS_CFGTAG_LOGDIRECTORY) + "/socketsidelog.txt"s),
              "unit                 000007 00000000 detail 1\r\nunit                 000008 00000032 failure\r\n");
}

}  // namespace
