#pragma once
// What all readers and writers of the scanner lists do alike: paths, files and elements as plain texts.

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "os/config/os_coscfg.h"
#include "os/files/os_cosfile.h"
#include "os/usb/os_usbfind.h"

inline constexpr std::string_view kOsUsbPnpListEnding = ".pnp.list";  // behind a model's folder
inline constexpr char kOsUsbListEnd[] = "</devicelist>";
inline constexpr char kOsUsbUsesService[] = "<velmond>true</velmond>";

// ---- Paths and files ----

// Whether a text that a device announced may stand in a list. It may not when it would end its CDATA section, or pass for
// a tag with a reader that looks for tags.
bool OsUsbCanStandInList(std::string_view text);
// With a '?' for each byte that is no UTF-8: USB descriptors give Latin-1, and a field cuts a name anywhere.
std::string OsUsbAsUtf8(std::string_view text);
// That, or nothing for a text that may not stand in a list.
std::string OsUsbTextForList(std::string_view text);
// Whether a name that came from a file or a scanner may be one component of a path.
bool OsUsbIsPlainName(std::string_view name);
// A serial number as the name of its data folder: up to the first character that is no letter, digit, '-' or '_'. What is
// changed is logged under the unit.
std::string OsUsbCleanSerialNumber(const char* serialnumber, const char* unit);
// With the model's folder in the place of XMODELDIRX. Empty when that is no plain name.
std::string OsUsbModelPath(EOSPATH kind, const std::string& model);
// The model's folder after which a list file is named.
std::string OsUsbModelOfList(std::string_view path);
// The entries that match a pattern, without those whose name begins with a dot.
std::vector<OsFileInfo> OsUsbListing(const std::string& pattern);
// Through VelReadFile; lockms below 0 does without the file's lock.
EOSSTS OsUsbReadList(const std::string& path, int lockms, std::string& text);
std::string OsUsbReadList(const std::string& path, int lockms);  // empty when it can't be read
// The DEVICECONFIG of a model; empty without one.
std::string OsUsbModelConfig(const std::string& model);

// ---- Texts ----

inline bool OsUsbHas(std::string_view text, std::string_view part)
{
    return text.find(part) != std::string_view::npos;
}

// The content of the first element of that name, without its CDATA wrapper. One that doesn't fit into a buffer of the
// size counts as missing.
std::optional<std::string> OsUsbFindElement(std::string_view text, std::string_view name, size_t size = SIZE_MAX);
inline std::string OsUsbElement(std::string_view text, std::string_view name, size_t size = SIZE_MAX)
{
    return OsUsbFindElement(text, name, size).value_or("");
}
// The same into a field; false, and the field empty, without it.
template <size_t Size>
bool OsUsbGetElement(char (&field)[Size], std::string_view text, std::string_view name)
{
    const std::optional<std::string> content = OsUsbFindElement(text, name, Size);
    field[content ? content->copy(field, Size - 1) : 0] = 0;
    return content.has_value();
}
// Each <name>...</name> of a text, with its tags.
std::vector<std::string_view> OsUsbElements(std::string_view text, std::string_view name);

// ---- What the elements of a device say ----

struct OsUsbWireSection {
    EOSUSBWIRE wire;
    std::string_view name;
};
// The best wire first.
inline constexpr OsUsbWireSection kOsUsbWireSections[] = {
    {OS_USBWIRE_USB, "usb"},
    {OS_USBWIRE_ETHER, "ether"},
    {OS_USBWIRE_WIFI, "wifi"},
    {OS_USBWIRE_STATICIP, "staticip"},
};
// Empty for a wire that lists don't know.
std::string_view OsUsbSectionName(EOSUSBWIRE wire);
bool OsUsbHasSection(std::string_view device, EOSUSBWIRE wire);
// The best wire whose section a device's text has; OS_USBWIRE_UNDEFINED without one.
EOSUSBWIRE OsUsbWireOf(std::string_view device);

int32_t OsUsbIdOf(const char* text);  // a vendor or product id
EOSSOCKETTLS OsUsbTlsOf(std::string_view text);
// Fills in the other forms of a network's name: from the hexadecimal one when it is there, else from the plain one.
void OsUsbCompleteSsid(OsUsbSsidName& ssid);
OsUsbSsidName OsUsbSsidOf(std::string_view device);

// A missing serial number differs from none.
bool OsUsbSerialNumbersDiffer(std::string_view first, std::string_view second);
// Whether a serial number, read as a decimal number, keeps the limits that the entry has.
bool OsUsbIsInRange(const char* serialnumber, const OsUsbFind& entry);

// Whether the text is no unknown word for <group> or <devicetype>. Other elements may hold anything.
bool OsUsbIsKnownKind(std::string_view element, std::string_view text);
// Stores an element of a <device> in the entry: one of the section of that wire, or without a wire one of the device itself.
// Elements that don't belong there are passed over.
void OsUsbStoreElement(OsUsbFind& entry, EOSUSBWIRE section, std::string_view element, const char* text);

// ---- Flatbeds ----

struct OsUsbFlatbed {
    std::string model;  // its folder
    std::string list;   // the text of its list file
    bool integrated;
};
// Of the flatbeds that a scanner's DEVICECONFIG names, the first accessory that is present; else the last integrated one.
std::optional<OsUsbFlatbed> OsUsbPresentFlatbed(std::string_view config);
