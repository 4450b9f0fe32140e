#define OS_UNIT "os_coscfg"
// Start and stop of the shared services. Start works out who the process is and what it inherited, makes the service
// objects in a fixed order, and prepares what the process's own threads and children will inherit.

#include "os/config/os_services.h"

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <string>

#include <strings.h>
#include <sys/wait.h>

#include "os/config/os_coscfg_text.h"
#include "os/config/os_coscfgimpl.h"
#include "os/core/log/os_coslogcollector.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_coslocale.h"
#include "os/core/text/os_cosstring.h"
#include "os/core/threads/os_costhread.h"
#include "os/files/os_cosfile.h"
#include "os/files/os_sharedpath.h"
#include "os/net/os_cossocket.h"
#include "os/usb/os_cosusb.h"
#include "os/usb/search/os_cosusbenum.h"
#include "os/xml/os_cosresource.h"

char s_szUniqueName[64];
char s_szUniqueNameCaller[64];
char s_szWriteableRootPath[512];
void* g_OsCfgHinstance;
char g_szApplicationPath[512];

namespace {

// What the identity document and the hand-over say about this process.
struct ServicesIdentity {
    EOSCFGENTITY eoscfgentity;
    std::string strLogFile;
    int iLogLevel;
    std::string strLogFilter;
    bool blForceSetAccess;
    OsCfgVersion oscfgversion;
};

EOSCFGENTITY ServicesEntity(const std::string& text)
{
    constexpr struct {
        const char* szText;
        EOSCFGENTITY eoscfgentity;
    } entities[] = {
        {"application", OS_CFGENTITY_APPLICATION}, {"driver", OS_CFGENTITY_DRIVER}, {"utility", OS_CFGENTITY_UTILITY},
        {"apputility", OS_CFGENTITY_APPUTILITY},   {"dll", OS_CFGENTITY_DLL},
    };
    for (const auto& entity : entities)
        if (text == entity.szText)
            return entity.eoscfgentity;
    COsLog::Assert(0);
    return OS_CFGENTITY_UNDEFINED;
}

OsCfgVersion ServicesVersion(const char* document)
{
    OsCfgVersion version{"00", "00", "00", "00", "00", "00", "0000"};
    if (!document || !strstr(document, "<version>"))
        return version;
    const struct {
        const char* szElement;
        char (&szField)[16];
    } fields[] = {
        {"major", version.szMajor}, {"minor", version.szMinor}, {"patch", version.szPatch}, {"build", version.szBuild},
        {"day", version.szDay},     {"month", version.szMonth}, {"year", version.szYear},
    };
    for (const auto& field : fields) {
        const std::string text = OsCfgElement(document, field.szElement);
        const bool year = strcmp(field.szElement, "year") == 0;
        field.szField[0] = '\0';
        if (!text.empty())
            COsString::SStrPrintf(field.szField, sizeof(field.szField), year ? "%04d" : "%02d", atoi(text.c_str()));
    }
    return version;
}

// A unique name of "*" stands for the module's file name up to its first point.
std::string ServicesModuleName()
{
    char path[512] = "";
    COsCfg::GetPath(path, sizeof(path), OS_PATH_READABLE_FILE_MODULEPATH);
    std::string name = OsCfgLower(OsCfgNameOf(path));
    if (const size_t wia = name.find("wia.dll"); wia != std::string::npos && wia > 0)
        name.resize(wia);
    return name.substr(0, name.find('.'));
}

ServicesIdentity ServicesIdentify()
{
    const OsServicesDrvletInfo& info = s_osservicesdrvletinfo;
    std::string name = info.blOverride ? info.szCallersUniqueName : OsCfgElement(g_szOsXml, "uniquename");
    if (name == "*")
        name = ServicesModuleName();
    if (!name.empty())
        COsString::SStrCpy(s_szUniqueName, sizeof(s_szUniqueName), name.c_str());

    ServicesIdentity identity;
    identity.eoscfgentity = ServicesEntity(OsCfgElement(g_szOsXml, "entity"));
    identity.strLogFile = OsCfgUnwrap(info.szLogPath[0] ? info.szLogPath : OsCfgElement(g_szOsXml, "logfile"));
    identity.iLogLevel = atoi(info.szLogLevel[0] ? info.szLogLevel : OsCfgElement(g_szOsXml, "loglevel").c_str());
    identity.strLogFilter = OsCfgUnwrap(OsCfgElement(g_szOsXml, "logfilter"));
    identity.blForceSetAccess = OsCfgElement(g_szOsXml, "forcesetaccess") == "true";
    identity.oscfgversion = ServicesVersion(g_szOsXml);
    return identity;
}

// A utility that nobody started with arguments logs below the writeable root, as the children of its own will.
bool ServicesMakeArguments(ServicesIdentity& identity)
{
    char root[512] = "", model[64] = "", brand[64] = "", brandroot[512] = "", extra[512] = "", program[64] = "";
    if (!s_osservicesdrvletinfo.blOverride) {
        COsCfgImpl cfg("vizi", OS_CFGENTITY_UTILITY);
        cfg.GetBrand();
        if (cfg.SetDirectories(root, sizeof(root), model, sizeof(model), brand, sizeof(brand), brandroot, sizeof(brandroot),
                               extra, sizeof(extra), program, sizeof(program)) != 0) {
            OsLogSerious("SetDirectories failed...");
            COsLog::Assert(0);
            return false;
        }
        identity.strLogFile = root;
    }

    const char* const folder =
        s_osservicesdrvletinfo.szModelDirectoryReal[0] ? s_osservicesdrvletinfo.szModelDirectoryReal : program;
    char path[512];
    COsFile::PathSet(path, sizeof(path), identity.strLogFile.c_str());
    for (const char* part : {folder, "vizi", "log"})
        if (part[0])
            COsFile::PathAppend(path, sizeof(path), part);
    identity.strLogFile.clear();
    OsServicesSetArguments(path, folder, "0", nullptr, root, root, nullptr, false, identity.blForceSetAccess);
    COsCfg::ServicesArgumentsSetAndLock(true);
    COsCfg::ServicesArgumentsSetAndLock(false);
    if (!s_szOsServicesArguments[0])
        identity.strLogFile = path;
    return true;
}

// The log of a utility is <folder>/<name>/<name>_<model>.log below the folder that it was handed.
void ServicesFindLogFile(ServicesIdentity& identity)
{
    const OsServicesDrvletInfo& info = s_osservicesdrvletinfo;
    std::string folder = identity.strLogFile;
    if (s_szOsServicesArguments[0] && folder.empty()) {
        folder = OsCfgUnwrap(OsCfgElement(s_szOsServicesArguments, "logpath"));
        if (!info.blOverride && info.szOverrideFolderName[0] && info.szCallersUniqueName[0])
            folder += std::string("/") + info.szCallersUniqueName;
    }
    identity.strLogFile.clear();
    if (!folder.empty()) {
        char path[512];
        COsFile::PathSet(path, sizeof(path), folder.c_str());
        COsFile::PathAppend(path, sizeof(path), s_szUniqueName);
        COsFile::Create(path);
        std::string file = s_szUniqueName;
        if (info.szModelDirectoryReal[0])
            file += std::string("_") + info.szModelDirectoryReal;
        COsFile::PathAppend(path, sizeof(path), (file + ".log").c_str());
        identity.strLogFile = path;
    }
    if (!s_szOsServicesArguments[0])
        return;
    if (identity.iLogLevel == 0)
        identity.iLogLevel = atoi(OsCfgElement(s_szOsServicesArguments, "loglevel").c_str());
    const std::string root = OsCfgElement(s_szOsServicesArguments, "rootpath");
    COsString::SStrCpy(s_szWriteableRootPath, sizeof(s_szWriteableRootPath), root == "(null)" ? "" : root.c_str());
    COsString::SStrCpy(s_szUniqueNameCaller, sizeof(s_szUniqueNameCaller),
                       OsCfgElement(s_szOsServicesArguments, "callersuniquename").substr(0, 63).c_str());
}

// Before the first file is touched: paths below these folders are walked with care.
void ServicesNameDataFolders()
{
    char folder[512];
    COsCfg::GetPath(folder, sizeof folder, OS_PATH_WRITEABLE_FOLDER_BRAND_LEGACY);
    OsPathAddSharedRoot(folder);
    OsPathAddSharedRoot(OsCfgElement(s_szOsServicesArguments, "rootpath"));
}

bool ServicesInherit(ServicesIdentity& identity)
{
    switch (identity.eoscfgentity) {
    case OS_CFGENTITY_APPLICATION:
    case OS_CFGENTITY_DRIVER:
    case OS_CFGENTITY_DLL: memset(s_szOsServicesArguments, 0, sizeof(s_szOsServicesArguments)); return true;
    case OS_CFGENTITY_UTILITY:
    case OS_CFGENTITY_APPUTILITY:
        if (!s_szOsServicesArguments[0] && !ServicesMakeArguments(identity))
            return false;
        ServicesFindLogFile(identity);
        return true;
    case OS_CFGENTITY_UNDEFINED: break;
    }
    COsLog::Assert(0);
    return true;
}

// What the process's threads and children inherit.
void ServicesPrepareChildren(EOSCFGENTITY entity)
{
    const char* const model = OsCfgSetting(OS_CFGTAG_MODELDIRECTORYREAL);
    // The log's own mask: the setting may be a hexadecimal text, or only say that there is one.
    const std::string level = g_poslog ? std::to_string(g_poslog->GetDebugLevel()) : "0";
    auto set = [&level](const char* logpath, const char* logmodel, bool frominterfaceopen) {
        OsServicesSetArguments(logpath, logmodel, level.c_str(), nullptr, OsCfgSetting(OS_CFGTAG_ROOTPATH),
                               OsCfgSetting(OS_CFGTAG_ROOTPATHLEGACY), nullptr, frominterfaceopen, false);
    };
    switch (entity) {
    case OS_CFGENTITY_APPLICATION:
    case OS_CFGENTITY_DLL: set(OsCfgSetting(OS_CFGTAG_LOGDIRECTORY), nullptr, false); return;
    case OS_CFGENTITY_DRIVER: set(OsCfgSetting(OS_CFGTAG_LOGDIRECTORY), model, false); return;
    case OS_CFGENTITY_UTILITY:
    case OS_CFGENTITY_APPUTILITY:
        if (s_blNonOsWithoutConstIni) {
            COsString::SStrCpy(s_szUniqueName, sizeof(s_szUniqueName),
                               OsCfgElement(s_szOsServicesArguments, "callersuniquename").c_str());
            set(std::string(OsCfgFolderOf(OsCfgSetting(OS_CFGTAG_LOGDIRECTORY))).c_str(), model, true);
        }
        return;
    case OS_CFGENTITY_UNDEFINED: break;
    }
    COsLog::Assert(0);
}

// The run's folder goes when nothing was written into it.
void ServicesDeleteLogFolder(std::string folder)
{
    auto isrun = [](std::string_view path) { return OsCfgLower(OsCfgNameOf(path)).starts_with("log."); };
    if (!isrun(folder))
        folder = std::string(OsCfgFolderOf(folder));
    if (isrun(folder))
        COsFile::DeleteFolderIfEmptyRecursive(folder.c_str());
}

}  // namespace

void g_oscfglocatorfunction() {}

void OsServicesStart(const char* arguments, int logcollector)
{
    s_szUniqueName[0] = s_szUniqueNameCaller[0] = '\0';
    tzset();
    OsServicesProcessDrvlets(false);
    OsSocketOsServicesStart();
    const int debug = COsLog::GetHopeless() == kLogOff ? 0 : COsCfg::GetEnvLong("ZOR_DEBUG", 0);

    ServicesIdentity identity = ServicesIdentify();
    if (!g_posmem)
        g_posmem = OsNew<COsMem>(OS_MEMMETHOD_GLOBALALLOC, 1);
    ServicesNameDataFolders();
    identity.iLogLevel |= debug;
    if (!ServicesInherit(identity))
        return;
    if (logcollector)
        COsLogCollector::SpawnLogCollector();
    COsCfg::CreateSecurityAttributes(s_szUniqueName);

    g_posstring = OsNew<COsString>();
    g_poslog = OsNew<COsLog>(s_szUniqueName, identity.strLogFile.c_str(), identity.iLogLevel, identity.strLogFilter.c_str());
    // It publishes itself, before it starts a thread that reads it.
    if (!OsNew<COsCfg>(s_szUniqueName, identity.eoscfgentity, arguments, identity.oscfgversion, identity.blForceSetAccess,
                       s_osservicesdrvletinfo.szDrvletApp))
        g_poscfg = nullptr;
    g_poslocale = OsNew<COsLocale>();
    if (!g_poscfg)
        return;

    if (identity.iLogLevel != 0 && strcmp(OsCfgSetting(OS_CFGTAG_DEBUG), "0") == 0)
        g_poscfg->Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_DEBUG, "1", false);
    char vecfgmgr[512] = "";
    COsCfg::GetPath(vecfgmgr, sizeof(vecfgmgr), OS_PATH_READABLE_FILE_VECFGMGREXE);
    if (!COsFile::Exists(vecfgmgr))
        g_poscfg->Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_FORCEUSEVECFGMGRBUTTONS, "0", false);

    if (OsLogIsDebug())
        g_poscfg->Dump(nullptr);
    OsLogDebug("%s before...<%s>", OsCfgArgumentsVariable(), s_szOsServicesArguments);
    ServicesPrepareChildren(identity.eoscfgentity);
    OsLogDebug("%s after...<%s>", OsCfgArgumentsVariable(), s_szOsServicesArguments);

    if (const long mask = strtol(OsCfgSetting(OS_CFGTAG_FORCETHREADAFFINITY), nullptr, 0)) {
        OsLogDebug("ForceThreadAffinity set to %d...", static_cast<int>(mask));
        COsThread::AffinitySetMaskCurrentThread(mask);
    }
}

void OsServicesStop()
{
    // In a library the children are the host program's, which wants their exit status itself.
    if (!COsCfg::IsLibrary()) {
        OsLogDebug("Removing defunct processes...");
        waitpid(-1, nullptr, WNOHANG);
        errno = 0;
    }
    const int debug = g_poslog ? g_poslog->GetDebugLevel() : 0;
    const std::string logfolder = OsCfgSetting(OS_CFGTAG_LOGDIRECTORY);
    if (g_poscfg)
        g_poscfg->StopManageLogDirectories(logfolder.find("brant") != std::string::npos);
    COsCfg::ServicesArgumentsClear(OS_CFGARGUMENTSCLEAR_ALL);

    COsFile::CleanStatic();
    OsThreadCleanupStatic();
    OsUsbCleanupStatic();
    COsUsbEnum::CleanStatic();
    OsResourceCleanupStatic();

    OsDelete(g_poslocale);
    OsDelete(g_poscfg);
    OsDelete(g_posmem);
    if (g_poslog) {
        OsLogDebug("mem>>> addr:%p delete-object", static_cast<void*>(g_poslog));
        OsLogDebug("mem>>> stack:%llu", 0ULL);
        g_poslog->LogMemoryUsage();
        OsLogDebugAt(OS_LOG_PROGRESS, "### OsServicesStop...");
        OsDelete(g_poslog);
    }
    OsDelete(g_posstring);
    OsSocketCleanupStatic();
    OsCfgCleanupStatic();
    COsFile::Shutdown();

    if (s_blTopMostApplication && debug == 0 && COsFile::Exists(logfolder.c_str())) {
        COsLog::SetHopeless(kLogOff);
        ServicesDeleteLogFolder(logfolder);
    }
    COsCfg::SetEnv("ZOR_OVERRIDEINI", nullptr);
    COsCfg::DestroySecurityAttributes();

    s_blTopMostApplication = false;
    s_szUniqueName[0] = s_szUniqueNameCaller[0] = '\0';
    memset(s_szOsServicesArguments, 0, sizeof(s_szOsServicesArguments));
    OsCfgProfileClear();
}
