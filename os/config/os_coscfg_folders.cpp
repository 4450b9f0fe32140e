#define OS_UNIT "os_coscfg"
// The folders of a process: where it logs, keeps its own files and those that it shares, worked out from what the
// process is, which module runs and what was handed over to it.

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <string>
#include <string_view>

#include "os/config/os_coscfg.h"
#include "os/config/os_coscfg_text.h"
#include "os/config/os_coscfgimpl.h"
#include "os/core/log/os_lastresort.h"
#include "os/core/os_costime.h"
#include "os/core/os_habits.h"
#include "os/core/os_user.h"
#include "os/core/text/os_cosstring.h"
#include "os/files/os_cosfile.h"
#include "os/files/os_sharedpath.h"
#include "os/xml/os_cosxml.h"

namespace {

constexpr char kFolderOwnBrand[] = "pilvo";

// "a/b" from "a" and "b"; empty components leave nothing behind.
template <class... Components>
std::string FolderJoin(const std::string& first, const Components&... components)
{
    std::string path = first;
    (path.append("/").append(components), ...);
    path.erase(std::unique(path.begin(), path.end(), [](char a, char b) { return a == '/' && b == '/'; }), path.end());
    if (path.size() > 1 && path.ends_with('/'))
        path.pop_back();
    return path;
}

template <size_t Size>
void FolderSet(char (&member)[Size], const std::string& text)
{
    member[0] = 0;
    COsString::SStrCpy(member, Size, text.c_str());
}

void FolderOut(char* out, size_t size, const std::string& text)
{
    if (out && size)
        COsString::SStrCpy(out, size, text.c_str());
}

std::string FolderOfKind(EOSPATH kind)
{
    char path[512];
    COsCfg::GetPath(path, sizeof path, kind);
    return path;
}

std::string FolderBrandOr(const std::string& brand)
{
    return brand.empty() || OsCfgIsSame(brand, kFolderOwnBrand) ? kFolderOwnBrand : brand;
}

int FolderFail(const char* format, const std::string& path)
{
    OsLogSerious("%s...<%s>", format, path.c_str());
    return OS_STS_FAIL;
}

int FolderFailEntity(EOSCFGENTITY entity)
{
    OsLogSerious("Unsupported m_eoscfgentity...%d", entity);
    return OS_STS_FAIL;
}

// Libraries of the suite whose constants lie with the user's files whatever the process is.
bool FolderIsSuiteLibrary(const char* uniquename)
{
    for (const char* const name : {"device", "deviceevent", "devicemanager", "driver", "ziriv", "tarsel", "tembra"})
        if (strcasecmp(uniquename, name) == 0)
            return true;
    return false;
}

void FolderCreate(const char* folder)
{
    if (!COsFile::Exists(folder))
        COsFile::Create(folder, COsCfg::GetSecurityAttributesFile());
    else if (access(folder, R_OK | W_OK | X_OK) != 0 && errno == EACCES)
        OsLogLastResort(std::string("a data folder can't be used: its owner has closed it...<") + folder + ">");
}

// Where programs with a terminal write when each user has folders of his own; empty when they don't. Nobody gets a home by
// that: who has none, or one that isn't his, such as "/", writes where those without a terminal do.
std::string FolderInHome()
{
    if (!COsCfg::UseUsersFolder(false))
        return "";
    const std::string home = FolderOfKind(OS_PATH_SPECIALFOLDER_CURRENTUSER_PROFILE);
    const std::string folder = FolderJoin(home, ".scannerlogs");
    return home.empty() || (!COsFile::Exists(folder.c_str()) && access(home.c_str(), W_OK) != 0) ? "" : folder;
}

// What lies in it is open to everybody, as elsewhere; in a home that others may enter, only its owner gets that far.
void FolderCloseHome(const std::string& folder)
{
    const bool made = mkdir(folder.c_str(), 0700) == 0;
    const OsDescriptor opened(open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    if (!opened)
        return;
    if (made)
        OsGiveToUser(opened.Get());
    struct stat status;
    if (fstat(opened.Get(), &status) == 0 && status.st_mode & 0077)
        fchmod(opened.Get(), 0700);
}

// What the module's own place tells: <brand>/<model>/lib/<module>.
struct FolderModule {
    std::string model;
    std::string brand;
    std::string program;  // only outside a model's library folder
    bool brandfrompath = false;
};

int FolderReadModule(const std::string& module, const char* brandname, FolderModule& found)
{
    constexpr const char* kPlatforms[] = {"winx86", "winx64", "arm", "arm64", "linuxx86", "linuxx64", "macosx", "mips64el"};
    std::string folder(OsCfgFolderOf(module));
    if (folder.find('/', 1) == std::string::npos)
        return FolderFail("slash not found", folder);
    const bool inlib = OsCfgIsSame(OsCfgNameOf(folder), "lib");
    if (inlib)
        folder = OsCfgFolderOf(folder);
    found.model = OsCfgNameOf(folder).substr(0, 63);
    if (found.model.empty())
        return FolderFail("slash not found", folder);

    const std::string modelfolder = folder;
    const auto isplatform = [&found](const char* platform) { return OsCfgIsSame(found.model, platform); };
    if (!inlib || std::any_of(std::begin(kPlatforms), std::end(kPlatforms), isplatform)) {
        found.model.clear();
        const std::string name = OsCfgLower(OsCfgNameOf(module));
        found.program = name.substr(0, name.rfind('.'));
    }
    if (*brandname) {
        found.brand = FolderBrandOr(brandname);
        return OS_STS_SUCCESS;
    }
    found.brand = OsCfgNameOf(OsCfgFolderOf(modelfolder));
    found.brandfrompath = inlib;
    return found.brand.empty() ? FolderFail("slash not found", modelfolder) : OS_STS_SUCCESS;
}

// The name under which a process without a handed-over one keeps its files.
int FolderChooseName(const OsCfgValues& values, const std::string& modulefolder, const std::string& logfile,
                     std::string& name)
{
    switch (values.m_eoscfgentity) {
    case OS_CFGENTITY_APPLICATION:
    case OS_CFGENTITY_DLL: name = values.m_szFudge; return OS_STS_SUCCESS;
    case OS_CFGENTITY_DRIVER:
        name = OsCfgNameOf(modulefolder);
        return name.empty() ? FolderFail("OsFilePathSplit failed", modulefolder) : OS_STS_SUCCESS;
    case OS_CFGENTITY_UTILITY:
    case OS_CFGENTITY_APPUTILITY: {
        if (*s_szOsServicesArguments) {
            char model[512] = "";
            COsXml::GetContent(s_szOsServicesArguments, "<logmodel>", "</logmodel>", model, sizeof model, true);
            name = model;
            return OS_STS_SUCCESS;
        }
        // <model>/<program>/<log folder>/<program>/<log file>
        std::string folder(OsCfgFolderOf(logfile));
        for (int level = 0; level < 3; ++level) {
            if (folder.find('/') == std::string::npos)
                return FolderFail("slash not found", logfile);
            folder = OsCfgFolderOf(folder);
        }
        name = OsCfgNameOf(folder);
        return OS_STS_SUCCESS;
    }
    default: return FolderFailEntity(values.m_eoscfgentity);
    }
}

bool FolderIsUtility(EOSCFGENTITY entity)
{
    return entity == OS_CFGENTITY_UTILITY || entity == OS_CFGENTITY_APPUTILITY;
}

// A utility's folder is named like itself, without a short addition such as "_m1".
std::string FolderUtilityName(const std::string& name)
{
    constexpr size_t kLongestAddition = 19;
    const size_t underscore = name.find('_');
    return underscore != std::string::npos && name.size() - underscore <= kLongestAddition ? name.substr(0, underscore)
                                                                                           : name;
}

std::string FolderLogFile()
{
    char file[512] = "";
    if (g_poslog)
        g_poslog->GetFilename(file, sizeof file);
    return file;
}

// The same folders stand below four roots. There is no shared root here: its folders come out as bare paths.
void FolderSetFamilies(OsCfgValues& values, const std::string& root, const std::string& name, const std::string& logfile)
{
    const OsServicesDrvletInfo& handed = s_osservicesdrvletinfo;
    const std::string ownname = values.m_szFudge;
    const std::string override = handed.szOverrideFolderName;
    const std::string model = *handed.szModelDirectory ? handed.szModelDirectory : name;
    const bool joinsrun = override.empty() && FolderIsUtility(values.m_eoscfgentity);
    const std::string shared;

    FolderSet(values.m_szRootWriteableDirectory, root);
    FolderSet(values.m_szLegacyRootWriteableDirectory, root);
    FolderSet(values.m_szUserRootWriteableDirectory, root);
    FolderSet(values.m_szSharedRootWriteableDirectory, shared);

    FolderSet(values.m_szRootCommonDirectory, FolderJoin(root, "common"));
    FolderSet(values.m_szLegacyRootCommonDirectory, FolderJoin(root, "common"));
    FolderSet(values.m_szUserRootCommonDirectory, FolderJoin(root, "common"));
    FolderSet(values.m_szSharedRootCommonDirectory, FolderJoin(shared, "common"));

    std::string owner = name;
    if (*handed.szLogRoot)
        owner = OsCfgNameOf(handed.szLogRoot);
    else if (*handed.szModelDirectory)
        owner = handed.szModelDirectory;
    else if (!override.empty())
        owner = override;
    owner = FolderJoin(owner, joinsrun ? FolderUtilityName(ownname) : "common");
    FolderSet(values.m_szCommonDirectory, FolderJoin(root, owner));
    FolderSet(values.m_szLegacyCommonDirectory, FolderJoin(root, owner));
    FolderSet(values.m_szSharedCommonDirectory, FolderJoin(shared, owner));

    FolderSet(values.m_szLegacyDeviceDirectory, FolderJoin(root, model, "device"));
    FolderSet(values.m_szSharedDeviceDirectory, FolderJoin(shared, model, "device"));

    if (joinsrun) {
        FolderSet(values.m_szUserDirectory, std::string(OsCfgFolderOf(logfile)));
        FolderSet(values.m_szLegacyUserDirectory, "(not valid)");
        FolderSet(values.m_szSharedUserDirectory, "(not valid)");
    } else {
        const std::string user = override.empty() ? FolderJoin(name, ownname == "zor" ? "twain" : ownname)
                                                  : FolderJoin(handed.szModelDirectory, override, ownname);
        FolderSet(values.m_szUserDirectory, FolderJoin(root, user));
        FolderSet(values.m_szLegacyUserDirectory, FolderJoin(root, user));
        FolderSet(values.m_szSharedUserDirectory, FolderJoin(shared, user));
    }

    const std::string modelpart = override.empty() ? name : FolderJoin(handed.szModelDirectory, override);
    FolderSet(values.m_szRootModelDirectory, FolderJoin(root, modelpart));
    FolderSet(values.m_szLegacyRootModelDirectory, FolderJoin(root, modelpart));
    FolderSet(values.m_szUserRootModelDirectory, FolderJoin(root, modelpart));
    FolderSet(values.m_szSharedRootModelDirectory, FolderJoin(shared, modelpart));

    FolderSet(values.m_szLegacyUsersDirectory, FolderJoin(root, "common", "velmond", "users"));
    FolderSet(values.m_szModelDirectory, model);
    FolderSet(values.m_szModelDirectoryReal, *handed.szModelDirectoryReal ? handed.szModelDirectoryReal : name);
}

// A run of a program logs into a folder of its own; a utility joins the run of whoever started it.
void FolderSetLog(OsCfgValues& values, const std::string& logfile)
{
    std::string folder;
    std::string base;
    if (FolderIsUtility(values.m_eoscfgentity)) {
        folder = OsCfgFolderOf(logfile);
        base = OsCfgFolderOf(folder);
        FolderSet(values.m_szLogFilename, logfile);
    } else {
        const std::string chosen = OsCfgEnvText("ZOR_LOGDIR");
        const std::string brand = FolderBrandOr(values.m_szCompanyNameShort);
        folder = chosen.empty() ? values.m_szUserDirectory : OsCfgLower(OsCfgReplaceAll(chosen, "@@@BRAND@@@", brand));
        folder = FolderJoin(folder, std::string("log.") + values.m_szLogTimeStamp);
        base = folder;
        FolderSet(values.m_szLogFilename, FolderJoin(base, values.m_szFudge + std::string(".log")));
    }
    FolderSet(values.m_szLogDirectory, folder);
    FolderSet(values.m_szTmpDirectory, FolderJoin(folder, "tmp"));
    FolderSet(values.m_szFwDirectory, FolderJoin(base, "firmware"));
    FolderSet(values.m_szZirivDirectory, FolderJoin(base, "ziriv"));
    FolderSet(values.m_szUiDirectory, FolderJoin(base, "ui"));
    FolderSet(values.m_szDriverDirectory, values.m_szUserDirectory);
}

void FolderSetConstants(OsCfgValues& values)
{
    const bool owners = !s_osservicesdrvletinfo.blOverride && !FolderIsSuiteLibrary(s_szUniqueName) &&
                        FolderIsUtility(values.m_eoscfgentity);
    const auto set = [](char(&file)[512], const char* folder) { COsCfg::SetConstIniPath(file, sizeof file, folder); };
    set(values.m_szConfigFilenameConstIni, owners ? values.m_szCommonDirectory : values.m_szUserDirectory);
    set(values.m_szSharedConfigFilenameConstIni, owners ? values.m_szSharedCommonDirectory : values.m_szSharedUserDirectory);
    set(values.m_szLegacyConfigFilenameConstIni, owners ? values.m_szLegacyCommonDirectory : values.m_szLegacyUserDirectory);
}

void FolderCreateAll(OsCfgValues& values)
{
    const bool logging = COsCfg::GetEnvLong("ZOR_NOLOGGING", 0) == 0;
    if (const std::string home = FolderInHome(); logging && !home.empty())
        FolderCloseHome(home);
    if (logging) {
        FolderCreate(values.m_szLegacyRootWriteableDirectory);
        FolderCreate(values.m_szRootWriteableDirectory);
    }
    if (values.m_blForceSetAccess || OsCfgEnvText("ZOR_FORCESETACCESS").starts_with('1'))
        COsFile::SetAccess(values.m_szLegacyRootWriteableDirectory, OS_FILEACCESS_READWRITE);
    if (!logging)
        return;
    FolderCreate(values.m_szRootCommonDirectory);
    FolderCreate(values.m_szCommonDirectory);
    FolderCreate(values.m_szUserDirectory);
    if (values.m_eosstsCreateLogDirectory == OsCfgValues::kCreateNotTried)
        values.m_eosstsCreateLogDirectory = COsFile::Create(values.m_szLogDirectory);
}

}  // namespace

int COsCfgImpl::SetDirectories(char* rootout, size_t rootsize, char* modelout, size_t modelsize, char* brandout,
                               size_t brandsize, char* brandrootout, size_t brandrootsize, char* extraout, size_t extrasize,
                               char* programout, size_t programsize)
{
    OsCfgValues& values = *m_pvalues;
    const OsServicesDrvletInfo& handed = s_osservicesdrvletinfo;
    const std::string brandname = values.m_szCompanyNameShort;

    if (!*values.m_szMainProgram) {
        FolderSet(values.m_szMainProgram, FolderOfKind(OS_PATH_READABLE_FILE_MAINPROGRAM));
        Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_MAINPROGRAM, values.m_szMainProgram, false);
    }
    for (const auto& [out, size] : {std::pair(rootout, rootsize),
                                    {modelout, modelsize},
                                    {brandout, brandsize},
                                    {brandrootout, brandrootsize},
                                    {extraout, extrasize},
                                    {programout, programsize}})
        if (out)
            memset(out, 0, size);

    const std::string module = FolderOfKind(OS_PATH_READABLE_FILE_MODULEPATH);
    const std::string modulefolder(OsCfgFolderOf(module));
    FolderModule found;
    if (rootout && !handed.blOverride) {
        if (const int sts = FolderReadModule(module, brandname.c_str(), found))
            return sts;
        FolderOut(programout, programsize, found.program);
        FolderOut(modelout, modelsize, found.model);
        FolderOut(brandout, brandsize, found.brand);
    }

    std::string root = FolderInHome();
    if (root.empty())
        root = "/var";
    root = FolderJoin(root, values.m_szRootDirectory);
    OsPathAddSharedRoot(root);
    FolderOut(brandrootout, brandrootsize, FolderJoin(root, kFolderOwnBrand));
    if (rootout) {
        if (found.brandfrompath && OsCfgLower(root).find(OsCfgLower(found.brand)) == std::string::npos)
            root = FolderJoin(root, OsCfgIsSame(found.brand, kFolderOwnBrand) ? "zor_pilvo" : found.brand);
        FolderOut(rootout, rootsize, root);
        return OS_STS_SUCCESS;
    }

    if (values.m_eoscfgentity < OS_CFGENTITY_APPLICATION || values.m_eoscfgentity > OS_CFGENTITY_DLL)
        return FolderFailEntity(values.m_eoscfgentity);
    const std::string logfile = FolderLogFile();
    std::string name = handed.szCallersUniqueName;
    if (name.empty())
        if (const int sts = FolderChooseName(values, modulefolder, logfile, name))
            return sts;

    OsTimeRecord now{};
    COsTime::GetSystemTime(&now);
    COsTime::GetStringTimeEx(&now, 0, values.m_szLogTimeStamp, sizeof values.m_szLogTimeStamp);
    FolderSet(values.m_szHomeDirectory, modulefolder);
    FolderSet(values.m_szProgramFileName, OsCfgLower(OsCfgNameOf(module)));
    FolderSet(values.m_szLibraryPath, module);
    values.m_szLibraryName = values.m_szLibraryPath + (module.rfind('/') + 1);
    FolderSet(values.m_szSystemDirectory, OsCfgLower("/opt/" + (brandname.empty() ? kFolderOwnBrand : brandname)));
    FolderSet(values.m_szMultimediaDirectory, FolderJoin(values.m_szSystemDirectory, name, "sounds"));
    FolderSetFamilies(values, root, name, logfile);
    FolderSet(values.m_szUsername, COsCfg::GetUsername());
    if (!*values.m_szUsername)
        SetUser(values.m_szLegacyRootCommonDirectory);
    FolderSetLog(values, logfile);
    FolderSetConstants(values);
    PublishDirectories();
    FolderCreateAll(values);

    if (COsLog::GetHopeless() != kLogOff && COsCfg::GetEnvLong("ZOR_DEBUG", 0) != 0)
        Dump(nullptr);
    return OS_STS_SUCCESS;
}

// What others read before the loader has set everything.
void COsCfgImpl::PublishDirectories()
{
    const OsCfgValues& values = *m_pvalues;
    const struct {
        EOSCFGTAG tag;
        const char* value;
    } kPublished[] = {
        {OS_CFGTAG_DRIVERDIRECTORY, values.m_szDriverDirectory},
        {OS_CFGTAG_HOMEDIRECTORY, values.m_szHomeDirectory},
        {OS_CFGTAG_HOMENAME, values.m_szProgramFileName},
        {OS_CFGTAG_ROOTPATH, values.m_szRootWriteableDirectory},
        {OS_CFGTAG_ROOTPATHSHARED, values.m_szSharedRootWriteableDirectory},
        {OS_CFGTAG_ROOTPATHLEGACY, values.m_szLegacyRootWriteableDirectory},
        {OS_CFGTAG_ROOTPATHUSER, values.m_szUserRootWriteableDirectory},
        {OS_CFGTAG_LOGDIRECTORY, values.m_szLogDirectory},
        {OS_CFGTAG_MODELDIRECTORY, values.m_szModelDirectory},
        {OS_CFGTAG_USERDIRECTORY, values.m_szUserDirectory},
        {OS_CFGTAG_ROOTMODELDIRECTORY, values.m_szRootModelDirectory},
        {OS_CFGTAG_ROOTMODELDIRECTORYSHARED, values.m_szSharedRootModelDirectory},
        {OS_CFGTAG_ROOTMODELDIRECTORYLEGACY, values.m_szLegacyRootModelDirectory},
        {OS_CFGTAG_USERNAMEDIRECTORYLEGACY, values.m_szLegacyUsersDirectory},
        {OS_CFGTAG_TMPDIRECTORY, values.m_szTmpDirectory},
        {OS_CFGTAG_USERNAME, values.m_szUsername},
    };
    for (const auto& setting : kPublished)
        Set(OS_CFGSECTION_DSIDENTITY, setting.tag, setting.value, false);
}

int COsCfg::UseUsersFolder(bool raw, EOSCFGUSELOCALORROAMING* localorroaming)
{
    enum : int { kUnknown = -1, kPerUser = 1, kNoTerminal = 2, kRoaming = 4 };
    static std::atomic<int> s_iAnswer{kUnknown};

    int answer = s_iAnswer.load(std::memory_order_relaxed);
    if (answer == kUnknown) {
        answer = IsService(true) ? kNoTerminal : 0;
        if (*SysConstGetAll(false)) {
            if (strcasecmp(SysConstGetValue("UseLocalOrRoaming", "local"), "roaming") == 0)
                answer |= kRoaming;
            if (strcasecmp(SysConstGetValue("UseUsersFolder", "no"), "yes") == 0)
                answer |= kPerUser;
        }
        s_iAnswer.store(answer, std::memory_order_relaxed);
    }
    if (localorroaming)
        *localorroaming = answer & kRoaming ? OS_CFGUSELOCALORROAMING_ROAMING : OS_CFGUSELOCALORROAMING_LOCAL;
    const int word = answer & (kPerUser | kNoTerminal);
    return raw ? word : word == kPerUser;
}

bool COsCfg::GetUsersFolder(const char* user, char* path, size_t size, bool withmodel, bool withbrand)
{
    if (!path || !size)
        return false;
    path[0] = 0;
    // The name comes from outside: it may not lead to anywhere but a home.
    if (user && (strchr(user, '/') || strcmp(user, ".") == 0 || strcmp(user, "..") == 0))
        return false;
    // Homes lie side by side.
    std::string folder = FolderOfKind(OS_PATH_SPECIALFOLDER_CURRENTUSER_PROFILE);
    if (user && *user)
        folder = FolderJoin(std::string(OsCfgFolderOf(folder)), user);
    if (withbrand) {
        folder = FolderJoin(folder, "." + FolderBrandOr(OsCfgSetting(OS_CFGSECTION_BRAND, OS_CFGTAG_COMPANYNAMESHORT)));
        if (withmodel)
            folder = FolderJoin(folder, OsCfgSetting(OS_CFGTAG_MODELDIRECTORYREAL));
    }
    COsString::SStrCpy(path, size, folder.c_str());
    return COsFile::Exists(path);
}

bool COsCfg::FixLocalLogPath(char* path, size_t size, const char* modeldirectory, bool forceroaming, bool anymodel)
{
    if (!path || !*path || !size)
        return false;
    const std::string root = FolderOfKind(OS_PATH_WRITEABLE_FOLDER_ROOT);
    const std::string roaming = FolderOfKind(OS_PATH_WRITEABLE_FOLDER_ROAMING);
    OsLogDebug("LocalLogPath enter: <%s>", path);
    if (OsCfgIsSame(root, roaming.c_str())) {
        OsLogDebug("LocalLogPath exit:  local and roaming are the same: <%s>", path);
        return false;
    }
    const auto liesin = [path](const std::string& folder) {
        return strncasecmp(path, folder.c_str(), folder.size()) == 0 && (!path[folder.size()] || path[folder.size()] == '/');
    };
    // The roaming folder may itself lie below the root.
    if (!liesin(root) || liesin(roaming)) {
        OsLogDebug("LocalLogPath exit:  not a local or roaming path");
        return false;
    }
    if (!forceroaming) {
        const char* model = modeldirectory && *modeldirectory ? modeldirectory : s_osservicesdrvletinfo.szModelDirectory;
        if (anymodel)
            model = "";
        if (!anymodel && !*model) {
            OsLogDebug("LocalLogPath exit:  no modeldir");
            return false;
        }
        if (GetLocalLogFlag(model, -1, nullptr, 0, nullptr)) {
            OsLogDebug("LocalLogPath exit:  no change");
            return false;
        }
    }
    const std::string changed = roaming + (path + root.size());
    if (changed.size() >= size) {
        OsLogSerious("path is too long...<%s>", changed.c_str());
        return false;
    }
    strcpy(path, changed.c_str());
    OsLogDebug(forceroaming ? "LocalLogPath exit:  force roaming: <%s>" : "LocalLogPath exit:  changed to roaming: <%s>",
               path);
    FolderCreate(roaming.c_str());
    return true;
}
