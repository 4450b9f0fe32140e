// The probes as a transport uses them, against the simulated scanner.

#include <gmock/gmock.h>

#include <cstring>

#include "os/config/os_coscfgimpl.h"
#include "os/usb/lists/os_cosusbpnplist.h"
#include "os/usb/os_usbinfo.h"
#include "os/usb/os_usbtext.h"
#include "os/usb/ports/os_clibusb.h"
#include "os/usb/search/os_cosusbprobe.h"
#include "tests/support/common/command.h"
#include "tests/support/common/scanner.h"
#include "tests/support/framework/program.h"
#include "tests/usb/lists.h"

namespace {

// Sets up the simulated scanner, the services and a probe for one model. newpnplist picks between
// the model's own list and the list that is shared by all processes.
struct ProbeOfScanner {
    ProbeOfScanner(const OsTestScanner::Options& options, bool newpnplist) : scanner(installation, options)
    {
        // The model's identity has to be in the globals and the configuration before the probe is
        // made below.
        strcpy(s_osservicesdrvletinfo.szModelDirectoryReal, "zor_pilvo");
        for (const EOSCFGTAG tag : {OS_CFGTAG_MODELDIRECTORY, OS_CFGTAG_MODELDIRECTORYREAL})
            g_poscfg->Set(OS_CFGSECTION_DSIDENTITY, tag, "zor_pilvo", /*owned=*/false);
        g_poscfg->Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_FORCEPROBESLEEP, "1", /*owned=*/false);
        // The probe is optional so that it can be made here, after the configuration is set, and
        // not together with the other members.
        probe.emplace(nullptr, nullptr, newpnplist);
        probe->SetLibusb(&libusb);
        Register("");
    }

    // The model's own devices, the one on USB with these further elements.
    void Register(const std::string& elements)
    {
        std::string devices = OsUsbElement(OsUsbModelConfig("zor_pilvo"), "devdevicelist");
        // Goes in before the first usb element, so the further elements belong to that one device.
        // Registering again replaces the earlier devices, which lets a test tighten the conditions
        // midway.
        devices.insert(devices.find("<usb>"), elements);
        ASSERT_EQ(probe->RegisterDevicesForProbe(devices.c_str(), nullptr), OS_STS_SUCCESS);
    }

    // The serial number of the chosen scanner, as its USB device tells it when it has one.
    std::string Chosen()
    {
        // A status other than success becomes "none", so the tests can compare one text for all
        // outcomes.
        if (probe->Probe() != OS_STS_SUCCESS)
            return "none";
        const OsUsbInfo& chosen = *probe->GetFirst();
        // The word usb shows on which way the scanner was found. A record without a libusb device
        // comes from a list and gives its own serial number without that word.
        return chosen.plibusbdevice ? "usb " + libusb.ReadSerialNumber(chosen.plibusbdevice) : chosen.szSerialNumber;
    }

    // libusb hears of a change on a thread of its own.
    bool Chooses(const std::string& expected)
    {
        // Probes again until the expected answer comes or the patience of the helper ends, so a
        // slow notice of plugging in does not fail the test.
        return OsTestWaitUntil([&] { return Chosen() == expected; });
    }

    OsTestInstallation installation;
    OsTestScanner scanner;
    OsTestServices services;
    // Declared before the probe, which keeps a pointer to it, and so destroyed after it.
    CLibusb libusb;
    std::optional<COsUsbProbe> probe;
};

TEST(ProbeScanner, LegacyFindsItWheneverItIsPluggedIn)
{
    OsTestScanner::Preload();
    ProbeOfScanner test({.usb = true, .unplugged = true}, /*newpnplist=*/true);
    EXPECT_EQ(test.Chosen(), "none");
    test.scanner.Do("plug");
    EXPECT_TRUE(test.Chooses("usb 10000001"));
    // Asked once more without waiting: a scanner that was found has to be found again by the next
    // probe.
    EXPECT_EQ(test.Chosen(), "usb 10000001");

    // 10000001 lies below the minimum and drops out although it is still plugged in. The twin with
    // 20000002 lies above it and is chosen.
    test.Register("<minimumserialnumber>20000000</minimumserialnumber>");
    EXPECT_EQ(test.Chosen(), "none");
    test.scanner.Do("twin 20000002");
    EXPECT_TRUE(test.Chooses("usb 20000002"));
}

TEST(ProbeScanner, TheModelsListFindsItOnItsBestWireAndBesideATwin)
{
    OsTestScanner::Preload();
    ProbeOfScanner test({.usb = true, .net = true}, /*newpnplist=*/true);
    EXPECT_EQ(test.Chosen(), "usb 10000001");
    test.scanner.Do("twin 20000002");
    // Two things are checked in each round: the first scanner stays the chosen one, and the twin
    // turns up among the online records sooner or later.
    EXPECT_TRUE(OsTestWaitUntil([&] {
        EXPECT_EQ(test.Chosen(), "usb 10000001");
        const OsUsbInfo* record = test.probe->GetFirstOnline();
        while (record && strcmp(record->szSerialNumber, "20000002") != 0)
            record = test.probe->GetNextOnline();
        return record != nullptr;
    }));

    test.scanner.Do("unplug usb");
    // The same scanner is now reached over the network, so its number comes without the word usb.
    // The assertion also guards the next line, which reads the first record.
    ASSERT_EQ(test.Chosen(), "10000001");
    EXPECT_EQ(test.probe->GetFirst()->szIpv4, test.scanner.Address());
    test.scanner.Do("unplug net");
    EXPECT_EQ(test.Chosen(), "none");
}

TEST(ProbeScanner, TheSharedListFindsItOnceItIsAnnounced)
{
    ProbeOfScanner test({.net = true}, /*newpnplist=*/false);
    EXPECT_EQ(test.Chosen(), "none");
    // Takes the scanner's record from the list file that the simulation writes and announces it in
    // the shared list, where this probe looks. Before that the probe finds nothing, although the
    // scanner is already running.
    COsDeviceList listed;
    listed.Load(false, OsTestInstallation::Read(test.scanner.ListFile()).c_str());
    const COsUsbPnpList service(nullptr, ListsPnpEntry(listed.Entries().at(0)).c_str());
    EXPECT_EQ(test.Chosen(), "10000001");
    // A second probe gives the same answer. Being an assertion, it stops the test before GetFirst
    // is read without a record.
    ASSERT_EQ(test.Chosen(), "10000001");

    const OsUsbInfo& found = *test.probe->GetFirst();
    // Uses nothing but the address and the ports of the found record, which proves that they
    // survived the way through the list. The record holds the ports as text, hence the conversion.
    EXPECT_TRUE(COsUsb::Ping(found.szAddress, atoi(found.szLockPortOut), atoi(found.szLockPortIn), /*tries=*/1,
                             /*timeout=*/5000, nullptr, nullptr, 0, /*lognotfound=*/true, OS_SOCKETTLS_OFF, "zor_pilvo"));
}

}  // namespace
