// The real service, the real connection program and an application, on a computer of their own: scanners come and go.

#include <arpa/inet.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <signal.h>
#include <sys/socket.h>
#include <sys/stat.h>

#include <chrono>
#include <filesystem>
#include <regex>

#include "os/core/os_guards.h"
#include "tests/support/common/network.h"
#include "tests/support/sandbox/sandbox.h"

using testing::HasSubstr;
using testing::Not;

namespace {

using Box = OsTestSandbox;
// Plays whole sessions in a sandbox and checks them from outside, through exit codes, list files,
// the log and the output of a watching application. Typically a test starts a simulated scanner,
// the service and a watcher, pairs them if needed with ListingPair, then changes the scanner with
// Tell and waits for the effect. The processes work on their own, so effects are waited for, not
// read once. The box is made before the service and the watcher, and therefore outlives their
// handles.
const std::string kListingAddress = "127.3.4.5";

// Reads the file anew at each try, because the service rewrites it some time after the scanner has
// gone. The result is false if the text is still there when the wait ends.
bool ListingLacks(const std::string& file, const std::string& text)
{
    return OsTestWaitUntil([&] { return Box::Read(file).find(text) == std::string::npos; });
}

// A connection to the lock port holds bytes that the scanner hasn't read.
bool ListingHasWaitingPing()
{
    // In the kernel's table, ports are in hex: 1388 is 5000. State 01 is established and 08 is
    // closed by the other side. Then come the send queue, which must be empty, and the receive
    // queue, which must not: "00000000:00000004" matches, "00000000:00000000" doesn't.
    return std::regex_search(Box::Read("/proc/net/tcp"), std::regex(":1388 \\w+:\\w+ 0[18] 0{8}:0*[1-9A-F]"));
}

void ListingPair(const Box::Words& options, int expected = 0)
{
    Box::Words words = {Box::kConnect};
    words.insert(words.end(), options.begin(), options.end());
    std::string output;
    // Returns once the connection tool has ended, so the caller can read its results at once. Its
    // output is shown only if the exit code isn't the expected one.
    ASSERT_EQ(Box::Run(Box::kUser, words, &output), expected) << output;
}

TEST(Listing, FollowsAUsbScannerAndTheNextOneOfItsModel)
{
    Box box;
    box.StartScanner({"--usb"});
    const auto service = box.StartService();
    const auto application = box.StartWatcher();
    // Another process whose sockets have the same numbers as the service's.
    const auto neighbour = box.Start(Box::kUser, {"python3", "-uc", R"(
import socket, sys
ears = [socket.socket(socket.AF_NETLINK, socket.SOCK_RAW, 15) for _ in range(40)]
for ear in ears:
    ear.bind((0, 1))
print("listens")
sys.stdin.read())"});
    // The sockets must be bound before the scanner is first unplugged. The script then waits on
    // its input, which keeps them open during the test.
    ASSERT_TRUE(neighbour->WaitFor("listens")) << neighbour->Output();
    // The third round brings back the first scanner, so one that was listed and removed before
    // must be taken up again.
    for (const std::string serial : {"10000001", "10000002", "10000001"}) {
        ASSERT_TRUE(application->WaitFor("connected\n"));
        EXPECT_TRUE(box.WaitForText(Box::kPnpList, serial));
        EXPECT_TRUE(box.WaitForText(Box::kLists + "usb.list", serial));
        box.Tell("unplug");
        ASSERT_TRUE(application->WaitFor("disconnected\n"));
        EXPECT_TRUE(ListingLacks(Box::kPnpList, serial) && ListingLacks(Box::kLists + "usb.list", serial));
        // The number changes while the scanner is unplugged, so what gets plugged in is another
        // scanner of the same model.
        box.Tell(serial == "10000001" ? "set SerialNum 10000002" : "set SerialNum 10000001");
        box.Tell("plug");
    }
    ASSERT_TRUE(application->WaitFor("connected\n"));
    // An orderly end has to tell the application that the scanner is gone, delete the list and
    // leave no udevadm process behind.
    EXPECT_EQ(service->Stop(SIGTERM), 0);
    EXPECT_TRUE(application->WaitFor("disconnected\n"));
    EXPECT_FALSE(std::filesystem::exists(Box::kPnpList));
    EXPECT_THAT(box.Find("/usr/bin/udevadm"), testing::IsEmpty());
}

TEST(Listing, MissesNoScannerWhenItsWatcherIsKilled)
{
    Box box;
    box.StartScanner({"--usb"});
    EXPECT_EQ(box.StartService()->Stop(SIGTERM), 0);  // it starts afresh once it has written the first filter
    const auto service = box.StartService();
    const auto application = box.StartWatcher();
    ASSERT_TRUE(application->WaitFor("connected\n"));
    for (const std::string change : {"unplug", "plug"}) {
        const std::vector<pid_t> watchers = box.Find(std::filesystem::canonical("/usr/bin/udevadm"));
        // In the second round this also shows that the killed watcher was replaced, and by just
        // one.
        ASSERT_EQ(watchers.size(), 1u);
        // Killed right before the change, the watcher can't report it. The service has to find out
        // by itself what happened in the gap.
        kill(watchers.front(), SIGKILL);
        box.Tell(change);
        // The line break in front matters: "connected" alone is also the end of "disconnected".
        EXPECT_TRUE(application->WaitFor(change == "plug" ? "\nconnected\n" : "disconnected")) << change;
    }
    box.Tell("unplug");
    EXPECT_TRUE(application->WaitFor("disconnected\n"));
}

TEST(Listing, OutlivesAServiceThatIsKilled)
{
    Box box;
    box.StartScanner({"--usb"});
    auto service = box.StartService();
    const auto application = box.StartWatcher();
    ASSERT_TRUE(application->WaitFor("connected\n"));
    // SIGKILL gives the service no chance to tidy up. The online file checked below is still
    // there, so the application has to notice the death in another way.
    service->Stop(SIGKILL);
    EXPECT_TRUE(application->WaitFor("disconnected\n", 2000));
    ASSERT_TRUE(std::filesystem::exists(Box::kOnline));
    service = box.StartService();
    EXPECT_TRUE(application->WaitFor("connected\n"));
}

TEST(Listing, WithPerUserFoldersTakesTheUsersButtonsAlongAndStaysTheSameComputer)
{
    const std::string own = Box::kHome + "/.scannerlogs/pilvo/common/velmond/filters/";
    const std::string pcid = "12345678-1234-1234-1234-123456789012";
    Box box;
    box.Write("/opt/pilvo/common/const.ini", "UseUsersFolder=yes\n", Box::kRoot);
    ASSERT_EQ(box.Run(Box::kUser, {"mkdir", "-p", own}), 0);
    box.BindButtons({{1, "/bin/true", {}, "Mine"}});
    // The user's own file holds the only copy once the shared one is removed below, so the
    // registration of "Mine" proves that it was taken along.
    box.Write(own + "zor_pilvo.buttons", box.Read(Box::kButtons), Box::kUser, 0600);
    box.Write(own + "zor_other.buttons", box.Read(Box::kButtons), Box::kUser, 0666);
    box.Write(own + "pcid.txt", pcid);
    std::filesystem::remove(Box::kButtons);

    box.StartScanner({"--usb"});
    const auto service = box.StartService();
    EXPECT_TRUE(box.WaitForRegistration("Mine"));
    // The identifier the user already had must be kept, otherwise scanners would see another
    // computer.
    EXPECT_EQ(box.Read(own + "pcid.txt"), pcid);
    // The file is moved, not copied, and stays readable for its owner alone.
    EXPECT_FALSE(std::filesystem::exists(own + "zor_pilvo.buttons"));
    EXPECT_EQ(std::filesystem::status(Box::kButtons).permissions(), std::filesystem::perms(0600));
    EXPECT_FALSE(std::filesystem::exists(Box::kFilters + "zor_other.buttons"));  // everybody could have written it
    EXPECT_TRUE(std::filesystem::exists(own + "zor_other.buttons"));
    EXPECT_EQ(std::filesystem::status(Box::kHome + "/.scannerlogs").permissions(), std::filesystem::perms::owner_all);
}

class ListingByAddress : public testing::TestWithParam<bool> {};

TEST_P(ListingByAddress, HasAPairedScannerWhileItIsSwitchedOn)
{
    Box box;
    // Asked for before the service runs and used at the end, when it must stop in time although a
    // scanner hangs.
    const int limit = box.StopLimit();
    box.StartScanner(GetParam() ? Box::Words{"--net", kListingAddress, "--tls"} : Box::Words{"--net", kListingAddress});
    const auto service = box.StartService();
    // The address can also be given in hex: 7f 03 04 05 is 127.3.4.5.
    ListingPair({"-n", "7f030405"});
    EXPECT_THAT(box.Read(Box::kPnpList), HasSubstr("<staticip>"));
    EXPECT_TRUE(box.WaitForText(Box::kLists + "net.list", kListingAddress));
    // A scanner paired by its address is asked directly, so no browser for announcements needs to
    // run.
    EXPECT_THAT(box.Find("/usr/bin/avahi-browse"), testing::IsEmpty());

    const auto application = box.StartWatcher();
    ASSERT_TRUE(application->WaitFor("connected\n"));
    box.Tell("unplug");
    ASSERT_TRUE(application->WaitFor("disconnected\n"));
    // Another scanner now answers at the paired address. It must not be listed in place of the
    // paired one, and the log asks for a new pairing.
    box.Tell("set SerialNum 10000002");
    box.Tell("plug");
    ASSERT_TRUE(box.WaitForLog("rerun the connection tool"));
    EXPECT_THAT(box.Read(Box::kPnpList), Not(HasSubstr("<device>")));
    // With the old number back, the scanner is listed again without being paired anew.
    box.Tell("set SerialNum 10000001");
    EXPECT_TRUE(application->WaitFor("connected\n"));

    // A scanner that hangs still takes connections, and the poller waits long for its echo.
    const pid_t scanner = box.Find("/run/bin/scanner").at(0);
    kill(scanner, SIGSTOP);
    // Only when the ping lies unread is the poller really waiting for its echo, and that is the
    // moment in which the service must be able to stop.
    EXPECT_TRUE(OsTestWaitUntil(ListingHasWaitingPing));
    EXPECT_EQ(service->Stop(SIGTERM, limit), 0);
    // A stopped process acts on most signals only once it continues, so the scanner is woken
    // before the box is taken down.
    kill(scanner, SIGCONT);
}
INSTANTIATE_TEST_SUITE_P(Tls, ListingByAddress, testing::Bool());

TEST(Listing, EndsWhileTheNameServerIsSilent)
{
    Box box;
    const int limit = box.StopLimit();
    const OsTestNetwork network;
    const OsDescriptor server(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    const sockaddr_in own = {AF_INET, htons(53), {htonl(INADDR_LOOPBACK)}, {}};
    // The socket takes the name server's port on the loopback address and never answers, so a
    // lookup hangs instead of failing at once.
    ASSERT_EQ(bind(server.Get(), reinterpret_cast<const sockaddr*>(&own), sizeof own), 0);
    // The filter is written by hand, as pairing by name would need a name server that answers.
    box.Write(Box::kFilter,
              "<devicelist><device><group>models</group><devicetype>adf</devicetype><folder>zor_pilvo</folder>"
              "<velmond>true</velmond><staticip><vid>0xfeed</vid><pid>0x1000</pid><ipdns>scan1.test</ipdns>"
              "<ipv4>127.3.4.5</ipv4><serialnumber>10000001</serialnumber></staticip></device></devicelist>",
              Box::kUser, 0666);
    const auto service = box.StartService();
    // Throws away the questions that have come so far, without waiting. The poll below therefore
    // sees one that was asked later and is still open when the service is stopped.
    for (char start[512]; recv(server.Get(), start, sizeof start, MSG_DONTWAIT) > 0;) {
    }
    pollfd question = {server.Get(), POLLIN, 0};
    ASSERT_EQ(poll(&question, 1, kTestPatienceMs), 1);
    EXPECT_EQ(service->Stop(SIGTERM, limit), 0);
}

TEST(Listing, HasAScannerThatIsPairedByNameWhateverTheNameServerSays)
{
    Box box;
    OsTestNetwork network;
    // The server answers for names under "test" by itself, so one without a record is reported as
    // unknown, not passed on. The network keeps the server, the caller gets a reference to stop it
    // with.
    const auto serve = [&](const char* record) -> OsTestCommand& {
        return network.StartServer(
            {"dnsmasq", "-k", "--conf-file=/dev/null", "--no-resolv", "--no-hosts", "--user=root", "--group=root",
             "--pid-file=", "--listen-address=127.0.0.1", "--bind-interfaces", "--local=/test/", record},
            53);
    };
    OsTestCommand* server = &serve("--host-record=scan1.test,127.3.4.5");
    box.StartScanner({"--net", kListingAddress});
    const auto service = box.StartService();
    ListingPair({"-n", "scan1.test"});
    const auto application = box.StartWatcher();
    ASSERT_TRUE(application->WaitFor("connected\n"));

    const auto scans = [] {
        std::string output;
        EXPECT_EQ(Box::Run(Box::kUser, {Box::kScanPages, Box::kDriver, "--out", "/tmp/pages"}, &output), 0) << output;
    };
    // First no server answers at all, then one that doesn't know the name. In both cases scanning
    // must still work, and the application must not see the scanner go.
    server->Stop(SIGTERM);
    scans();
    server = &serve("--host-record=other.test,127.3.4.5");
    scans();
    server->Stop(SIGTERM);
    EXPECT_THAT(application->Output(), Not(HasSubstr("disconnected")));

    // Now the name leads to another address. This answer has to be followed: the list gets the new
    // address, and the application sees the scanner go and come back.
    serve("--host-record=scan1.test,127.3.4.6");
    box.StartScanner({"--net", "127.3.4.6"});
    EXPECT_TRUE(box.WaitForText(Box::kPnpList, "<ipv4><![CDATA[127.3.4.6]]>"));
    EXPECT_TRUE(application->WaitFor("disconnected\nconnected\n"));
}

TEST(Listing, FollowsAnAnnouncedScannerToItsNewAddress)
{
    Box box;
    OsTestNetwork network;
    network.StartDiscovery();
    box.StartScanner({"--net", kListingAddress});
    box.Tell("set ETH0_IP_MODE DHCP");
    auto announcement = network.Announce("scan1");
    const auto service = box.StartService();
    ListingPair({"-n", kListingAddress});
    EXPECT_TRUE(box.WaitForText(Box::kPnpList, "<ether>"));

    // Its service stays known meanwhile.
    announcement.pop_front();
    // Gives the same host name a new address, so that the service that is still announced leads to
    // the scanner's new place.
    const OsTestCommand moved({"avahi-publish", "-a", "-R", "scan1.local", "127.3.4.6"});
    box.StartScanner({"--net", "127.3.4.6"});
    EXPECT_TRUE(box.WaitForText(Box::kPnpList, "127.3.4.6"));
}

TEST(Listing, HasAPairedScannerWhileItAnnouncesItself)
{
    Box box;
    box.Set("ForceMonitorMask", "3");  // its address isn't asked
    OsTestNetwork network;
    network.StartDiscovery();
    box.StartScanner({"--net", kListingAddress});
    box.Tell("set ETH0_IP_MODE DHCP");
    // Same maker and product numbers as the paired scanner but another serial number, so it is
    // announced and yet must never be listed.
    const auto stranger =
        network.Announce("scan2", "scan2", "127.3.4.6", {"sn=10000002", "vid=0xfeed", "pid=0x1000", "lockportin=5001"});
    auto announcement = network.Announce("scan1");
    const auto service = box.StartService();
    ListingPair({"-n", kListingAddress});
    EXPECT_THAT(box.Read(Box::kPnpList), testing::AllOf(HasSubstr("<ether>"), HasSubstr(kListingAddress)));

    const auto application = box.StartWatcher();
    ASSERT_TRUE(application->WaitFor("connected\n"));
    // Only the announcement ends. The scanner itself goes on running, so the disconnection can
    // come from nothing else.
    announcement.clear();
    ASSERT_TRUE(application->WaitFor("disconnected\n"));
    announcement = network.Announce("scan1");
    EXPECT_TRUE(application->WaitFor("connected\n"));
    EXPECT_THAT(box.Read(Box::kPnpList), Not(HasSubstr("10000002")));
    EXPECT_EQ(service->Stop(SIGTERM, 2000), 0);
}

TEST(Listing, LearnsAScannersAddressOverUsb)
{
    Box box;
    box.StartScanner({"--usb", "--net", kListingAddress});
    const auto service = box.StartService();
    // No scanner is at this address, so pairing fails with 254.
    ListingPair({"-n", "127.3.4.6"}, 254);
    ListingPair({"-u"});
    // Pairing over USB also stored the network address. With the cable gone, the scanner is
    // therefore listed by that address.
    EXPECT_THAT(box.Read(Box::kFilter), HasSubstr(kListingAddress));
    box.Tell("unplug usb");
    EXPECT_TRUE(box.WaitForText(Box::kPnpList, "<staticip>"));
}

TEST(Listing, LeavesAPairedScannerWithoutButtonsToApplications)
{
    Box box;
    box.StartScanner({"--usb"});
    box.Tell("set UserMode SINGLE");
    const auto service = box.StartService();
    ListingPair({"-u"});
    std::string output;
    // Scanning as an ordinary user succeeds only if neither the pairing nor the service has kept
    // the scanner for itself.
    EXPECT_EQ(Box::Run(Box::kUser, {Box::kScanPages, Box::kDriver, "--out", "/tmp/pages"}, &output), 0) << output;
}

TEST(Listing, DoesNotPairAScannerThatBelongsToAnotherComputer)
{
    Box box;
    box.StartScanner({"--net", kListingAddress});
    box.Tell("set UserMode SINGLE");
    box.Tell("owner 12345678-1234-1234-1234-123456789012");
    const auto service = box.StartService();
    ListingPair({"-n", kListingAddress}, 249);
    const auto application = box.StartWatcher();
    // The log shows that the service has looked at the scanner and turned it down. Without this
    // wait, the check below could pass just because nothing had happened yet.
    ASSERT_TRUE(box.WaitForLog("disabled (not owner)"));
    EXPECT_THAT(application->Output(), Not(HasSubstr("connected")));
}

}  // namespace
