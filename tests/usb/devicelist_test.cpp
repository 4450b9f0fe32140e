// Fills a device list with made-up scanners and checks how it searches, merges, drops, writes and
// reads them. Entries go from ListsFill into the list, from there into XML text or published
// files, and in several tests back through Load, so that writer and reader are checked against
// each other. Each fixture brings its own installation, services and list, which the steps of a
// test share and change in turn. A search by FindAndLock or FindDnsAndLock leaves the list locked,
// so LinkUnlock has to follow it. UpdateFile is called after its arming flag has been set.
#define OS_UNIT "devicelist_test"

#include <gmock/gmock.h>

#include <cstring>
#include <filesystem>
#include <thread>

#include "os/core/os_habits.h"
#include "os/usb/lists/os_cosdevicelist_merge.h"
#include "os/usb/os_usbtext.h"
#include "tests/support/framework/devicelibrary.h"
#include "tests/support/framework/program.h"
#include "tests/usb/lists.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

// Keeps the order of the list, so an ElementsAre on the result checks order and completeness at
// once.
std::vector<std::string> SerialNumbersOf(COsDeviceList& list)
{
    std::vector<std::string> numbers;
    for (const OsUsbFind& entry : list.Entries())
        numbers.push_back(entry.szSerialNumber);
    return numbers;
}

class DeviceList : public testing::Test {
protected:
    // Replaces the list by the one entry, so a match left over from an earlier call cannot count.
    // The result is turned into a bool while the lock is held, and the unlock follows a miss as
    // well as a hit.
    bool Finds(const OsUsbFind& listed, const OsUsbFind& wanted, bool loose = false, bool idsonly = false)
    {
        ListsFill(m_list, {listed});
        const bool found = m_list.FindAndLock(__func__, __FILE__, __LINE__, &wanted, loose, idsonly);
        m_list.LinkUnlock();
        return found;
    }

    // Replaces the list before it is published, so an empty vector publishes that nothing is
    // there. The flag is set on each call, which keeps a test independent of what ran before it.
    void Publish(const std::string& name, const std::vector<OsUsbFind>& entries)
    {
        ListsFill(m_list, entries);
        s_blOsDeviceListUpdateFileArmed = true;
        COsDeviceList::UpdateFile(name.c_str(), &m_list, nullptr, nullptr, nullptr, false, false, __FILE__, __LINE__);
    }

    std::string File(const std::string& name) { return OsTestInstallation::Read(ListsFile(m_installation, name)); }
    std::string Partner(const std::string& name) { return OsUsbElement(File(name), "modeldir"); }

    // Declared first and so destroyed last: the services and the list can count on the
    // installation to the end.
    OsTestInstallation m_installation;
    OsTestServices m_services;
    COsDeviceList m_list;
};

TEST_F(DeviceList, FindsAModelByItsRangeOfSerialNumbers)
{
    // Both bounds are numbers, an empty bound leaves its end open, and an empty wanted number
    // fits. The last two rows need more than 32 bits: cut to 32 bits, 4294967297 becomes 1 and
    // would fall into 1 to 1999, while clamping to the largest 32-bit value would make it equal to
    // the clamped 5000000000 and so let it in.
    const struct {
        const char *minimum, *maximum, *wanted;
        bool found;
    } cases[] = {{"1000", "1999", "1500", true},
                 {"1000", "1999", "2000", false},
                 {"1000", "", "999", false},
                 {"1000", "", "99999", true},
                 {"", "1999", "2000", false},
                 {"1000", "1999", "", true},
                 {"5000000000", "", "4294967297", false},
                 {"1", "1999", "4294967297", false}};
    for (const auto& [minimum, maximum, wanted, found] : cases) {
        // The model has no serial number of its own, so only the range can decide.
        OsUsbFind model = ListsScanner(OS_USBWIRE_ETHER, "");
        ListsSet(model.szMinimumSerialNumber, minimum);
        ListsSet(model.szMaximumSerialNumber, maximum);
        EXPECT_EQ(Finds(model, ListsScanner(OS_USBWIRE_ETHER, wanted)), found) << minimum << " " << wanted;
    }
}

TEST_F(DeviceList, TellsScannersApart)
{
    const OsUsbFind usb = ListsScanner(OS_USBWIRE_USB, "123");
    // A strict search also compares the wire, and a loose one passes over it. The loose search
    // still tells 123 from 0123, which are equal as numbers, but lets ABC through. With idsonly
    // even the differing digits of 124 do not matter.
    EXPECT_FALSE(Finds(usb, ListsScanner(OS_USBWIRE_ETHER, "123")));
    EXPECT_TRUE(Finds(usb, ListsScanner(OS_USBWIRE_ETHER, "123"), /*loose=*/true));
    EXPECT_FALSE(Finds(usb, ListsScanner(OS_USBWIRE_ETHER, "0123"), /*loose=*/true));
    EXPECT_TRUE(Finds(usb, ListsScanner(OS_USBWIRE_ETHER, "ABC"), /*loose=*/true));
    EXPECT_TRUE(Finds(usb, ListsScanner(OS_USBWIRE_ETHER, "124"), /*loose=*/true, /*idsonly=*/true));

    OsUsbFind first = ListsScanner(OS_USBWIRE_ETHER, "1");
    const OsUsbFind second = ListsScanner(OS_USBWIRE_ETHER, "2");
    ListsFill(m_list, {first, second});
    // Neither entry has a host name. If two empty names counted as equal, the search would stop at
    // the first entry and return 1.
    EXPECT_STREQ(m_list.FindDnsAndLock(__func__, __FILE__, __LINE__, 0, &second)->szSerialNumber, "2");  // no host names
    m_list.LinkUnlock();
    // The lock of the search is given back before LinkRemove is told to take it itself.
    m_list.LinkRemove(&second, /*lock=*/true);
    EXPECT_THAT(SerialNumbersOf(m_list), ElementsAre("1"));
}

TEST_F(DeviceList, MergesWithoutClearing)
{
    OsUsbFind target = ListsScanner(OS_USBWIRE_ETHER, "1");
    // Fields not named here are empty or false, and these must leave the target as it was: szMfg
    // stays Pilvo and blValid is still true. Three different serial numbers show which one wins,
    // namely the 4 from szUsbSerialNumber.
    const OsUsbFind source{.szSerialNumber = "2",
                           .szMdl = "New",
                           .szNetSerialNumber = "3",
                           .szText = "a=1\0b=2",
                           .szUsbSerialNumber = "4",
                           .blSurpriseRemoval = true};
    ASSERT_TRUE(COsDeviceList::Update(&target, &source));
    EXPECT_STREQ(target.szSerialNumber, "4");
    EXPECT_STREQ(target.szMdl, "New");
    EXPECT_STREQ(target.szMfg, "Pilvo");
    // The text is a row of strings with a zero byte after each. Offset 4 lies behind a=1 and its
    // zero, so this fails if the copy stops at the first terminator.
    EXPECT_STREQ(target.szText + 4, "b=2");
    EXPECT_TRUE(target.blValid);
    // The source has this flag set, but a merge does not carry it over.
    EXPECT_FALSE(target.blSurpriseRemoval);

    OsUsbFind byfields = ListsScanner(OS_USBWIRE_ETHER, "1");
    // Unpacks the tuple of member pointers into one argument per field, so its order has to be
    // that of the parameters of this Update. Both ways of merging start from the same scanner and
    // must end in the same text.
    std::apply([&](auto... fields) { COsDeviceList::Update(&byfields, source.*fields...); }, kOsUsbFindMerged);
    EXPECT_EQ(ListsText({byfields}), ListsText({target}));
}

TEST_F(DeviceList, DropsWhatARoundOfDiscoveryHasNotSeen)
{
    std::vector entries{ListsScanner(OS_USBWIRE_ETHER, "gone"), ListsScanner(OS_USBWIRE_STATICIP, "static"),
                        ListsScanner(OS_USBWIRE_ETHER, "seen")};
    // All start as found, so that DeviceFoundClearAll has something to clear. Otherwise the
    // removal below would pass even if the clearing did nothing.
    for (OsUsbFind& entry : entries)
        entry.blFound = true;
    ListsFill(m_list, entries);
    m_list.DeviceFoundClearAll();
    m_list.FindAndLock(__func__, __FILE__, __LINE__, &entries[2])->blFound = true;
    m_list.LinkUnlock();
    OsUsbFind told{};
    // The callback copies the entry, because the entry leaves the list and a kept pointer could
    // not be relied on. The static address stays although no round has found it, as it does not
    // come from discovery.
    m_list.DeviceFoundRemoveIfNotFound([](OsUsbFind* entry, void* user) { *static_cast<OsUsbFind*>(user) = *entry; }, &told);
    EXPECT_STREQ(told.szSerialNumber, "gone");
    EXPECT_EQ(told.eosusbmonitoraction, OS_USBMONITORACTION_REMOVE);
    EXPECT_THAT(SerialNumbersOf(m_list), ElementsAre("static", "seen"));

    // The entry passed here has already been removed, so it serves to select and not to be looked
    // up. The copy leaves out the static address and belongs to the caller, hence the unique_ptr.
    const std::unique_ptr<COsDeviceList> snapshot(COsDeviceList::GetSnapshot(&m_list, &entries[0]));
    EXPECT_THAT(SerialNumbersOf(*snapshot), ElementsAre("seen"));
}

TEST_F(DeviceList, ReportsOnlyThreeSurpriseRemovalsBetweenSightings)
{
    OsUsbFind entry = ListsScanner(OS_USBWIRE_WIFI, "1");
    // Counts as a sighting and starts the count afresh. After it three removals are reported, and
    // the fourth gives OS_STS_FAIL with removed set to false.
    COsDeviceList::SetSurpriseRemoval(&entry, false);
    for (const bool reported : {true, true, true, false}) {
        // Starts as the opposite of what is expected, so the call has to write the value itself,
        // also when it fails.
        bool removed = !reported;
        COsDeviceList::SetSurpriseRemoval(&entry, true);
        EXPECT_EQ(COsDeviceList::GetSurpriseRemoval(&entry, &removed), reported ? OS_STS_SUCCESS : OS_STS_FAIL);
        EXPECT_EQ(removed, reported);
    }
}

TEST_F(DeviceList, EachWireSurvivesWritingAndReading)
{
    for (const OsUsbWireSection& section : kOsUsbWireSections) {
        OsUsbFind written;
        // Clears the bytes behind the string terminators too, because the memcmp below compares
        // whole arrays and not just the strings in them.
        memset(&written, 0, sizeof written);
        const OsUsbFind scanner = ListsScanner(section.wire, "10000001");
        COsDeviceList::Update(&written, &scanner);
        const std::string text = ListsText({written});
        EXPECT_TRUE(ListsIsXml(text)) << text;
        ASSERT_EQ(m_list.Load(false, text.c_str()), OS_STS_SUCCESS);
        ASSERT_EQ(m_list.Entries().size(), 1u) << text;
        const OsUsbFind read = m_list.Entries()[0];
        // Takes a pointer to member, so the fold below covers each field of kOsUsbFindMerged, and
        // a field added there is checked without a change here.
        const auto same = [&](auto field) { return memcmp(&(read.*field), &(written.*field), sizeof(read.*field)) == 0; };
        EXPECT_TRUE(std::apply([&](auto... fields) { return (same(fields) && ...); }, kOsUsbFindMerged)) << text;
    }
}

// Other programs cut these texts by their lines.
TEST_F(DeviceList, WritesItsFixedLayout)
{
    // The friendly name holds markup characters and stands unchanged, because CDATA needs no
    // escapes. The text ends right after the closing tag, without a newline.
    EXPECT_EQ(
        ListsText({ListsScanner(OS_USBWIRE_USB, "7")}),
        "<devicelist>\n\t<device>\n\t\t<group>models</group>\n\t\t<devicetype>adf</devicetype>\n"
        "\t\t<model><![CDATA[Demo 1000]]></model>\n\t\t<devicefriendlyname><![CDATA[Desk <1> & more]]></devicefriendlyname>\n"
        "\t\t<folder><![CDATA[zor_pilvo]]></folder>\n\t\t<deviceapi>scannerentry</deviceapi>\n\t\t<velmond>true</velmond>\n"
        "\t\t<usb>\n\t\t\t<vid>0xfeed</vid>\n\t\t\t<pid>0x1000</pid>\n\t\t\t<mfg><![CDATA[Pilvo]]></mfg>\n"
        "\t\t\t<mdl><![CDATA[Demo 1000]]></mdl>\n\t\t\t<serialnumber><![CDATA[7]]></serialnumber>\n"
        "\t\t\t<devicefilename><![CDATA[usb-7]]></devicefilename>\n\t\t\t<speed><![CDATA[0x300]]></speed>\n\t\t</usb>\n"
        "\t</device>\n</devicelist>");
}

TEST_F(DeviceList, StaysADocumentWhateverAScannerAnnounces)
{
    // Each field tries another way out of its element: ending the CDATA section early, closing the
    // device, a control character that XML 1.0 does not allow in any form, and bare markup in a
    // port.
    OsUsbFind hostile = ListsScanner(OS_USBWIRE_ETHER, "]]></serialnumber><x><![CDATA[");
    ListsSet(hostile.szMfg, "</device><device>");
    ListsSet(hostile.szMdl, "bell\a");
    ListsSet(hostile.szLockPortIn, "<tls>&");
    const std::string text = ListsText({hostile});
    EXPECT_TRUE(ListsIsXml(text)) << text;
    // Looks at the raw text, so it is not enough to split the CDATA section: the tag must not
    // appear even as character data.
    EXPECT_THAT(text, Not(HasSubstr("<x>")));
    EXPECT_EQ(OsUsbElements(text, "device").size(), 1u);
}

TEST_F(DeviceList, KeepsOfANameWhatIsUtf8)
{
    // Each byte that is not part of a valid character becomes one question mark, so the length in
    // bytes stays the same. The last row holds an overlong form of the less-than sign, the
    // surrogate U+D800, the noncharacter U+FFFF and 0x110000, one past the last code point; they
    // give 2, 3, 3 and 4 marks.
    const std::pair<const char*, const char*> names[] = {
        {"B\u00fcro \u66f8 \U0001F4C4", "B\u00fcro \u66f8 \U0001F4C4"},
        {"B\xFCro \xE4ll", "B?ro ?ll"},  // Latin-1
        {"cut \xE6\x9B", "cut ??"},
        {"\xC0\xBC \xED\xA0\x80 \xEF\xBF\xBF \xF4\x90\x80\x80", "?? ??? ??? ????"},  // the form, but no character
    };
    for (const auto& [announced, listed] : names) {
        OsUsbFind scanner = ListsScanner(OS_USBWIRE_ETHER, "1");
        ListsSet(scanner.szMdl, announced);
        // Only the validity of the whole document is checked for this field; the exact replacement
        // is checked on mdl.
        ListsSet(scanner.szNicGuid, announced);
        const std::string text = ListsText({scanner});
        EXPECT_TRUE(ListsIsXml(text)) << text;
        EXPECT_EQ(OsUsbElement(text, "mdl"), listed);
    }
}

TEST_F(DeviceList, AnAnnouncedNameMisleadsNoReader)
{
    // Names that look like tags, CDATA, comments or entities. In the layout above the model name
    // comes before the serial number, so a reader that takes the first match in the raw text would
    // find the name instead.
    for (const char* const name : {"<usb>", "<ipv4>", "<serialnumber>", "a]]", "<![CDATA[", "<!--", "<?", "a < b", "&lt;"}) {
        OsUsbFind scanner = ListsScanner(OS_USBWIRE_ETHER, "1");
        ListsSet(scanner.szMdl, name);
        // With a second scanner behind it, a name that swallows or splits an entry shows up as a
        // wrong list after Load.
        const std::string text = ListsText({scanner, ListsScanner(OS_USBWIRE_WIFI, "2")});
        SCOPED_TRACE(text);
        EXPECT_EQ(OsUsbWireOf(text), OS_USBWIRE_ETHER);
        EXPECT_EQ(OsUsbElement(text, "serialnumber"), "1");
        EXPECT_EQ(OsUsbElement(text, "ipv4"), scanner.szIpv4);
        m_list.Load(false, text.c_str());
        EXPECT_THAT(SerialNumbersOf(m_list), ElementsAre("1", "2"));
    }
}

TEST_F(DeviceList, LeavesOutWholeEntriesWhenItOverflows)
{
    Publish("net.list", std::vector(400, ListsScanner(OS_USBWIRE_WIFI, "1")));
    const std::string text = File("net.list");
    EXPECT_TRUE(ListsIsXml(text));
    // The text has to come close to the limit, so giving up early, or dropping everything, fails
    // as well.
    EXPECT_GT(text.size(), COsDeviceList::kTextSize - 2000);
    EXPECT_TRUE(m_installation.IsLogged("the list is full"));

    const OsPtr<OsUsbFind> parsed(COsDeviceList::ParseDeviceList(nullptr, text.c_str()));
    // The last slot of the parsed array is filled, so a full file also fills the reader to its
    // end.
    EXPECT_EQ(parsed[COsDeviceList::kParsedEntries - 1].eosusbwire, OS_USBWIRE_WIFI);

    const std::vector one{ListsScanner(OS_USBWIRE_USB, "1")};
    const std::string whole = ListsText(one);
    // The size counts the terminating zero: the length plus 1 is just enough. One byte less drops
    // the whole entry but still leaves a closed, empty list.
    EXPECT_EQ(ListsText(one, whole.size() + 1), whole);
    EXPECT_EQ(ListsText(one, whole.size()), "<devicelist>\n</devicelist>");
}

TEST_F(DeviceList, LeavesOutTheStaticAddressOfAScannerThatIsPresent)
{
    // Only the first entry may go: the same number in the same folder is also there by USB. Number
    // 2 is not present otherwise, and the last one has number 1 but belongs to another folder.
    ListsFill(m_list, {ListsScanner(OS_USBWIRE_STATICIP, "1"), ListsScanner(OS_USBWIRE_USB, "1"),
                       ListsScanner(OS_USBWIRE_STATICIP, "2"), ListsScanner(OS_USBWIRE_STATICIP, "1", "zor_other")});
    const OsPtr<char> text(
        COsDeviceList::CreateDeviceList(&m_list, false, nullptr, nullptr, 0, nullptr, /*skipstatic=*/true));
    m_list.Load(false, text.get());
    std::vector<std::string> listed;
    for (const OsUsbFind& entry : m_list.Entries())
        listed.push_back(std::string(OsUsbSectionName(entry.eosusbwire)) + entry.szSerialNumber + entry.szFolder);
    EXPECT_THAT(listed, ElementsAre("usb1zor_pilvo", "staticip2zor_pilvo", "staticip1zor_other"));
}

TEST_F(DeviceList, ReadsTheDevicesOfInstalledModels)
{
    m_installation.AddModel();
    OsTestWriteDeviceLibrary(
        m_installation.Opt("/zor_old/lib/device.so"),
        "<devdevicelist><devicelist><device><group>models</group><devicetype>adf</devicetype><usb></usb>"
        "</device></devicelist></devdevicelist>");
    // Without a text, Load goes to the libraries of the installed models. The exact list below
    // also rules out doubled entries.
    ASSERT_EQ(m_list.Load(/*all=*/true, nullptr), OS_STS_SUCCESS);
    std::vector<EOSUSBWIRE> wires;
    for (const OsUsbFind& entry : m_list.Entries())
        wires.push_back(entry.eosusbwire);
    EXPECT_THAT(wires, ElementsAre(OS_USBWIRE_USB, OS_USBWIRE_ETHER, OS_USBWIRE_WIFI, OS_USBWIRE_STATICIP));
    // The text breaks off inside a device, which makes Load fail instead of returning half an
    // entry.
    EXPECT_EQ(m_list.Load(false, "<devicelist><velmond>true</velmond><device>"), OS_STS_FAIL);
}

TEST(DeviceListConstants, TakesLockPortsFromTheInstallation)
{
    // The setting has to be there when the installation is made, which is why this test does not
    // use the fixture. The two halves are judged apart: x is no port and comes out as 5000, while
    // 6001 is kept.
    const OsTestInstallation installation("LockPortOutIn=x,6001\n");
    const OsTestServices services;
    COsDeviceList list;
    list.Load(false, ListsText({ListsScanner(OS_USBWIRE_ETHER, "1")}).c_str());
    EXPECT_STREQ(list.Entries().at(0).szLockPortOut, "5000");
    EXPECT_STREQ(list.Entries().at(0).szLockPortIn, "6001");
    EXPECT_TRUE(installation.IsLogged("badly formed LogPortOutIn: <x,6001>"));
}

TEST_F(DeviceList, WritesAFileWhenItHasChangedOrGone)
{
    const std::string path = ListsFile(m_installation, "net.list");
    OsUsbFind scanner = ListsScanner(OS_USBWIRE_ETHER, "1");
    ListsSet(scanner.szIpv4, "10.0.1.2");
    Publish("net.list", {scanner, ListsScanner(OS_USBWIRE_USB, "2")});
    EXPECT_TRUE(ListsIsXml(File("net.list")));
    // The USB scanner was in the list, but the network file leaves it out.
    EXPECT_THAT(File("net.list"), Not(HasSubstr("<usb>")));

    // Changes the file behind the list's back. The next publish differs only by the USB scanner,
    // which is not written anyway, so the file must be left alone.
    OsTestInstallation::Write(path, "untouched");
    Publish("net.list", {scanner});
    EXPECT_EQ(File("net.list"), "untouched");
    // Same length and same digits in another order, so a comparison by size or by a plain sum of
    // the bytes would miss the change.
    ListsSet(scanner.szIpv4, "10.0.2.1");
    Publish("net.list", {scanner});
    EXPECT_THAT(File("net.list"), HasSubstr("10.0.2.1"));

    // A write that failed is made again.
    std::filesystem::remove(path);
    // A directory in place of the file makes the write fail. The same empty list published again
    // must then be written, which fails if the first attempt was remembered as done.
    std::filesystem::create_directory(path);
    Publish("net.list", {});
    std::filesystem::remove(path);
    OsTestInstallation::Write(path, "stale");
    Publish("net.list", {});
    EXPECT_EQ(File("net.list"), "<devicelist>\n</devicelist>");
}

TEST_F(DeviceList, SeveralThreadsPublishOneFile)
{
    s_blOsDeviceListUpdateFileArmed = true;
    const auto announce = [this](int first) {
        for (int number = first; number < first + 10; ++number) {
            const OsUsbFind scanner = ListsScanner(OS_USBWIRE_ETHER, std::to_string(number));
            m_list.LinkCreate(&scanner);
            // Publishes after each addition, so the two threads keep overwriting one file. If an
            // older state of the list could be written last, fewer than the 20 entries would be
            // left at the end.
            COsDeviceList::UpdateFile("net.list", &m_list, nullptr, nullptr, nullptr, false, false, __FILE__, __LINE__);
        }
    };
    std::thread other(announce, 100);
    announce(200);
    other.join();
    EXPECT_EQ(OsUsbElements(File("net.list"), "device").size(), 20u);
}

TEST_F(DeviceList, KeepsTheUsersCopyInTheScannersFolder)
{
    const std::string copy = std::string("/") + COsCfg::GetUsername() + ".pnp.list";
    const std::string data = m_installation.Var("/zor_pilvo/data");
    // The serial number would lead out of the data folder if it were used as a folder name. The
    // copy goes to 00000000 instead.
    Publish("zor_pilvo.pnp.list", {ListsScanner(OS_USBWIRE_ETHER, "../x")});
    EXPECT_EQ(OsTestInstallation::Read(data + "/00000000" + copy), File("zor_pilvo.pnp.list"));
    EXPECT_FALSE(std::filesystem::exists(data + "/../x"));

    OsUsbFind fixed = ListsScanner(OS_USBWIRE_STATICIP, "1");
    fixed.blStaticipAnnounced = true;
    ListsFill(m_list, {fixed});
    // Only the list of static addresses is passed, so no discovered scanner remains. The model's
    // file is deleted, while the user's copy stays and is cut to zero bytes, and the announced
    // mark on the entry is cleared.
    COsDeviceList::UpdateFile("*.pnp.list", nullptr, nullptr, nullptr, &m_list, false, false, __FILE__, __LINE__);
    EXPECT_FALSE(std::filesystem::exists(ListsFile(m_installation, "zor_pilvo.pnp.list")));
    EXPECT_EQ(std::filesystem::file_size(data + "/00000000" + copy), 0u);
    EXPECT_FALSE(m_list.Entries()[0].blStaticipAnnounced);
}

TEST_F(DeviceList, PairsAScannerWithAFlatbedThatIsFree)
{
    for (const std::string model : {"zor_one", "zor_two"})
        OsTestWriteDeviceLibrary(m_installation.Opt("/" + model + "/lib/device.so"), kListsConfigWithFlatbeds);
    // The flatbed is published first, so it is there when zor_one looks for a partner. A pair is
    // written in two files, each naming the other side.
    Publish("zor_inside.pnp.list", {ListsFlatbed("zor_inside", "flatbedintegrated")});
    Publish("zor_one.pnp.list", {ListsScanner(OS_USBWIRE_USB, "1", "zor_one")});
    EXPECT_EQ(Partner("zor_one.flatbed"), "zor_inside");
    EXPECT_EQ(Partner("zor_inside.adf"), "zor_one");

    Publish("zor_two.pnp.list", {ListsScanner(OS_USBWIRE_USB, "2", "zor_two")});
    // A flatbed that is taken keeps its partner, and the second scanner gets no file.
    EXPECT_EQ(Partner("zor_inside.adf"), "zor_one");
    EXPECT_EQ(File("zor_two.flatbed"), "");

    ASSERT_EQ(VelWriteFile(ListsFile(m_installation, "zor_one.events").c_str(), "[]"), OS_STS_SUCCESS);
    // Makes sure that File reads this path, so the empty result below means that the content is
    // gone.
    EXPECT_EQ(File("zor_one.events"), "[]");
    Publish("zor_one.pnp.list", {});
    EXPECT_EQ(File("zor_one.flatbed") + File("zor_one.events"), "");
    // Only says that zor_one has let go of the flatbed; who gets it next is left open.
    EXPECT_NE(Partner("zor_inside.adf"), "zor_one");
}

}  // namespace
