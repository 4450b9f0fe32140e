/*
 * Runs the monitor with its avahi-browse child against announced scanners and checks what reaches
 * Hear, the device list file and the snapshot. ComesAndGoesOnce holds a full course, from the
 * start to a refused restart, and two tests hand it a disturbance to run while the first scanner
 * is known. The last test starts no discovery: it feeds browser lines straight to ParseLineAvahi
 * and compares the changes that each yields.
 */
#include "tests/net/discovery.h"

#include <signal.h>

#include <map>
#include <thread>

namespace {

class Discovery : public DiscoveryTest {
protected:
    // Also one that has ended and wasn't reaped; 0 without one.
    static pid_t Browser()
    {
        // Looks only among this process's own children. Without a match pgrep prints nothing, and
        // atoi makes 0 of that.
        return atoi(OsTestNetwork::Run("pgrep -x avahi-browse -P " + std::to_string(getpid()) + " || true").c_str());
    }

    // Runs between while "Scan A" is known. Each later Heard would also show a word that the
    // disturbance caused, such as a second "+" or an early "-", so the exact comparisons prove
    // that it went unnoticed.
    void ComesAndGoesOnce(const std::function<void()>& between)
    {
        m_network.StartDiscovery();
        std::thread([] {}).join();  // with the first thread, the thread sanitizer starts one of its own
        // Counted before the monitor exists, as the mark to which the number must fall back after
        // MonitorStop.
        const size_t threads = Threads();
        COsDnsMonitor monitor(&m_models, nullptr);
        ASSERT_TRUE(monitor.MonitorStart("_scanner._tcp.local", Hear, this));
        EXPECT_EQ(monitor.CacheGetSnapshot(), nullptr);

        OsTestNetwork::Announcement scanner = OsTestNetwork::Announce("Scan A");
        // The browser writes a space in a name as a backslash and the decimal code 032, and the
        // name is reported in that form.
        EXPECT_EQ(Heard(1), Words{"+Scan\\032A 127.3.4.5 10000001"});
        EXPECT_TRUE(ListComesToHold(1));
        between();

        // When the second one is heard, whatever the browser had to say about the first has been read.
        const auto second =
            OsTestNetwork::Announce("B", "scan2", "127.3.4.6", {"sn=1;2", "vid=feed", "pid=1000", "lockportin=1"});
        // The serial number holds a semicolon, which is also what separates the fields of a
        // browser line; it must not cut the text short.
        EXPECT_EQ(Heard(1), Words{"+B 127.3.4.6 1;2"});
        scanner.clear();
        EXPECT_EQ(Heard(1), Words{"-Scan\\032A"});
        EXPECT_TRUE(ListComesToHold(1));
        // The caller owns the snapshot. With the first scanner gone, B must have moved up to entry
        // 0.
        const std::unique_ptr<COsDeviceList> snapshot(monitor.CacheGetSnapshot());
        ASSERT_TRUE(snapshot);
        EXPECT_STREQ(snapshot->Entries().at(0).szHostName, "B");

        monitor.MonitorStop();
        // A second stop must do nothing.
        monitor.MonitorStop();
        // B is still announced at this point, yet stopping doesn't report it as gone.
        EXPECT_EQ(Heard(), Words{});
        EXPECT_EQ(Browser(), 0);
        // Threads may take a moment to vanish from /proc after they end, so this waits instead of
        // comparing once.
        EXPECT_TRUE(OsTestWaitUntil([&] { return Threads() <= threads; }));
        // A monitor that was stopped can't be started again; a new object is needed.
        EXPECT_FALSE(monitor.MonitorStart("_scanner._tcp.local", Hear, this));
    }
};

TEST_F(Discovery, HearsOfAScannerOnceOnTwoAdapters)
{
    m_network.AddAdapter();
    ComesAndGoesOnce([] { OsTestNetwork::Run("ip link set enscan0 down"); });  // the other one still sees it
}

TEST_F(Discovery, OutlivesItsBrowser)
{
    ComesAndGoesOnce([] {
        const pid_t first = Browser();
        ASSERT_GT(first, 0);
        kill(first, SIGKILL);
        // Both conditions are needed: Browser gives the old pid until the killed child is reaped,
        // and 0 until the next one runs.
        EXPECT_TRUE(OsTestWaitUntil([&] { return Browser() != first && Browser() != 0; }));
    });
}

TEST_F(Discovery, TakesNoMarkupFromTheNetwork)
{
    m_network.StartDiscovery();
    // "]]>" would end a CDATA section, and the tag after it would land in the device list as
    // markup. This scanner is announced before the monitor starts, and yet the first and only word
    // must be the one for Good.
    const auto evil =
        OsTestNetwork::Announce("Evil", "evil", "127.3.4.6", {"sn=]]><a>", "vid=feed", "pid=1000", "lockportin=1"});
    COsDnsMonitor monitor(&m_models, nullptr);
    ASSERT_TRUE(monitor.MonitorStart("_scanner._tcp.local", Hear, this));
    const auto scanner = OsTestNetwork::Announce("Good");
    EXPECT_EQ(Heard(1), Words{"+Good 127.3.4.5 10000001"});
    EXPECT_TRUE(ListComesToHold(1));
}

// The browser then fails at once, again and again.
TEST_F(Discovery, StopsWithoutTheSystemsService)
{
    // Neither an empty string nor a lone comma names a service, so the start must be refused.
    for (const char* const nothing : {"", ","})
        EXPECT_FALSE(COsDnsMonitor(nullptr, nullptr).MonitorStart(nothing, nullptr, nullptr));
    // Ten rounds with pauses from 0 to 45 ms, so that the stop meets the failing browser at
    // different moments: while it starts, after it ended, or between two attempts.
    for (int pause = 0; pause < 50; pause += 5) {
        COsDnsMonitor monitor(nullptr, nullptr);
        ASSERT_TRUE(monitor.MonitorStart("_scanner._tcp.local", nullptr, nullptr));
        EXPECT_EQ(monitor.NicsGet(), nullptr);
        EXPECT_FALSE(monitor.NicsSet("a", "b"));
        std::this_thread::sleep_for(std::chrono::milliseconds(pause));
        // Stop must not sit out a wait before the next attempt, and must leave no child behind,
        // not even an unreaped one.
        EXPECT_LT(Milliseconds([&] { monitor.MonitorStop(); }), kTestPatienceMs);
        EXPECT_EQ(Browser(), 0);
    }
}

// As many offices have: other makers' scanners, some of them switched off, and one that tells much about itself.
TEST_F(Discovery, FindsAScannerAmongManyOthers)
{
    OsTestNetwork::Overlay("/etc/avahi/services");
    for (int other = 0; other < 150; ++other)
        OsTestInstallation::Write("/etc/avahi/services/" + std::to_string(other) + ".service",
                                  "<service-group><name>Other " + std::to_string(other) +
                                      "</name><service><type>_scanner._tcp</type><host-name>off.local</host-name>"
                                      "<port>80</port></service></service-group>");
    m_network.StartDiscovery();
    std::vector<std::string> texts;
    // Six strings of 200 characters, 'a' to 'f', make a text record of over 1200 bytes and thus a
    // very long browser line.
    for (char letter = 'a'; letter < 'g'; ++letter)
        texts.push_back(std::string(200, letter));
    const auto talkative = OsTestNetwork::Announce("Talkative", "other", "127.3.4.6", texts);
    const auto scanner = OsTestNetwork::Announce("Scan");
    COsDnsMonitor monitor(&m_models, nullptr);
    ASSERT_TRUE(monitor.MonitorStart("_scanner._tcp.local", Hear, this));
    // Talkative and the 150 others carry no vid and pid of a known model, so a single word is
    // expected.
    EXPECT_EQ(Heard(1), Words{"+Scan 127.3.4.5 10000001"});
}

TEST_F(Discovery, AsksAfreshForAnotherAddress)
{
    m_network.StartDiscovery();
    auto scanner = OsTestNetwork::Announce("Scan");
    COsDnsMonitor monitor(&m_models, nullptr);
    ASSERT_TRUE(monitor.MonitorStart("_scanner._tcp.local", Hear, this));
    EXPECT_EQ(Heard(1), Words{"+Scan 127.3.4.5 10000001"});
    scanner.pop_front();
    // Publishes scan1.local with another address, without a reverse entry (-R), while the service
    // itself stays announced.
    const OsTestCommand moved({"avahi-publish", "-a", "-R", "scan1.local", "127.3.4.6"});
    Words heard;
    // The browser is restarted on each try, because one restart may still come too early to see
    // the new address. The words are gathered over all tries, as Heard empties the list each time.
    EXPECT_TRUE(OsTestWaitUntil([&] {
        monitor.BrowseAnew();
        std::ranges::move(Heard(), std::back_inserter(heard));
        return heard.size() > 1;
    }));
    EXPECT_EQ(heard, (Words{"-Scan", "+Scan 127.3.4.6 10000001"}));
}

// Each letter is a line of the browser. What they report stands below: who has come and gone, a dot for nothing.
TEST_F(Discovery, FollowsTheBrowsersLines)
{
    // Builds a "resolved" line in the browser's parsable form: adapter, protocol, name, type,
    // domain, host, address, port and text, separated by semicolons. The model's vid and pid are
    // always in the text; the rest of it comes from the caller.
    const auto resolved = [](const char* adapter, const char* name, const char* address, const char* text) {
        return "=;" + std::string(adapter) + ";IPv4;" + name + ";_scanner._tcp;local;scan1.local;" + address +
               ";80;\"vid=0xfeed\" \"pid=0x1000\" " + text + "\n";
    };
    const std::map<char, std::string> lines = {
        {'+', "+;eth0;IPv4;Scan;_scanner._tcp;local\n"},
        {'-', "-;eth0;IPv4;SCAN;_scanner._tcp;local\n"},
        {'=', resolved("eth0", "Scan", "10.1.2.3", "\"lockportin=1\" \"sn=1\"")},
        {'a', resolved("eth0", "Scan", "10.1.2.4", "\"lockportin=1\" \"sn=1\"")},
        {'w', resolved("wlan0", "Scan", "10.1.2.3", "\"lockportin=1\" \"sn=1\"")},
        {'x', "-;wlan0;IPv4;Scan;_scanner._tcp;local\n"},
        {'0', "-;(null);IPv4;Scan;_scanner._tcp;local\n"},
        {'2', resolved("wlan0", "Scan", "10.1.2.3", "\"lockportin=1\" \"sn=2\"")},
        {'r', resolved("eth0", "Renamed", "10.1.2.3", "\"lockportin=1\" \"sn=1\"")},
        {'s', "-;eth0;IPv4;Renamed;_scanner._tcp;local\n"},
        {'6', "=;eth0;IPv6;Scan;_scanner._tcp;local;scan1.local;10.1.2.3;80;\"vid=1\" \"pid=1\" \"lockportin=1\"\n"},
        {'f', resolved("eth0", "Scan", "fe80::1", "\"lockportin=1\" \"sn=1\"")},
        {'i', resolved("eth0", "Scan", "10.1.2.3", "\"LOCKPORTIN=1\"")},
        {'c', "=;eth0;IPv4;Scan;_scanner._tcp\n"},
        {'v', "Server version: avahi 0.8; Host name: vm.local\n"},
        {'B', kDnsBrowserBegins},
        {'S', kDnsBrowserSettled},
    };
    // Left the lines, right the result. In "=w0" the first line reports the scanner (+), the same
    // one on wlan0 is no news (.), and its loss on the adapter "(null)" takes it from both (-). In
    // "=BS=" a new browser begins and settles without naming the scanner, so S brings the "-" and
    // the last line a new "+". A line with two changes gives two signs: "=a" ends in "-+".
    const char* const cases[][2] = {
        {"v+6fic=-+=", "......+-.+"},
        {"++==--", "..+.-."},
        {"=wx-", "+..-"},      // two adapters
        {"=w0", "+.-"},        // that have gone
        {"=a", "+-+"},         // another address
        {"=wa-x", "+...-"},    // of one adapter's
        {"=wax", "+..-+"},     //
        {"=r-s", "++-+-"},     // another name, which isn't heard before the first has gone
        {"=rBS", "++.--"},     //
        {"=2-x", "++--"},      // two of that name
        {"=B=S-", "+...-"},    // a new browser finds it again
        {"=BS=", "+.-+"},      // or doesn't
        {"=wB=S-", "+....-"},  //
    };
    for (const auto& [said, reported] : cases) {
        // A fresh monitor for each case, since it remembers scanners from line to line.
        const auto monitor = std::make_unique<COsDnsMonitorImpl>(&m_models, nullptr);
        std::string heard;
        for (const char line : std::string_view(said)) {
            const std::vector<OsUsbFind> news = monitor->ParseLineAvahi(lines.at(line));
            // The action's value picks the sign: 1 gives "+" and 2 gives "-".
            for (const OsUsbFind& entry : news)
                heard += ".+-"[entry.eosusbmonitoraction];
            heard += news.empty() ? "." : "";
        }
        EXPECT_EQ(heard, reported) << said;
    }
}

}  // namespace
