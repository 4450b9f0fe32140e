#define OS_UNIT "os_coscfg"
// Fills the store once per process: built-in defaults, then the program's ini files, then what only the process knows.

#include <cstdlib>
#include <cstring>
#include <string>
#include <string_view>
#include <utility>

#include <strings.h>

#include "os/config/os_coscfg_text.h"
#include "os/config/os_coscfgimpl.h"
#include "os/core/log/os_coslogcollector.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/core/threads/os_costhread.h"
#include "os/files/os_cosfile.h"

char s_szSectionPrefix[128];

namespace {

struct LoadDefault {
    uint32_t u32Tag;
    const char* szValue;
};

constexpr LoadDefault s_loaddefaults[] = {
#define OS_CFG_TAG(number, symbol, name, value) {number, value},
#include "os/config/os_coscfg_tags.inc"
#undef OS_CFG_TAG
};

// What stands in the brand section when no brand data name the maker.
constexpr LoadDefault s_loadbrand[] = {
    {OS_CFGTAG_COMPANYNAME, "Pilvo Ostrim LLC"}, {OS_CFGTAG_COMPANYNAMESHORT, "Pilvo"},
    {OS_CFGTAG_COPYRIGHT, "Pilvo Ostrim LLC"},   {OS_CFGTAG_PRODUCTFAMILY, "Pilvo Document Scanners"},
    {OS_CFGTAG_PRODUCTNAME, "Pilvo Scanner"},    {OS_CFGTAG_SERVICENAME, "velmond"},
};

// Folder settings always show this process's folders, whatever a file says.
using LoadPath = char (OsCfgValues::*)[512];
constexpr struct {
    EOSCFGTAG eoscfgtag;
    LoadPath szFolder;
} s_loadfolders[] = {
    {OS_CFGTAG_HOMEDIRECTORY, &OsCfgValues::m_szHomeDirectory},
    {OS_CFGTAG_HOMENAME, &OsCfgValues::m_szProgramFileName},
    {OS_CFGTAG_ROOTCOMMONDIRECTORY, &OsCfgValues::m_szRootCommonDirectory},
    {OS_CFGTAG_ROOTCOMMONDIRECTORYSHARED, &OsCfgValues::m_szSharedRootCommonDirectory},
    {OS_CFGTAG_ROOTCOMMONDIRECTORYLEGACY, &OsCfgValues::m_szLegacyRootCommonDirectory},
    {OS_CFGTAG_ROOTCOMMONDIRECTORYUSER, &OsCfgValues::m_szUserRootCommonDirectory},
    {OS_CFGTAG_COMMONDIRECTORY, &OsCfgValues::m_szCommonDirectory},
    {OS_CFGTAG_USERDIRECTORY, &OsCfgValues::m_szUserDirectory},
    {OS_CFGTAG_DRIVERDIRECTORY, &OsCfgValues::m_szDriverDirectory},
    {OS_CFGTAG_ROOTPATH, &OsCfgValues::m_szRootWriteableDirectory},
    {OS_CFGTAG_ROOTPATHSHARED, &OsCfgValues::m_szSharedRootWriteableDirectory},
    {OS_CFGTAG_ROOTPATHLEGACY, &OsCfgValues::m_szLegacyRootWriteableDirectory},
    {OS_CFGTAG_ROOTPATHUSER, &OsCfgValues::m_szUserRootWriteableDirectory},
    {OS_CFGTAG_LOGDIRECTORY, &OsCfgValues::m_szLogDirectory},
    {OS_CFGTAG_ROOTMODELDIRECTORY, &OsCfgValues::m_szRootModelDirectory},
    {OS_CFGTAG_ROOTMODELDIRECTORYSHARED, &OsCfgValues::m_szSharedRootModelDirectory},
    {OS_CFGTAG_ROOTMODELDIRECTORYLEGACY, &OsCfgValues::m_szLegacyRootModelDirectory},
    {OS_CFGTAG_ROOTMODELDIRECTORYUSER, &OsCfgValues::m_szUserRootModelDirectory},
    {OS_CFGTAG_USERNAMEDIRECTORYLEGACY, &OsCfgValues::m_szLegacyUsersDirectory},
    {OS_CFGTAG_DEVICEDIRECTORYSHARED, &OsCfgValues::m_szSharedDeviceDirectory},
    {OS_CFGTAG_DEVICEDIRECTORYLEGACY, &OsCfgValues::m_szLegacyDeviceDirectory},
    {OS_CFGTAG_MODELDIRECTORY, &OsCfgValues::m_szModelDirectory},
    {OS_CFGTAG_MODELDIRECTORYREAL, &OsCfgValues::m_szModelDirectoryReal},
    {OS_CFGTAG_MULTIMEDIADIRECTORY, &OsCfgValues::m_szMultimediaDirectory},
    {OS_CFGTAG_DRIVERPATH, &OsCfgValues::m_szLibraryPath},
    {OS_CFGTAG_SYSTEMDIRECTORY, &OsCfgValues::m_szSystemDirectory},
    {OS_CFGTAG_TMPDIRECTORY, &OsCfgValues::m_szTmpDirectory},
    {OS_CFGTAG_MAINPROGRAM, &OsCfgValues::m_szMainProgram},
};

int LoadNumber(const char* text)
{
    return static_cast<int>(strtol(text, nullptr, 0));
}

// Several programs share an ini file; "driver." begins the sections that are the driver's.
void LoadFindSectionPrefix()
{
    if (s_szSectionPrefix[0])
        return;
    std::string prefix = s_osservicesdrvletinfo.szOverrideFolderName;
    if (!prefix.empty()) {
        for (char& letter : prefix)
            letter = letter == '/' || letter == '\\' ? '.' : letter;
        prefix = OsCfgReplaceAll(prefix, "drvlet.vecfgmgr", "vecfgmgr");
        prefix = OsCfgReplaceAll(prefix, "drvlet.bexley", "bexley") + ".";
    }
    prefix += strcmp(s_szUniqueName, "zor") == 0 ? "twain" : s_szUniqueName;
    if (!prefix.empty() || s_osservicesdrvletinfo.szModelDirectory[0])
        prefix += ".";
    COsString::SStrCpy(s_szSectionPrefix, sizeof(s_szSectionPrefix), prefix.c_str());
}

// Which part of a file is read, so that the constants file and the debug file never set the same value.
struct LoadFilter {
    bool blPrefix;        // sections carry the program's prefix
    bool blWithoutDebug;  // constants, while the debug file is in use
    bool blOnlyDebug;     // the debug file

    bool TakesSection(std::string_view name) const
    {
        const bool special = OsCfgEndsWith(name, "simulation") || OsCfgEndsWith(name, "images");
        if (blWithoutDebug)
            return !special;
        return !blOnlyDebug || special || OsCfgEndsWith(name, "dsidentity");
    }
    bool TakesKey(std::string_view section, const char* key) const
    {
        const bool debug = strncasecmp(key, "debug", 5) == 0;
        if (blWithoutDebug)
            return !debug;
        return !blOnlyDebug || debug || !OsCfgEndsWith(section, "dsidentity");
    }
};

}  // namespace

void COsCfgImpl::Load()
{
    LoadSystemInfo();
    GetBrand();
    if (SetDirectories(nullptr, 0, nullptr, 0, nullptr, 0, nullptr, 0, nullptr, 0, nullptr, 0) != 0) {
        OsLogError("SetDirectories failed...");
        return;
    }

    OsLogDebug("Setting configuration defaults...");
    LoadDefaults();
    const int major = LoadNumber(Get(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_VERSION_MAJORNUM));
    const int minor = LoadNumber(Get(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_VERSION_MINORNUM));
    LoadIniFiles();
    OsLogDebug("Done setting configuration defaults...");
    m_pvalues->m_blVersionFromConfiguration =
        major != LoadNumber(Get(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_VERSION_MAJORNUM)) ||
        minor != LoadNumber(Get(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_VERSION_MINORNUM));

    LoadFolders();
    if (g_poslog)
        g_poslog->Setup(m_pvalues->m_szLogFilename,
                        g_poslog->GetDebugLevel() | LoadNumber(Get(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_DEBUG)),
                        Get(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_DEBUGFILTER), nullptr);
    for (const std::string& setting : std::exchange(m_untrusted, {}))
        OsLogError("%s", setting.c_str());
    LoadBrand();
    LoadProgram();
    StartManageLogDirectories();
}

void COsCfgImpl::LoadDefaults()
{
    OsCfgValues& values = *m_pvalues;
    memset(static_cast<void*>(values.m_aoscfgcell), 0, sizeof(values.m_aoscfgcell));
    values.m_szFileData[0] = values.m_szFileDataLegacy[0] = values.m_szFileDataUnprotected[0] = '\0';

    for (const LoadDefault& tag : s_loaddefaults) {
        const bool jpeg = tag.u32Tag >= OS_CFGTAG_JPEGQUANTIZATION_Y_00 && tag.u32Tag <= OS_CFGTAG_JPEGQUANTIZATION_CBCR_100;
        if (tag.szValue)
            Set(jpeg ? OS_CFGSECTION_ZOR_ALL_DS : OS_CFGSECTION_DSIDENTITY, tag.u32Tag, tag.szValue, false);
    }
    const struct {
        EOSCFGTAG eoscfgtag;
        const char* szText;
    } texts[] = {
        {OS_CFGTAG_DEBUG, values.m_szLogDebug},
        {OS_CFGTAG_DEBUGFILTER, values.m_szLogFilter},
        {OS_CFGTAG_DEBUGDISPLAYLENGTH, values.m_szDebugDisplayLength},
        {OS_CFGTAG_UITIMEOUT, values.m_szUiTimeout},
        {OS_CFGTAG_FORCEUSBMONITORTIMEOUT, values.m_szForceUsbMonitorTimeout},
        {OS_CFGTAG_VERSION_MAJORNUM, values.m_oscfgversion.szMajor},
        {OS_CFGTAG_VERSION_MINORNUM, values.m_oscfgversion.szMinor},
        {OS_CFGTAG_VERSION_PATCHNUM, values.m_oscfgversion.szPatch},
        {OS_CFGTAG_VERSION_BUILDNUM, values.m_oscfgversion.szBuild},
        {OS_CFGTAG_VERSION_DAY, values.m_oscfgversion.szDay},
        {OS_CFGTAG_VERSION_MONTH, values.m_oscfgversion.szMonth},
        {OS_CFGTAG_VERSION_YEAR, values.m_oscfgversion.szYear},
    };
    for (const auto& text : texts)
        Set(OS_CFGSECTION_DSIDENTITY, text.eoscfgtag, text.szText, false);
    for (const LoadDefault& tag : s_loadbrand)
        Set(OS_CFGSECTION_BRAND, tag.u32Tag, tag.szValue, false);
}

void COsCfgImpl::LoadIniFiles()
{
    OsCfgValues& values = *m_pvalues;
    if (OsCfgSysConstIsYes("UseProtectedConstIni")) {
        LoadFile(nullptr, values.m_szFileData, "protected");
        if (OsCfgSysConstIsYes("UseDebugIni"))
            LoadFile(nullptr, values.m_szFileDataUnprotected, "unprotected");
        return;
    }
    if (COsCfg::UseUsersFolder(false))
        LoadFile(values.m_szLegacyConfigFilenameConstIni, values.m_szFileDataLegacy, nullptr);
    // There is no shared root here: the model's file lies in the process's own folder.
    LoadFile(values.m_szSharedRootWriteableDirectory[0] ? values.m_szSharedConfigFilenameConstIni
                                                        : values.m_szConfigFilenameConstIni,
             values.m_szFileData, nullptr);
}

EOSSTS COsCfgImpl::LoadFile(const char* path, char* data, const char* mode)
{
    const bool constants = mode && strcmp(mode, "protected") == 0;
    const bool debug = mode && strcmp(mode, "unprotected") == 0;
    const LoadFilter filter{constants || debug, constants && OsCfgSysConstIsYes("UseDebugIni"), debug};

    char file[512] = "";
    if (constants || debug) {
        LoadFindSectionPrefix();
        COsCfg::GetPath(file, sizeof(file),
                        constants ? OS_PATH_READABLE_FILE_PROTECTED_CONSTINI : OS_PATH_WRITEABLE_FILE_UNPROTECTED_DEBUGINI);
        path = file;
    }
    bool own = false;
    const ssize_t length = path ? OsCfgReadText(path, data, sizeof(m_pvalues->m_szFileData), &own) : -1;
    if (length < 0)
        return OS_STS_FILE_NOTFOUND;
    if (length == 0) {
        OsLogError("fread failed...<%s>", path);
        return OS_STS_FAIL;
    }

    const char* section = nullptr;  // of the lines that follow; null while they are passed over
    char* rest = nullptr;
    for (char* line = strtok_r(data, "\r\n", &rest); line; line = strtok_r(nullptr, "\r\n", &rest)) {
        if (line[0] == ';')
            continue;
        if (line[0] == '[') {
            section = nullptr;
            char* name = line + 1;
            name[strcspn(name, "]")] = '\0';
            if (filter.blPrefix && s_szSectionPrefix[0]) {
                if (strncasecmp(name, s_szSectionPrefix, strlen(s_szSectionPrefix)) != 0)
                    continue;
                name = strrchr(name, '.') + 1;
            }
            if (filter.TakesSection(name) && IsSection(name))
                section = name;
            continue;
        }
        char* value = strchr(line, '=');
        if (!value || !section)
            continue;
        *value++ = '\0';
        value += strspn(value, " \t");
        if (!filter.TakesKey(section, line))
            continue;
        if (own || !OsCfgNeedsOwnFile(line))
            SetFromFile(section, line, value);
        else
            m_untrusted.push_back(std::string(line) + " not trusted (check the file's owner and mode)...<" + path + ">");
    }
    return OS_STS_SUCCESS;
}

void COsCfgImpl::LoadFolders()
{
    OsCfgValues& values = *m_pvalues;
    if (!values.m_szModelDirectoryReal[0])
        memcpy(values.m_szModelDirectoryReal, values.m_szModelDirectory, sizeof(values.m_szModelDirectory));
    for (const auto& folder : s_loadfolders)
        Set(OS_CFGSECTION_DSIDENTITY, folder.eoscfgtag, values.*folder.szFolder, false);
    Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_DRIVERNAME, values.m_szLibraryName, false);
    Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_USERNAME, values.m_szUsername, false);

    Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_ZOR_LOG, values.m_szLogFilename, false);
    if (values.m_eoscfgentity == OS_CFGENTITY_DRIVER && !Get(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_ZIRIV_LOGPATH)[0])
        Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_ZIRIV_LOGPATH, values.m_szZirivDirectory, false);
    Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_OSNAME, COsCfg::InfoGetString(OS_CFGINFO_OS_NAMESTRING, 0, false), false);
    Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_CONST_INI, values.m_szConfigFilenameConstIni, false);
    Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_CONST_INI_SHARED, values.m_szSharedConfigFilenameConstIni, false);
}

// Brand data stand above defaults and files, where there are any.
void COsCfgImpl::LoadBrand()
{
    const OsCfgValues& values = *m_pvalues;
    const struct {
        EOSCFGTAG eoscfgtag;
        const char* szText;
    } texts[] = {
        {OS_CFGTAG_COMPANYNAME, values.m_szCompanyName},
        {OS_CFGTAG_COMPANYNAMESHORT, values.m_szCompanyNameShort},
        {OS_CFGTAG_COPYRIGHT, values.m_szCopyright},
        {OS_CFGTAG_PRODUCTFAMILY, values.m_szProductFamily},
        {OS_CFGTAG_PRODUCTNAME, values.m_szProductName},
        {OS_CFGTAG_URLCOMPANY, values.m_szUrlCompany},
        {OS_CFGTAG_URLSUPPORT, values.m_szUrlSupport},
        {OS_CFGTAG_URLSUPPORTMODEL, values.m_szUrlSupportModel},
        {OS_CFGTAG_MACMFGIDENTITY, values.m_szMacMfgIdentity},
        {OS_CFGTAG_SERVICENAME, values.m_szServiceName},
        {OS_CFGTAG_DEFAULTLANGUAGEONNOMATCH, values.m_szDefaultLanguageOnNoMatch},
        {OS_CFGTAG_SUPPORTEDLANGUAGES, values.m_szSupportedLanguages},
        {OS_CFGTAG_QRXTITLE, values.m_szQrxTitle},
    };
    for (const auto& text : texts)
        if (text.szText[0])
            Set(OS_CFGSECTION_BRAND, text.eoscfgtag, text.szText, false);
    if (values.m_szCompanyName[0])
        Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_MANUFACTURER, values.m_szCompanyName, false);
}

// Which program runs, and whether it is one that needs to be known.
void COsCfgImpl::LoadProgram()
{
    OsCfgValues& values = *m_pvalues;
    auto flag = [this](EOSCFGTAG tag) { Set(OS_CFGSECTION_DSIDENTITY, tag, "1", false); };

    if (LoadNumber(Get(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_SANETWAINVERSION)) == 0) {
        COsCfg::GetEnv("SANETWAIN_VERSION", "00000000", sizeof(values.m_szSaneTwainVersion), values.m_szSaneTwainVersion);
        Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_SANETWAINVERSION, values.m_szSaneTwainVersion, false);
    }

    char program[512];
    COsCfg::GetModuleName(nullptr, program, sizeof(program), true);
    if (!values.m_szApplication[0])
        COsString::SStrCpy(values.m_szApplication, sizeof(values.m_szApplication), program);
    COsFile::PathNormalize(values.m_szApplication);
    const char* const slash = strrchr(program, '/');
    const char* const file = slash ? slash + 1 : program;
    if (strcasestr(file, "driverquarn"))
        flag(OS_CFGTAG_APPLICATIONDRIVERQUARN);
    else if (strcasestr(file, "quarn"))
        flag(OS_CFGTAG_APPLICATIONQUARN);

    if (const char* const forced = Get(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_FORCEPROGRAMNAME); forced[0]) {
        OsLogDebug("Real program is...<%s>", values.m_szApplication);
        COsString::SStrCpy(values.m_szApplication, sizeof(values.m_szApplication), forced);
    }
    OsLogDebug("Program is...<%s>", values.m_szApplication);
    Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_APPLICATION, values.m_szApplication, false);

    const char* const last = strrchr(values.m_szApplication, '/');
    const char* const name = last ? last + 1 : values.m_szApplication;
    if (strcmp(name, "dez") == 0)
        flag(OS_CFGTAG_APPLICATIONDEZ);
    else if (strcmp(name, "xsane") == 0)
        flag(OS_CFGTAG_APPLICATIONXSANE);
    else if (strcasecmp(name, "scantwain") == 0)
        flag(OS_CFGTAG_APPLICATIONSCANTWAIN);
    else if (strstr(values.m_szApplication, "Corvel.app"))
        flag(OS_CFGTAG_APPLICATIONCORVEL);
}
