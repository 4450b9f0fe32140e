// What a transport decides and answers without a scanner: its USB library, its resets, and its values.

#include "os/files/os_library.h"
#include "os/usb/os_cosusbimpl.h"
#include "os/usb/ports/os_clibusb.h"
#include "os/usb/ports/os_copenusb.h"
#include "tests/support/framework/devicelibrary.h"
#include "tests/usb/transport.h"

namespace {

// Tests a transport's decisions against three sources: rules in a device library that Configure
// writes, settings put in through TransportServices, and ZOR_ environment variables. Within a test
// the sources are stacked one on another and the result is read after every step, so the order of
// the statements is part of what is checked. The last test opens a simulated device and sends it
// operations, which the transport answers itself until a callback is registered.
class Choices : public testing::Test {
protected:
    // Each rule is a list of conditions and a value.
    void Configure(const std::string& name, const std::vector<std::pair<std::string, std::string>>& rules) const
    {
        // One element per rule, in the given order, with the value behind its conditions. A
        // usbreset rule for 64 bits with value 3 becomes a usbreset element holding bits 64 and
        // value 3, inside usbresets.
        std::string text;
        for (const auto& [conditions, value] : rules)
            text += "<" + name + ">" + conditions + "<value>" + value + "</value></" + name + ">";
        OsTestWriteDeviceLibrary(m_installation.Opt("/zor_pilvo/lib/device.so"),
                                 "<deviceconfig><" + name + "s>" + text + "</" + name + "s></deviceconfig>");
    }

    // Declared before the services, so it is constructed first and outlives them.
    const OsTestInstallation m_installation;
    const TransportServices m_services;
};

TEST_F(Choices, TheFirstRuleThatHoldsNamesTheLibraryUnlessSomebodyElseDoes)
{
    // Without rule, setting or variable the answer is no.
    EXPECT_FALSE(CLibusb::UseLibusb());
    // Asked of the machine that runs the test, so that the vendor condition holds on whatever
    // processor this is.
    const std::string vendor = COsCfg::InfoGetString(OS_CFGINFO_CPU_VENDORSTRING, 0, /*log=*/false);
    // LINUX in capitals still holds and an empty os restricts nothing. The rule with 32 bits shows
    // that one failing condition is enough to pass over a rule.
    const std::pair<std::string, bool> conditions[] = {
        {"<platform>LINUX</platform><bits>64</bits><os></os>", true},
        {"<vendor>" + vendor + "</vendor>", true},
        {"<platform>linux</platform><bits>32</bits>", false},
        {"<platform>mac</platform>", false},
        {"<os>no such system</os>", false},
        {"<modelstring>no such processor</modelstring>", false},
        {"<vendor>no such maker</vendor>", false},
    };
    for (const auto& [condition, holds] : conditions) {
        // As a rule's value, "1" doesn't count as true but "TRUE" does. So a no means that the
        // first rule was taken, and a yes that it was passed over for the second, which has no
        // conditions.
        Configure("uselibusb", {{condition, "1"}, {"", "TRUE"}});
        EXPECT_EQ(CLibusb::UseLibusb(), !holds) << condition;
    }
    // The last rules written still say TRUE, so this no comes from the setting. The variable below
    // then overrules the setting in turn.
    TransportServices::Set(OS_CFGTAG_FORCEUSELIBUSB, "0");
    EXPECT_FALSE(CLibusb::UseLibusb());
    setenv("ZOR_USELIBUSB", "1", 1);
    EXPECT_TRUE(CLibusb::UseLibusb());
}

TEST_F(Choices, OnlyAResetPolicyFromTenOnStandsBeforeTheRules)
{
    EXPECT_EQ(COsUsbImpl::ForceUsbReset(), 1);
    // Below ten the variable merely replaces the default of 1: the rule for 64 bits, written next,
    // wins over it with 3.
    setenv("ZOR_FORCEUSBRESET", "2", 1);
    EXPECT_EQ(COsUsbImpl::ForceUsbReset(), 2);
    Configure("usbreset", {{"<bits>64</bits>", "3"}});
    EXPECT_EQ(COsUsbImpl::ForceUsbReset(), 3);
    // From ten on, ten is taken off and the rules are not heeded: 10 gives 0 although the rule
    // still says 3. The variable goes before the setting, so 12 gives 2.
    TransportServices::Set(OS_CFGTAG_FORCEUSBRESET, "10");
    EXPECT_EQ(COsUsbImpl::ForceUsbReset(), 0);
    setenv("ZOR_FORCEUSBRESET", "12", 1);
    EXPECT_EQ(COsUsbImpl::ForceUsbReset(), 2);
}

TEST_F(Choices, WithoutItsLibraryATransportFindsNothing)
{
    m_installation.AddModel();
    setenv("ZOR_FORCEPROBE", "0", 1);
    // Decides for openusb whatever the rules say, so that the missing library is the one named in
    // the log.
    setenv("ZOR_USELIBUSB", "0", 1);
    EXPECT_NE(TransportClient().Open(), OS_STS_SUCCESS);
    EXPECT_TRUE(m_installation.IsLogged("dlopen for openusb failed...</usr/local/lib/libopenusb.so>"));
}

TEST_F(Choices, TheServiceTakesTheLibopenusbThatIsLoadedOrElseTheNewest)
{
    const auto library = [this](const std::string& version) {
        return m_installation.Opt("/zor_" + version + "/lib/openusb/libopenusb.so");
    };
    // The newest is written neither first nor last, so that picking by order of creation would be
    // noticed.
    for (const std::string version : {"1", "3", "2"}) {
        OsTestInstallation::Write(library(version) + "." + version,
                                  OsTestInstallation::Read(SUITE_BUILD_DIR "/openusb/libopenusb.so"));
        // The link is relative and the real file carries the version. The log lines expected below
        // end in that version, so they show the file behind the link.
        std::filesystem::create_symlink("libopenusb.so." + version, library(version));
    }
    TransportServices::Set(OS_CFGTAG_APPLICATION, "velmond");
    {
        const COpenUsb newest;
        EXPECT_TRUE(m_installation.IsLogged("openusb...<" + library("3") + ".3>"));
    }
    // Version 2 is now the newest that still has its link. Loading version 1 therefore tells apart
    // the two rules: what is loaded wins over what is newer.
    std::filesystem::remove(library("3"));
    OsLibrary loaded;
    ASSERT_TRUE(loaded.Open(library("1")));
    const COpenUsb shared;
    EXPECT_TRUE(m_installation.IsLogged("openusb...<" + library("1") + ".1>"));
}

// A simulated device needs no library, and has its transfers answered by a callback.
TEST_F(Choices, ASimulatedDeviceKeepsValuesAndAsksItsCallback)
{
    m_installation.AddModel();
    setenv("ZOR_FORCEPROBE", "0", 1);
    TransportClient client;
    COsUsb& usb = client.usb;
    const std::string config = OsUsbModelConfig("zor_pilvo");
    ASSERT_EQ(usb.Init(OS_USBWIRE_USB, OsUsbElement(config, "devdevicelist").c_str(),
                       "<simulation>true</simulation><mdl>Demo 1000</mdl>", nullptr),
              OS_STS_SUCCESS);
    ASSERT_EQ(usb.FindFirstConnected(&client.open.osusbfind, "models"), OS_STS_SUCCESS);
    // Finding the device isn't enough: an operation before the open fails.
    EXPECT_EQ(client.Do(OS_USBIOCTL_SCANBEGIN), OS_STS_FAIL);
    client.open.pvHandle = client.open.osusbfind.pvOsUsbInfo;
    ASSERT_EQ(usb.OpenAndLock(&client.open, true), OS_STS_SUCCESS);
    // A second open of the same device is refused, and the steps below show that the first stays
    // usable.
    EXPECT_EQ(usb.OpenAndLock(&client.open, true), OS_STS_FAIL);

    // In this order. The command and the answer begin with the number.
    const struct {
        EOSUSBIOCTL operation;
        // Zero stands for no command at all, which passes a null pointer and just asks for the
        // value.
        unsigned long commandsize;
        uint64_t command;
        unsigned long datasize;
        EOSSTS status;
        uint64_t answer;
    } steps[] = {
        {OS_USBIOCTL_TIMEOUTBULKIN, 4, 250, 4, OS_STS_SUCCESS, 120000},
        {OS_USBIOCTL_TIMEOUTBULKIN, 3, 99, 4, OS_STS_FAIL, 0},
        {OS_USBIOCTL_TIMEOUTBULKIN, 4, 99, 8, OS_STS_FAIL, 0},
        {OS_USBIOCTL_TIMEOUTBULKIN, 0, 0, 4, OS_STS_SUCCESS, 250},
        {OS_USBIOCTL_TIMEOUTBULKIN, 0, 0, 4, OS_STS_SUCCESS, 120000},
        {OS_USBIOCTL_RETRYBULKOUT, 8, 3, 8, OS_STS_SUCCESS, 3},
        {OS_USBIOCTL_RETRYBULKOUT, 4, 3, 8, OS_STS_FAIL, 0},
        {OS_USBIOCTL_GETCHUNKSIZEBULKOUT, 0, 0, 63, OS_STS_SUCCESS, 512},
        {OS_USBIOCTL_GETCHUNKSIZEBULKIN, 0, 0, 8, OS_STS_SUCCESS, 4 << 20},
        {OS_USBIOCTL_GETCHUNKSIZEINTERRUPT, 0, 0, 4, OS_STS_SUCCESS, 8},
        {OS_USBIOCTL_GETCHUNKSIZEBULKIN, 0, 0, 2, OS_STS_FAIL, 0},
        {OS_USBIOCTL_SCSIIN, 0, 0, 4, OS_STS_FAIL, 0},
        {OS_USBIOCTL_LAST, 0, 0, 4, OS_STS_FAIL, 0},
        {OS_USBIOCTL_MGRIN, 0, 0, 4, OS_STS_FAIL, 0},  // nobody simulates yet
    };
    // Copied, because the command is handed over as bytes that aren't const. The steps depend on
    // each other: setting the bulk-in timeout to 250 answers the former 120000, the two commands
    // of wrong size change nothing, the next question answers 250 and puts 120000 back, as the one
    // after it shows. The retry count differs, and answers the new 3 at once.
    for (auto step : steps) {
        SCOPED_TRACE(step.operation);
        // Zeroed, so that a step that fails must leave 0, and one that answers with four bytes can
        // be compared as a whole number. Its 64 bytes hold the largest size asked for, 63.
        uint64_t data[8] = {};
        unsigned char* const command = step.commandsize ? reinterpret_cast<unsigned char*>(&step.command) : nullptr;
        EXPECT_EQ(usb.Ioctl(step.operation, command, step.commandsize, reinterpret_cast<unsigned char*>(data), step.datasize,
                            nullptr, 0),
                  step.status);
        EXPECT_EQ(data[0], step.answer);
    }

    // The plus turns the lambda into a plain function pointer, which the casts below need. They
    // hide its real parameters, so it must be called with exactly this signature.
    const auto simulate = +[](EOSUSBIOCTL operation, unsigned long, void*, unsigned long, void* data, unsigned long size,
                              unsigned long* returned, unsigned long, OsUsbCallback*, COsThread*) {
        *returned = snprintf(static_cast<char*>(data), size, "operation %d", operation);
        return OS_STS_SUCCESS;
    };
    usb.RegisterCallback(OS_USBPIPE_LAST, OS_USBCALLBACK_SIMULATION,
                         reinterpret_cast<EOSSTS (*)(void*)>(reinterpret_cast<void (*)()>(simulate)), nullptr);
    // The same operation failed in the steps above, while there was no callback. The text carries
    // the number of the operation, so these two lines also pin the numbers 46 and 4.
    EXPECT_EQ(client.Read(OS_USBIOCTL_MGRIN, 64).data, "operation 46");
    EXPECT_EQ(client.Read(OS_USBIOCTL_IMAGEFRONTVARIABLE, 64).data, "operation 4");
}

}  // namespace
