#define OS_UNIT "os_cosmonitor"
// The filters say which scanners are paired: one devicelist for each model, in the filters folder. The service tidies and
// loads them when it starts.

#include <algorithm>
#include <cstring>

#include "os/config/os_coscfg_ask.h"
#include "os/config/os_coscfg_text.h"
#include "os/config/os_services.h"
#include "os/monitor/os_cosmonitorimpl.h"
#include "os/monitor/panel/os_cosusbhttp.h"
#include "os/xml/os_cosxml.h"

namespace {

constexpr size_t kFilterFamilies = 128;
constexpr int kFilterReadMs = 10000;
constexpr int kFilterListMs = 1000;

void AddFamily(std::vector<std::string>& families, const char* folder)
{
    if (!*folder || std::ranges::any_of(families, [folder](const std::string& known) { return OsCfgIsSame(known, folder); }))
        return;
    if (families.size() < kFilterFamilies)
        families.push_back(folder);
    else
        OsLogError("family name overflow...");
}

std::string Beside(const std::string& folder, const char* name)
{
    return std::string(OsCfgFolderOf(folder)) + "/" + name;
}

void DeleteTree(const std::string& folder)
{
    if (COsFile::Exists(folder.c_str()))
        COsFile::Delete(folder.c_str(), OS_FILETYPE_FOLDER, /*recursive=*/true);
}

// The copy will be ours: what it says must be trusted before. Who closed his buttons for their PIN keeps them closed.
EOSSTS CopyIfTrusted(const std::string& source, const std::string& target)
{
    std::string text;
    mode_t rights = 0;
    const EOSSTS read = OsReadTrustedFile(source.c_str(), text, kFilterReadMs, &rights);
    if (read != OS_STS_SUCCESS)
        return read == OS_STS_FILE_NOTFOUND ? OS_STS_SUCCESS : read;
    return OsWriteTrustedFile(target.c_str(), text, /*flush=*/false, kFilterReadMs, rights);
}

// A plain copy of a buttons file could be written by everybody, and would start nothing.
EOSSTS CopyFiltersFolder(const std::string& source, const std::string& target)
{
    const auto others = [](OsFileCopyDirectoryInfo* entry) {
        return entry->szName && OsIsProgramNamingFile(entry->szName) ? OS_STS_CANCEL : OS_STS_SUCCESS;
    };
    EOSSTS status = COsFile::CopyDirectory(source.c_str(), target.c_str(), /*recursive=*/true, others);
    for (const OsFileInfo& buttons : OsUsbListing(source + "/*.buttons"))
        if (status == OS_STS_SUCCESS)
            status = CopyIfTrusted(buttons.szPath, target + "/" + buttons.szName);
    return status;
}

// With per-user folders the legacy folder lies in the user's home. While nothing is paired, what it holds moves to where the
// service looks.
void MigrateLegacyFilters(const std::string& legacy, const std::string& own)
{
    const auto isfilter = [](const OsFileInfo& entry) {
        return entry.eosfiletype == OS_FILETYPE_FILE && strcmp(entry.szName, "pcid.txt") != 0;
    };
    if (!(COsCfg::UseUsersFolder(false) & 1) || COsCfg::PcIsServerSystem() || legacy == own ||
        !COsFile::Exists(legacy.c_str()) || std::ranges::any_of(OsUsbListing(own + "/*"), isfilter))
        return;

    OsLogDebug("usbpnp>>> COsMonitor::FilterLoad: copying legacy filter folder to the user's filters folder...");
    const std::string pcid = OsUsbReadList(own + "/pcid.txt", -1);
    if (const EOSSTS copied = CopyFiltersFolder(legacy, own)) {
        OsLogError("usbpnp>>> COsMonitor::FilterLoad: copy failed...%d", copied);
        return;
    }
    if (!pcid.empty())
        OsMonitorWrite(own + "/pcid.txt", pcid, -1);
    OsLogDebug("usbpnp>>> COsMonitor::FilterLoad: deleting the legacy filters folder...");
    // The identifier that is in use stays: with a new one, a scanner would no longer know its owner. So does what wasn't
    // copied.
    for (const OsFileInfo& entry : OsUsbListing(legacy + "/*"))
        if (strcmp(entry.szName, "pcid.txt") != 0 && COsFile::Exists((own + "/" + entry.szName).c_str()))
            COsFile::Delete(entry.szPath, entry.eosfiletype, /*recursive=*/entry.eosfiletype == OS_FILETYPE_FOLDER);

    const std::string avatars = Beside(legacy, "avatars");
    if (COsFile::Exists(avatars.c_str()) &&
        COsFile::CopyDirectory(avatars.c_str(), Beside(own, "avatars").c_str(), /*recursive=*/true) == OS_STS_SUCCESS)
        DeleteTree(avatars);
    DeleteTree(Beside(legacy, "lists"));
    DeleteTree(Beside(legacy, "ping"));
}

// Every model's USB scanners count as paired.
void PrimeFilters(const std::string& folder)
{
    for (const OsFileInfo& model : OsUsbListing(OsCfgPath(OS_PATH_READABLE_FOLDER_BRAND) + "/*")) {
        if (model.eosfiletype != OS_FILETYPE_FOLDER || strchr(model.szName, '.'))
            continue;
        const std::string library = OsUsbModelPath(OS_PATH_READABLE_FILE_XMODELDIRX_DEVICEEVENTDLL, model.szName);
        if (!COsFile::Exists(library.c_str()))
            continue;
        const std::string configuration = OsMonitorDeviceConfig(library.c_str());
        if (OsUsbHas(configuration, kOsUsbUsesService))
            COsUsbHttp::PrimeFilterFile(/*startservices=*/false, (folder + "/" + model.szName + ".filter").c_str(),
                                        configuration.c_str());
    }
}

uint64_t SizeOfFile(const std::string& path)
{
    OsFileInfo info = {};
    return COsFile::GetFileInfo(path.c_str(), &info) == OS_STS_SUCCESS ? info.u64Size : 0;
}

// Older drivers keep their filters in the roaming folder.
void CopyRoamingFilters(const std::string& local)
{
    if (COsCfg::GetLocalLogFlag(OsCfgSetting(OS_CFGTAG_MODELDIRECTORYREAL), -1, nullptr, 0, nullptr))
        return;
    OsLogDebug("usbpnp>>> COsMonitor::FilterLoad: old driver detected...");
    const std::string brand = OsCfgPath(OS_PATH_WRITEABLE_FOLDER_BRAND_LOCAL);
    if (OsCfgIsSame(brand, OsCfgPath(OS_PATH_WRITEABLE_FOLDER_BRAND_ROAMING)) ||
        !OsCfgIsSame(brand, OsCfgPath(OS_PATH_WRITEABLE_FOLDER_BRAND_LOCALORROAMING)))
        return;

    OsLogDebug("usbpnp>>> COsMonitor::FilterLoad: copy any missing filter files from roaming to local...");
    COsFile::Create(local.c_str());
    char roaming[512] = "";
    COsString::SStrCpy(roaming, sizeof roaming, local.c_str());
    COsCfg::FixLocalLogPath(roaming, sizeof roaming, nullptr, /*forceroaming=*/true, /*anymodel=*/true);
    OsLogDebug("usbpnp>>> COsMonitor::FilterLoad: local:   <%s>", local.c_str());
    OsLogDebug("usbpnp>>> COsMonitor::FilterLoad: roaming: <%s>", roaming);
    for (const OsFileInfo& filter : OsUsbListing(std::string(roaming) + "/*.filter")) {
        const std::string copy = local + "/" + filter.szName;
        if (COsFile::Exists(copy.c_str()))
            continue;
        COsFile::Copy(filter.szPath, copy.c_str());
        OsLogDebug("usbpnp>>> COsMonitor::FilterLoad: copied to local: <%s>", copy.c_str());
        const std::string buttons = "/" + OsCfgReplaceAll(filter.szName, ".filter", ".buttons");
        if (SizeOfFile(roaming + buttons) != SizeOfFile(local + buttons))
            CopyIfTrusted(roaming + buttons, local + buttons);
    }
}

bool HasDeviceEvent(const std::string& library)
{
    COsFile file;
    return file.SharedLibraryLoad(library.c_str(), OS_FILEOPEN_CREATE) == OS_STS_SUCCESS &&
           file.SharedLibraryGetProc("DeviceEvent");
}

bool UsesService(const std::string& library)
{
    return COsDeviceList::IsVelmondSupported(library.c_str());
}

bool IsModelUsable(const std::string& model)
{
    const std::string library = OsUsbModelPath(OS_PATH_READABLE_FILE_XMODELDIRX_DEVICEDLL, model);
    if (!UsesService(library)) {
        OsLogError("usbpnp>>> COsMonitor::FilterLoad: Open failed...<%s>", library.c_str());
        return false;
    }
    OsServicesSetArguments(/*logpath=*/nullptr, model.c_str(), /*loglevel=*/nullptr, /*document=*/nullptr,
                           /*rootpath=*/nullptr, /*legacyrootpath=*/nullptr, /*application=*/nullptr,
                           /*frominterfaceopen=*/false, /*forcesetaccess=*/false);
    return HasDeviceEvent(library);
}

bool LoadFilter(COsMonitor& monitor, const OsFileInfo& filter)
{
    OsLogDebug("usbpnp>>> COsMonitor::FilterLoad: file=%s", filter.szPath);
    const std::string model(filter.szName, strcspn(filter.szName, "."));
    if (GetForceProbe(model.c_str()) == 0) {
        OsLogDebug("usbpnp>>> velmond is ignoring this scanner: ForceProbe=0 in <%s>", model.c_str());
        return false;
    }
    if (!IsModelUsable(model)) {
        DeleteStaleFilterFiles(&filter);
        return false;
    }
    OsMonitorWrite(OsUsbModelPath(OS_PATH_WRITEABLE_FILE_VELMOND_XMODELDIRX_PNPLIST, model), "", kFilterListMs);

    std::string text;
    if (OsUsbReadList(filter.szPath, kFilterReadMs, text) != OS_STS_SUCCESS) {
        OsLogError("usbpnp>>> COsMonitor::FilterLoad: OsFileReadFile failed: <%s>", filter.szPath);
        return false;
    }
    OsLogDebug("usbpnp>>> COsMonitor::FilterLoad: filter added: <%s> <%s>", filter.szPath,
               COsString::StrRedactFilterFile(text.c_str()));
    monitor.FilterAdd(text.c_str());
    return true;
}

bool LoadFilters(COsMonitor& monitor, const OsMonitorRecord& record, bool skipscan)
{
    MigrateLegacyFilters(record.legacyfiltersfolder, record.filtersfolder);
    PrimeFilters(record.filtersfolder);
    CopyRoamingFilters(record.filtersfolder);

    const std::string pattern = record.filtersfolder + "/*.filter";
    OsLogDebug("usbpnp>>> COsMonitor::FilterLoad: path=%s", pattern.c_str());
    if (skipscan)
        return false;
    OsLogDebug("usbpnp>>> COsMonitor::FilterLoad: begin scanning for stale filter data...");
    bool loaded = false;
    for (const OsFileInfo& filter : OsUsbListing(pattern))
        loaded |= LoadFilter(monitor, filter);
    OsLogDebug("usbpnp>>> COsMonitor::FilterLoad: done scanning for stale filter data...");
    return loaded;
}

bool AnyModelUsesService()
{
    for (const auto& [folder, library] : OsMonitorInstalledModels()) {
        if (OsUsbHas(folder, ".") || !HasDeviceEvent(library))
            continue;
        if (UsesService(library))
            return true;
        OsLogDebug("usbpnp>>> COsMonitor::FilterLoad: Device DLL doesn't use velmond...<%s>", library.c_str());
    }
    return false;
}

}  // namespace

bool COsMonitor::FilterLoad(bool skipscan, char* reply, size_t replysize)
{
    OS_FORWARD(m_record, false);
    OsLogDebug("usbpnp>>> COsMonitor::FilterLoad: enter...");
    m_record->watched.LinkRemoveAll();
    // Who only asks whether the service is needed leaves the lists to the service that runs.
    if (!skipscan)
        OsMonitorDeleteLists({"*.pnp.list", "*.flatbed", "*.adf"});

    const bool loaded = !m_record->filtersfolder.empty() && LoadFilters(*this, *m_record, skipscan);
    const bool needed = loaded || AnyModelUsesService();
    if (reply && replysize) {
        COsString::SStrPrintf(reply, replysize, "\t<reportstatus>\n\t\t<status>%s</status>\n\t</reportstatus>\n",
                              loaded   ? "success"
                              : needed ? "notconfigured"
                                       : "uninstall");
        OsLogDebug("usbpnp>>> COsMonitor::FilterLoad: <%s>", reply);
    }
    OsLogDebug("usbpnp>>> COsMonitor::FilterLoad: exit...");
    return needed;
}

bool COsMonitor::FilterAdd(const char* filter)
{
    OS_FORWARD(m_record, false);
    OsLogDebug("usbpnp>>> FilterAdd: <%s>", COsString::StrRedactFilterFile(filter));
    COsDeviceList listed;
    // Without a text the list would load the model's own devices.
    if (!filter || (*filter && listed.Load(/*all=*/false, filter) != OS_STS_SUCCESS)) {
        OsLogError("usbpnp>>> Load failed...<%s>", COsString::StrRedactFilterFile(filter));
        return false;
    }
    bool all = true;
    for (const OsUsbFind& entry : listed.Entries()) {
        // Everybody can write a filter, and the folder becomes a part of file names.
        if (OsUsbModelPath(OS_PATH_READABLE_FILE_XMODELDIRX_DEVICEDLL, entry.szFolder).empty()) {
            OsLogError("usbpnp>>> FilterAdd: not a model's folder, skipping this item...<%s>", entry.szFolder);
            all = false;
            continue;
        }
        if (!m_record->watched.LinkCreate(&entry)) {
            OsLogError("usbpnp>>> LinkCreate failed...<%s>", COsString::StrRedactFilterFile(filter));
            return false;
        }
        AddFamily(m_record->families, entry.szFolder);
    }
    m_record->filtertext = filter;
    return all;
}

void COsMonitor::FilterRemove(const char* filter)
{
    OS_FORWARD(m_record);
    OsLogDebug("usbpnp>>> FilterRemove: <%s>", filter ? COsString::StrRedactFilterFile(filter) : "*whole list*");
    if (!filter) {
        m_record->watched.LinkRemoveAll();
        return;
    }
    COsDeviceList listed;
    if (*filter && listed.Load(/*all=*/false, filter) != OS_STS_SUCCESS) {
        OsLogError("usbpnp>>> Load failed...");
        return;
    }
    for (const OsUsbFind& entry : listed.Entries())
        m_record->watched.LinkRemove(&entry, /*lock=*/true);
}

char* COsMonitor::FilterGet()
{
    OS_FORWARD(m_record, nullptr);
    std::string text;
    if (OsUsbReadList(m_record->filtersfolder + "/" + OsCfgSetting(OS_CFGTAG_MODELDIRECTORYREAL) + ".filter", kFilterReadMs,
                      text))
        OsLogDebug("usbpnp>>> OsFileReadFile failed (this is okay if installing or configuring)...");
    m_record->filterfile[text.copy(m_record->filterfile, sizeof m_record->filterfile - 1)] = 0;
    return m_record->filterfile;
}

void DeleteModelFiles(const std::string& folder, const std::string& model)
{
    for (const OsFileInfo& entry : OsUsbListing(folder + "/" + model + ".*"))
        if (entry.eosfiletype == OS_FILETYPE_FILE && !std::string_view(entry.szName).ends_with(".buttons"))
            COsFile::Delete(entry.szPath, OS_FILETYPE_FILE);
}

void DeleteStaleFilterFiles(const OsFileInfo* filter)
{
    OsLogError("usbpnp>>> COsMonitor::FilterLoad: Removing a stale filter (and related files)...<%s>", filter->szPath);
    const std::string folder(OsCfgFolderOf(filter->szPath));
    const std::string_view name = OsCfgNameOf(filter->szPath);
    const std::string model(name.substr(0, name.rfind('.')));
    if (model.empty() || model == name)
        return;
    // A name that somebody made up must not reach other models' files.
    if (!OsUsbIsPlainName(model) || model.find_first_of("*?") != model.npos)
        return;
    DeleteModelFiles(folder, model);
    if (!COsFile::Exists((folder + "/" + model + ".buttons").c_str()))  // which may name them
        DeleteTree(folder + "/graphics/" + model);
}

void FilterPnpListTagCleanup(char* text, size_t size, bool prettify)
{
    for (const std::string name : {"simdefault", "usenewpnplist", "uselocalfolder", "validate", "compname"})
        while (COsXml::RemoveTag(text, ("<" + name + ">").c_str(), ("</" + name + ">").c_str(), /*trim=*/true)) {
        }
    if (prettify)
        COsXml::Prettify(text, size, text, strlen(text), /*compact=*/false, 0, /*attributes=*/true);
}
