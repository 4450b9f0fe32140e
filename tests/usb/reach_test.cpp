// Scanners that are known by an address or a name, and which of a model's devices is online.

#include <future>

#include "tests/support/common/network.h"
#include "tests/usb/transport.h"

namespace {

using testing::HasSubstr;

// The returned text is owned here and freed when the function ends, so it is copied into the
// result. A null pointer means that no device is online and becomes "none".
std::string ReachOnline(const std::string& library, const char* match = nullptr, bool adf = true)
{
    const OsPtr<char> device(COsUsb::DeviceConfigOnline(library.c_str(), nullptr, match, adf, /*skiplist=*/false));
    return device ? device.get() : "none";
}

TEST(Reach, APingTellsHowTheScannerSpeaks)
{
    const OsTestInstallation installation;
    OsTestScanner scanner(installation, {.net = true});
    const TransportServices services;
    EOSSOCKETTLS spoken;
    char address[32];
    // Each call writes into the same two variables, spoken and address, so they have to be read
    // before the next ping.
    const auto ping = [&](const char* model, EOSSOCKETTLS tls = OS_SOCKETTLS_TRY) {
        return COsUsb::Ping(scanner.Address().c_str(), 0, 0, 1, 1000, &spoken, address, sizeof(address), true, tls, model);
    };
    // Makes the ping need several tries, which the log then confirms.
    scanner.Do("echo 2");
    EXPECT_TRUE(ping("zor_pilvo"));
    EXPECT_TRUE(installation.IsLogged("ping retry 2"));
    // With TRY the ping found out that the scanner speaks without TLS. That is why the call below
    // that insists on ON has to fail.
    EXPECT_EQ(spoken, OS_SOCKETTLS_OFF);
    EXPECT_EQ(address, scanner.Address());
    EXPECT_FALSE(ping(""));
    EXPECT_FALSE(ping("zor_pilvo", OS_SOCKETTLS_ON));

    scanner.Do("unplug");
    EXPECT_FALSE(ping("zor_pilvo"));
    // A failed ping empties the address, so no caller goes on with the one from an earlier
    // success.
    EXPECT_STREQ(address, "");
    const auto notfound = [](const OsTestLogLine& line) { return OsUsbHas(line.text, "Scanner not found"); };
    // Counts over the log of the whole test. The two failures above, with the wrong model and the
    // wrong TLS setting, must not add such a line; just the unplugged scanner does.
    EXPECT_EQ(std::ranges::count_if(installation.Log(), notfound), 1);
}

TEST(Reach, AStaticAddressIsIdentifiedAndOpenedByItsName)
{
    OsTestNetwork network;
    // Started before the services and the lookups, which need it to resolve the names that end in
    // test.
    network.StartNameServer();
    const OsTestInstallation installation;
    const OsTestScanner scanner(installation, {.net = true, .address = "127.3.4.5"});
    const TransportServices services;
    char device[4096];
    // A name that cannot be resolved leaves an empty text and no half-filled device.
    COsUsb().DiscoverStaticipModel("nobody.test", nullptr, nullptr, nullptr, device, sizeof(device));
    EXPECT_STREQ(device, "");
    // The name is kept as the DNS name and the given event port 81 appears in the device
    // unchanged.
    COsUsb().DiscoverStaticipModel("scan1.test", "0", "5001", "81", device, sizeof(device));
    EXPECT_EQ(OsUsbElement(device, "model"), "Demo 1000");
    EXPECT_EQ(OsUsbElement(device, "ipdns"), "scan1.test");
    EXPECT_EQ(OsUsbElement(device, "eventportin"), "81");

    // Wraps the found device into the model's list file, which is where the search and the client
    // below get it from.
    OsTestInstallation::Write(scanner.ListFile(), std::string("<devicelist>") + device + "</devicelist>");
    EXPECT_THAT(ReachOnline(installation.Opt("/zor_pilvo/lib/driver.so")), HasSubstr("<staticip>"));
    TransportClient client;
    ASSERT_EQ(client.Open(), OS_STS_SUCCESS);
    EXPECT_STREQ(client.usb.GetWire(nullptr), "STATICIP");
    EXPECT_TRUE(client.Works());

    char name[64];
    // The opposite direction: from the address back to the name.
    EXPECT_EQ(COsUsb::GetDnsName("", OS_USBWIRE_STATICIP, "127.3.4.5", name, sizeof(name), OS_SOCKETTLS_OFF),
              OS_STS_SUCCESS);
    EXPECT_STREQ(name, "scan1.test");
}

TEST(Reach, ACloseDoesNotWaitForAnAddressThatNeverAnswers)
{
    OsTestNetwork network;
    network.AddAdapter();
    const OsTestInstallation installation;
    const OsTestScanner scanner(installation, {.net = true});
    const TransportServices services;
    TransportClient client;
    ASSERT_EQ(client.Find(), OS_STS_SUCCESS);
    // Changed after Find, so that the search succeeds normally but the open goes to an address
    // where nobody answers.
    strcpy(client.usb.GetOsUsbFind()->szIpDns, "10.77.0.9");
    auto open = std::async([&] { return client.usb.OpenAndLock(&client.open, true); });
    // Waits until the log shows that the open has reached the lock port. Closing earlier would not
    // test the interruption of a connection attempt.
    ASSERT_TRUE(OsTestWaitUntil([&] { return installation.IsLogged("LockOut: port 5000"); }));
    // The close has to return within a second while the other thread is still connecting. The open
    // then ends as busy and holds no lock.
    EXPECT_LT(TransportMs([&] { client.usb.Close(false, __FILE__, __LINE__); }), 1000);
    EXPECT_EQ(open.get(), OS_STS_BUSY);
    EXPECT_EQ(client.usb.IsLocked(), 0);
}

TEST(Online, AListedScannerCountsOnlyWhileItAnswers)
{
    const OsTestInstallation installation;
    OsTestScanner scanner(installation, {.net = true});
    const TransportServices services;
    const std::string library = installation.Opt("/zor_pilvo/lib/driver.so");
    EXPECT_THAT(ReachOnline(library), HasSubstr("<ether>"));
    // The name to match is written in small letters and still finds the scanner.
    EXPECT_THAT(ReachOnline(library, "demo 1000"), HasSubstr("<usb>"));
    // The name is right, but the listed scanner is an adf device and the caller asks for another
    // kind.
    EXPECT_EQ(ReachOnline(library, "Demo 1000", /*adf=*/false), "none");
    // The model is taken from the path of the library, so a path outside its lib folder finds
    // nothing.
    EXPECT_EQ(ReachOnline(installation.Opt("/zor_pilvo/bin/driver.so")), "none");
    // The scanner's list entry alone is not enough once nobody answers at its address.
    scanner.Kill();
    EXPECT_EQ(ReachOnline(library), "none");
}

TEST(Online, WithoutAListTheBusIsSearchedInBothWays)
{
    OsTestScanner::Preload();
    const OsTestInstallation installation;
    OsTestScanner scanner(installation, {.usb = true});
    const TransportServices services;
    // Both values of the setting must give the same results. An empty library name leaves no list
    // to read, so the bus has to be searched.
    for (const char* const lsusb : {"0", "1"}) {
        services.Set(OS_CFGTAG_FORCEUSELSUSB, lsusb);
        EXPECT_THAT(ReachOnline(""), HasSubstr("<osusbopen>"));
        scanner.Do("unplug");
        EXPECT_EQ(ReachOnline(""), "none");
        // Plugged in again, so that the second round starts from the same state as the first.
        scanner.Do("plug");
    }
}

}  // namespace
