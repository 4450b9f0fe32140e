#define OS_UNIT "os_cosusb"
// The files of the service program's lists folder, and the users' copies of them.

#include <strings.h>

#include <algorithm>
#include <cstring>
#include <mutex>

#include "os/config/os_coscfg_ask.h"
#include "os/config/os_coscfg_models.h"
#include "os/config/os_coscfg_text.h"
#include "os/core/os_guards.h"
#include "os/core/os_habits.h"
#include "os/core/os_user.h"
#include "os/core/text/os_cosstring.h"
#include "os/files/os_sharedtext.h"
#include "os/usb/lists/os_cosdevicelist.h"
#include "os/usb/os_cosusb.h"
#include "os/usb/os_usbtext.h"

std::atomic<bool> s_blOsDeviceListUpdateFileArmed;

namespace {

constexpr size_t kListPathSize = 512;
constexpr int kListWriteMs = 10000;
constexpr int kListWriteAgainMs = 1000;

// These belong to no model. Every other file is named after its model's folder.
constexpr std::string_view kListSystemEndings[] = {".displaystring", "net.list", "nic.list",
                                                   "pcid.txt",       "usb.list", "user.list"};
// Beside the models' folders.
constexpr std::string_view kListOtherFolders[] = {"common", "velmond", "tarnix",      "quarn",
                                                  "pelmat", "sorvik",  "logcollector"};

bool ListIsSystemFile(std::string_view path)
{
    return std::ranges::any_of(kListSystemEndings, [path](std::string_view ending) { return path.ends_with(ending); });
}

// Where the roaming folder has its copy of a file; empty when it has none. With always, also for a model that keeps its
// files local.
std::string ListRoamingPath(const char* path, bool always = false)
{
    char roaming[kListPathSize] = "";
    COsString::SStrCpy(roaming, sizeof roaming, path);
    const std::string_view name = OsCfgNameOf(path);
    const std::string model(name.substr(0, name.find('.')));
    const bool system = ListIsSystemFile(path);
    return COsCfg::FixLocalLogPath(roaming, sizeof roaming, system ? nullptr : model.c_str(), always, system) ? roaming : "";
}

bool ListWriteFailed(EOSSTS status)
{
    return status != OS_STS_SUCCESS && status != OS_STS_UPDATE;
}

// What was last written under a name.
struct ListChecksum {
    char name[64];
    uint64_t hash;
    bool missing;        // the last write failed
    std::mutex writing;  // for the other two and the file
};

ListChecksum s_achecksum[128];
OsSpinWord s_vpvLockChecksum;  // for the names

ListChecksum* ListChecksumOf(const char* name)
{
    const OsSpinGuard guard(s_vpvLockChecksum);
    for (ListChecksum& slot : s_achecksum) {
        if (!slot.name[0])
            strcpy(slot.name, name);
        if (strcasecmp(slot.name, name) == 0)
            return &slot;
    }
    return nullptr;
}

// White space doesn't count.
uint64_t ListHash(std::string text)
{
    std::erase_if(text, [](char c) { return c == ' ' || c == '\t' || c == '\r' || c == '\n'; });
    return std::hash<std::string>()(text);
}

void ListDelete(const std::string& path)
{
    for (const std::string& copy : {path, ListRoamingPath(path.c_str(), /*always=*/true)}) {
        if (copy.empty())
            continue;
        OsLogDebug("usbpnp>>> COsDeviceList::UpdateFile: we've been told to delete the file...<%s>", copy.c_str());
        COsFile::Delete(copy.c_str(), OS_FILETYPE_FILE, /*recursive=*/false, /*pattern=*/true);
    }
}

// The monitor announces them again when it next reaches them.
void ListForgetStaticAddresses(COsDeviceList& list, std::string_view model)
{
    for (OsUsbFind& entry : OsDeviceListItems(list, __func__, OS_UNIT, __LINE__))
        if (entry.eosusbwire == OS_USBWIRE_STATICIP && (model.starts_with('*') || model == entry.szFolder))
            entry.blStaticipAnnounced = false;
}

// again: the last write has failed, and the log tells so. Whoever keeps the file locked has been waited for.
bool ListWrite(const std::string& path, const char* text, bool again = false)
{
    const EOSSTS status =
        VelWriteFile(path.c_str(), text, /*quiet=*/again, /*flush=*/false, again ? kListWriteAgainMs : kListWriteMs);
    if (status != OS_STS_SUCCESS && !again)
        OsLogError("usbpnp>>> OsFileWriteFile failed...<%s> %d", path.c_str(), status);
    return status == OS_STS_SUCCESS;
}

std::string ListUserFile(const char* folder)
{
    return std::string(folder) + "/" + OsUserFileName(COsCfg::GetUsername()) + std::string(kOsUsbPnpListEnding);
}

// It lies in the data folder of the list's first scanner.
void ListWriteUserCopy(const std::string& model, const char* text)
{
    const std::string serialnumber = OsUsbElement(text, "serialnumber");
    if (serialnumber.empty())
        return COsDeviceList::ClearUserPnpListFiles();
    char folder[kListPathSize] = "";
    COsCfg::GetPath(folder, sizeof folder, OS_PATH_WRITEABLE_FOLDER_XMODELDIRX_DATA_XSERIALNUMBERX, "XMODELDIRX",
                    model.c_str(), "XSERIALNUMBERX", OsUsbCleanSerialNumber(serialnumber.c_str(), OS_UNIT).c_str());
    if (*folder)
        ListWrite(ListUserFile(folder), text);
}

}  // namespace

EOSSTS VelWriteFile(const char* path, const char* text, bool quiet, bool flush, int locktimeout, size_t length, bool append,
                    EOSFILEREDIRECTION redirection, bool onlyifchanged)
{
    if (!path) {
        OsLogError("null argument...");
        return OS_STS_FAIL;
    }
    COsCfg::SetLocalLogFlags();
    const bool system = ListIsSystemFile(path);
    const auto write = [&](const char* copy) {
        const EOSSTS status =
            COsFile::WriteFile(copy, text, quiet, flush, locktimeout, length, append, redirection, onlyifchanged);
        if (system && ListWriteFailed(status))
            OsLogError("OsFileWriteFile failed...<%s>", copy);
        return status;
    };
    const EOSSTS local = write(path);
    const std::string roaming = ListRoamingPath(path);
    if (roaming.empty())
        return local;
    // Readers take a system file from its own place, a model's from the roaming folder.
    const EOSSTS second = write(roaming.c_str());
    return system && ListWriteFailed(local) ? local : second;
}

EOSSTS VelReadFile(const char* path, char** text, bool quiet, size_t length, size_t* count, int locktimeout,
                   EOSFILEREDIRECTION redirection)
{
    COsCfg::SetLocalLogFlags();
    const std::string roaming = !path || ListIsSystemFile(path) ? "" : ListRoamingPath(path);
    return OsReadSharedText(roaming.empty() ? path : roaming.c_str(), text, quiet, length, count, locktimeout, redirection);
}

bool COsDeviceList::UpdateFile(const char* name, COsDeviceList* list, const OsUsbFind* filter, COsDnsResolver* resolver,
                               COsDeviceList* other, bool keepipv4, bool skipstatic, const char* file, int line)
{
    const std::string_view filename = name ? name : "";
    if (filename.empty() || filename.size() >= sizeof(ListChecksum::name) || filename[0] == '.' || OsUsbHas(filename, "/")) {
        OsLogError("usbpnp>>> COsDeviceList::UpdateFile: bad name...<%s>", filename.data());
        return true;
    }
    if (filename == "usb.list")
        ManageAccessoryFlatbed(/*text=*/nullptr, /*name=*/nullptr, /*path=*/nullptr);
    ListChecksum* const slot = ListChecksumOf(name);
    if (!slot) {
        OsLogSerious("usbpnp>>> COsDeviceList::UpdateFile: s_achecksum needs to be bigger...");
        return true;
    }
    const std::lock_guard writing(slot->writing);
    const std::string path = OsCfgPath(OS_PATH_WRITEABLE_FOLDER_VELMOND_LISTS) + "/" + name;
    const bool ofmodel = filename.ends_with(kOsUsbPnpListEnding);
    const std::string model = OsUsbModelOfList(filename);

    if (!list) {
        ListDelete(path);
        if (ofmodel && other)
            ListForgetStaticAddresses(*other, model);
        if (ofmodel)
            ClearUserPnpListFiles();
        return true;
    }
    if (!s_blOsDeviceListUpdateFileArmed) {
        OsLogDebug("usbpnp>>> COsDeviceList::UpdateFile: disarmed...<%s>", name);
        return true;
    }

    const OsPtr<char> text(CreateDeviceList(list, /*pnplist=*/false, /*single=*/nullptr, /*buffer=*/nullptr, /*size=*/0,
                                            filter, skipstatic, /*resolve=*/false, resolver, keepipv4, /*processid=*/true,
                                            /*skipusb=*/OsCfgIsSame(filename, "net.list")));
    if (!text) {
        OsLogError("usbpnp>>> COsDeviceList::UpdateFile: COsDeviceList::CreateDeviceList failed...");
        return false;
    }
    const uint64_t hash = ListHash(text.get());
    if (hash == slot->hash && COsFile::Exists(path.c_str()))
        return true;

    if (ofmodel)
        ManageAccessoryFlatbed(text.get(), name, path.c_str());
    OsLogDebug("usbpnp>>> COsDeviceList::UpdateFile: %s %s %d %s", path.c_str(), file ? file : "", line,
               COsString::StrRedactFilterFile(text.get()));
    slot->hash = 0;  // a write that fails may leave anything
    slot->missing = !ListWrite(path, text.get(), /*again=*/slot->missing);
    if (slot->missing)
        return false;
    slot->hash = hash;
    if (ofmodel)
        ListWriteUserCopy(model, text.get());
    return true;
}

void COsDeviceList::ClearUserPnpListFiles()
{
    for (const OsFileInfo& model : OsUsbListing(std::string(OsCfgSetting(OS_CFGTAG_ROOTPATHLEGACY)) + "/*")) {
        if (model.eosfiletype != OS_FILETYPE_FOLDER || std::ranges::count(kListOtherFolders, model.szName))
            continue;
        for (const OsFileInfo& scanner : OsUsbListing(std::string(model.szPath) + "/data/*")) {
            const std::string copy = ListUserFile(scanner.szPath);
            if (!COsFile::Exists(copy.c_str()))
                continue;
            if (*COsCfg::GetUsername())
                VelWriteFile(copy.c_str(), "");
            else
                COsFile::Delete(copy.c_str(), OS_FILETYPE_FILE);
        }
    }
}

bool COsDeviceList::IsVelmondSupported(const char* library, char** text, bool* network, bool* networkevents)
{
    if (text)
        *text = nullptr;
    if (network)
        *network = false;
    if (networkevents)
        *networkevents = false;
    if (!library || !*library || !COsFile::Exists(library))
        return false;
    OsPtr<char> config(COsUsb::DeviceConfig(library, /*whql=*/false));
    if (!config || !config[0]) {
        OsLogDebug("OsUsbDeviceConfig failed...<%s> (could be an old non-elf resource)", library);
        return false;
    }
    const std::string devices = OsUsbElement(config.get(), "devdevicelist");
    if (text)
        *text = strcpy(config.release(), devices.c_str());
    if (!OsUsbHas(devices, kOsUsbUsesService)) {
        OsLogDebug("usbpnp>>> Device DLL doesn't use velmond...<%s>", library);
        return false;
    }
    if (network) {
        *network = OsUsbHas(devices, "<ether>") || OsUsbHas(devices, "<wifi>") || OsUsbHas(devices, "<static>") ||
                   OsUsbHas(devices, "<staticip>");
        OsLogDebug("usbpnp>>> Device DLL is network capable...<%s> <%s>", *network ? "true" : "false", library);
    }
    if (networkevents)
        *networkevents = !OsUsbHas(library, kOsCfgUsbOnlyModel);
    OsLogDebug("usbpnp>>> Device DLL uses velmond...<%s>", library);
    return true;
}
