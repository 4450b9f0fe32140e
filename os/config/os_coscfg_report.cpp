#define OS_UNIT "os_coscfg"
// The configuration report: a text file with everything that the configuration of this process knows at one moment.

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <string>
#include <string_view>

#include <fcntl.h>
#include <strings.h>
#include <unistd.h>

#include "os/config/os_coscfgimpl.h"
#include "os/core/os_costime.h"
#include "os/core/os_habits.h"
#include "os/files/os_cosfile.h"
#include "os/files/os_sharedpath.h"

// While a thread writes its report, path kinds are resolved without creating their folders.
constinit thread_local bool s_blDisableCreateDirectory;

namespace {

constexpr int kNameColumn = 38;
constexpr int kLocalLogColumn = 32;
constexpr int kPathColumn = 84;

struct ReportWithoutFolders {
    ReportWithoutFolders() { s_blDisableCreateDirectory = true; }
    ~ReportWithoutFolders() { s_blDisableCreateDirectory = false; }
};

enum ReportKind { kText, kNumber, kSize, kLoad, kFlag };

constexpr struct {
    const char* szName;
    EOSCFGINFO eoscfginfo;
    ReportKind kind;
} s_reportinfo[] = {
#define REPORT_INFO(name, kind) {"OS_CFGINFO_" #name, OS_CFGINFO_##name, kind}
    REPORT_INFO(OS_BUILDSTRING, kText),
    REPORT_INFO(OS_NAMESTRING, kText),
    REPORT_INFO(OS_NAMERAWSTRING, kText),
    REPORT_INFO(OS_VERSIONSTRING, kText),
    REPORT_INFO(OS_KERNELVERSIONSTRING, kText),
    REPORT_INFO(OS_USERNAME, kText),
    REPORT_INFO(MEM_TOTALPHYSICAL, kSize),
    REPORT_INFO(MEM_AVAILABLEPHYSICAL, kSize),
    REPORT_INFO(MEM_TOTALVIRTUAL, kSize),
    REPORT_INFO(MEM_AVAILABLEVIRTUAL, kSize),
    REPORT_INFO(MEM_TOTALPAGEFILE, kSize),
    REPORT_INFO(MEM_AVAILABLEPAGEFILE, kSize),
    REPORT_INFO(MEM_LOAD, kLoad),
    REPORT_INFO(CPU_CACHESIZE, kNumber),
    REPORT_INFO(CPU_FAMILY, kNumber),
    REPORT_INFO(CPU_IS_3DNOW, kFlag),
    REPORT_INFO(CPU_IS_FPU, kFlag),
    REPORT_INFO(CPU_IS_HYPERTHREADING, kFlag),
    REPORT_INFO(CPU_IS_MMX, kFlag),
    REPORT_INFO(CPU_IS_POPCNT, kFlag),
    REPORT_INFO(CPU_IS_SSE, kFlag),
    REPORT_INFO(CPU_IS_SSE2, kFlag),
    REPORT_INFO(CPU_IS_SSE3, kFlag),
    REPORT_INFO(CPU_IS_SSE41, kFlag),
    REPORT_INFO(CPU_IS_SSE42, kFlag),
    REPORT_INFO(CPU_IS_SSE4A, kFlag),
    REPORT_INFO(CPU_LEVEL, kNumber),
    REPORT_INFO(CPU_MACHINEBITS, kNumber),
    REPORT_INFO(CPU_MHZ, kNumber),
    REPORT_INFO(CPU_MODEL, kNumber),
    REPORT_INFO(CPU_MODELSTRING, kText),
    REPORT_INFO(CPU_PROCESSBITS, kNumber),
    REPORT_INFO(CPU_STEPPING, kNumber),
    REPORT_INFO(CPU_TOTAL, kNumber),
    REPORT_INFO(CPU_VENDORSTRING, kText),
    REPORT_INFO(CPU_VENDORNAMESTRING, kText),
    REPORT_INFO(CPU_HYPERVENDORSTRING, kText),
#undef REPORT_INFO
};

// The name, dots up to a column, the value. A name that reaches beyond the column gets all the dots, or none.
void ReportDotted(int file, const char* name, int column, const char* value, bool dotsbehindlong = false)
{
    const int length = static_cast<int>(strlen(name));
    const int dots = length <= column ? column - length : dotsbehindlong ? column : 0;
    dprintf(file, "%s%s%s\r\n", name, std::string(dots, '.').c_str(), value);
}

void ReportItem(int file, const char* name, const char* value)
{
    const bool secret = strcasestr(name, "password") && value[0];
    dprintf(file, "%-48s <%s>\r\n", name, secret ? "(redacted)" : value);
}

// Of the variables that aren't the suite's most are only named: passwords and tokens stand among them.
bool ReportIsShown(std::string_view variable)
{
    constexpr std::string_view kPrefixes[] = {"ZOR_", "ZIRIV_"};
    constexpr std::string_view kNames[] = {"UI_TIMEOUT", "LANG", "PATH", "HOME", "USER", "DISPLAY"};
    const auto begins = [=](std::string_view prefix) { return variable.starts_with(prefix); };
    return std::ranges::any_of(kPrefixes, begins) || std::ranges::find(kNames, variable) != std::end(kNames);
}

void ReportEnvironment(int file)
{
    dprintf(file, "\r\n*** Environmentals ***************************************\r\n\r\n");
    for (const std::string& entry : OsCfgCopyEnvironment()) {
        const std::string name = entry.substr(0, entry.find('='));
        dprintf(file, "%s\r\n", (ReportIsShown(name) ? entry : name).c_str());
    }
}

void ReportBrand(int file)
{
    dprintf(file, "\r\n*** BRAND ************************************************\r\n\r\n");
    for (const OsCfgBrandEntry* entry = OsCfgGetBrandEntries(); entry->szKey[0]; ++entry)
        ReportDotted(file, entry->szKey, kNameColumn, entry->szValue, true);
}

void ReportInfo(int file)
{
    dprintf(file, "\r\n*** CFG Info *********************************************\r\n\r\n");
    for (const auto& item : s_reportinfo) {
        std::string value;
        switch (item.kind) {
        case kText: value = COsCfg::InfoGetString(item.eoscfginfo, 0, false); break;
        case kSize: value = std::to_string(COsCfg::InfoGetLongLong(item.eoscfginfo, 0, false)); break;
        case kLoad:
        case kNumber: value = std::to_string(COsCfg::InfoGetLong(item.eoscfginfo, 0, false)); break;
        case kFlag: value = COsCfg::InfoGetBool(item.eoscfginfo, 0, false) ? "1" : "0"; break;
        }
        ReportDotted(file, item.szName, kNameColumn, value.c_str());
    }
}

void ReportLocalLogs(int file)
{
    dprintf(file, "\r\n*** LocalLogFlags ***************************************\r\n\r\n");
    char name[32];
    bool local = false;
    for (int index = 0; COsCfg::GetLocalLogFlag(nullptr, index, name, sizeof(name), &local); ++index)
        ReportDotted(file, name, kLocalLogColumn, local ? "local" : "roaming or legacy");
}

void ReportPaths(int file)
{
    dprintf(file, "\r\n*** Paths ***********************************************\r\n\r\n");
    for (int kind = 1; kind < OS_PATH_LAST; ++kind) {
        char path[512] = "";
        COsCfg::GetPath(path, sizeof(path), static_cast<EOSPATH>(kind));
        ReportDotted(file, COsCfg::GetNameFromEospath(static_cast<EOSPATH>(kind)), kPathColumn, path);
    }
}

std::string ReportNumberName(uint32_t number)
{
    char name[16];
    snprintf(name, sizeof(name), "0x%06x", number);
    return name;
}

void ReportSettings(int file, const COsCfgImpl& cfg)
{
    dprintf(file, "\r\n*** OS Library Items *************************************\r\n");
    dprintf(file, "\r\n[%sdsidentity]\r\n", s_szSectionPrefix);
    const OsCfgLookup* tag = s_oscfgtaglookup;
    for (uint32_t number = 1; number < OS_CFGTAG_LAST; ++number) {
        const bool named = tag->szName && tag->i64Id == number;
        // Between them are passwords, and what has a section of its own.
        if (number <= OS_CFGTAG_PDFRASTERPFXFILE03 || number > OS_CFGTAG_N50)
            ReportItem(file, named ? tag->szName : ReportNumberName(number).c_str(),
                       cfg.Get(OS_CFGSECTION_DSIDENTITY, number));
        tag += named;
    }

    dprintf(file, "\r\n[%ssupportedsizes]\r\n", s_szSectionPrefix);
    for (uint32_t index = 0; index <= 50; ++index) {
        char name[16];
        snprintf(name, sizeof(name), "N%02u", index);
        ReportItem(file, name, cfg.Get(OS_CFGSECTION_SUPPORTEDSIZES, OS_CFGTAG_N00 + index));
    }

    dprintf(file, "\r\n[%szor_all.ds]\r\n", s_szSectionPrefix);
    for (uint32_t index = 0; index <= 20; ++index) {
        for (uint32_t plane = 0; plane < 2; ++plane) {
            char name[64];
            snprintf(name, sizeof(name), "OS_CFGTAG_JPEGQUANTIZATION_%s_%02u", plane == 0 ? "Y" : "CBCR", 5 * index);
            ReportItem(file, name, cfg.Get(OS_CFGSECTION_ZOR_ALL_DS, OS_CFGTAG_JPEGQUANTIZATION_Y_00 + 2 * index + plane));
        }
    }
}

void ReportCallerSettings(int file, const COsCfgImpl& cfg)
{
    const OsCfgValues& values = *cfg.m_pvalues;
    if (!values.m_poscfgcell) {
        dprintf(file, "\r\n*** There are no local items ************************\r\n");
        return;
    }
    dprintf(file, "\r\n*** Local Items *************************************\r\n");
    auto name = [](const OsCfgLookup* table, uint32_t index) {
        for (; table->szName; ++table)
            if (table->i64Id == OS_CFG_LOCAL + index)
                return std::string(table->szName);
        return ReportNumberName(index);
    };
    for (uint32_t section = 1; section < values.m_u32Sections; ++section) {
        dprintf(file, "\r\n[%s%s]\r\n", s_szSectionPrefix, name(values.m_poscfglookupSection, section).c_str());
        for (uint32_t tag = 1; tag < values.m_u32Tags; ++tag)
            ReportItem(file, name(values.m_poscfglookupTag, tag).c_str(),
                       cfg.Get(OS_CFG_LOCAL + section, OS_CFG_LOCAL + tag));
    }
}

void ReportFolders(int file, const OsCfgValues& values)
{
#define REPORT_MEMBER(member) {#member, values.member}
    const struct {
        const char* szName;  // null ends a group
        const char* szValue;
    } members[] = {
        REPORT_MEMBER(m_szSystemDirectory),
        REPORT_MEMBER(m_szHomeDirectory),
        REPORT_MEMBER(m_szLibraryPath),
        {},
        REPORT_MEMBER(m_szLegacyRootWriteableDirectory),
        REPORT_MEMBER(m_szLegacyRootCommonDirectory),
        REPORT_MEMBER(m_szLegacyRootModelDirectory),
        REPORT_MEMBER(m_szLegacyCommonDirectory),
        REPORT_MEMBER(m_szLegacyDeviceDirectory),
        REPORT_MEMBER(m_szLegacyUserDirectory),
        {},
        REPORT_MEMBER(m_szUserRootWriteableDirectory),
        REPORT_MEMBER(m_szUserRootCommonDirectory),
        REPORT_MEMBER(m_szUserRootModelDirectory),
        {},
        REPORT_MEMBER(m_szSharedRootWriteableDirectory),
        REPORT_MEMBER(m_szSharedRootCommonDirectory),
        REPORT_MEMBER(m_szSharedRootModelDirectory),
        REPORT_MEMBER(m_szSharedCommonDirectory),
        REPORT_MEMBER(m_szSharedDeviceDirectory),
        REPORT_MEMBER(m_szSharedUserDirectory),
        {},
        REPORT_MEMBER(m_szRootWriteableDirectory),
        REPORT_MEMBER(m_szRootCommonDirectory),
        REPORT_MEMBER(m_szRootModelDirectory),
        REPORT_MEMBER(m_szCommonDirectory),
        REPORT_MEMBER(m_szUserDirectory),
        REPORT_MEMBER(m_szDriverDirectory),
        REPORT_MEMBER(m_szLogDirectory),
        REPORT_MEMBER(m_szFwDirectory),
        REPORT_MEMBER(m_szZirivDirectory),
        REPORT_MEMBER(m_szUiDirectory),
        REPORT_MEMBER(m_szTmpDirectory),
        {},
        REPORT_MEMBER(m_szConfigFilenameConstIni),
        REPORT_MEMBER(m_szSharedConfigFilenameConstIni),
        REPORT_MEMBER(m_szLegacyConfigFilenameConstIni),
        REPORT_MEMBER(m_szLogFilename),
        {},
        REPORT_MEMBER(m_szMultimediaDirectory),
        {},
        REPORT_MEMBER(m_szApplication),
        {},
        REPORT_MEMBER(m_szFudge),
        REPORT_MEMBER(m_szRootDirectory),
        REPORT_MEMBER(m_szModelDirectory),
        REPORT_MEMBER(m_szModelDirectoryReal),
        REPORT_MEMBER(m_szProgramFileName),
        REPORT_MEMBER(m_szLibraryName),
        REPORT_MEMBER(m_szLogTimeStamp),
        {},
        {"m_szTmp", ""},
        REPORT_MEMBER(m_szFileData),
        REPORT_MEMBER(m_szFileDataLegacy),
        REPORT_MEMBER(m_szFileDataUnprotected),
        {"m_szUnitsBehavior", values.m_aoscfgcell[OS_CFGSECTION_DSIDENTITY][OS_CFGTAG_FORCEUNITSBEHAVIOR].szValue},
        {},
        REPORT_MEMBER(m_szLogDebug),
        REPORT_MEMBER(m_szLogFilter),
        REPORT_MEMBER(m_szDebugDisplayLength),
        REPORT_MEMBER(m_szForceUsbMonitorTimeout),
        REPORT_MEMBER(m_szUiTimeout),
        {},
        REPORT_MEMBER(m_szCompanyName),
        REPORT_MEMBER(m_szCompanyNameShort),
        REPORT_MEMBER(m_szCopyright),
        REPORT_MEMBER(m_szProductFamily),
        REPORT_MEMBER(m_szProductName),
        REPORT_MEMBER(m_szServiceName),
        REPORT_MEMBER(m_szDefaultLanguageOnNoMatch),
        {},
    };
#undef REPORT_MEMBER
    dprintf(file, "\r\n*** Directories *************************************\r\n\r\n---\r\n");
    for (const auto& member : members) {
        if (member.szName)
            dprintf(file, "%-36s= <%s>\r\n", member.szName, member.szValue ? member.szValue : "");
        else
            dprintf(file, "---\r\n");
    }
}

}  // namespace

EOSSTS COsCfgImpl::Dump(const char* folder)
{
    if (COsLog::GetHopeless() != 0)
        return OS_STS_SUCCESS;
    if (!folder)
        folder = OsCfgSetting(OS_CFGTAG_LOGDIRECTORY);
    if (const EOSSTS created = COsFile::Create(folder); created != OS_STS_SUCCESS && created != OS_STS_FILE_ALREADYEXISTS) {
        OsLogError("Error creating...<%s>", folder);
        return OS_STS_FILE_CREATEFAILED;
    }

    const ReportWithoutFolders unchanged;
    const bool utility =
        m_pvalues->m_eoscfgentity == OS_CFGENTITY_UTILITY || m_pvalues->m_eoscfgentity == OS_CFGENTITY_APPUTILITY;
    std::string path = std::string(folder) + "/zoroscfg" + (utility ? "_" : "") +
                       (utility ? Get(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_MODELDIRECTORYREAL) : "") + ".txt";
    char elsewhere[1024] = "";
    COsCfg::GetEnv("ZOR_OSCFGDIR", nullptr, sizeof(elsewhere), elsewhere);
    if (elsewhere[0]) {
        char stamp[32] = "";
        OsTimeRecord now;
        COsTime::GetLocalTime(&now);
        COsTime::GetStringTime(&now, stamp, sizeof(stamp));
        path = std::string(elsewhere) + "/zoroscfg_" + stamp + ".txt";
    }

    // It is for this user alone.
    OsPathUnlink(path.c_str());
    const OsOpenedFile report = OsPathOpen(path.c_str(), O_WRONLY | O_CREAT | O_EXCL, 0600);
    if (!report) {
        OsLogError("Error creating...<%s>", path.c_str());
        return OS_STS_FILE_CREATEFAILED;
    }
    const int file = report.Get();
    ReportEnvironment(file);
    ReportBrand(file);
    ReportInfo(file);
    ReportLocalLogs(file);
    ReportPaths(file);
    ReportSettings(file, *this);
    ReportCallerSettings(file, *this);
    ReportFolders(file, *m_pvalues);
    return OS_STS_SUCCESS;
}
