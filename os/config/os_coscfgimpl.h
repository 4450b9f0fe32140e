#pragma once
// Inside of the configuration: only the files of os/config include this.

#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "os/config/os_coscfg.h"
#include "os/core/os_environment.h"

class COsFile;
class COsThread;

// What a drvlet's host or a parent process handed over in the environment. Filled once per process, never cleared.
struct OsServicesDrvletInfo {
    bool blProcessed;
    bool blOverride;
    char szModelDirectory[32];
    char szModelDirectoryReal[32];  // the installation folder that holds the module's "lib" folder
    char szCallersUniqueName[64];
    char szOverrideFolderName[128];
    char szDrvletApp[512];
    char szLogPath[512];
    char szLogRoot[512];
    char szLogLevel[16];
    char szOverrideDocument[2048];
    char szDrvletIdentity[2048];
};

// The framework's names, ended by {nullptr, 0}.
extern const OsCfgLookup s_oscfgsectionlookup[];
extern const OsCfgLookup s_oscfgtaglookup[];

// State of the process that outlives the configuration object.
extern OsServicesDrvletInfo s_osservicesdrvletinfo;
extern char s_szUniqueName[64];
extern char s_szUniqueNameCaller[64];
extern char s_szWriteableRootPath[512];
extern char s_szInterfaceOpenUsername[256];
extern char s_szOsServicesArguments[4096];  // empty: no arguments are held
extern char s_szSectionPrefix[128];         // of this program's sections in shared ini files, "driver."
extern bool s_blTopMostApplication;
extern bool s_blNonOsWithoutConstIni;
extern constinit thread_local bool s_blDisableCreateDirectory;

// The address by which the file that carries this framework is found.
void g_oscfglocatorfunction();

// Runs once per process, before the services start.
void OsServicesProcessDrvlets(bool purge);
// Releases the ini cache without writing it back.
void OsCfgProfileClear();
// Releases what the system information holds; the environment list.
void OsCfgCleanupStatic();
void OsCfgFreeEnvList();

// The brand document's elements, ended by one without a key.
struct OsCfgBrandEntry {
    char szKey[64];
    char szValue[512];
};
const OsCfgBrandEntry* OsCfgGetBrandEntries();

// The distribution: name with version digits ("ubuntu2204"), number, and the file's text with tabs as line ends.
struct OsCfgRelease {
    int iDistribution = 1;  // another one
    char szName[512] = "LINUX";
    char szText[8192] = "";
};
void OsCfgFindRelease(OsCfgRelease& release);
// Reads a text such as that of /etc/os-release. False unless both keys are there.
bool OsCfgParseRelease(std::string_view text, std::string_view namekey, std::string_view versionkey, char* name, size_t size,
                       int& distribution);

// The resource of a library in which it describes its model's devices; empty when there is none.
std::string OsCfgReadDeviceConfig(const std::string& library);
// The names in a folder, sorted, without "." and "..".
std::vector<std::string> OsCfgListFolder(const std::string& folder);

// True when a system constant (default "yes") reads "yes", in any case.
bool OsCfgSysConstIsYes(const char* key);

// The variable that the services arguments came from, for log lines; the collector's data in a document.
const char* OsCfgArgumentsVariable();
void OsCfgTakeLogCollector(const char* document);
// A setting of an identity document: without _T("...") around it; "0" and "NULL" mean none.
std::string OsCfgUnwrap(std::string text);
std::string OsCfgFromBase64(const std::string& text);  // empty when it is none

// Model folders whose logs stay in local folders (or not): COsCfg::SetLocalLogFlags finds them, COsCfg::GetLocalLogFlag
// reads them. The first entry without a name ends the table.
struct OsCfgLocalLog {
    char szName[32];
    bool blLocal;
};
constexpr int kLocalLogs = 64;
void OsCfgSetLocalLogTable(const OsCfgLocalLog (&entries)[kLocalLogs]);

// Everything that one configuration object owns. Zeroed when it is made; cells point at the texts here.
struct OsCfgValues {
    OsCfgCell m_aoscfgcell[OS_CFGSECTION_LAST][OS_CFGTAG_LAST];  // row 0 and column 0 stay empty

    // The folder set; the configuration report prints it under these names.
    char m_szSystemDirectory[512];
    char m_szHomeDirectory[512];
    char m_szLibraryPath[512];
    const char* m_szLibraryName;  // into m_szLibraryPath

    char m_szLegacyRootWriteableDirectory[512];
    char m_szLegacyRootCommonDirectory[512];
    char m_szLegacyRootModelDirectory[512];
    char m_szLegacyCommonDirectory[512];
    char m_szLegacyDeviceDirectory[512];
    char m_szLegacyUserDirectory[512];
    char m_szLegacyUsersDirectory[512];

    char m_szUserRootWriteableDirectory[512];
    char m_szUserRootCommonDirectory[512];
    char m_szUserRootModelDirectory[512];

    char m_szSharedRootWriteableDirectory[512];
    char m_szSharedRootCommonDirectory[512];
    char m_szSharedRootModelDirectory[512];
    char m_szSharedCommonDirectory[512];
    char m_szSharedDeviceDirectory[512];
    char m_szSharedUserDirectory[512];

    char m_szRootWriteableDirectory[512];
    char m_szRootCommonDirectory[512];
    char m_szRootModelDirectory[512];
    char m_szCommonDirectory[512];
    char m_szUserDirectory[512];
    char m_szDriverDirectory[512];
    char m_szLogDirectory[512];
    char m_szFwDirectory[512];
    char m_szZirivDirectory[512];
    char m_szUiDirectory[512];
    char m_szTmpDirectory[512];

    char m_szConfigFilenameConstIni[512];
    char m_szSharedConfigFilenameConstIni[512];
    char m_szLegacyConfigFilenameConstIni[512];
    char m_szLogFilename[512];
    char m_szMultimediaDirectory[512];

    char m_szApplication[512];
    char m_szMainProgram[512];
    char m_szFudge[128];          // the name given to the object
    char m_szRootDirectory[512];  // the brand's folder name
    char m_szModelDirectory[512];
    char m_szModelDirectoryReal[512];
    char m_szProgramFileName[512];
    char m_szLogTimeStamp[64];
    char m_szUsername[256];
    EOSSTS m_eosstsCreateLogDirectory;  // kCreateNotTried until the log folder was asked for
    static constexpr EOSSTS kCreateNotTried = static_cast<EOSSTS>(262);

    // The loaded ini files; values are pointers into them.
    char m_szFileData[65536];             // constants
    char m_szFileDataLegacy[65536];       // constants of the user's folder
    char m_szFileDataUnprotected[65536];  // debugging

    char m_szLogDebug[16];
    char m_szLogFilter[128];
    char m_szDebugDisplayLength[16];
    char m_szForceUsbMonitorTimeout[16];
    char m_szUiTimeout[16];

    char m_szCompanyName[128];
    char m_szCompanyNameShort[128];
    char m_szCopyright[512];
    char m_szProductFamily[128];
    char m_szProductName[128];
    char m_szUrlCompany[512];
    char m_szUrlSupport[512];
    char m_szUrlSupportModel[512];
    char m_szMacMfgIdentity[512];
    char m_szServiceName[128];
    char m_szDefaultLanguageOnNoMatch[64];
    char m_szSupportedLanguages[512];
    char m_szQrxTitle[512];
    char m_szSaneTwainVersion[32];

    EOSCFGENTITY m_eoscfgentity;
    bool m_blForceSetAccess;
    OsCfgVersion m_oscfgversion;
    bool m_blVersionFromConfiguration;  // an ini file changed it

    // The caller's own tables; the counts include the closing entries.
    const OsCfgLookup* m_poscfglookupSection;
    const OsCfgLookup* m_poscfglookupTag;
    OsCfgCell* m_poscfgcell;
    uint32_t m_u32Sections;
    uint32_t m_u32Tags;

    // The image-function library and its answer.
    COsFile* m_posfileTembra;
    const char* (*m_pfnTembraEntry)(const char* task);
    char* m_szTembraFunctions;  // tracked memory, 2048 bytes

    // Log-folder housekeeping.
    COsThread* m_posthreadManageLogDirectories;
    char m_szManagedLogDirectory[512];  // the thread's own copy: the start goes on and may change the setting
};

// What g_poscfg owns; null without it.
OsCfgValues* OsCfgCurrentValues();

class COsCfgImpl {
public:
    COsCfgImpl(const char* name, EOSCFGENTITY entity);
    ~COsCfgImpl();
    COsCfgImpl(const COsCfgImpl&) = delete;
    COsCfgImpl& operator=(const COsCfgImpl&) = delete;

    const char* Get(uint32_t section, uint32_t tag) const;
    const char* Get(const char* section, const char* tag) const;
    EOSSTS Set(uint32_t section, uint32_t tag, const char* value, bool owned);
    EOSSTS Set(const char* section, const char* tag, const char* value, bool owned);
    void BindCallerTables(const char* arguments);
    bool FindNames(const char* section, const char* tag, uint32_t& sectionid, uint32_t& tagid) const;
    void SetFromFile(const char* section, const char* tag, const char* value);
    bool IsSection(const char* section) const;
    void FreeOwnedValues();

    void Load();
    void LoadDefaults();
    void LoadIniFiles();
    void LoadFolders();
    void LoadBrand();
    void LoadProgram();
    EOSSTS LoadFile(const char* path, char* data, const char* mode);
    static EOSSTS LoadSystemInfo();
    static void LoadMemoryInfo();
    void GetBrand();
    // All arguments null and zero: fills the folder set. With rootout it only answers for the writeable root.
    int SetDirectories(char* rootout, size_t rootsize, char* modelout, size_t modelsize, char* brandout, size_t brandsize,
                       char* brandrootout, size_t brandrootsize, char* extraout, size_t extrasize, char* programout,
                       size_t programsize);
    void PublishDirectories();
    void SetUser(const char* folder);
    EOSSTS SetFolders();
    EOSSTS Dump(const char* folder);
    const char* TembraGetReportFunctions();

    EOSSTS ProfileGet(const char* file, const char* section, const char* key, char* value, size_t size, bool lock,
                      bool shunt);
    EOSSTS ProfileSet(const char* file, const char* section, const char* key, const char* value, bool shunt);
    EOSSTS ProfileDelete(const char* file, const char* section, const char* key);
    EOSSTS ProfileFlush(const char* file, bool lock, bool debug);
    EOSSTS ProfileConvertFilename(char* out, size_t size, const char* path, bool debug);
    EOSSTS ProfileShuntDebug(char* path, size_t pathsize, char* section, size_t sectionsize, const char* key, bool force);
    EOSSTS ConstIniGet(const char* section, const char* key, char* value, size_t size);
    EOSSTS ConstIniSet(const char* section, const char* key, const char* value);
    EOSSTS ConstIniFlush(bool all);
    EOSSTS GetRegistry(EOSCFGREGISTRY kind, const char* name, char* value, size_t size, uint8_t unused);

    void StartManageLogDirectories();
    void MarkRunFolder(const std::string& run);
    void ReleaseLogLocks();
    void ManageLogDirectories(const char* folder, COsThread* thread);
    void StopManageLogDirectories(bool wait);
    static void* ManageLogDirectoriesLaunchpad(void* thread);

    std::unique_ptr<OsCfgValues> m_pvalues;

    // The locked files in run folders that are in use: this process's own, and in a log collector its clients' one.
    std::mutex m_mutexLogLocks;
    std::vector<COsFile*> m_logLocks;
    std::vector<std::string> m_untrusted;  // settings that were left out before there was a log
};
