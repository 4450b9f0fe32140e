#define OS_UNIT "os_cosusb"
// Writes a devicelist, and the entries of pnp.list.

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "os/core/os_habits.h"
#include "os/core/threads/os_costhread.h"
#include "os/net/os_cosdnsresolver.h"
#include "os/usb/lists/os_cosdevicelist.h"
#include "os/usb/os_cosusb.h"
#include "os/usb/os_usbtext.h"

namespace {

// Elements, one behind the other. Most texts are what some device announced: one that could end its element, for a parser
// or for a reader that looks for tags, is written empty.
class ListElements {
public:
    // With a negative depth all stands in one line.
    explicit ListElements(int depth) : m_depth(depth) {}

    void Open(std::string_view name)
    {
        Line("<" + std::string(name) + ">");
        m_depth += m_depth >= 0;
    }
    void Close(std::string_view name)
    {
        m_depth -= m_depth > 0;
        Line("</" + std::string(name) + ">");
    }
    void Plain(const char* name, std::string_view text)
    {
        Element(name, text.find_first_of("<&") == text.npos ? OsUsbTextForList(text) : "");
    }
    void Cdata(const char* name, std::string_view text) { Element(name, "<![CDATA[" + OsUsbTextForList(text) + "]]>"); }
    const std::string& Text() const { return m_text; }

private:
    void Element(const std::string& name, const std::string& content)
    {
        Line("<" + name + ">" + content + "</" + name + ">");
    }
    void Line(const std::string& line)
    {
        if (m_depth < 0)
            m_text += line;
        else
            m_text.append(m_depth, '\t').append(line).push_back('\n');
    }

    int m_depth;
    std::string m_text;
};

std::string ListHex(int32_t number)
{
    char text[16];
    snprintf(text, sizeof text, "0x%x", number);
    return text;
}

struct ListStaticAddress {
    const char* comment;
    std::string host;
    std::string ipv4;
};

struct ListWriter {
    bool pnplist;
    bool resolve;
    COsDnsResolver* resolver;
    bool keepipv4;
    bool processid;

    std::string Device(const OsUsbFind& entry, bool indented) const;

private:
    std::string LookUp(const char* name) const;
    std::optional<ListStaticAddress> RefreshAddress(const OsUsbFind& entry) const;
    std::optional<ListStaticAddress> ResolveAddress(const OsUsbFind& entry) const;
    void WriteModel(ListElements& out, const OsUsbFind& entry) const;
    void WriteAnnounced(ListElements& out, const OsUsbFind& entry) const;
    bool WriteSection(ListElements& out, const OsUsbFind& entry) const;
};

// Empty when the name isn't known.
std::string ListWriter::LookUp(const char* name) const
{
    char address[sizeof(OsUsbFind::szIpv4)] = "";
    const EOSSTS status = resolver ? resolver->LookUp(name, address, sizeof address)
                                   : COsDnsResolver::DnsLookup(name, address, sizeof address);
    return status == OS_STS_SUCCESS ? address : "";
}

// What the scanner calls itself; empty when it doesn't tell.
std::string ListAskForName(const OsUsbFind& entry, const char* address)
{
    char name[sizeof entry.szIpDns] = "";
    const EOSSTS status =
        COsUsb::GetDnsName(entry.szHostName, entry.eosusbwire, address, name, sizeof name, entry.eossockettls);
    return status == OS_STS_SUCCESS ? name : "";
}

std::optional<ListStaticAddress> ListWriter::RefreshAddress(const OsUsbFind& entry) const
{
    constexpr const char* kComment = "refreshed the ip";
    if (!entry.szIpDns[0])
        return std::nullopt;
    if (COsDnsResolver::IsDottedAddress(entry.szIpDns))
        return {{kComment, entry.szIpDns, entry.szIpDns}};
    if (keepipv4)
        return {{kComment, "", entry.szIpv4}};
    const std::string address = LookUp(entry.szIpDns);
    return {{kComment, entry.szIpDns, address.empty() ? entry.szIpv4 : address}};
}

// A name outlasts a change of the address, so one is taken wherever it can be had.
std::optional<ListStaticAddress> ListWriter::ResolveAddress(const OsUsbFind& entry) const
{
    if (!entry.szHostName[0])
        return std::nullopt;
    std::string address = strchr(entry.szIpDns, '.') ? LookUp(entry.szIpDns) : "";
    if (!address.empty() && address != entry.szIpDns)
        return {{"use hostname", entry.szIpDns, address}};

    ListStaticAddress chosen{"use hostname (lookup worked)", ListAskForName(entry, address.c_str()), address};
    if (chosen.host.empty()) {
        address = entry.szIpv4[0] ? entry.szIpv4 : entry.szIpDns;
        if (!address.empty() && !COsDnsResolver::IsDottedAddress(address.c_str()))
            return std::nullopt;
        chosen = {"use raw ip", address, address};
    }
    if (chosen.host == chosen.ipv4)
        if (const std::string name = ListAskForName(entry, entry.szIpv4); !name.empty())
            return {{"use reverse dns lookup", name, chosen.ipv4}};
    return chosen;
}

void ListWriter::WriteModel(ListElements& out, const OsUsbFind& entry) const
{
    if (pnplist) {
        const std::string_view wire = OsUsbSectionName(entry.eosusbwire);
        out.Plain("wire", wire.empty() ? "usb" : wire);
        out.Plain("version", "1");
    }
    out.Plain("group", entry.szGroup);
    out.Plain("devicetype", entry.szDeviceType);
    out.Cdata("model", entry.szModelName);
    out.Cdata("devicefriendlyname", entry.szDeviceFriendlyName);
    if (pnplist)
        out.Cdata("directory", OsCfgSetting(OS_CFGTAG_LOGDIRECTORY));
    out.Cdata("folder", entry.szFolder);
    out.Plain("deviceapi", entry.szDeviceApi);
    if (!pnplist)
        out.Plain("velmond", "true");
    if (entry.szMinimumSerialNumber[0])
        out.Plain("minimumserialnumber", entry.szMinimumSerialNumber);
    if (entry.szMaximumSerialNumber[0])
        out.Plain("maximumserialnumber", entry.szMaximumSerialNumber);
    if (processid)
        out.Plain("pid", std::to_string(COsThread::GetProcessId()));
}

void ListWriteIdentity(ListElements& out, const OsUsbFind& entry)
{
    out.Plain("vid", ListHex(entry.lVid));
    out.Plain("pid", ListHex(entry.lPid));
    out.Cdata("mfg", entry.szMfg);
    out.Cdata("mdl", entry.szMdl);
    out.Cdata("serialnumber", entry.szSerialNumber);
}

void ListWritePorts(ListElements& out, const OsUsbFind& entry)
{
    out.Plain("lockportin", entry.szLockPortIn);
    out.Plain("lockportout", entry.szLockPortOut);
    out.Plain("eventportin", entry.szEventPortIn);
    out.Plain("tls", entry.eossockettls == OS_SOCKETTLS_ON ? "on" : entry.eossockettls == OS_SOCKETTLS_TRY ? "try" : "off");
}

// Ethernet and Wi-Fi.
void ListWriter::WriteAnnounced(ListElements& out, const OsUsbFind& entry) const
{
    ListWriteIdentity(out, entry);
    out.Cdata("nicfriendlyname", entry.szNicFriendlyName);
    out.Plain("nicguid", entry.szNicGuid);
    if (entry.eosusbwire == OS_USBWIRE_WIFI) {
        out.Cdata("ssidname", entry.osusbssidname.szName);
        out.Cdata("ssidnamehex", entry.osusbssidname.szHex);
        out.Plain("ssidadhoc", !pnplist ? "" : entry.szSsidAdHoc[0] ? entry.szSsidAdHoc : "false");
    }
    out.Cdata("ipdns", entry.szIpDns[0] ? entry.szIpDns : entry.szIpv4);
    out.Cdata("ipv4", entry.szIpv4);
    out.Cdata("mdnsname", entry.szMdnsName);
    out.Plain("adapterindex", std::to_string(entry.u32AdapterIndex));
    ListWritePorts(out, entry);
    out.Plain("mdnsneeded", entry.eosmdnsneeded == OS_MDNSNEEDED_TRUE    ? "true"
                            : entry.eosmdnsneeded == OS_MDNSNEEDED_FALSE ? "false"
                                                                         : "undefined");
}

// False for a static address that can't be used.
bool ListWriter::WriteSection(ListElements& out, const OsUsbFind& entry) const
{
    const std::string_view section = OsUsbSectionName(entry.eosusbwire);
    if (section.empty()) {
        OsLogError("Uhhhh...sure...%d", entry.eosusbwire);
        return true;
    }
    out.Open(section);
    if (entry.eosusbwire == OS_USBWIRE_USB) {
        ListWriteIdentity(out, entry);
        out.Cdata("devicefilename", entry.szDeviceFileName);
        out.Cdata("speed", ListHex(entry.eosusbversion));
    } else if (entry.eosusbwire == OS_USBWIRE_STATICIP) {
        const std::optional<ListStaticAddress> address = resolve ? ResolveAddress(entry) : RefreshAddress(entry);
        if (!address)
            return false;
        out.Plain("comment", address->comment);
        ListWriteIdentity(out, entry);
        out.Cdata("hostname", entry.szHostName);
        out.Cdata("ipdns", address->host);
        out.Cdata("ipv4", address->ipv4);
        ListWritePorts(out, entry);
    } else {
        WriteAnnounced(out, entry);
    }
    out.Close(section);
    return true;
}

// Empty when the entry is left out.
std::string ListWriter::Device(const OsUsbFind& entry, bool indented) const
{
    ListElements out(2);
    WriteModel(out, entry);
    if (!WriteSection(out, entry))
        return "";
    ListElements resource(0);
    if (entry.szResourceModelName[0] && entry.szResourceDeviceType[0] && entry.szResourceDeviceFileName[0]) {
        resource.Cdata("resourcemodelname", entry.szResourceModelName);
        resource.Plain("resourcedevicetype", entry.szResourceDeviceType);
        resource.Cdata("resourcedevicefilename", entry.szResourceDeviceFileName);
    }
    return (indented ? "\t<device>\n" : "<device>\n") + out.Text() + resource.Text() + "\t</device>\n";
}

// Whether the scanner of a static address is there by itself, too.
bool ListIsPresent(const std::vector<OsUsbFind>& entries, const OsUsbFind& scanner)
{
    return std::ranges::any_of(entries, [&](const OsUsbFind& entry) {
        const EOSUSBWIRE wire = entry.eosusbwire;
        return (wire == OS_USBWIRE_USB || wire == OS_USBWIRE_ETHER || wire == OS_USBWIRE_WIFI) &&
               strcmp(entry.szFolder, scanner.szFolder) == 0 &&
               !OsUsbSerialNumbersDiffer(entry.szSerialNumber, scanner.szSerialNumber);
    });
}

}  // namespace

char* COsDeviceList::CreateDeviceList(COsDeviceList* list, bool pnplist, const OsUsbFind* single, char* buffer, size_t size,
                                      const OsUsbFind* filter, bool skipstatic, bool resolve, COsDnsResolver* resolver,
                                      bool keepipv4, bool processid, bool skipusb)
{
    // Names are looked up on copies, so that nobody waits for the list meanwhile.
    std::vector<OsUsbFind> entries;
    if (list)
        entries = list->Entries();
    if (buffer && size) {
        memset(buffer, 0, size);
        if (!list && single)
            entries.push_back(*single);
    } else if (!(buffer = static_cast<char*>(OsAlloc(size = kTextSize)))) {
        OsLogError("OsMemAlloc failed...");
        return nullptr;
    }

    const auto wanted = [&](const OsUsbFind& entry) {
        if (!entry.blValid || !entry.szGroup[0] || (skipusb && entry.eosusbwire == OS_USBWIRE_USB))
            return false;
        if (entry.eosusbwire == OS_USBWIRE_STATICIP && (!entry.szFolder[0] || (skipstatic && ListIsPresent(entries, entry))))
            return false;
        return !filter || !filter->szFolder[0] || strcmp(filter->szFolder, entry.szFolder) == 0;
    };
    const ListWriter writer{pnplist, resolve, resolver, keepipv4, processid};
    const std::string_view end = !list ? "" : pnplist ? "</pnplist>" : "</devicelist>";
    std::string text = !list ? "" : pnplist ? "<pnplist>\n" : "<devicelist>\n";
    for (const OsUsbFind& entry : entries) {
        const std::string device = wanted(entry) ? writer.Device(entry, /*indented=*/list) : "";
        if (text.size() + device.size() + end.size() < size)
            text += device;
        else if (!device.empty())
            OsLogError("usbpnp>>> the list is full, leaving out...<%s> <%s>", entry.szModelName, entry.szSerialNumber);
    }
    text += end;
    if (text.size() < size)
        text.copy(buffer, text.size());
    return buffer;
}

bool BuildPnpListEntry(char* buffer, size_t size, const OsUsbFind* entry, const char* model, const char* friendlyname,
                       const char* devicetype, const char* devicefilename, const char* serialnumber,
                       const char* resourcemodel, const char* resourcedevicetype, const char* resourcedevicefilename)
{
    if (!buffer || !size) {
        OsLogError("null argument...");
        return false;
    }
    if (entry)
        return COsDeviceList::CreateDeviceList(nullptr, /*pnplist=*/true, entry, buffer, size);

    const auto given = [](const char* text) { return text ? text : ""; };
    ListElements out(-1);
    out.Open("device");
    out.Plain("wire", "usb");
    out.Cdata("model", given(model));
    out.Cdata("devicefriendlyname", given(friendlyname));
    out.Plain("devicetype", given(devicetype));
    out.Cdata("devicefilename", given(devicefilename));
    out.Cdata("serialnumber", given(serialnumber));
    out.Cdata("directory", OsCfgSetting(OS_CFGTAG_LOGDIRECTORY));
    out.Plain("usb", "");
    if (*given(resourcemodel) && *given(resourcedevicetype) && *given(resourcedevicefilename)) {
        out.Plain("resourcemodelname", resourcemodel);
        out.Plain("resourcedevicetype", resourcedevicetype);
        out.Cdata("resourcedevicefilename", resourcedevicefilename);
    }
    out.Close("device");
    memset(buffer, 0, size);
    if (out.Text().size() >= size) {
        OsLogError("usbpnp>>> the list is full, leaving out...<%s> <%s>", given(model), given(serialnumber));
        return false;
    }
    out.Text().copy(buffer, size);
    return true;
}
