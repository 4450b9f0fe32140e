// What a transport does without a scanner.

#include "tests/usb/transport.h"

#include "os/xml/os_cosresource.h"

namespace {

using testing::FieldsAre;
using testing::StrEq;

// The installation is declared first, so it is there before the services start and outlives them.
class Transport : public testing::Test {
protected:
    OsTestInstallation m_installation;
    TransportServices m_services;
};

TEST_F(Transport, ReadsADescriptionWithOrWithoutItsRoot)
{
    std::string content =
        "<configuration>1</configuration><alternate>258</alternate>"
        "<pipe><eosusbpipe>os_usbpipe_lockout</eosusbpipe><endpoint>5</endpoint>"
        "<flag>OS_USBPIPEFLAGS_PAUSE</flag><flag>16</flag><flag>what</flag><socketport>5000</socketport></pipe>"
        "<pipe><eosusbpipe>what</eosusbpipe></pipe>";
    // Forty more pipes put the limit of the record's pipe array to the test.
    for (int i = 0; i < 40; ++i)
        content += "<pipe><eosusbpipe>1</eosusbpipe><endpoint>255</endpoint></pipe>";
    COsUsb usb;
    // The same content must give the same record, bare or wrapped in its root element.
    for (const std::string& text : {content, "<osusbopen>" + content + "</osusbopen>"}) {
        OsUsbOpen open{};
        ASSERT_EQ(usb.LoadOsUsbOpen(text.c_str(), &open), OS_STS_SUCCESS);
        EXPECT_EQ(open.u8Configuration, 1);
        // 258 does not fit into eight bits; 258 - 256 = 2 is what remains.
        EXPECT_EQ(open.u8Alternate, 2);
        // The flags add up: 16 from the number and 1 from the named flag make 17, and the unknown
        // "what" adds nothing.
        EXPECT_THAT(open.aosusbopenpipe[0], FieldsAre(OS_USBPIPE_LOCKOUT, 5, 17, StrEq("5000")));
        // An unknown kind of pipe still takes its place in the array, as an entry of zeros.
        EXPECT_THAT(open.aosusbopenpipe[1], FieldsAre(0, 0, 0, StrEq("")));
        // No element sets these two, so a value other than zero would mean that the many pipes had
        // spilled over into other fields.
        EXPECT_FALSE(open.u8EventChannel || open.osusbfind.eosusbwire);
        EXPECT_NE(usb.LoadOsUsbOpen("<osusbopen><pipe>", &open), OS_STS_SUCCESS);
    }
}

TEST_F(Transport, WalksTheConfiguredAndTheSimulatedDevices)
{
    m_installation.AddModel();
    const std::string devices = OsUsbElement(OsUsbModelConfig("zor_pilvo"), "devdevicelist");
    COsUsb usb;
    OsUsbFind found{};
    EXPECT_EQ(usb.Init(18, devices.c_str(), nullptr, nullptr), OS_STS_FAIL);
    ASSERT_EQ(usb.Init(OS_USBWIRE_USB, devices.c_str(), "<simulation>true</simulation><mdl>Demo 1000</mdl>", nullptr),
              OS_STS_SUCCESS);
    // Going on without a first search is a failure, not the end of a list.
    EXPECT_EQ(usb.FindNextConnected(&found, nullptr), OS_STS_FAIL);
    // This walks the configured devices, connected or not, which is why the entry found counts as
    // disconnected.
    EXPECT_EQ(usb.FindFirstConstraint(&found), OS_STS_SUCCESS);
    EXPECT_EQ(found.eosusbconnection, OS_USBCONNECTION_DISCONNECTED);
    EXPECT_EQ(usb.FindFirstConnected(&found, "flatbed"), OS_STS_ENDOFLIST);
    ASSERT_EQ(usb.FindFirstConnected(&found, "models"), OS_STS_SUCCESS);
    EXPECT_STREQ(found.szModelName, "Demo 1000");
    EXPECT_STREQ(usb.GetWire(&found), "USBSCAN/2.0");
    EXPECT_EQ(usb.FindNextConnected(&found, "models"), OS_STS_ENDOFLIST);
}

TEST_F(Transport, AnnouncesAFlatbedAsLongAsItLives)
{
    m_installation.AddModel();
    COsResource* opened = nullptr;
    const OsPtr<char> text(COsUsb::DeviceConfig(nullptr, false, &opened));
    // DeviceConfig hands back two things to release, the text and the resource; each gets an owner
    // at once, so a failing check leaks neither.
    const std::unique_ptr<COsResource> resource(opened);
    const auto announced = [this] {
        return OsUsbHas(OsTestInstallation::Read(m_installation.Var("/common/pnp.list")), "fb0");
    };
    {
        // A name that the configuration does not know must leave the list alone; the known one
        // below enters it.
        const COsUsb unknown(resource.get(), "fb0", "Other", "77");
        EXPECT_FALSE(announced());
        const COsUsb flatbed(resource.get(), "fb0", "Demo 1000", "77");
        EXPECT_TRUE(announced());
    }
    // Both objects have ended with the block, and the flatbed must have taken its entry along.
    EXPECT_FALSE(announced());
}

TEST_F(Transport, KeepsTheComputersIdentifierAndReplacesABadOne)
{
    // Each call uses a new COsUsb, so an identifier that stays the same must come from the file
    // and not from the object.
    const auto sent = [] {
        char task[2048];
        return OsUsbElement(COsUsb().GetTaskLock(task, sizeof(task), nullptr, 1), "pcid");
    };
    const std::string first = sent();
    EXPECT_EQ(first.size(), 36u);
    EXPECT_EQ(sent(), first);
    // No identifier at all, a good one with something behind it, one far too long, and an empty
    // file. The second shows that a valid beginning is not enough.
    for (const std::string& bad : {std::string("<x>"), first + "<x>", std::string(500, 'x'), std::string()}) {
        OsTestInstallation::Write(COsUsb::GetPcidFilePath(), bad);
        const std::string made = sent();
        EXPECT_EQ(made.size(), 36u);
        // The new identifier must also be in the file, or the next object would make yet another.
        EXPECT_EQ(OsTestInstallation::Read(COsUsb::GetPcidFilePath()), made);
    }
}

TEST_F(Transport, KeepsAWifiNameInThreeForms)
{
    OsUsbSsidName ssid;
    // 32 bytes is the longest name. A lone e4 is not valid UTF-8, so the name has to be taken as
    // plain bytes, giving 64 hex digits.
    ASSERT_TRUE(COsUsb::SsidNameSetFromName(&ssid, std::string(32, '\xe4').c_str()));
    EXPECT_THAT(ssid.szHex, testing::MatchesRegex("(e4){32}"));
    ASSERT_TRUE(COsUsb::SsidNameSetFromHex(&ssid, "41004A"));
    // Too long by one, and below an odd number of digits. Both refusals must leave the earlier
    // octets as they were, because the next step reads them.
    EXPECT_FALSE(COsUsb::SsidNameSetFromName(&ssid, std::string(33, 'x').c_str()));
    EXPECT_FALSE(COsUsb::SsidNameSetFromHex(&ssid, "414"));
    // Source and target are the same structure here, so the setter must not clear it before it has
    // read the octets.
    ASSERT_TRUE(COsUsb::SsidNameSetFromOctet(&ssid, ssid.au8Octets, ssid.u8Length));
    // The octets are 41 00 4a. Read as a C string, the name stops at the zero after "A", while the
    // hex form keeps all three.
    EXPECT_STREQ(ssid.szName, "A");
    EXPECT_STREQ(ssid.szHex, "41004a");
}

}  // namespace
