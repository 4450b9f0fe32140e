#define OS_UNIT "os_coswebapi"
// A scanner's entries as the devicelist of a pairing filter. What changes from day to day is left out, so that the filter
// still matches tomorrow.

#include <strings.h>

#include <algorithm>
#include <cstring>
#include <string>
#include <string_view>
#include <vector>

#include "os/core/os_habits.h"
#include "os/net/os_coswebapi.h"
#include "os/usb/lists/os_cosdevicelist.h"
#include "os/usb/os_usbtext.h"

namespace {

// The <device> of one entry. It is changed line by line, never by a search in its text: a value may look like an element.
class WebApiElement {
public:
    explicit WebApiElement(const OsUsbFind& entry)
    {
        char text[4096] = "";
        COsDeviceList::CreateDeviceList(nullptr, /*pnplist=*/false, &entry, text, sizeof text, nullptr, /*skipstatic=*/false,
                                        /*resolve=*/true);
        bool quoted = false;
        bool ended = true;
        for (std::string_view rest = text; !rest.empty(); rest.remove_prefix(1)) {
            quoted = quoted ? !rest.starts_with("]]>") : rest.starts_with("<![CDATA[");
            (ended ? m_lines.emplace_back() : m_lines.back()) += rest.front();
            ended = !quoted && rest.front() == '\n';
        }
    }

    // These take the elements of the wire's section.
    void Set(const std::string& name, const std::string& content)
    {
        std::ranges::replace_if(
            m_lines, [&](const std::string& line) { return line.starts_with(Begin(name)); }, Line(name, content));
    }
    void SetIfEmpty(const std::string& name, const std::string& content)
    {
        std::ranges::replace_if(
            m_lines, [&](const std::string& line) { return Holds(line, name, ""); }, Line(name, content));
    }
    void Remove(std::initializer_list<const char*> names)
    {
        for (const char* const name : names)
            std::erase_if(m_lines, [&](const std::string& line) { return line.starts_with(Begin(name)); });
    }
    void RemoveIfHolds(const char* value, std::initializer_list<const char*> names)
    {
        for (const char* const name : names)
            std::erase_if(m_lines, [&](const std::string& line) { return Holds(line, name, value); });
    }

    void AppendTo(std::string& list) const
    {
        for (const std::string& line : m_lines)
            list += &line == &m_lines.front() ? "\t" + line : line;
    }

    static std::string Quoted(const std::string& value) { return "<![CDATA[" + value + "]]>"; }

private:
    static std::string Begin(const std::string& name) { return "\t\t\t<" + name + ">"; }
    static std::string Line(const std::string& name, const std::string& content)
    {
        return Begin(name) + content + "</" + name + ">\n";
    }
    static bool Holds(const std::string& line, const std::string& name, const std::string& value)
    {
        return line == Line(name, value) || line == Line(name, Quoted(value));
    }

    std::vector<std::string> m_lines;
};

WebApiElement WebApiUsbElement(const OsUsbFind& entry)
{
    WebApiElement element(entry);
    element.RemoveIfHolds("", {"serialnumber", "devicefilename"});
    element.RemoveIfHolds("0x0", {"speed"});
    return element;
}

WebApiElement WebApiNetworkElement(const OsUsbFind& entry, const WebApiData& data)
{
    WebApiElement element(entry);
    if (*data.szHccEnableSsl)
        element.Set("tls", strcasecmp(data.szHccEnableSsl, "on") == 0 ? "on" : "off");
    if (entry.eosusbwire == OS_USBWIRE_STATICIP) {
        const char* const told = *data.szEth0IpAddress ? data.szEth0IpAddress : data.szWifiIpAddress;
        const std::string address = WebApiElement::Quoted(OsUsbTextForList(told));
        element.SetIfEmpty("ipdns", address);
        element.SetIfEmpty("ipv4", address);
    } else if (entry.eosusbwire == OS_USBWIRE_WIFI && strstr(data.szWifiMode, "AP")) {
        element.Set("ssidadhoc", "true");
        element.Remove({"adapterindex", "mdnsname", "lockportin", "lockportout", "eventportin"});
    } else {
        element.Set("ssidadhoc", "");
        element.Remove({"adapterindex", "nicfriendlyname", "nicguid", "ssidname", "ssidnamehex", "ipv4", "lockportin",
                        "lockportout", "eventportin"});
    }
    element.RemoveIfHolds("", {"serialnumber", "nicfriendlyname", "nicguid", "ipdns", "ipv4", "lockportin", "lockportout",
                               "eventportin", "ssidname", "ssidnamehex", "mdnsname"});
    return element;
}

}  // namespace

char* COsWebApi::CreateDeviceList(WebApiData* data, OsUsbFind* array, COsDeviceList* list)
{
    const std::span<const OsUsbFind> entries(array, array ? size_t{OS_USBWIRE_LAST} : 0);
    std::string text = "<devicelist>\r\n";
    // Every scanner of the model counts on USB, its flatbed accessory too.
    if (const auto usb = std::ranges::find(entries, OS_USBWIRE_USB, &OsUsbFind::eosusbwire); list && usb != entries.end())
        for (const OsUsbFind& known : list->Entries())
            if (known.eosusbwire == OS_USBWIRE_USB && strcmp(known.szFolder, usb->szFolder) == 0)
                WebApiUsbElement(known).AppendTo(text);
    for (const OsUsbFind& entry : entries)
        if (entry.eosusbwire != OS_USBWIRE_UNDEFINED && entry.eosusbwire != OS_USBWIRE_USB)
            WebApiNetworkElement(entry, *data).AppendTo(text);
    text += "</devicelist>";

    OsPtr<char> result(OsAlloc(std::max(COsDeviceList::kTextSize, text.size() + 1)));
    if (!result) {
        OsLogError("OsMemAlloc failed...");
        return nullptr;
    }
    return strcpy(result.release(), text.c_str());
}
