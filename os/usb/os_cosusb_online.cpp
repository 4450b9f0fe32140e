#define OS_UNIT "os_cosusb"

// Which <device> of a model's configuration is online now.

#include <strings.h>

#include <algorithm>
#include <cstring>
#include <filesystem>

#include "os/core/text/os_cosstring.h"
#include "os/usb/lists/os_cosdevicelist.h"
#include "os/usb/os_cosusbimpl.h"
#include "os/usb/search/os_cosusbenum.h"

namespace {

constexpr int kOnlineReadMs = 2000;
constexpr int kOnlinePingTries = 3;
constexpr size_t kOnlineFormatRoom = 512;
constexpr char kOnlineOwnBrand[] = "pilvo";

struct OnlineModel {
    std::string brand;
    std::string directory;
    std::string library;  // its device library
};

std::string OnlineReplace(std::string text, std::string_view pattern, std::string_view replacement)
{
    for (size_t at = text.find(pattern); at != text.npos; at = text.find(pattern, at + replacement.size()))
        text.replace(at, pattern.size(), replacement);
    return text;
}

// Ids are compared as texts.
std::string OnlineShortIds(const std::string& text)
{
    return OnlineReplace(text, "0x0", "0x");
}

OnlineModel OnlineOwnModel()
{
    const char* const directory = OsCfgSetting(OS_CFGTAG_MODELDIRECTORY);
    return {OsCfgSetting(OS_CFGSECTION_BRAND, OS_CFGTAG_COMPANYNAMESHORT), directory,
            OsUsbModelPath(OS_PATH_READABLE_FILE_XMODELDIRX_DEVICEDLL, directory)};
}

// Of .../brand/model/lib/file.
std::optional<OnlineModel> OnlineModelOf(const char* library)
{
    const std::filesystem::path file = library;
    const std::filesystem::path lib = file.parent_path();
    const std::filesystem::path model = lib.parent_path();
    const std::filesystem::path brand = model.parent_path();
    if (!file.has_filename() || lib.empty()) {
        OsLogDebug("error: remove device.dll...<%s>", library);
    } else if (lib.filename() != "lib") {
        OsLogDebug("error: remove lib<%s>", library);
    } else if (!model.has_filename()) {
        OsLogDebug("error: get modeldir<%s>", library);
    } else if (!brand.has_filename()) {
        OsLogDebug("error: get brand<%s>", library);
    } else {
        const std::string name =
            OnlineReplace(OnlineReplace(file.filename(), "driverwia.", "devicewia."), "driver.", "device.");
        return OnlineModel{brand.filename(), model.filename(), lib / name};
    }
    return std::nullopt;
}

// The first <device> that holds the one text as it is and the others in any letter case; empty when none does.
std::string OnlinePick(const std::string& devices, const char* exact, std::initializer_list<std::string> texts)
{
    for (const std::string_view content : OsUsbElements(devices, "device")) {
        const std::string device(content);
        const auto holds = [&](const std::string& text) { return COsString::StrIstr(device.c_str(), text.c_str()); };
        if (device.find(exact) != device.npos && std::ranges::all_of(texts, holds))
            return device;
    }
    return "";
}

std::string OnlineReadList(const OnlineModel& model)
{
    const char* const brand = strcasecmp(model.brand.c_str(), kOnlineOwnBrand) == 0 ? kOnlineOwnBrand : model.brand.c_str();
    char path[512] = "";
    COsCfg::GetPath(path, sizeof(path), OS_PATH_WRITEABLE_FILE_VELMOND_XBRANDX_XMODELDIRX_PNPLIST, "XBRANDX", brand,
                    "XMODELDIRX", model.directory.c_str());
    return OsUsbReadList(path, kOnlineReadMs);
}

std::string OnlinePickListed(const std::string& devices, const std::string& list)
{
    const size_t vid = list.find("<vid>");
    const std::string_view wire = OsUsbSectionName(OsUsbWireOf(list));
    if (vid == list.npos || wire.empty())
        return "";
    const std::string_view ids = std::string_view(list).substr(vid);  // a <pid> before it is a process
    return OnlinePick(devices, "",
                      {std::string("<").append(wire) + ">", OnlineShortIds(OsUsbElement(ids, "vid")) + "</vid>",
                       OnlineShortIds(OsUsbElement(ids, "pid")) + "</pid>"});
}

bool OnlineAnswers(const std::string& list, const OnlineModel& model)
{
    if (OsUsbWireOf(list) == OS_USBWIRE_USB)
        return true;
    const std::string address = OsUsbElement(list, "ipv4");
    std::string host = OsUsbElement(list, "ipdns");
    if (host.empty())
        host = address;
    const EOSSOCKETTLS tls = COsString::StrIstr(list.c_str(), "<tls>on</tls>") ? OS_SOCKETTLS_ON : OS_SOCKETTLS_OFF;
    if (OsUsbPing(host.c_str(), kOnlinePingTries, tls, model.directory.c_str(), /*spoken=*/nullptr, /*run=*/nullptr,
                  address.c_str()))
        return true;
    OsLogDebug("OsUsbSocketPing...<%s>", model.directory.c_str());
    return false;
}

std::string OnlinePickAttached(const std::string& devices, const char* type)
{
    COsUsbEnum attached;
    attached.UpdateList();
    for (const OsUsbFind* entry = attached.GetFirst(__func__, OS_UNIT, __LINE__); entry; entry = attached.GetNext()) {
        char vid[32];
        char pid[32];
        snprintf(vid, sizeof(vid), "<vid>0x%x</vid>", entry->lVid);
        snprintf(pid, sizeof(pid), "<pid>0x%x</pid>", entry->lPid);
        if (std::string device = OnlinePick(devices, type, {"<usb>", vid, pid}); !device.empty())
            return device;
    }
    OsLogDebug("device not found...");
    return "";
}

std::string OnlineFormat(const std::string& device)
{
    std::string formatted(device.size() + kOnlineFormatRoom, '\0');
    const EOSSTS status = COsXml::Prettify(formatted.data(), formatted.size(), device.c_str(), device.size(),
                                           /*a_blCompact=*/false, 0, /*a_blAttributes=*/true);
    return status == OS_STS_SUCCESS ? formatted.c_str() : device;
}

char* OnlineTracked(const std::string& text)
{
    return text.empty() ? nullptr : COsString::StrDuplicate(text.c_str(), OS_UNIT, __LINE__);
}

}  // namespace

char* COsUsb::DeviceConfigOnline(const char* a_szLibrary, char** a_pszList, const char* a_szMatch, bool a_blAdf,
                                 bool a_blSkipList)
{
    if (a_pszList)
        *a_pszList = nullptr;
    const std::optional<OnlineModel> model = a_szLibrary && *a_szLibrary ? OnlineModelOf(a_szLibrary) : OnlineOwnModel();
    if (!model)
        return nullptr;
    const OsPtr<char> configuration(DeviceConfig(model->library.c_str(), /*a_blWhql=*/false));
    if (!configuration) {
        OsLogDebug("OsUsbDeviceConfig returned null...<%s>", model->library.c_str());
        return nullptr;
    }
    const std::string devices = OnlineShortIds(OsUsbElement(configuration.get(), "devdevicelist"));
    const char* const type = a_blAdf ? "<devicetype>adf" : "<devicetype>flatbed";

    if (a_szMatch && *a_szMatch) {
        const std::string device = OnlinePick(devices, type, {"<usb>", a_szMatch});
        if (device.empty())
            OsLogDebug("sim mode...<%s>", a_szMatch);
        return OnlineTracked(device);
    }

    const std::string list = a_blSkipList ? "" : OnlineReadList(*model);
    const std::string listed = OnlinePickListed(devices, list);
    if (!listed.empty() && !OnlineAnswers(list, *model))
        return nullptr;
    // The search of the bus takes a program: not for a model that has no such device.
    const bool search = listed.empty() && !OnlinePick(devices, type, {"<usb>"}).empty();
    const std::string found = search ? OnlinePickAttached(devices, type) : listed;
    if (found.empty())
        return nullptr;
    const std::string device = OnlineFormat(found);
    if (a_pszList)
        *a_pszList = OnlineTracked(search ? device : list);
    return OnlineTracked(device);
}
