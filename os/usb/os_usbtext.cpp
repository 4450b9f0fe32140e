// Reads the tagged text of scanner lists into values and prepares foreign text for standing in
// such a list. Elements are found by plain searches for their tags, not by a parser: one private
// finder serves the lookup of a single element as well as the collection of several with one name,
// and the network names are read through that lookup. Names that come from outside are checked or
// cut before they become part of a path. What is missing, be it a file, a model or an element,
// comes back as an empty or absent value.
#define OS_UNIT "os_cosusb"

#include "os/usb/os_usbtext.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "os/config/os_coscfg_ask.h"
#include "os/config/os_coscfg_text.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/core/text/os_utf8.h"
#include "os/usb/lists/os_cosdevicelist.h"
#include "os/usb/os_cosusb.h"

namespace {

// The first element of that name with its tags; empty without one.
std::string_view UsbTextWholeElement(std::string_view text, std::string_view name)
{
    // The closing bracket belongs to the tag, so "usb" doesn't match "<usbx>", and a tag with
    // attributes isn't found. Without a start tag begin is npos, the second search then fails too,
    // and the one test of end covers both cases.
    const std::string tag = std::string(name) + ">";
    const size_t begin = text.find("<" + tag);
    const size_t end = text.find("</" + tag, begin);
    return end == text.npos ? std::string_view() : text.substr(begin, end + 2 + tag.size() - begin);
}

// Of the kind that the lists have: small letters, and perhaps digits behind the first.
bool UsbTextHasStartTag(std::string_view text)
{
    for (size_t at = text.find('<'); at != text.npos; at = text.find('<', at + 1)) {
        const size_t end = text.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789", at + 1);
        // The first character must be a letter: "<h2>" counts as a tag, "<2h>" and "<>" don't. A
        // '<' at the very end leaves end at npos, so nothing is read behind the text.
        if (end != text.npos && text[end] == '>' && text[at + 1] >= 'a')
            return true;
    }
    return false;
}

}  // namespace

bool OsUsbCanStandInList(std::string_view text)
{
    return !OsUsbHas(text, "]]>") && !OsUsbHas(text, "</") && !UsbTextHasStartTag(text) &&
           std::ranges::none_of(text, OsIsBareControl);
}

std::string OsUsbAsUtf8(std::string_view text)
{
    std::string written(text);
    // A bad byte is replaced by one '?', so the length stays and an offset means the same in both
    // strings. The step of at least 1 gets the loop past a character of length 0.
    for (size_t at = 0, bytes; at < written.size(); at += std::max<size_t>(bytes, 1))
        if ((bytes = OsUtf8Character(text.substr(at))) == 0)
            written[at] = '?';
    return written;
}

std::string OsUsbTextForList(std::string_view text)
{
    return OsUsbCanStandInList(text) ? OsUsbAsUtf8(text) : "";
}

bool OsUsbIsPlainName(std::string_view name)
{
    // The refusal of a leading dot covers "." and ".." as well.
    return !name.empty() && name[0] != '.' && name.find_first_of("/\\*?") == name.npos;
}

std::string OsUsbCleanSerialNumber(const char* serialnumber, const char* unit)
{
    constexpr char kUnknown[] = "00000000";
    constexpr char kAllowed[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";
    constexpr size_t kLongest = 127;
    const size_t good = strspn(serialnumber, kAllowed);
    // "AB12 34" has good = 4 and becomes "AB12". A number that starts with a foreign character, or
    // has more than 127 good ones, isn't cut but replaced as a whole.
    if (!good || good > kLongest) {
        if (g_poslog)
            g_poslog->Message(unit, __LINE__, OS_LOG_ERROR,
                              "We got a weird serial number from the scanner, so we're setting it to '%s'...<%s>", kUnknown,
                              serialnumber);
        return kUnknown;
    }
    if (serialnumber[good] && g_poslog)
        g_poslog->Message(unit, __LINE__, OS_LOG_ERROR, "We had to truncate the serial number...<%s>", serialnumber);
    return {serialnumber, good};
}

std::string OsUsbModelPath(EOSPATH kind, const std::string& model)
{
    return OsUsbIsPlainName(model) ? OsCfgPath(kind, model.c_str()) : "";
}

std::string OsUsbModelOfList(std::string_view path)
{
    const std::string_view name = OsCfgNameOf(path);
    // From "m1.pnp.list" this leaves "m1". Without the ending rfind gives npos, and the whole name
    // stays.
    return std::string(name.substr(0, name.rfind(kOsUsbPnpListEnding)));
}

std::vector<OsFileInfo> OsUsbListing(const std::string& pattern)
{
    std::vector<OsFileInfo> entries;
    OsFileInfo info{};
    for (EOSSTS found = COsFile::FindFirst(pattern.c_str(), &info); !found; found = COsFile::FindNext(&info))
        if (info.szName[0] != '.')
            entries.push_back(info);
    COsFile::FindClose(&info);
    return entries;
}

EOSSTS OsUsbReadList(const std::string& path, int lockms, std::string& text)
{
    text.clear();
    if (path.empty())
        return OS_STS_FILE_NOTFOUND;
    char* read = nullptr;
    const EOSSTS status = VelReadFile(path.c_str(), &read, /*quiet=*/false, /*length=*/0, /*count=*/nullptr, lockms);
    // The owner frees the buffer at the end of the if, after the copy. A buffer that came with a
    // failure is copied, too, so the status has to be looked at separately.
    if (const OsPtr<char> owner(read); owner)
        text = read;
    return status;
}

std::string OsUsbReadList(const std::string& path, int lockms)
{
    std::string text;
    OsUsbReadList(path, lockms, text);
    return text;
}

std::string OsUsbModelConfig(const std::string& model)
{
    const std::string library = OsUsbModelPath(OS_PATH_READABLE_FILE_XMODELDIRX_DEVICEDLL, model);
    const OsPtr<char> config(library.empty() ? nullptr : COsUsb::DeviceConfig(library.c_str(), /*whql=*/false));
    return config ? config.get() : "";
}

std::optional<std::string> OsUsbFindElement(std::string_view text, std::string_view name, size_t size)
{
    constexpr std::string_view kCdataStart = "<![CDATA[";
    constexpr std::string_view kCdataEnd = "]]>";
    std::string_view content = UsbTextWholeElement(text, name);
    if (content.empty())
        return std::nullopt;
    // Of "<usb>ab</usb>" with its 13 characters, 5 go in front and 6 behind, which leaves "ab". An
    // element that is there but empty thus gives an empty string, not nullopt.
    content.remove_prefix(name.size() + strlen("<>"));
    content.remove_suffix(name.size() + strlen("</>"));
    if (content.starts_with(kCdataStart) && content.ends_with(kCdataEnd))
        content = content.substr(kCdataStart.size(), content.size() - kCdataStart.size() - kCdataEnd.size());
    // The NUL needs a place: a size of 8 takes 7 characters at most.
    if (content.size() >= size) {
        OsLogSerious("data overflow: <%s> %s", std::string(name).c_str(), std::string(content).c_str());
        return std::nullopt;
    }
    return std::string(content);
}

std::vector<std::string_view> OsUsbElements(std::string_view text, std::string_view name)
{
    // The views point into the caller's text, which must outlive them. Each round cuts the text
    // behind the element just found, so what stands inside an element isn't searched again.
    std::vector<std::string_view> elements;
    for (std::string_view element; !(element = UsbTextWholeElement(text, name)).empty();) {
        elements.push_back(element);
        text.remove_prefix(element.end() - text.begin());
    }
    return elements;
}

std::string_view OsUsbSectionName(EOSUSBWIRE wire)
{
    for (const OsUsbWireSection& section : kOsUsbWireSections)
        if (section.wire == wire)
            return section.name;
    return {};
}

bool OsUsbHasSection(std::string_view device, EOSUSBWIRE wire)
{
    const std::string name(OsUsbSectionName(wire));
    return !name.empty() && OsUsbHas(device, "<" + name + ">");
}

EOSUSBWIRE OsUsbWireOf(std::string_view device)
{
    // The order of the table decides, not that of the text: with both "<wifi>" and "<usb>" the
    // answer is USB.
    for (const OsUsbWireSection& section : kOsUsbWireSections)
        if (OsUsbHasSection(device, section.wire))
            return section.wire;
    return OS_USBWIRE_UNDEFINED;
}

int32_t OsUsbIdOf(const char* text)
{
    // Goes through an unsigned type, so that the sixteen bits FFFF give 65535 and not -1.
    return static_cast<uint16_t>(COsString::StrToFastHex(text));
}

EOSSOCKETTLS OsUsbTlsOf(std::string_view text)
{
    return text == "off"   ? OS_SOCKETTLS_OFF
           : text == "on"  ? OS_SOCKETTLS_ON
           : text == "try" ? OS_SOCKETTLS_TRY
                           : OS_SOCKETTLS_UNDEFINED;
}

void OsUsbCompleteSsid(OsUsbSsidName& ssid)
{
    // A copy, because the setters write to the very structure whose text they are given.
    const OsUsbSsidName given = ssid;
    if (given.szHex[0])
        COsUsb::SsidNameSetFromHex(&ssid, given.szHex);
    else if (given.szName[0])
        COsUsb::SsidNameSetFromName(&ssid, given.szName);
}

OsUsbSsidName OsUsbSsidOf(std::string_view device)
{
    OsUsbSsidName ssid{};
    OsUsbGetElement(ssid.szName, device, "ssidname");
    OsUsbGetElement(ssid.szHex, device, "ssidnamehex");
    OsUsbCompleteSsid(ssid);
    return ssid;
}

bool OsUsbSerialNumbersDiffer(std::string_view first, std::string_view second)
{
    return !first.empty() && !second.empty() && first != second;
}

bool OsUsbIsInRange(const char* serialnumber, const OsUsbFind& entry)
{
    // Compares numbers, not texts: with the limits "100" and "200", "0150" is inside, and so are
    // both limits. A text that doesn't begin with a number counts as 0.
    const long long number = atoll(serialnumber);
    return (!entry.szMinimumSerialNumber[0] || number >= atoll(entry.szMinimumSerialNumber)) &&
           (!entry.szMaximumSerialNumber[0] || number <= atoll(entry.szMaximumSerialNumber));
}
