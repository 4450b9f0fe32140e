#define OS_UNIT "os_cosusb"
// A flatbed is a model of its own, which serves one feeder scanner. Two files in the lists folder tell the pairing: the
// flatbed's <model>.adf names the scanner, the scanner's <model>.flatbed the flatbed.

#include <algorithm>

#include "os/config/os_coscfg_ask.h"
#include "os/core/os_habits.h"
#include "os/core/os_lasting.h"
#include "os/core/threads/os_costhread.h"
#include "os/usb/lists/os_cosdevicelist.h"
#include "os/usb/os_cosusb.h"
#include "os/usb/os_usbtext.h"

namespace {

constexpr int kPairingLockMs = 1000;
constexpr int kPairingListMs = 3000;

struct PairingFile {
    const char* kind;  // its ending, and its root element
    EOSPATH path;

    std::string Read(const std::string& model) const
    {
        return OsUsbElement(OsUsbReadList(OsUsbModelPath(path, model), kPairingLockMs), "modeldir");
    }

    void Write(const std::string& model, const std::string& partner) const
    {
        const std::string file = OsUsbModelPath(path, model);
        if (file.empty())
            return;
        const std::string text = "<" + std::string(kind) + "><pid>" + std::to_string(COsThread::GetProcessId()) +
                                 "</pid><modeldir>" + partner + "</modeldir></" + kind + ">";
        const EOSSTS status = VelWriteFile(file.c_str(), text.c_str(), /*quiet=*/false, /*flush=*/false, kPairingLockMs,
                                           /*length=*/0, /*append=*/false, OS_FILEREDIRECTION_KEEP, /*onlyifchanged=*/true);
        if (status != OS_STS_SUCCESS && status != OS_STS_UPDATE)
            OsLogError("failed to update the .%s...%d %s", kind, status, file.c_str());
    }

    // Whether there was one.
    bool Delete(const std::string& model) const
    {
        const std::string file = OsUsbModelPath(path, model);
        if (file.empty() || !COsFile::Exists(file.c_str()))
            return false;
        COsFile::Delete(file.c_str(), OS_FILETYPE_FILE);
        return true;
    }
};

constexpr PairingFile kPairingAdf{"adf", OS_PATH_WRITEABLE_FILE_VELMOND_XMODELDIRX_PNPLIST_ADF};
constexpr PairingFile kPairingFlatbed{"flatbed", OS_PATH_WRITEABLE_FILE_VELMOND_XMODELDIRX_PNPLIST_FLATBED};

void PairingWrite(const std::string& scanner, const std::string& flatbed)
{
    kPairingAdf.Write(flatbed, scanner);
    kPairingFlatbed.Write(scanner, flatbed);
}

// An installed feeder scanner that can have a flatbed.
struct PairingScanner {
    std::string model;
    bool legacy;  // it doesn't work with the service program
    std::vector<std::string> flatbeds;

    bool IsOnline() const
    {
        const std::string library = OsUsbModelPath(OS_PATH_READABLE_FILE_XMODELDIRX_DEVICEDLL, model);
        const OsPtr<char> device(COsUsb::DeviceConfigOnline(library.c_str(), /*list=*/nullptr, /*match=*/nullptr,
                                                            /*adf=*/true, /*skiplist=*/false));
        return device && device[0];
    }
};

std::vector<PairingScanner> PairingFindScanners()
{
    std::vector<PairingScanner> scanners;
    for (const OsFileInfo& folder : OsUsbListing(OsCfgPath(OS_PATH_READABLE_FOLDER_BRAND) + "/*")) {
        const std::string config = OsUsbModelConfig(folder.szName);
        if (!OsUsbHas(config, "<devicetype>adf") || !OsUsbHas(config, "<devicetype>flatbed"))
            continue;
        PairingScanner scanner{folder.szName, !OsUsbHas(config, kOsUsbUsesService)};
        const std::string_view others = std::string_view(config).substr(std::min(config.find("</common>"), config.size()));
        for (const std::string_view element : OsUsbElements(others, "modeldir"))
            if (const std::string flatbed = OsUsbElement(element, "modeldir");
                !std::ranges::count(scanner.flatbeds, flatbed))
                scanner.flatbeds.push_back(flatbed);
        scanners.push_back(std::move(scanner));
    }
    return scanners;
}

// As they were installed at the first look.
const std::vector<PairingScanner>& PairingScanners()
{
    static OsLasting<const std::vector<PairingScanner>> s_alegacyscanner(PairingFindScanners());
    return *s_alegacyscanner;
}

// Scanners that have no list of their own: one that has gone frees its flatbeds, one that is there takes them.
void PairingFollowLegacyScanners()
{
    std::vector<const PairingScanner*> present;
    for (const PairingScanner& scanner : PairingScanners()) {
        if (!scanner.legacy)
            continue;
        if (scanner.IsOnline()) {
            present.push_back(&scanner);
            continue;
        }
        for (const OsFileInfo& file : OsUsbListing(OsCfgPath(OS_PATH_WRITEABLE_FOLDER_VELMOND_LISTS) + "/*.adf"))
            if (OsUsbElement(OsUsbReadList(file.szPath, kPairingLockMs), "modeldir") == scanner.model)
                COsFile::Delete(file.szPath, OS_FILETYPE_FILE);
    }
    for (const PairingScanner* const scanner : present) {
        for (const std::string& flatbed : scanner->flatbeds) {
            kPairingFlatbed.Delete(kPairingAdf.Read(flatbed));
            kPairingAdf.Write(flatbed, scanner->model);
        }
    }
}

// The flatbed goes to the first scanner that can use it, but not to the one that is just leaving.
void PairingOfferFlatbed(const std::string& flatbed, const std::string& leaving = "")
{
    for (const PairingScanner& scanner : PairingScanners())
        if (scanner.model != leaving && std::ranges::count(scanner.flatbeds, flatbed) && scanner.IsOnline())
            return PairingWrite(scanner.model, flatbed);
}

void PairingScannerLeft(const std::string& model)
{
    const std::string flatbed = kPairingFlatbed.Read(model);
    const bool paired = kPairingFlatbed.Delete(model);
    kPairingAdf.Delete(flatbed);
    kPairingAdf.Delete(model);
    const std::string events = OsCfgPath(OS_PATH_WRITEABLE_FOLDER_VELMOND_LISTS) + "/" + model + ".events";
    if (COsFile::Exists(events.c_str()))
        COsFile::Delete(events.c_str(), OS_FILETYPE_FILE);
    if (paired)
        PairingOfferFlatbed(flatbed, model);
}

// A flatbed that serves another scanner stays with that one.
void PairingScannerCame(const std::string& model)
{
    const std::optional<OsUsbFlatbed> flatbed = OsUsbPresentFlatbed(OsUsbModelConfig(model));
    if (!flatbed)
        return;
    OsLogDebug("usbpnp>>> using flatbed...");
    if (const std::string served = kPairingAdf.Read(flatbed->model); served.empty() || served == model)
        PairingWrite(model, flatbed->model);
}

// The folder that follows where the text names the flatbed's model.
std::string PairingFolderOf(std::string_view config, const std::string& model)
{
    const std::string patterns[] = {"<" + model + ">", "[" + model + "]", ">" + model + "<"};
    for (const std::string& pattern : patterns)
        if (const size_t at = config.find(pattern); at != config.npos)
            return OsUsbElement(config.substr(at), "modeldir");
    OsLogError("flatbed model not found...%s", patterns[2].c_str());
    return "";
}

}  // namespace

std::optional<OsUsbFlatbed> OsUsbPresentFlatbed(std::string_view config)
{
    constexpr std::string_view kGroup = "<group>flatbed</group>";
    if (!OsUsbHas(config, "flatbedaccessory") && !OsUsbHas(config, "flatbedintegrated"))
        return std::nullopt;
    std::optional<OsUsbFlatbed> found;
    for (size_t at = config.find(kGroup); at != config.npos; at = config.find(kGroup, at + 1)) {
        const std::string_view rest = config.substr(at);
        const std::string model = PairingFolderOf(rest, OsUsbElement(rest, "model"));
        const std::string list =
            OsUsbReadList(OsUsbModelPath(OS_PATH_WRITEABLE_FILE_VELMOND_XMODELDIRX_PNPLIST, model), kPairingListMs);
        if (!OsUsbHas(list, "<device>"))
            continue;
        OsLogDebug("usbpnp>>> found flatbed...");
        found = {model, list, OsUsbElement(rest, "devicetype") == "flatbedintegrated"};
        if (!found->integrated)
            break;
        OsLogDebug("usbpnp>>> found flatbed, but it's integrated, so keep looking...");
    }
    return found;
}

void COsDeviceList::ManageAccessoryFlatbed(const char* text, const char* name, const char* path)
{
    if (!text && !name && !path)
        return PairingFollowLegacyScanners();
    const std::string_view list = text ? text : "";
    const std::string model = OsUsbModelOfList(name ? name : "");
    if (!OsUsbIsPlainName(model))
        return;
    if (!OsUsbHas(list, "<device>"))
        return PairingScannerLeft(model);
    if (OsUsbHas(list, "<devicetype>flatbed"))
        PairingOfferFlatbed(OsUsbElement(list, "folder"));
    if (OsUsbHas(list, "<devicetype>adf"))
        PairingScannerCame(model);
}
