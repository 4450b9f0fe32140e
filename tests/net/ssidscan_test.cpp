/*
 * Puts shell scripts in the place of the wireless tools and checks the list that
 * LinuxIwlistSsidScan writes into an XML task. Scan runs one scan and folds each ssid element into
 * a string, so that names, digits, flags and order are compared at once.
 */
#include "os/net/os_ssidscan.h"

#include <filesystem>

#include "os/usb/os_usbtext.h"
#include "os/xml/os_cosxmltask.h"
#include "tests/net/nettest.h"

namespace {

class WifiScan : public NetTest {
protected:
    static void Install(const std::string& tool, const std::string& arguments, const std::string& output)
    {
        // The script prints only when its arguments match exactly, so a wrong call finds no
        // networks. The quoted END keeps the shell from expanding the output, which must end with
        // a line feed.
        OsTestInstallation::Write(tool, "#!/bin/sh\n[ \"$*\" = '" + arguments + "' ] && cat <<'END'\n" + output + "END\n");
        std::filesystem::permissions(tool, std::filesystem::perms::owner_all);
    }

    // "name digits connected" of each network.
    static std::vector<std::string> Scan()
    {
        COsXmlTask task(nullptr, 65536);
        task.StartTask(1, 0, nullptr, nullptr);
        LinuxIwlistSsidScan("wlan0", &task);
        task.FinalizeTask();
        std::vector<std::string> networks;
        for (const std::string_view ssid : OsUsbElements(task.GetTaskBuffer(), "ssid"))
            networks.push_back(OsUsbElement(ssid, "ssidname") + " " + OsUsbElement(ssid, "ssidnamehex") + " " +
                               OsUsbElement(ssid, "connected"));
        return networks;
    }
};

TEST_F(WifiScan, ListsTheNetworksThatTheToolsName)
{
    m_network.Overlay("/sbin");
    Install("/sbin/iwgetid", "wlan0", "wlan0     ESSID:\"A \"b\"\"\n");
    Install("/sbin/iwlist", "wlan0 scanning last",
            "wlan0     Scan completed :\n   Cell 01 - Address: 02:00:00:00:00:01\n   ESSID:\"é\"\n   Mode:Master\n"
            "   ESSID:\"A \"b\"\"\n   ESSID:\"\"\n   ESSID:\"]]>\"\n");
    // A name may hold quotes, so it runs to the last one of its line. It is connected because
    // iwgetid names it. The name ]]> would end a CDATA section, so it is left empty while its
    // digits 5d5d3e remain.
    const std::vector<std::string> networks = {"é c3a9 false", "A \"b\" 4120226222 true", "  false", " 5d5d3e false"};
    // The tools get only a moment, which a busy machine may not give them.
    EXPECT_TRUE(OsTestWaitUntil([&] { return Scan() == networks; })) << testing::PrintToString(Scan());

    std::filesystem::remove("/sbin/iwlist");
    EXPECT_TRUE(Scan().empty());
}

}  // namespace
