// The service's monitor without its watchers: which filters it loads, and what arrivals and departures do to its lists.

#include <fstream>

#include "tests/monitor/monitorhome.h"
#include "tests/support/common/smalldisk.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

namespace {

class Presence : public MonitorHome {
protected:
    Presence() { setenv("ZOR_MONITORMASK", "8", 1); }

    std::unique_ptr<COsMonitor> Service(bool skipscan = false)
    {
        return std::make_unique<COsMonitor>(OS_USBMONITORMODE_SERVICE, nullptr, nullptr, nullptr, nullptr, false, m_reply,
                                            sizeof m_reply, true, skipscan);
    }

    void PairOnTheNetwork()
    {
        Write(m_filters + "zor_pilvo.filter",
              ListOf({Scanner(OS_USBWIRE_ETHER), Scanner(OS_USBWIRE_WIFI), Scanner(OS_USBWIRE_STATICIP)}));
    }

    static void Report(COsMonitor& monitor, EOSUSBMONITORACTION action, OsUsbFind scanner)
    {
        scanner.eosusbmonitoraction = action;
        scanner.eosusbwire == OS_USBWIRE_USB ? monitor.CallbackUsb(&scanner) : monitor.CallbackDns(&scanner);
    }

    std::vector<EOSUSBWIRE> Listed()
    {
        std::vector<EOSUSBWIRE> wires;
        const std::string list = Read(m_lists + "zor_pilvo.pnp.list");
        for (const std::string_view device : OsUsbElements(list, "device"))
            wires.push_back(OsUsbWireOf(device));
        return wires;
    }

    char m_reply[256] = "";
};

TEST_F(Presence, ListsPairedScannersBestWireFirst)
{
    PairOnTheNetwork();
    const auto monitor = Service();
    EXPECT_THAT(m_reply, HasSubstr("<status>success</status>"));
    ASSERT_TRUE(monitor->MonitorStart(false));

    Report(*monitor, OS_USBMONITORACTION_ADD, Scanner(OS_USBWIRE_ETHER, "10000002"));
    EXPECT_THAT(Listed(), ElementsAre());
    Report(*monitor, OS_USBMONITORACTION_ADD, Scanner(OS_USBWIRE_STATICIP));
    EXPECT_THAT(Listed(), ElementsAre(OS_USBWIRE_STATICIP));
    for (const EOSUSBWIRE wire : {OS_USBWIRE_WIFI, OS_USBWIRE_USB, OS_USBWIRE_ETHER, OS_USBWIRE_USB})
        Report(*monitor, OS_USBMONITORACTION_ADD, Scanner(wire));
    EXPECT_THAT(Listed(), ElementsAre(OS_USBWIRE_USB, OS_USBWIRE_ETHER, OS_USBWIRE_WIFI));
    const OsMonitorOwned<COsDeviceList> cached(monitor->MonitorGetSnapshot(false, /*fromcache=*/true, OS_USBWIRE_UNDEFINED));
    EXPECT_EQ(cached->Entries().back().eosusbwire, OS_USBWIRE_STATICIP);

    for (const EOSUSBWIRE wire : {OS_USBWIRE_USB, OS_USBWIRE_WIFI, OS_USBWIRE_ETHER})
        Report(*monitor, OS_USBMONITORACTION_REMOVE, Scanner(wire));
    EXPECT_THAT(Listed(), ElementsAre(OS_USBWIRE_STATICIP));

    monitor->MonitorStop();
    EXPECT_FALSE(Exists(m_lists + "zor_pilvo.pnp.list") || Exists(m_lists + "online"));
}

TEST_F(Presence, ForgetsAnUnpairedScannerThatLeaves)
{
    std::filesystem::remove(m_installation.Opt("/zor_pilvo/lib/deviceevent.so"));  // so USB isn't paired by itself
    PairOnTheNetwork();
    const auto monitor = Service();
    ASSERT_TRUE(monitor->MonitorStart(false));
    Report(*monitor, OS_USBMONITORACTION_ADD, Scanner(OS_USBWIRE_USB));
    EXPECT_THAT(Listed(), ElementsAre());
    const std::string end = "CleanupButtonMonitoring: enter";
    EXPECT_FALSE(m_installation.IsLogged(end));
    Report(*monitor, OS_USBMONITORACTION_REMOVE, Scanner(OS_USBWIRE_USB));
    EXPECT_TRUE(m_installation.IsLogged(end));
}

TEST_F(Presence, IsOnlineAgainWithTheNextScannerAfterTheListsFolderWasDeleted)
{
    const auto monitor = Service();
    ASSERT_TRUE(monitor->MonitorStart(false));
    std::filesystem::remove_all(m_lists);
    Report(*monitor, OS_USBMONITORACTION_ADD, Scanner(OS_USBWIRE_USB));
    EXPECT_THAT(Listed(), ElementsAre(OS_USBWIRE_USB));
    EXPECT_TRUE(Exists(m_lists + "online"));
}

TEST_F(Presence, ListsAScannerAsSoonAsTheDiskHasRoomForIt)
{
    std::filesystem::create_directories(m_lists);
    const OsTestSmallDisk disk(m_lists);
    if (!disk)
        GTEST_SKIP() << "needs the right to mount a file system";
    const auto monitor = Service();
    ASSERT_TRUE(monitor->MonitorStart(false));
    std::ofstream(m_lists + "filler") << std::string(65536, 'x');
    Report(*monitor, OS_USBMONITORACTION_ADD, Scanner(OS_USBWIRE_USB));
    EXPECT_THAT(Listed(), ElementsAre());
    std::filesystem::remove(m_lists + "filler");
    EXPECT_TRUE(OsTestWaitUntil([this] { return Listed() == std::vector{OS_USBWIRE_USB}; }));
}

TEST_F(Presence, NamesTheUserBeforeAnyScannerComes)
{
    const auto monitor = Service();
    monitor->MonitorUserChanged("true", "1", "anna");
    EXPECT_EQ(Read(m_lists + "user.list"), "true\n1\nanna");
}

TEST_F(Presence, AskingWhetherTheServiceIsNeededLeavesItsLists)
{
    Write(m_lists + "zor_pilvo.pnp.list", "of the service that runs");
    Write(m_lists + "usb.list", "");
    Service(/*skipscan=*/true)->MonitorStop();
    EXPECT_THAT(m_reply, HasSubstr("<status>notconfigured</status>"));
    EXPECT_EQ(Read(m_lists + "zor_pilvo.pnp.list"), "of the service that runs");
    EXPECT_TRUE(Exists(m_lists + "usb.list"));

    std::filesystem::remove_all(m_installation.Opt("/zor_pilvo"));
    EXPECT_FALSE(Service()->MonitorStart(false));
    EXPECT_THAT(m_reply, HasSubstr("<status>uninstall</status>"));
}

TEST_F(Presence, DeletesTheFilesOfAModelThatIsGoneAndNoOthers)
{
    const std::vector<std::string> gone = {"zor_old.filter", "zor_old.inquiry", "graphics/zor_old/1.png", "zor_own.filter"};
    // What a user has written stays, with the pictures that it may name.
    const std::vector<std::string> kept = {"zor_own.buttons", "graphics/zor_own/1.png", "zor_pilvo.buttons", "pcid.txt",
                                           "graphics/zor_pilvo/1.png"};
    for (const auto& files : {gone, kept, {"*.filter", "...filter"}})
        for (const std::string& file : files)
            Write(m_filters + file, "<x/>");
    const auto monitor = Service();
    for (const std::string& file : gone)
        EXPECT_FALSE(Exists(m_filters + file)) << file;
    for (const std::string& file : kept)
        EXPECT_TRUE(Exists(m_filters + file)) << file;
    EXPECT_THAT(monitor->FilterGet(), HasSubstr("<usb>"));
    EXPECT_THAT(monitor->FilterGet(), Not(HasSubstr("usenewpnplist")));
}

}  // namespace
