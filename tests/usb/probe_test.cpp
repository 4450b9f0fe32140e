/*
 * Runs three ways of searching through their common interface: the legacy search, the list shared
 * by all processes, and the model's own list file. Each test registers the models that count, puts
 * scanners into the list concerned, and then probes and walks the records from GetFirst to
 * GetNext. Registration has to come before the first probe, since it decides what may be offered.
 * Online then asks whether the scanner chosen by the last probe is still there, possibly on
 * another wire.
 */
#include <gmock/gmock.h>

#include "os/usb/os_usbtext.h"
#include "os/usb/search/os_cosusbprobe.h"
#include "os/usb/search/os_cosusbprobestrategy.h"
#include "tests/support/framework/devicelibrary.h"
#include "tests/support/framework/program.h"
#include "tests/usb/lists.h"

namespace {

using testing::ElementsAre;

// Gives the serial numbers in the order of the offer. A probe that fails and one that offers
// nothing look alike here, so tests that care check the status themselves.
std::vector<std::string> ProbeOffers(COsUsbProbeStrategy& probe)
{
    std::vector<std::string> numbers;
    if (probe.Probe() == OS_STS_SUCCESS)
        for (const OsUsbInfo* record = probe.GetFirst(); record; record = probe.GetNext())
            numbers.push_back(record->szSerialNumber);
    return numbers;
}

class Probe : public testing::Test {
protected:
    Probe()
    {
        // The library carries the configuration with both flatbeds, from which the model's own
        // list learns their folders.
        OsTestWriteDeviceLibrary(m_installation.Opt("/zor_pilvo/lib/device.so"), kListsConfigWithFlatbeds);
        g_poscfg->Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_FORCEPROBESLEEP, "1", /*owned=*/false);
    }

    // The model on USB and Ethernet, and its flatbed.
    static void Register(COsUsbProbeStrategy& probe, const char* options = nullptr)
    {
        // WiFi is left out on purpose, so a scanner on that wire is not one of the registered
        // models.
        std::vector models{ListsScanner(OS_USBWIRE_USB, ""), ListsScanner(OS_USBWIRE_ETHER, ""), ListsFlatbed("zor_beside")};
        for (OsUsbFind& model : models)
            model.szDeviceFileName[0] = model.szMdnsName[0] = model.szSerialNumber[0] = 0;
        // Group and name have to be those of the Beside device in the configuration, since
        // ListsFlatbed fills in the ones of a scanner.
        ListsSet(models[2].szGroup, "flatbed");
        ListsSet(models[2].szModelName, "Beside");
        ASSERT_EQ(probe.RegisterDevicesForProbe(ListsText(models).c_str(), options), OS_STS_SUCCESS);
    }

    std::string List(const std::string& model) { return ListsFile(m_installation, model + ".pnp.list"); }
    void WriteList(const std::vector<OsUsbFind>& entries, const std::string& model = "zor_pilvo")
    {
        OsTestInstallation::Write(List(model), ListsText(entries));
    }

    OsTestInstallation m_installation;
    OsTestServices m_services;
};

// Simulation offers exactly one record without any scanner present. The mdl element picks the
// model by name; a name that is not registered falls back to the first model, as Unknown gives
// Demo 1000.
TEST_F(Probe, EachSimulatesTheModelThatIsAskedFor)
{
    COsUsbProbeLegacy legacy(nullptr);
    COsUsbProbePnpList shared(nullptr);
    COsUsbProbeNewPnpList own(List("zor_pilvo").c_str(), nullptr);
    for (COsUsbProbeStrategy* const probe : std::initializer_list<COsUsbProbeStrategy*>{&legacy, &shared, &own}) {
        for (const auto& [options, model] : {std::pair{"<simulation>once</simulation>", "Demo 1000"},
                                             {"<simulation>true</simulation><mdl>Beside</mdl>", "Beside"},
                                             {"<simulation>true</simulation><mdl>Unknown</mdl>", "Demo 1000"}}) {
            Register(*probe, options);
            // The model's own list gives its simulated scanner a serial number of its own, while
            // the other two use the fixed text for none.
            EXPECT_THAT(ProbeOffers(*probe),
                        ElementsAre(probe == &own ? COsUsb::SimulateSerialNumber(true, false) : kOsUsbNoSerialNumber));
            // GetFirst starts again at the beginning, although the walk above has already reached
            // the end.
            EXPECT_STREQ(probe->GetFirst()->szModelName, model);
        }
    }
}

TEST_F(Probe, LegacyRegistersUpToABadDeviceAndNoMoreThanItHolds)
{
    COsUsbProbeLegacy probe(nullptr);
    const auto registered = [&probe] {
        size_t count = 0;
        for (const OsUsbInfo* record = probe.GetFirstFilter(); record; record = probe.GetNextFilter())
            ++count;
        return count;
    };
    // More devices than the records can hold. The surplus is dropped without an error.
    std::vector models(200, ListsScanner(OS_USBWIRE_USB, ""));
    EXPECT_EQ(probe.RegisterDevicesForProbe(ListsText(models).c_str(), nullptr), OS_STS_SUCCESS);
    EXPECT_EQ(registered(), OsUsbRecords::kMost);
    // The second device now has an unknown group. Registration fails there but keeps the one
    // before it, and the many of the first call are gone, so 1 remains.
    ListsSet(models[1].szGroup, "scanners");
    EXPECT_EQ(probe.RegisterDevicesForProbe(ListsText(models).c_str(), nullptr), OS_STS_FAIL);
    EXPECT_EQ(registered(), 1u);
}

TEST_F(Probe, SharedListOffersWhatIsPresentEachTime)
{
    COsUsbProbePnpList probe(nullptr);
    Register(probe);
    EXPECT_EQ(probe.Probe(), OS_STS_ENDOFLIST);
    OsUsbFind nameless = ListsScanner(OS_USBWIRE_USB, "9");
    // Without a vendor id the entry matches no registered model, so number 9 is missing from the
    // offers below.
    nameless.lVid = 0;
    const COsUsbPnpList flatbed(nullptr, ListsPnpEntry(ListsFlatbed("a")).c_str());
    const COsUsbPnpList incomplete(nullptr, ListsPnpEntry(nameless).c_str());
    COsUsbPnpList scanner(nullptr, ListsPnpEntry(ListsScanner(OS_USBWIRE_ETHER, "1")).c_str());
    const COsUsbPnpList second(nullptr, ListsPnpEntry(ListsScanner(OS_USBWIRE_USB, "2")).c_str());
    // The flatbed was announced first but is offered behind the scanners. The second probe gives
    // the same list, so the offer is what is present and not just what has changed.
    EXPECT_THAT(ProbeOffers(probe), ElementsAre("1", "2", "f-a"));
    EXPECT_THAT(ProbeOffers(probe), ElementsAre("1", "2", "f-a"));
    EXPECT_STREQ(probe.GetFirst()->szAddress, "127.0.0.9");

    // Online fills in the chosen record, the first of the offer.
    OsUsbFind online{};
    EXPECT_TRUE(probe.Online(&online, nullptr));
    EXPECT_STREQ(online.szSerialNumber, "1");
    scanner.Remove();
    EXPECT_THAT(ProbeOffers(probe), ElementsAre("2", "f-a"));
}

TEST_F(Probe, SharedListFollowsTheScannerToAnotherWire)
{
    // Has to be set for the scanner to count as the same one when its wire differs from the chosen
    // one.
    g_poscfg->Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_FORCEONLINEIGNOREWIRE, "1", /*owned=*/false);
    COsUsbPnpList scanner(nullptr, ListsPnpEntry(ListsScanner(OS_USBWIRE_USB, "1")).c_str());
    COsUsbProbePnpList probe(nullptr);
    Register(probe);
    ASSERT_EQ(probe.Probe(), OS_STS_SUCCESS);

    OsUsbFind online{};
    // The owner announces the same serial number again on Ethernet. The one Remove below is then
    // enough to make it vanish.
    scanner.Add(ListsPnpEntry(ListsScanner(OS_USBWIRE_ETHER, "1")).c_str());
    ASSERT_TRUE(probe.Online(&online, nullptr));
    EXPECT_EQ(online.eosusbwire, OS_USBWIRE_ETHER);
    EXPECT_STREQ(online.szMdnsName, "demo-1.local");
    scanner.Remove();
    EXPECT_FALSE(probe.Online(&online, nullptr));
}

TEST_F(Probe, ModelListOffersRegisteredScannersAndStaysWithTheFirst)
{
    COsUsbProbeNewPnpList probe(List("zor_pilvo").c_str(), nullptr);
    Register(probe);
    EXPECT_EQ(probe.Probe(), OS_STS_ENDOFLIST);
    // Number 9 is on WiFi, which is not registered, and is therefore passed over although it
    // stands first.
    WriteList(
        {ListsScanner(OS_USBWIRE_WIFI, "9"), ListsScanner(OS_USBWIRE_ETHER, "1"), ListsScanner(OS_USBWIRE_ETHER, "2")});
    EXPECT_THAT(ProbeOffers(probe), ElementsAre("1", "2"));
    EXPECT_THAT(ProbeOffers(probe), ElementsAre("1", "2"));

    OsUsbFind online{};
    // The last probe chose number 1. Number 2 is listed and registered, but it is not the chosen
    // scanner, so it does not count as online.
    WriteList({ListsScanner(OS_USBWIRE_ETHER, "2")});
    EXPECT_FALSE(probe.Online(&online, nullptr));
    // Number 1 is back at another place in the list and on USB. It is recognised by its serial
    // number, and the record tells the new wire.
    WriteList({ListsScanner(OS_USBWIRE_ETHER, "2"), ListsScanner(OS_USBWIRE_USB, "1")});
    ASSERT_TRUE(probe.Online(&online, nullptr));
    EXPECT_EQ(online.eosusbwire, OS_USBWIRE_USB);
}

TEST_F(Probe, ModelListAddsOneFlatbedBehindAllScanners)
{
    COsUsbProbeNewPnpList probe(List("zor_pilvo").c_str(), nullptr);
    Register(probe);
    WriteList({ListsScanner(OS_USBWIRE_USB, "1"), ListsScanner(OS_USBWIRE_USB, "2")});
    // The integrated flatbed has a list of its own, but that alone does not bring it into the
    // offer.
    WriteList({ListsFlatbed("zor_inside", "flatbedintegrated")}, "zor_inside");
    EXPECT_THAT(ProbeOffers(probe), ElementsAre("1", "2"));

    // This file says which flatbed belongs to the scanner and which process says so. The process
    // id is that of the test itself, so it names a process that is alive.
    OsTestInstallation::Write(
        ListsFile(m_installation, "zor_pilvo.flatbed"),
        "<flatbed><pid>" + std::to_string(getpid()) + "</pid><modeldir>zor_inside</modeldir></flatbed>");
    EXPECT_THAT(ProbeOffers(probe), ElementsAre("1", "2", "f-zor_inside"));
    // Once the accessory is listed too, it takes the place of the integrated one; the offer never
    // holds both here.
    WriteList({ListsFlatbed("zor_beside")}, "zor_beside");
    EXPECT_THAT(ProbeOffers(probe), ElementsAre("1", "2", "f-zor_beside"));
}

TEST_F(Probe, TheEnvironmentWinsOverTheModelsForceProbe)
{
    // A model without a setting of its own gets 3.
    EXPECT_EQ(GetForceProbe("zor_other"), 3);
    OsTestInstallation::Write(m_installation.Var("/zor_pilvo/device/const.ini"), "[dsIdentity]\nForceProbe=1\n");
    EXPECT_EQ(GetForceProbe("zor_pilvo"), 1);
    // The path of the settings file works in the same way as the model's name.
    EXPECT_EQ(GetForceProbe(m_installation.Var("/zor_pilvo/device/const.ini").c_str()), 1);
    // The last argument lets the call replace a value that is already set. The file still says 1,
    // so a result of 0 can come from the environment alone.
    setenv("ZOR_FORCEPROBE", "0", 1);
    EXPECT_EQ(GetForceProbe("zor_pilvo"), 0);
}

}  // namespace
