/*
 * Builds the scanner records that the list tests share and turns them into the texts that the
 * lists read. A record starts from one fixed model, gets the fields its wire calls for, and goes
 * either through a filled COsDeviceList into a device list text or alone into a PnP entry. Serial
 * numbers and folders go into the names derived from them, so a test can predict each expected
 * string from its own arguments.
 */
#pragma once
// Scanners as records and as texts, for the tests of the lists.

#include <cstdio>
#include <cstdlib>
#include <string>
#include <vector>

#include "os/usb/lists/os_cosdevicelist.h"
#include "os/usb/os_cosusb.h"
#include "tests/support/common/installation.h"

// Cuts the text to Size - 1 characters. copy returns how many it wrote, and that count is the
// index of the end zero, so an empty text gives an empty field. Size comes from the array itself;
// a pointer does not compile here.
template <size_t Size>
void ListsSet(char (&field)[Size], const std::string& text)
{
    field[text.copy(field, Size - 1)] = 0;
}

// A Demo 1000 with all that a list tells of it on that wire.
inline OsUsbFind ListsScanner(EOSUSBWIRE wire, const std::string& serialnumber, const std::string& folder = "zor_pilvo")
{
    OsUsbFind entry{.eosusbwire = wire,
                    .szGroup = "models",
                    .szModelName = "Demo 1000",
                    .lVid = 0xfeed,
                    .lPid = 0x1000,
                    .szDeviceType = "adf",
                    .szDeviceFriendlyName = "Desk <1> & more",
                    .szMfg = "Pilvo",
                    .szMdl = "Demo 1000",
                    .blValid = true,
                    .szDeviceApi = "scannerentry"};
    ListsSet(entry.szSerialNumber, serialnumber);
    ListsSet(entry.szFolder, folder);
    // A USB record ends here, so its address, port and mDNS fields stay empty from the
    // initializer. Serial number 1 gives the device file name usb-1.
    if (wire == OS_USBWIRE_USB) {
        ListsSet(entry.szDeviceFileName, "usb-" + serialnumber);
        entry.eosusbversion = OS_USBVERSION_3;
        return entry;
    }
    ListsSet(entry.szIpv4, "127.0.0.9");
    // Copied from szIpv4, which therefore has to be filled first.
    ListsSet(entry.szAddress, entry.szIpv4);
    ListsSet(entry.szLockPortOut, "5000");
    ListsSet(entry.szLockPortIn, "5001");
    ListsSet(entry.szEventPortIn, "80");
    entry.eossockettls = OS_SOCKETTLS_ON;
    // A static address is known by host name and DNS name, so it leaves before the mDNS and
    // adapter fields are set.
    if (wire == OS_USBWIRE_STATICIP) {
        ListsSet(entry.szHostName, "desk");
        ListsSet(entry.szIpDns, entry.szIpv4);
        return entry;
    }
    ListsSet(entry.szMdnsName, "demo-" + serialnumber + ".local");
    ListsSet(entry.szNicFriendlyName, "eth0");
    ListsSet(entry.szNicGuid, "{1-2}");
    entry.u32AdapterIndex = 2;
    entry.eosmdnsneeded = OS_MDNSNEEDED_TRUE;
    if (wire == OS_USBWIRE_WIFI)
        COsUsb::SsidNameSetFromName(&entry.osusbssidname, "Home");
    return entry;
}

// The folder also makes the serial number: folder a gives f-a and, through ListsScanner, the
// device file name usb-f-a. Its own product id keeps it apart from the feeder scanner.
inline OsUsbFind ListsFlatbed(const std::string& folder, const std::string& type = "flatbedaccessory")
{
    OsUsbFind entry = ListsScanner(OS_USBWIRE_USB, "f-" + folder, folder);
    ListsSet(entry.szDeviceType, type);
    entry.lPid = 0x2000;
    return entry;
}

// The DEVICECONFIG of a feeder scanner that may have the integrated flatbed zor_inside, and the accessory zor_beside.
inline constexpr char kListsConfigWithFlatbeds[] =
    "<deviceconfig><devdevicelist><devicelist>"
    "<device><group>models</group><devicetype>adf</devicetype><velmond>true</velmond>"
    "<usb><vid>0xfeed</vid><pid>0x1000</pid></usb></device>"
    "<device><group>flatbed</group><devicetype>flatbedintegrated</devicetype><model>Inside</model></device>"
    "<device><group>flatbed</group><devicetype>flatbedaccessory</devicetype><model>Beside</model></device>"
    "</devicelist></devdevicelist><common></common>"
    "<Inside><modeldir>zor_inside</modeldir></Inside><Beside><modeldir>zor_beside</modeldir></Beside></deviceconfig>";

// Empties the list first, so a second fill replaces the entries instead of adding to them.
inline void ListsFill(COsDeviceList& list, const std::vector<OsUsbFind>& entries)
{
    list.LinkRemoveAll();
    for (const OsUsbFind& entry : entries)
        list.LinkCreate(&entry);
}

inline std::string ListsText(const std::vector<OsUsbFind>& entries, size_t size = COsDeviceList::kTextSize)
{
    COsDeviceList list;
    ListsFill(list, entries);
    std::vector<char> text(size);
    return COsDeviceList::CreateDeviceList(&list, /*pnplist=*/false, nullptr, text.data(), size);
}

inline std::string ListsPnpEntry(const OsUsbFind& entry)
{
    char text[4096];
    BuildPnpListEntry(text, sizeof text, &entry);
    return text;
}

inline std::string ListsFile(const OsTestInstallation& installation, const std::string& name)
{
    return installation.Var("/common/velmond/lists/" + name);
}

// xmllint reads the text from its standard input. pclose closes that pipe, waits for the program
// and gives its exit status, which is 0 for well-formed XML.
inline bool ListsIsXml(const std::string& text)
{
    FILE* const xmllint = popen("xmllint --noout -", "w");
    fputs(text.c_str(), xmllint);
    return pclose(xmllint) == 0;
}
