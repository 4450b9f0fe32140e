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
        return atoi(OsTestNetwork::Run("pgrep -x avahi-browse -P " + std::to_string(getpid()) + " || true").c_str());
    }

    void ComesAndGoesOnce(const std::function<void()>& between)
    {
        m_network.StartDiscovery();
        std::thread([] {}).join();  // with the first thread, the thread sanitizer starts one of its own
        const size_t threads = Threads();
        COsDnsMonitor monitor(&m_models, nullptr);
        ASSERT_TRUE(monitor.MonitorStart("_scanner._tcp.local", Hear, this));
        EXPECT_EQ(monitor.CacheGetSnapshot(), nullptr);

        OsTestNetwork::Announcement scanner = OsTestNetwork::Announce("Scan A");
        EXPECT_EQ(Heard(1), Words{"+Scan\\032A 127.3.4.5 10000001"});
        EXPECT_TRUE(ListComesToHold(1));
        between();

        // When the second one is heard, whatever the browser had to say about the first has been read.
        const auto second =
            OsTestNetwork::Announce("B", "scan2", "127.3.4.6", {"sn=1;2", "vid=feed", "pid=1000", "lockportin=1"});
        EXPECT_EQ(Heard(1), Words{"+B 127.3.4.6 1;2"});
        scanner.clear();
        EXPECT_EQ(Heard(1), Words{"-Scan\\032A"});
        EXPECT_TRUE(ListComesToHold(1));
        const std::unique_ptr<COsDeviceList> snapshot(monitor.CacheGetSnapshot());
        ASSERT_TRUE(snapshot);
        EXPECT_STREQ(snapshot->Entries().at(0).szHostName, "B");

        monitor.MonitorStop();
        monitor.MonitorStop();
        EXPECT_EQ(Heard(), Words{});
        EXPECT_EQ(Browser(), 0);
        EXPECT_TRUE(OsTestWaitUntil([&] { return Threads() <= threads; }));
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
        EXPECT_TRUE(OsTestWaitUntil([&] { return Browser() != first && Browser() != 0; }));
    });
}

TEST_F(Discovery, TakesNoMarkupFromTheNetwork)
{
    m_network.StartDiscovery();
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
    for (const char* const nothing : {"", ","})
        EXPECT_FALSE(COsDnsMonitor(nullptr, nullptr).MonitorStart(nothing, nullptr, nullptr));
    for (int pause = 0; pause < 50; pause += 5) {
        COsDnsMonitor monitor(nullptr, nullptr);
        ASSERT_TRUE(monitor.MonitorStart("_scanner._tcp.local", nullptr, nullptr));
        EXPECT_EQ(monitor.NicsGet(), nullptr);
        EXPECT_FALSE(monitor.NicsSet("a", "b"));
        std::this_thread::sleep_for(std::chrono::milliseconds(pause));
        EXPECT_LT(Milliseconds([&] { monitor.MonitorStop(); }), kTestPatienceMs);
        EXPECT_EQ(Browser(), 0);
    }
}

// Each letter is a line of the browser; what it reports stands below it.
TEST_F(Discovery, FollowsTheBrowsersLines)
{
    const std::string resolved = ";_scanner._tcp;local;scan1.local;10.1.2.3;80;\"vid=0xfeed\" \"pid=0x1000\"";
    const std::map<char, std::string> lines = {
        {'+', "+;eth0;IPv4;Scan;_scanner._tcp;local\n"},
        {'-', "-;eth0;IPv4;SCAN;_scanner._tcp;local\n"},
        {'w', "+;wlan0;IPv4;Scan;_scanner._tcp;local\n"},
        {'x', "-;wlan0;IPv4;Scan;_scanner._tcp;local\n"},
        {'=', "=;eth0;IPv4;scan" + resolved + " \"lockportin=1\"\n"},
        {'6', "=;eth0;IPv6;Scan" + resolved + " \"lockportin=1\"\n"},
        {'i', "=;eth0;IPv4;Scan" + resolved + " \"LOCKPORTIN=1\"\n"},
        {'c', "=;eth0;IPv4;Scan;_scanner._tcp\n"},
        {'v', "Server version: avahi 0.8; Host name: vm.local\n"},
    };
    const char* const cases[][2] = {
        {"v+6=-+=", "...AR.A"}, {"++==--", "..A.R."}, {"+=+=--", ".A..R."}, {"+=+-", ".A.R"},       {"+i=-", "...."},
        {"+c=-", "...."},       {"=-", ".."},         {"+w=-x", "..A.R"},   {"+=wx-+=", ".A..R.A"},
    };
    for (const auto& [said, reported] : cases) {
        const auto monitor = std::make_unique<COsDnsMonitorImpl>(&m_models, nullptr);
        std::string actions;
        for (const char line : std::string_view(said)) {
            OsUsbFind entry{};
            actions += ".AR"[monitor->ParseLineAvahi(&entry, lines.at(line).c_str()) ? entry.eosusbmonitoraction : 0];
            if (actions.back() != '.') {
                EXPECT_STREQ(entry.szMdnsName, "Scan._scanner._tcp.local") << said;
            }
        }
        EXPECT_EQ(actions, reported) << said;
    }
}

}  // namespace
