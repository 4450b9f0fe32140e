// An application's monitor. The test program stands in for the service, and writes its files.

#include <sys/stat.h>
#include <utime.h>

#include <mutex>

#include "os/monitor/os_buttons.h"
#include "os/usb/lists/os_cosusbpnplist.h"
#include "tests/monitor/monitorhome.h"

using testing::AllOf;
using testing::HasSubstr;
using testing::StartsWith;

namespace {

// Runs a COsMonitor inside the test process, writes the lists, event records and filters that it
// reads, and compares what it tells with the expected documents. Publish swaps a finished file
// into the lists folder, the monitor calls back into Hear, and Next hands the documents to the
// test in the order they came. Files that the monitor must find at its start are written before
// Start, the others after it. Hear and Next share the queue under m_lock. A test that expects
// silence reads on: an unwanted document would turn up in its next Next.
class Follower : public MonitorHome {
public:
    static void SetUpTestSuite() { setenv("ZOR_TELLOXASVELMOND", "1", 1); }
    // Without the marker, another test's connection program would make it ask us to unregister.
    void SetUp() override { Write(m_lists + "online", ""); }
    // Members are destroyed in reverse order, so m_monitor, declared first, would go last and
    // could still call Hear when the lock and the queue are gone. Resetting it here ends it while
    // both exist.
    void TearDown() override { m_monitor.reset(); }

    void Start(EOSUSBMONITORMODE mode = OS_USBMONITORMODE_CLIENT3, bool newpnplist = true, bool startsprograms = false)
    {
        // Without a capture the lambda converts to a plain function pointer, so the fixture
        // travels as the void pointer that is passed along as "this".
        const auto hear = [](const char* document, void* test) { return static_cast<Follower*>(test)->Hear(document); };
        m_monitor =
            std::make_unique<COsMonitor>(mode, nullptr, "test", hear, this, startsprograms, nullptr, 0, newpnplist, false);
        // A failed assertion here leaves only Start. The test itself goes on, and its next Next
        // then waits in vain.
        ASSERT_TRUE(m_monitor->MonitorStart(false));
    }

    int Hear(const std::string& document)
    {
        const std::lock_guard lock(m_lock);
        m_heard.push_back(document);
        return 0;
    }

    // Takes the oldest document that hasn't been read, each one once. An empty document is taken
    // too, but the wait goes on after it. If none at all arrives before the wait gives up, the
    // result is "nothing", which no expected text matches.
    std::string Next()
    {
        std::string document = "nothing";
        // The lock is taken anew for each try, so that Hear can add a document between two of
        // them.
        OsTestWaitUntil([&] {
            const std::lock_guard lock(m_lock);
            return m_taken < m_heard.size() && !(document = m_heard[m_taken++]).empty();
        });
        return document;
    }

    // In one step: within one process the files' locks don't keep the reader from a half-written one.
    void Publish(const std::string& name, const std::string& text)
    {
        Write(m_installation.Var("/next"), text);
        std::filesystem::rename(m_installation.Var("/next"), m_lists + name);
        // Appending nothing leaves the text as it is, but whoever watches the folder sees a file
        // closed after writing, which a rename alone doesn't cause.
        fclose(fopen((m_lists + name).c_str(), "a"));
    }

    void List(const std::vector<OsUsbFind>& scanners) { Publish("zor_pilvo.pnp.list", ListOf(scanners)); }

    // The members go into the JSON as they are, so a test can send odd or broken values and must
    // escape them itself. Event(R"("Event":"9")") writes
    // {"timestamp":"<now>","username":"anna","Event":"9"}. The default stamp is worked out at each
    // call.
    void Event(const std::string& members, time_t stamp = time(nullptr), const std::string& model = "zor_pilvo")
    {
        Publish(model + ".events", R"({"timestamp":")" + std::to_string(stamp) + R"(","username":"anna",)" + members + "}");
    }

    bool IsLogged(const std::string& text)
    {
        return OsTestWaitUntil([&] { return m_installation.IsLogged(text); });
    }

    std::unique_ptr<COsMonitor> m_monitor;
    std::mutex m_lock;
    std::vector<std::string> m_heard;
    // Index of the next unread document in m_heard, guarded by m_lock like the vector itself. It
    // never passes the vector's size.
    size_t m_taken = 0;
};

TEST_F(Follower, TellsOfTheModelsFirstScanner)
{
    Write(m_lists + "user.list", "true\n1\nanna");
    // The width is a number and is sent as 96. The height isn't one, and the document must carry
    // 64 in its place.
    Write(m_filters + "zor_pilvo.inquiry", R"({"SystemStatus":{"OCPGraphicWidth":"96","OCPGraphicHeight":"<x>"}})");
    List({Scanner(OS_USBWIRE_USB, "12")});
    Start();
    EXPECT_THAT(Next(), AllOf(StartsWith("<callback><event>connected</event><username><![CDATA[anna]]></username>"
                                         "<ocpgraphicformat><![CDATA[png]]></ocpgraphicformat><ocpgraphicwidth>96"
                                         "</ocpgraphicwidth><ocpgraphicheight>64</ocpgraphicheight><device>"),
                              HasSubstr("[12]"), HasSubstr("<velmond>true</velmond>")));

    // A second entry behind the first changes nothing for the application. If it were told of it,
    // the disconnection expected below would not be the next document.
    List({Scanner(OS_USBWIRE_USB, "12"), Scanner(OS_USBWIRE_ETHER, "12")});
    // Serial number 12 is still listed, but only second. The first entry counts, so 12 must go
    // before 21 comes.
    List({Scanner(OS_USBWIRE_USB, "21"), Scanner(OS_USBWIRE_ETHER, "12")});
    EXPECT_THAT(Next(), AllOf(StartsWith("<callback><event>disconnected</event>"), HasSubstr("[12]")));
    EXPECT_THAT(Next(), AllOf(StartsWith("<callback><event>connected</event>"), HasSubstr("[21]")));
    List({});
    EXPECT_THAT(Next(), AllOf(StartsWith("<callback><event>disconnected</event>"), HasSubstr("[21]")));
}

TEST_F(Follower, HearsAgainAfterTheListsFolderWasDeleted)
{
    List({Scanner(OS_USBWIRE_USB, "12")});
    Start();
    EXPECT_THAT(Next(), HasSubstr("[12]"));
    std::filesystem::remove_all(m_lists);
    // The test doesn't make the folder again, the monitor has to. Publishing before that would
    // fail, as the rename needs the folder.
    ASSERT_TRUE(OsTestWaitUntil([&] { return Exists(m_lists); }));
    List({Scanner(OS_USBWIRE_USB, "21")});
    std::string heard;
    // The deletion may have caused documents about the old scanner, so these are skipped until one
    // names the new one or no more come.
    while (heard != "nothing" && !OsUsbHas(heard, "[21]"))
        heard = Next();
    EXPECT_THAT(heard, HasSubstr("<event>connected"));
}

TEST_F(Follower, TellsATransportWhenItsScannerComesAndGoes)
{
    Start(OS_USBMONITORMODE_CLIENTTRANSPORT);
    m_monitor->MonitorNewPnpListSetCallback(
        [](void* argument) {
            const auto* const call = static_cast<OsUsbCallback*>(argument);
            // The connection's number goes through the same queue as the documents, so Next can
            // wait for it: 1 when the scanner comes, 2 when it goes.
            static_cast<Follower*>(call->pvArg)->Hear(std::to_string(call->eosusbconnection));
            return OS_STS_SUCCESS;
        },
        this, nullptr);
    List({Scanner(OS_USBWIRE_USB)});
    EXPECT_EQ(Next(), "1");
    List({});
    EXPECT_EQ(Next(), "2");
}

TEST_F(Follower, TurnsEventRecordsIntoDocuments)
{
    const std::string user = "<username><![CDATA[anna]]></username>";
    List({});
    Start();
    Event(R"("Event":"9")");
    // Waiting for the log keeps the order: if the scanner were listed before the record is read,
    // the record would no longer be discarded.
    ASSERT_TRUE(IsLogged("discarded (empty pnp.list file)"));
    List({Scanner(OS_USBWIRE_USB)});
    Next();

    // One record makes two documents here, first the monitoring and then the button. The source
    // comes out in lower case, the owner unchanged.
    Event(R"("owner":"any","Source":"ADF","Event":"12")");
    EXPECT_EQ(Next(), "<callback><event>monitoring</event>" + user + "</callback>");
    EXPECT_EQ(Next(), "<callback><event>button</event>" + user +
                          "<owner><![CDATA[any]]></owner><source>adf</source><button>12</button></callback>");

    Event(R"("Event":"3")", time(nullptr) - 3600);
    ASSERT_TRUE(IsLogged("older than our process, skipping it"));
    // Values that would break the document's markup must be refused, not sent. The last one hides
    // its '>' in a JSON escape, so the check has to look at the decoded value. Waiting for each
    // log line keeps the next record from replacing one that hasn't been read.
    for (const std::string members : {R"("Event":"1<x>")", R"("Event":"1","Source":"a&b")", R"("Event":"1","owner":"]]>")",
                                      R"("Event":"1","owner":"]]\u003e")"}) {
        Event(members);
        ASSERT_TRUE(OsTestWaitUntil([&] {
            return std::ranges::any_of(m_installation.Log(), [&](const OsTestLogLine& line) {
                return OsUsbHas(line.text, "markup") && OsUsbHas(line.text, members);
            });
        }));
    }

    Event(R"("Source":"Panel","Event":"Logout")");
    EXPECT_EQ(Next(), "<callback><event>logout</event>" + user + "<source>panel</source></callback>");
    // The stamp is one second after the epoch, far older than the skipped button above, yet a
    // monitoring record is still told.
    Event(R"("Event":"monitoring")", 1);
    EXPECT_EQ(Next(), "<callback><event>monitoring</event>" + user + "</callback>");
}

TEST_F(Follower, SendsOnlyWhatXmlCanHold)
{
    // The name holds a Latin-1 byte, which is not valid UTF-8, and a control character that XML
    // forbids. Each becomes one question mark.
    Write(m_lists + "user.list", "true\n1\nj\xF6rg\x01");
    List({Scanner(OS_USBWIRE_USB)});
    Start();
    EXPECT_THAT(Next(), HasSubstr("[j?rg?]"));
    // The monitoring document comes out of the way first, so that each record below yields just
    // its button document.
    Event(R"("Event":"monitoring")");
    Next();

    // Characters of two, three and four bytes pass unchanged. A sequence that can't be sent
    // becomes one question mark for each of its bytes, so the length in bytes stays the same.
    const std::pair<std::string, std::string> sources[] = {
        {"\u00e4\u20ac\U0001F600", "\u00e4\u20ac\U0001F600"},
        {"\xC0\xBC", "??"},            // a '<' in two bytes
        {"\xED\xA0\x80", "???"},       // half of a surrogate pair
        {"x\uFFFF", "x???"},           // no character
        {"\xF4\x90\x80\x80", "????"},  // beyond the last one
    };
    for (const auto& [source, sent] : sources) {
        Event(R"("Event":"1","Source":")" + source + "\"");
        EXPECT_THAT(Next(), HasSubstr("<source>" + sent + "</source>"));
    }
    // In a raw string the escapes reach the JSON reader as written. It decodes the quotes, the
    // slash, the umlaut and the tab, which XML allows, while the character 1 becomes a question
    // mark.
    Event(R"("Event":"1","owner":"/a \"b\"\/\u00e4\t\u0001")");
    EXPECT_THAT(Next(), HasSubstr("[/a \"b\"/\u00e4\t?]"));
}

TEST_F(Follower, InsideTheServiceStartsTheProgramOfAFreshRecordOnce)
{
    const std::string started = m_installation.Var("/started");
    const auto program = [&](const std::string& name) {
        // The quotes and the tab in the path show that it gets through the JSON and the start of
        // the program unharmed.
        const std::string path = m_installation.Var("/a \"quoted\"\t" + name);
        Write(path, "#!/bin/sh\necho " + name + " >>" + started + "\n");
        chmod(path.c_str(), 0755);
        return OsJsonMember("program", path);
    };
    Event(program("stale"), time(nullptr), "zor_stale");
    const utimbuf earlier = {time(nullptr) - 5, time(nullptr) - 5};
    // The record's own stamp is fresh, so only the file's age of five seconds can rule it out.
    // This has to follow Event, whose writing renews that time.
    utime((m_lists + "zor_stale.events").c_str(), &earlier);
    Event(program("forged"), time(nullptr), "zor_forged");
    // Anybody could write this file, so its program must not run although the record is new.
    chmod((m_lists + "zor_forged.events").c_str(), 0666);
    Start();

    std::string expected;
    for (const std::string name : {"first", "second", "third"}) {
        Event(program(name), time(nullptr), name == "second" ? "zor_other" : "zor_pilvo");
        expected += name + "\n";
        // Waits until the program has run, since the third record replaces the file of the first
        // and the lines must come in order.
        OsTestWaitUntil([&] { return OsUsbHas(Read(started), name); });
    }
    m_monitor->MonitorStop();
    // The exact text proves that each program ran once, and that neither the stale nor the forged
    // one ran at all.
    EXPECT_EQ(Read(started), expected);
}

TEST_F(Follower, OfTheSharedListTellsOfASlotThatIsAddedPressedAndRemoved)
{
    const std::string started = m_installation.Var("/started");
    // Button 4 runs touch on the marker file, so that the file's existence proves that the program
    // was started.
    Write(m_filters + "zor_pilvo.buttons",
          "<ocpbuttons><button><buttonnumber>4</buttonnumber><owner>any</owner><program>"
          "/usr/bin/touch</program><argument>" +
              started + "</argument></button></ocpbuttons>");
    Set(OS_CFGTAG_APPLICATION, "velmond");
    Start(OS_USBMONITORMODE_CLIENT3, /*newpnplist=*/false, /*startsprograms=*/true);
    // Takes the scanner by value, so the device name is set in a copy, and returns the slot that a
    // later button press is written to.
    const auto announce = [](COsUsbPnpList& owner, OsUsbFind scanner, const char* file) {
        char entry[2048];
        strcpy(scanner.szDeviceFileName, file);
        BuildPnpListEntry(entry, sizeof entry, &scanner);
        int slot = 0;
        EXPECT_EQ(owner.Add(entry, &slot), OS_STS_SUCCESS);
        return static_cast<uint32_t>(slot);
    };
    COsUsbPnpList stranger;
    OsUsbFind unknown = Scanner(OS_USBWIRE_USB);
    unknown.lPid = 0x2000;
    // This scanner has another product number and is added first. Nothing may be told of it: the
    // first document must be about usb2.
    announce(stranger, unknown, "usb1");

    COsUsbPnpList owner;
    const uint32_t slot = announce(owner, Scanner(OS_USBWIRE_USB), "usb2");
    EXPECT_THAT(Next(), AllOf(StartsWith("<callback>\n\t<event>connected</event>\n"), HasSubstr("usb2")));
    const std::string press =
        "<events><timestamp>" + std::to_string(time(nullptr)) + "</timestamp><buttonnumber>4</buttonnumber></events>";
    ASSERT_EQ(owner.UpdateEvents(slot, "", press.c_str()), OS_STS_SUCCESS);
    EXPECT_EQ(Next(),
              "<callback>\n\t<event>button</event>\n\t<username><![CDATA[]]></username>\t<button>4</button>\n</callback>");
    EXPECT_TRUE(OsTestWaitUntil([&] { return Exists(started); }));
    owner.Remove();
    EXPECT_THAT(Next(), AllOf(StartsWith("<callback>\n\t<event>disconnected</event>\n"), HasSubstr("usb2")));
}

TEST_F(Follower, APairingClientReadsWhatTheServiceFoundOnTheNetwork)
{
    const std::string filter = ListOf({Scanner(OS_USBWIRE_STATICIP)});
    COsMonitor client(OS_USBMONITORMODE_CLIENT, filter.c_str(), nullptr, nullptr, nullptr, false, nullptr, 0, true, false);
    // Sums up a snapshot as serial@address; for each scanner, and as an empty text if there is no
    // list or nothing in it. The client is never started, it reads the files on request.
    const auto found = [&](EOSUSBWIRE wire) {
        std::string told;
        if (const OsMonitorOwned<COsDeviceList> list{client.MonitorGetSnapshot(/*fromfiles=*/true, false, wire)})
            for (const OsUsbFind& scanner : list->Entries())
                told += scanner.szSerialNumber + std::string("@") + scanner.szIpv4 + ";";
        return told;
    };
    EXPECT_EQ(found(OS_USBWIRE_ETHER), "");
    EXPECT_STREQ(OsPtr<char>(client.NicsGet()).get(), "<niclist>\n</niclist>");

    OsUsbFind unknown = Scanner(OS_USBWIRE_ETHER, "2");
    unknown.lPid = 0x2000;
    Write(m_lists + "net.list", ListOf({Scanner(OS_USBWIRE_ETHER, "1"), unknown, Scanner(OS_USBWIRE_STATICIP, "3")}));
    Write(m_lists + "nic.list", "<niclist><nic/></niclist>");
    Write(m_filters + "zor_pilvo.filter", filter);
    // Of the two network scanners only the first is left, as the filter doesn't know the product
    // number of the other. It has no address, hence the bare "1@;".
    EXPECT_EQ(found(OS_USBWIRE_ETHER), "1@;");
    EXPECT_EQ(found(OS_USBWIRE_WIFI), "");
    EXPECT_EQ(found(OS_USBWIRE_STATICIP), "3@127.0.0.9;");
    EXPECT_STREQ(OsPtr<char>(client.NicsGet()).get(), "<niclist><nic/></niclist>");

    const std::string request = OsCfgPath(OS_PATH_WRITEABLE_FILE_VELMOND_MODELDIR_NET);
    // With the same arguments setting is refused and reverting succeeds, which leaves its request
    // in the file.
    EXPECT_FALSE(client.NicsSet(request.c_str(), ""));
    EXPECT_TRUE(client.NicsRevert(request.c_str(), ""));
    EXPECT_THAT(Read(request), HasSubstr("<revert>true</revert>"));
}

}  // namespace
