// What the USB watcher makes of udevadm's output.

#include <sstream>

#include "os/monitor/os_cosusbmonitor.h"
#include "tests/monitor/monitorhome.h"

namespace {

class UsbWatcher : public MonitorHome {
protected:
    UsbWatcher() { m_models.Load(/*all=*/true, nullptr); }

    static std::string Told(const OsUsbFind& event)
    {
        char text[400];
        snprintf(text, sizeof text, "%c%x/%x r%x %s %s;", event.eosusbmonitoraction == OS_USBMONITORACTION_ADD ? '+' : '-',
                 event.lVid, event.lPid, event.lRev, event.szSerialNumber, event.szFolder);
        return text;
    }

    static std::string Parse(COsDeviceList* models, const std::string& action, const std::string& properties)
    {
        COsLinuxUdevadm reader(models);
        std::istringstream lines("UDEV  [12.5] " + action + "     /devices/usb1/1-1 (usb)\n" + properties + "\n\n");
        std::string told;
        OsUsbFind event = {};
        for (std::string line; getline(lines, line);)
            if (reader.ParseLineUsb(&event, (line + "\n").c_str()))
                told += Told(event);
        return told;
    }

    COsDeviceList m_models;
};

TEST_F(UsbWatcher, ReportsWholeDevicesOfInstalledModelsThatAreBoundOrRemoved)
{
    const std::string demo = "DEVTYPE=usb_device\nPRODUCT=feed/1000/100";
    const struct {
        const char* action;
        std::string properties;
        const char* told;
    } cases[] = {
        {"bind", demo + "\nID_REVISION=1234\nID_SERIAL_SHORT=77\r", "+feed/1000 r1234 77 zor_pilvo;"},
        {"remove", demo, "-feed/1000 r0  zor_pilvo;"},
        {"bind", "DEVTYPE=usb_device\nID_VENDOR_ID=feed\nID_MODEL_ID=1000", "+feed/1000 r0  zor_pilvo;"},
        {"add", demo, ""},
        {"unbind", demo, ""},
        {"bind", "DEVTYPE=usb_interface\nPRODUCT=feed/1000/100", ""},
        {"bind", "DEVTYPE=usb_device\nPRODUCT=feed/2000/100", ""},
        {"bind", "DEVTYPE=usb_device\nPRODUCT=feed", ""},
    };
    for (const auto& [action, properties, told] : cases)
        EXPECT_EQ(Parse(&m_models, action, properties), told) << action << "\n" << properties;
    EXPECT_EQ(Parse(nullptr, "remove", "DEVTYPE=usb_device\nPRODUCT=4a/1041/100"), "-4a/1041 r0  ;");
}

TEST_F(UsbWatcher, ReadsNetworkInterfacesToo)
{
    COsLinuxUdevadm reader(nullptr);
    OsUsbFind nic = {};
    for (const char* line : {"UDEV  [1.5] add /devices/x (net)\n", "ID_MODEL_FROM_DATABASE=Card\n",
                             "ID_OUI_FROM_DATABASE=Maker\n", "INTERFACE=wlan0\n", "IFINDEX=12\n"})
        EXPECT_FALSE(reader.ParseLineNic(&nic, line));
    ASSERT_TRUE(reader.ParseLineNic(&nic, "\n"));
    EXPECT_EQ(nic.eosusbwire, OS_USBWIRE_WIFI);
    EXPECT_EQ(nic.u32AdapterIndex, 12u);
    EXPECT_STREQ(nic.szNicDescription, "Card");
}

TEST_F(UsbWatcher, ReportsHowACompleteListDiffers)
{
    std::string told;
    COsUsbMonitor watcher(&m_models);
    watcher.MonitorStart([](OsUsbFind* event, void* text) { *static_cast<std::string*>(text) += Told(*event); }, &told);
    watcher.MonitorStop();
    for (const char* serialnumber : {"1", "1", "2"}) {
        COsDeviceList present;
        const OsUsbFind scanner = Scanner(OS_USBWIRE_USB, serialnumber, "");
        present.LinkCreate(&scanner);
        watcher.UpdateCache(&present);
    }
    EXPECT_EQ(told, "+feed/1000 r0 1 zor_pilvo;-feed/1000 r0 1 zor_pilvo;+feed/1000 r0 2 zor_pilvo;");
}

}  // namespace
