// The event channel as a library uses it, against the simulated scanner on the network; and its texts.

#include <thread>

#include "os/monitor/panel/os_cosusbhttpimpl.h"
#include "os/monitor/panel/os_usbframe.h"
#include "tests/monitor/monitorhome.h"
#include "tests/support/common/scanner.h"

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

namespace {

class Channel : public MonitorHome {
protected:
    Channel() : m_scanner(m_installation, {.net = true, .service = true})
    {
        // The file exists but holds no usable identifier, so the channel has to make one and write
        // it back.
        Write(m_folder + "/pcid.txt", "no identifier");
        // Made only here because the folder must be filled first. As the last member it is also
        // destroyed first, before the buffer and the scanner that it uses.
        m_channel.emplace(COsUsbHttp::kDefaultButtons, m_folder.c_str(), nullptr, true, m_pcid, sizeof m_pcid, false);
    }

    bool Start(EOSUSBWIRE wire = OS_USBWIRE_ETHER)
    {
        OsUsbFind entry = Scanner(wire);
        strcpy(entry.szIpv4, m_scanner.Address().c_str());
        std::string list = ListOf({entry});
        // Marks the device as one that is reached through the service; the text has to stand
        // inside the device element.
        list.insert(list.find("</device>"), kOsUsbUsesService);
        return m_channel->MonitorStart(list.c_str(), true, nullptr);
    }

    // Each call replaces the whole file, and a running channel is expected to notice.
    void Bind(const std::string& content) { Write(m_folder + "/test.buttons", "<ocpbuttons>" + content + "</ocpbuttons>"); }
    static std::string Button(int number, const std::string& more, const std::string& program = "/bin/sh")
    {
        return "<button><buttonnumber>" + std::to_string(number) + "</buttonnumber><program>" + program + "</program>" +
               more + "</button>";
    }

    // Returns the last answer even if the awaited text never came, so that the caller's comparison
    // shows what was there instead.
    std::string Registration(const std::string& awaited)
    {
        std::string body;
        OsTestWaitUntil([&] { return OsUsbHas(body = m_scanner.Do("registration"), awaited); });
        return body;
    }
    // Without a registration the answer has no JSON object in it.
    bool IsRegistered() { return OsUsbHas(m_scanner.Do("registration"), "{"); }

    OsTestScanner m_scanner;
    const std::string m_folder = m_installation.Var("/channel");
    char m_pcid[64] = "";
    std::optional<COsUsbHttp> m_channel;
};

TEST_F(Channel, RegistersWhatThePanelShallShow)
{
    const std::string image = m_folder + "/scan.png";
    // These three bytes are "+//+" in ordinary Base64 and "-__-" in the variant for URLs, so they
    // show which one is used for images of buttons.
    Write(image, "\xfb\xff\xfe");
    // The user's picture. Unlike a button's it is expected in ordinary Base64 with padding: "face"
    // becomes "ZmFjZQ==".
    Write(OsCfgSetting(OS_CFGTAG_ROOTCOMMONDIRECTORYLEGACY) + std::string("/velmond/avatars/anna.png"), "face");
    // Of five entries two remain, sorted by number: the later entry for button 2 replaces the
    // earlier one, button 10 isn't shown, and the program of button 4 doesn't exist.
    Bind("<securitypin>12\"34</securitypin>" + Button(2, "<text>replaced</text>") + Button(10, "") +
         Button(4, "", "/nowhere") +
         Button(2, "<text><![CDATA[Tom & Co]]></text><papersource>Flatbed</papersource><filename>" + image + "</filename>") +
         Button(1, "<papersource>AdF</papersource><ocpgraphiclocation>topoftext</ocpgraphiclocation>"));
    ASSERT_TRUE(Start());
    m_channel->MonitorUserChanged("true", "1", "anna");
    // The exact text matters, as JobInfoId is the checksum over it: another order or spelling
    // changes both.
    const std::string list =
        R"("EventButtons":[{"ButtonNumber":"1","Text":"","PaperSource":"ADF","OcpGraphicLocation":"Top","Image":""},)"
        R"({"ButtonNumber":"2","Text":"Tom%20%26%20Co","PaperSource":"Either","OcpGraphicLocation":"","Image":"-__-"}])";
    EXPECT_THAT(
        Registration("{"),
        HasSubstr(OsMonitorFormat(R"({"EventType":"SetOcpButtons","PCID":"%s","EventSeqNum":"0","DisplayString":"anna",)"
                                  R"("SecurityPin":"12\"34","JobInfoId":"%u","DisplayImage":"ZmFjZQ==",%s})",
                                  m_pcid, COsMem::ChecksumInternet(list.data(), std::ssize(list)), list.c_str())));
    // The identifier in the caller's buffer and the one in the file must be the same, or the next
    // start would register as another computer.
    EXPECT_EQ(Read(m_folder + "/pcid.txt"), m_pcid);

    // Each letter has two bytes in UTF-8 and six characters when encoded, 3000 in all.
    std::string greek;
    for (int letter = 0; letter < 500; ++letter)
        greek += "λ";
    Bind("<displaystring>" + greek + "</displaystring><displayimage>" + image + "</displayimage>" + Button(1, ""));
    // The quotation mark directly behind "%CE%BB" demands that the text ends with a whole letter,
    // even where it is shortened.
    EXPECT_THAT(Registration("%CE%BB\""), HasSubstr(R"("DisplayImage":"-__-")"));
    // Without a button to show, the identification number isn't sent either, and the checksum is
    // 0.
    Bind("<securitypin>1</securitypin>" + Button(10, ""));
    EXPECT_THAT(Registration(R"("JobInfoId":"0")"), HasSubstr(R"("SecurityPin":"","JobInfoId":"0","DisplayImage":""})"));
    Write(m_folder + "/test.buttons", "<ocpbuttons>\n");  // as a script begins that writes it line by line
    EXPECT_TRUE(OsTestWaitUntil([&] { return m_installation.IsLogged("button file has gone AWOL"); }));
    Bind(Button(1, "", "/nowhere"));
    EXPECT_TRUE(OsTestWaitUntil([&] { return m_installation.IsLogged("these programs aren't found"); }));
    // A file that names missing programs is reported, not removed.
    EXPECT_TRUE(Exists(m_folder + "/test.buttons"));
    // The number must not appear in the log as written, nor as JSON escapes it.
    EXPECT_FALSE(m_installation.IsLogged("12\"34") || m_installation.IsLogged("12\\\"34"));
}

TEST_F(Channel, IsRegisteredWhileItRunsAndSomebodyIsLoggedIn)
{
    Set(OS_CFGTAG_FORCEHTTPEVENTLOGOUTSUPPORTED, "1");
    Set(OS_CFGTAG_FORCEHTTPEVENTTIMEOUTWAITING, "100");
    Bind(Button(1, ""));
    // Over USB this kind of channel doesn't start.
    EXPECT_FALSE(Start(OS_USBWIRE_USB));
    ASSERT_TRUE(Start());
    m_channel->MonitorUserChanged("true", "1", "anna");
    EXPECT_THAT(Registration("anna"), HasSubstr("anna"));
    m_channel->MonitorUserChanged("false", "1", "anna");
    // The channel works in a thread of its own, so the end of a registration has to be awaited.
    EXPECT_TRUE(OsTestWaitUntil([&] { return !IsRegistered(); }));
    m_channel->MonitorUserChanged("true", "2", "bert");
    EXPECT_THAT(Registration("bert"), HasSubstr("bert"));
    // The scanner now answers DELETE with 429, so the old registration can't be taken back at the
    // first attempt.
    m_scanner.Do("http DELETE 429 5");  // he logs out while the registration is being renewed
    m_channel->MonitorUserChanged("true", "2", "carl");
    // The pauses let the renewal begin before the logout and run on after it. However the two
    // overlap, no registration may be left over.
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    m_channel->MonitorUserChanged("false", "2", "carl");
    std::this_thread::sleep_for(std::chrono::milliseconds(600));
    // Longer than the other waits, as the refused requests have to be repeated.
    EXPECT_TRUE(OsTestWaitUntil([&] { return !IsRegistered(); }, 10000));
    m_channel->MonitorUserChanged("true", "2", "bert");
    EXPECT_THAT(Registration("bert"), HasSubstr("bert"));
    // While this file exists, an update takes the registration away although the user is still
    // logged in; without it the next update brings it back.
    Write(m_filters + "logout", "");
    m_channel->UpdateOcp(/*cancel=*/true);
    EXPECT_TRUE(OsTestWaitUntil([&] { return !IsRegistered(); }));
    std::filesystem::remove(m_filters + "logout");
    m_channel->UpdateOcp(/*cancel=*/true);
    EXPECT_THAT(Registration("bert"), HasSubstr("bert"));

    char* reply = nullptr;
    int status = 0;
    EXPECT_EQ(m_channel->WriteRead("GET", "api/scanner/status", nullptr, 0, &reply, nullptr, kTestPatienceMs, false, &status,
                                   false),
              OS_STS_SUCCESS);
    EXPECT_EQ(status, 200);
    // The reply belongs to the caller, and the temporary OsPtr releases it.
    EXPECT_THAT(OsPtr<char>(reply).get(), HasSubstr("10000001"));

    // The scanner forgets the computer, and says so without a body.
    m_scanner.Do("http GET 404 9999 -");
    // Removes the registration behind the channel's back. The channel learns of it only from the
    // scanner's 404 and must register again by itself.
    m_channel->WriteRead("DELETE", ("api/scanner/event?PCID=" + std::string(m_pcid)).c_str(), nullptr, 0, nullptr, nullptr,
                         kTestPatienceMs, false, &status, false);
    EXPECT_THAT(Registration("bert"), HasSubstr("bert"));
    m_scanner.Do("http GET 404 0");

    // A stop at any moment of the start is heard, and takes nothing with it that the next start needs.
    const auto begin = std::chrono::steady_clock::now();
    // 40 rounds with pauses from 0 to 9750 microseconds, together about 0.2 seconds. Nearly all of
    // the 25 seconds allowed is therefore for stopping and starting, and a stop that waited for a
    // timeout would exceed them.
    for (int microseconds = 0; microseconds < 10000; microseconds += 250) {
        m_channel->MonitorStop(true);
        ASSERT_TRUE(Start());
        std::this_thread::sleep_for(std::chrono::microseconds(microseconds));
    }
    EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(25));
    EXPECT_THAT(Registration("bert"), HasSubstr("bert"));
    m_channel->MonitorStop(true);
    // Checked without waiting: a stop must have taken the registration back before it returns.
    EXPECT_FALSE(IsRegistered());
}

TEST_F(Channel, KeepsInTheInquiryWhatTheScannerSaysOnlyOnAnotherWire)
{
    const std::string inquiry = m_folder + "/test.inquiry";
    // One run of the channel: it starts, waits until the file has the expected text, stops and
    // returns the file. The text must be new in each run, or the old file would satisfy the wait.
    const auto ask = [&](const std::string& expected) {
        EXPECT_TRUE(Start());
        EXPECT_TRUE(OsTestWaitUntil([&] { return OsUsbHas(Read(inquiry), expected); })) << expected << Read(inquiry);
        m_channel->MonitorStop(false);
        return Read(inquiry);
    };
    // A file that can't be read as JSON must not prevent a new one.
    Write(inquiry, "{damaged");
    // In the file the percent sign and the quotation marks are still encoded, while the blank is
    // plain.
    m_scanner.Do("set DisplayName 5%25%20%22off%22");
    m_scanner.Do("set WIFI_IP_ADDRESS 10.0.0.7");
    m_scanner.Do("set WIFI_ESSID attic");
    EXPECT_THAT(ask("\t\t\"DisplayName\":\"5%25 %22off%22\",\n"),
                AllOf(testing::StartsWith("{\n\t\"SystemStatus\": {\n\t\t\"USB_HOST_CONNECTED\":\"0\",\n"),
                      HasSubstr("\"Vid\":\"0xFEED\""), testing::EndsWith("\t\t\"LockPortIn\":\"5001\"\n\t}\n}")));

    // The scanner no longer tells its wireless address, as when it is asked on another wire. The
    // old address and its network's name are kept together, so "other" isn't taken over. The new
    // manufacturer shows that the file was written again.
    for (const char* line : {"set WIFI_IP_ADDRESS", "set WIFI_ESSID other", "set HostName", "set Mfg second"})
        m_scanner.Do(line);
    EXPECT_THAT(ask("second"), AllOf(HasSubstr("10.0.0.7"), HasSubstr("attic")));
    // Another serial or product number means another scanner, whose file must not inherit the
    // address. Each round first puts the address back, so that there is something to lose.
    for (const auto& [change, told] : {std::pair("set SerialNum 10000002", "10000002"), {"set Pid 2000", "0x2000"}}) {
        m_scanner.Do("set WIFI_IP_ADDRESS 10.0.0.7");
        ask("10.0.0.7");
        m_scanner.Do("set WIFI_IP_ADDRESS");
        m_scanner.Do(change);
        EXPECT_THAT(ask(told), Not(HasSubstr("10.0.0.7")));
    }
}

struct ChannelPreload {
    ChannelPreload() { OsTestScanner::Preload(); }
};
// ChannelPreload comes first among the bases, so the preloading is done before MonitorHome is
// constructed.
class UsbChannel : ChannelPreload, public MonitorHome {};

TEST_F(UsbChannel, ForButtonsOnlyMakesJustTheRequestsThatItIsGiven)
{
    // Static, because the callback captures nothing and has no pointer of the test's to write
    // through.
    static std::string s_traced;
    const auto trace = [](void* text) { return s_traced += static_cast<const char*>(text), OS_STS_SUCCESS; };
    OsTestScanner scanner(m_installation, {.usb = true});
    Write(m_filters + "test.json", R"({"method":"GET","uri":"api/config/settings"})");
    // The variable names a file with a request, which is expected in the trace below.
    setenv("ZOR_USBHTTPTEST", (m_filters + "test.json").c_str(), 1);
    COsUsbHttp channel(COsUsbHttp::kDefaultButtons, nullptr, trace, true, nullptr, 0, /*buttonsonly=*/true);
    std::string list = ListOf({Scanner(OS_USBWIRE_USB)});
    ASSERT_TRUE(channel.MonitorStart(list.insert(list.find("</device>"), kOsUsbUsesService).c_str(), true, nullptr));
    channel.MonitorUserChanged("true", "1", "anna");

    // Method, path and whether it is raw, then the expected result, status and whether text comes
    // back. A 404 is still a success of the transport; its raw reply has text, while the other has
    // none. PUT fails without any status.
    const std::tuple<const char*, const char*, bool, EOSSTS, int, bool> requests[] = {
        {"GET", "api/scanner/status", false, OS_STS_SUCCESS, 200, true},
        {"GET", "nothing", false, OS_STS_SUCCESS, 404, false},
        {"RAW", "GET http://usb/nothing HTTP/1.1\r\n\r\n", true, OS_STS_SUCCESS, 404, true},
        {"PUT", "api/scanner/status", false, OS_STS_FAIL, 0, false},
    };
    for (const auto& [method, path, raw, result, status, hastext] : requests) {
        // Fresh for each request, so that a refused one can't show the numbers of the one before.
        unsigned long length = 0;
        int answered = 0;
        EXPECT_EQ(channel.WriteRead(method, path, nullptr, 0, nullptr, &length, kTestPatienceMs, false, &answered, raw),
                  result);
        EXPECT_EQ(std::pair(answered, length > 0), std::pair(status, hastext)) << method << " " << path;
    }
    channel.MonitorStop(true);
    // A user is logged in, and still no registration may have been sent.
    EXPECT_THAT(s_traced, AllOf(HasSubstr("GET http://usb/api/config/settings"), HasSubstr("RESPONSE BEGIN{\"SystemStatus"),
                                Not(HasSubstr("api/scanner/event"))));
}

class ChannelFilter : public MonitorHome {};

// Each write makes the service reload, and so look again.
TEST_F(ChannelFilter, SettlesWithTheUsbDevicesAndTheNetworkSideOfTheAttachedScanner)
{
    setenv("ZOR_TELLOXASVELMOND", "1", 1);
    const std::string path = m_filters + "zor_pilvo.filter";
    // Tells whether priming has changed the file, which is what would make the service reload.
    const auto primes = [&] {
        const std::string former = Read(path);
        EXPECT_TRUE(COsUsbHttp::PrimeFilterFile(false, nullptr, nullptr));
        return Read(path) != former;
    };
    EXPECT_TRUE(primes());
    EXPECT_THAT(Read(path), AllOf(HasSubstr("<usb>"), Not(HasSubstr("<ether>")), Not(HasSubstr("usenewpnplist"))));
    // A difference in white space alone is no reason to write, or the reloads would never end.
    Write(path, Read(path) + "\n");
    EXPECT_FALSE(primes());

    WebApiData scanner = {.iUsbHostConnected = 1, .u32Vid = 0xfeed, .u32Pid = 0x1000, .szSerialNum = "10000001"};
    // Without a host name there is no network side to add, so nothing is updated.
    EXPECT_EQ(OsFilterFollowSettings(path, scanner, {}), OS_STS_SUCCESS);
    strcpy(scanner.szHostName, "scan1");
    EXPECT_EQ(OsFilterFollowSettings(path, scanner, {}), OS_STS_UPDATE);
    // Whether this run still changes something is left open; the one after it must not.
    primes();
    EXPECT_FALSE(primes());
    EXPECT_THAT(Read(path), AllOf(HasSubstr("<usb>"), HasSubstr("<ether>"), HasSubstr("scan1")));
    EXPECT_EQ(OsFilterFollowSettings(path, scanner, {}), OS_STS_SUCCESS);

    WebApiData other = scanner;
    strcpy(other.szSerialNum, "10000002");
    other.iUsbHostConnected = 0;
    // A scanner that isn't attached by USB changes nothing; once it is, the same data leads to an
    // update.
    EXPECT_EQ(OsFilterFollowSettings(path, other, scanner), OS_STS_SUCCESS);
    other.iUsbHostConnected = 1;
    EXPECT_EQ(OsFilterFollowSettings(path, other, scanner), OS_STS_UPDATE);
}

// A suspended program may let go of it at any moment.
TEST_F(ChannelFilter, KeepsThePairingWhileAnotherProgramHoldsIt)
{
    const std::string path = m_filters + "zor_pilvo.filter";
    const std::string paired = "<devicelist><device><ether><hostname>scan1</hostname></ether></device></devicelist>";
    Write(path, paired);
    COsFile holder;
    // Locks owned by the process wouldn't conflict within this program. Owned by the file, the
    // lock holds off the channel's code as another program's would.
    holder.SetLocksOwnedByFile(true);
    ASSERT_EQ(holder.Open(path.c_str(), OS_FILEOPEN_EXISTING, OS_FILEACCESS_READWRITE, OS_FILESHARE_READWRITE), 0);
    ASSERT_EQ(holder.Lock(0, 1, 0), 0);
    std::thread release([&] {
        std::this_thread::sleep_for(std::chrono::seconds(7));  // the read has been given up, a write would still wait
        holder.Close();
    });
    COsUsbHttp::PrimeFilterFile(false, nullptr, nullptr);
    // The thread uses the local file by reference, so it has to end before the test does.
    release.join();
    EXPECT_THAT(Read(path), HasSubstr("scan1"));
}

TEST(ChannelFrames, CarryLengthAndTagAndTellTheStatusOnlyByItsOwnLine)
{
    using namespace std::string_literals;
    // The first four bytes are the length of the whole frame, low byte first: 8 for the head and
    // 58 for the text make 66, or 0x42. The next four are the tag. The suffix s keeps the zero
    // bytes, at which a plain literal would end.
    EXPECT_EQ(OsUsbFrame(kOsUsbTagRequest, OsUsbRequestText("GET", "http://usb/api/config/settings", "")),
              "\x42\0\0\0\x39\0\0\0GET http://usb/api/config/settings HTTP/1.1\r\nHost: USB\r\n\r\n"s);
    // Only a "Status:" line before the first blank line counts: the first reply gives 408 and not
    // the 200 of its HTTP line, the second gives 0. Either kind of line break will do, later blank
    // lines belong to the body, and a zero byte ends it.
    const std::tuple<std::string, int, std::string> replies[] = {
        {"HTTP/1.1 200 OK\r\nStatus: 408 Timeout\r\n\r\n{\n\n}", 408, "{\n\n}"},
        {"HTTP/1.1 200 OK\n\nStatus: 500", 0, "Status: 500"},
        {"Status: 200 OK\r\n", 200, ""},
        {"Status: 200 OK\n\n{}\0junk"s, 200, "{}"},
        {"", 0, ""},
    };
    for (const auto& [text, status, body] : replies) {
        const std::string bytes = OsUsbFrame('E', text);
        const OsUsbReplyFrame frame(bytes);
        EXPECT_EQ(std::pair(frame.status, std::string(frame.body)), std::pair(status, body)) << text;
    }
}

}  // namespace
