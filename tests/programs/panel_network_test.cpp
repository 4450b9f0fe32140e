// The buttons of a scanner that is paired over the network.

#include "tests/programs/panel.h"

namespace {

// Drives the service with a scanner on the network: paired by address, by name or by the panel's
// code, announced or not, with or without TLS. The tests then take something away, such as the
// scanner, its name server, its address or the service, and check that presses or a running scan
// get through. kPnpList shows how the service currently knows the scanner, and the logs show which
// server it asks. Each change is therefore awaited there before the next step, or two changes
// could blur into one.
struct NetworkKind {
    const char* name;
    bool announced;  // else only its static address is known
    bool tls;
    const char* server;
};

// GoogleTest finds this by the argument's namespace, so it must stay beside NetworkKind. Without
// it a failure would show the parameter as raw bytes.
void PrintTo(const NetworkKind& kind, std::ostream* out)
{
    *out << kind.name;
}

class NetworkPanel : public Panel, public testing::WithParamInterface<NetworkKind> {};

TEST_P(NetworkPanel, APressStartsTheProgramAlsoAfterTheScannerWasOff)
{
    const NetworkKind& kind = GetParam();
    StartScanner(kind.tls ? Words{"--net", kAddress, "--tls"} : Words{"--net", kAddress});
    if (kind.announced)
        Announce();
    const Running service = StartService();
    ASSERT_NO_FATAL_FAILURE(Pair());
    Write("/etc/hosts", Read("/etc/hosts") + kAddress + " scan1.local\n", kRoot);  // as the system's mDNS module would
    // The address in the request tells whether the service has chosen http or https.
    ASSERT_TRUE(WaitForLog(std::string("req <GET> <") + kind.server + "/api/scanner/event"));
    EXPECT_TRUE(WaitForText(kPnpList, kind.announced ? "<ether>" : "<staticip>"));
    EXPECT_TRUE(PressStartsOnce());

    const Running application = StartWatcher();
    ASSERT_TRUE(application->WaitFor("connected\n"));
    Tell("unplug");
    m_announcement.clear();
    ASSERT_TRUE(application->WaitFor("disconnected\n"));
    EXPECT_TRUE(kind.announced || WaitForLog("a paired scanner doesn't answer"));
    // The list must be empty before the scanner returns, or the old entry could be taken for the
    // new one.
    EXPECT_TRUE(OsTestWaitUntil([] { return Read(kPnpList).find("<device>") == std::string::npos; }));
    const auto on = [&] {
        // Its static address is known, too. It must not be found by that first: a press would be lost with the change.
        if (kind.announced) {
            Announce();
            EXPECT_TRUE(WaitForText(kPnpList, "<ether>"));
        }
        Tell("plug");
    };
    // The logs are emptied before the scanner comes back, so only a registration after its return
    // counts.
    ASSERT_TRUE(PollsAfter(on, kind.server));
    EXPECT_TRUE(PressStartsOnce());
    EXPECT_TRUE(application->WaitFor("connected\n") && application->WaitFor("button 1\n"));
}

const NetworkKind kNetworkKinds[] = {
    {"Static", false, false, "http://127.3.4.5"},
    {"StaticTls", false, true, "https://127.3.4.5"},
    {"Announced", true, false, "http://127.3.4.5"},
    {"AnnouncedTls", true, true, "https://127.3.4.5"},
};
INSTANTIATE_TEST_SUITE_P(, NetworkPanel, testing::ValuesIn(kNetworkKinds));

// The name server knows every name, as some do, and the user has a proxy for everything.
TEST_F(Panel, PairsByThePanelsCodeWithNobodyInBetween)
{
    m_network.emplace().StartNameServer({"--address=/#/127.9.9.9"});
    OsTestCommand& proxy = m_network->StartServer({"python3", "-um", "http.server", "3128"}, 3128);
    // Set before the service and the pairing are started, as both inherit them.
    for (const char* const name : {"http_proxy", "https_proxy", "all_proxy"})
        setenv(name, "http://127.0.0.1:3128", 1);
    StartScanner({"--net", kAddress});
    const Running service = StartService();
    std::string output;
    // This is kAddress in hexadecimal, with the letter O for each zero: 7F, 03, 04, 05 is
    // 127.3.4.5.
    EXPECT_EQ(Run(kUser, {kConnect, "-n", "7FO3O4O5"}, &output), 0) << output;
    EXPECT_TRUE(WaitForRegistration());
    // Python's server logs each request with its protocol version, so no "HTTP/1" means that
    // nothing went through the proxy.
    EXPECT_THAT(proxy.Output(), testing::Not(testing::HasSubstr("HTTP/1")));
}

TEST_F(Panel, APressStartsTheProgramAlsoWhileTheScannersNameCantBeLookedUp)
{
    OsTestCommand& server =
        m_network.emplace().StartServer({"dnsmasq", "-k", "--conf-file=/dev/null", "--no-resolv", "--no-hosts",
                                         "--user=root", "--group=root", "--pid-file=", "--listen-address=127.0.0.1",
                                         "--bind-interfaces", "--local=/test/", "--host-record=scan1.test," + kAddress},
                                        53);
    StartScanner({"--net", kAddress, "--tls"});
    Running service = StartService();
    std::string output;
    ASSERT_EQ(Run(kUser, {kConnect, "-n", "scan1.test"}, &output), 0) << output;
    ASSERT_TRUE(WaitForLog("req <GET> <https://scan1.test/api/scanner/event"));
    EXPECT_TRUE(PressStartsOnce());
    // From here on the name can't be resolved. The service first has to manage with what it knows,
    // then, after its restart below, to poll at the numeric address without the name.
    server.Stop(SIGTERM);
    for (int press = 0; press < 3; ++press)
        EXPECT_TRUE(PressStartsOnce()) << press;
    EXPECT_EQ(service->Stop(SIGTERM), 0);
    ASSERT_TRUE(PollsAfter([&] { service = StartService(); }, "https://" + kAddress));
    EXPECT_TRUE(PressStartsOnce());
}

// Another scanner may have that address by now.
TEST_F(Panel, AScannerWithANameIsNotLookedForAtItsFormerAddress)
{
    Write("/tmp/names", kAddress + " scan1.test\n", kRoot);
    OsTestCommand& server = m_network.emplace().StartServer(
        {"dnsmasq", "-k", "--conf-file=/dev/null", "--no-resolv", "--no-hosts", "--user=root", "--group=root",
         "--pid-file=", "--listen-address=127.0.0.1", "--bind-interfaces", "--local=/test/", "--addn-hosts=/tmp/names"},
        53);
    Set("ForceNetStaticipProbe", "15000");  // as in life: meanwhile the service doesn't know that it has moved
    StartScanner({"--net", kAddress, "--tls"});
    const Running service = StartService();
    std::string output;
    ASSERT_EQ(Run(kUser, {kConnect, "-n", "scan1.test"}, &output), 0) << output;
    ASSERT_TRUE(WaitForLog("req <GET> <https://scan1.test/api/scanner/event"));
    EXPECT_TRUE(PressStartsOnce());

    // dnsmasq reads its additional hosts files again on SIGHUP, so the file has to be written
    // before the signal.
    Write("/tmp/names", "127.3.4.6 scan1.test\n", kRoot);
    kill(server.Pid(), SIGHUP);
    StartScanner({"--net", "127.3.4.6", "--tls"});
    EXPECT_TRUE(WaitForRegistration());
    // The logs reach back to the start of the service, so this also rules out that the number was
    // used before the move.
    EXPECT_THAT(Logs(), testing::Not(testing::HasSubstr("<https://" + kAddress + "/api/scanner/event")));
}

// As with a new lease.
TEST_F(Panel, AScannerIsFoundAtItsNewAddress)
{
    StartScanner({"--net", kAddress});
    Announce();
    const Running service = StartService();
    ASSERT_NO_FATAL_FAILURE(Pair());
    ASSERT_TRUE(WaitForText(kPnpList, "<ipv4><![CDATA[" + kAddress));

    // Only the first part of the announcement goes. The rest stays, while scan1.local is published
    // anew with the other address; -R leaves out the reverse entry.
    m_announcement.pop_front();
    const OsTestCommand address({"avahi-publish", "-a", "-R", "scan1.local", "127.3.4.6"});
    StartScanner({"--net", "127.3.4.6"});
    EXPECT_TRUE(WaitForText(kPnpList, "<ipv4><![CDATA[127.3.4.6"));
    std::string output;
    // A list entry alone could be stale, so a real scan proves that the new address is used.
    EXPECT_EQ(Run(kUser, {kScanPages, kDriver, "--out", "/tmp/scans"}, &output), 0) << output;
}

TEST_F(Panel, AScanGoesOnWhileTheServiceStartsAfresh)
{
    // Twelve sheets with two sides each make the 24 images expected below. The pauses keep the
    // scan going while the service is restarted.
    std::string sheets = "paper 2400 3000\n";
    for (int sheet = 0; sheet < 12; ++sheet)
        sheets += "sheet\npause 500\n";
    Write(kScript, sheets, kRoot);
    StartScanner({"--net", kAddress});
    Running service = StartService();
    ASSERT_NO_FATAL_FAILURE(Pair());
    const Running scan = Start(kUser, {kScanPages, kDriver, "--out", "/tmp/scans"});
    // Waits for the first image, so that the service is stopped in the middle of the scan and not
    // before it.
    ASSERT_TRUE(scan->WaitFor("image0001")) << scan->Output();
    EXPECT_EQ(service->Stop(SIGTERM), 0);
    service = StartService();
    EXPECT_TRUE(scan->WaitFor("24 images")) << scan->Output();
}

TEST_F(Panel, AScanGoesOnWhateverTheServiceFindsMeanwhile)
{
    // Forty sheets, hence 80 images: long enough to outlast all the changes that follow.
    std::string sheets = "paper 2400 3000\n";
    for (int sheet = 0; sheet < 40; ++sheet)
        sheets += "sheet\npause 500\n";
    Write(kScript, sheets, kRoot);
    StartScanner({"--usb", "--net", kAddress});
    Tell("unplug usb");
    Announce();
    const Running service = StartService();
    ASSERT_NO_FATAL_FAILURE(Pair());
    ASSERT_TRUE(WaitForText(kPnpList, "<ether>"));
    const Running scan = Start(kUser, {kScanPages, kDriver, "--out", "/tmp/scans"});
    ASSERT_TRUE(scan->WaitFor("image0001")) << scan->Output();

    // The scanner now changes its name, moves to USB and back, loses its announcement, and gets a
    // twin. Each wait ensures that the service has really seen one state before the next begins.
    m_announcement = OsTestNetwork::Announce("renamed");
    EXPECT_TRUE(WaitForText(kPnpList, "renamed"));
    Tell("plug usb");
    EXPECT_TRUE(WaitForText(kPnpList, "<usb>"));
    Tell("unplug usb");
    EXPECT_TRUE(WaitForText(kPnpList, "<ether>"));
    m_announcement.clear();
    EXPECT_TRUE(WaitForText(kPnpList, "<staticip>"));
    Tell("twin 10000002");
    EXPECT_TRUE(WaitForText(kPnpList, "10000002"));
    EXPECT_TRUE(WaitForText(kPnpList, "<staticip>"));
    Tell("twin");
    m_announcement = OsTestNetwork::Announce("scan1");
    EXPECT_TRUE(WaitForText(kPnpList, "<ether>"));
    // The summary line may not have come yet, otherwise the last changes would have met no scan
    // and proved nothing.
    EXPECT_EQ(scan->Output().find("images in"), std::string::npos) << "it was over before";
    EXPECT_TRUE(scan->WaitFor("80 images")) << scan->Output();
}

TEST_F(Panel, TheFirstScanFindsAFixedAddressWithoutTheService)
{
    StartScanner({"--net", kAddress});
    const Running service = StartService();
    ASSERT_NO_FATAL_FAILURE(Pair());
    // Stopped before the scan starts, so the application has only what the pairing left behind.
    EXPECT_EQ(service->Stop(SIGTERM), 0);
    const Running scan = Start(kUser, {kScanPages, kDriver, "--out", "/tmp/scans"});
    EXPECT_TRUE(scan->WaitFor("2 images")) << scan->Output();
}

TEST_F(Panel, UsbTakesOverFromTheNetworkWhileItIsPluggedIn)
{
    StartScanner({"--usb", "--net", kAddress});
    Tell("unplug usb");
    const Running service = StartService();
    ASSERT_NO_FATAL_FAILURE(Pair());
    ASSERT_TRUE(WaitForRegistration());
    // Twice, so that the way back to USB is also taken after a return to the network.
    for (int round = 0; round < 2; ++round) {
        ASSERT_TRUE(PollsAfter([&] { Tell("plug usb"); }));
        EXPECT_TRUE(PressStartsOnce());
        ASSERT_TRUE(PollsAfter([&] { Tell("unplug usb"); }, "http://" + kAddress));
        EXPECT_TRUE(PressStartsOnce());
    }
    // Two rounds with a press on each wire. A start that came late, after its own press was
    // counted, would make it more than 4.
    EXPECT_EQ(Starts(), 4);
}

}  // namespace
