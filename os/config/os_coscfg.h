#pragma once
// The configuration of a process: settings addressed by section and tag, the paths of the installation, facts about the
// machine, the user and the brand. One instance, g_poscfg, made by OsServicesStart; most members are static and work
// without it.

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "os/core/os_def.h"

enum EOSFILEACCESS : int32_t;  // os/files/os_cosfile.h

enum EOSCFGSECTION : uint32_t {
    OS_CFGSECTION_DSIDENTITY = 1,
    OS_CFGSECTION_BRAND = 2,
    OS_CFGSECTION_SUPPORTEDSIZES = 3,
    OS_CFGSECTION_ZOR_ALL_DS = 4,
    OS_CFGSECTION_LAST,
};

// OS_CFGTAG_HOMEDIRECTORY = 1, ...; the names, numbers and defaults stand in os_coscfg_tags.inc.
enum EOSCFGTAG : uint32_t {
#define OS_CFG_TAG(number, symbol, name, value) OS_CFGTAG_##symbol = number,
#include "os/config/os_coscfg_tags.inc"
#undef OS_CFG_TAG
    OS_CFGTAG_LAST,
};

// A program's own sections and tags have numbers from 1001; its tables end with {nullptr, OS_CFG_LOCAL}.
constexpr uint32_t OS_CFG_LOCAL = 1000;

// One name of a section or tag table.
struct OsCfgLookup {
    const char* szName;
    int64_t i64Id;
};
static_assert(sizeof(OsCfgLookup) == 16);

// One value. The text is not copied; an owned one is released with free when it is replaced.
struct OsCfgCell {
    bool blOwned;
    const char* szValue;
};
static_assert(sizeof(OsCfgCell) == 16);

// OS_PATH_READABLE_FILE_APPLICATION = 1, ...; the list stands in os_coscfg_paths.inc.
enum EOSPATH : int32_t {
#define OS_CFG_PATH(number, symbol) OS_PATH_##symbol = number,
#include "os/config/os_coscfg_paths.inc"
#undef OS_CFG_PATH
};

// Numbered like the path kinds from OS_PATH_SPECIALFOLDER_CURRENTUSER_APPDATA on.
enum EOSSPECIALFOLDER : int32_t {
    OS_SPECIALFOLDER_UNDEFINED = 0,
    OS_SPECIALFOLDER_CURRENTUSER_APPDATA,
    OS_SPECIALFOLDER_CURRENTUSER_APPDATALOCAL,
    OS_SPECIALFOLDER_CURRENTUSER_APPDATAROAMING,
    OS_SPECIALFOLDER_CURRENTUSER_DESKTOP,
    OS_SPECIALFOLDER_CURRENTUSER_PROFILE,
    OS_SPECIALFOLDER_DEFAULTUSER_APPDATA,
    OS_SPECIALFOLDER_DEFAULTUSER_DESKTOP,
    OS_SPECIALFOLDER_DEFAULTUSER_PROFILE,
    OS_SPECIALFOLDER_PROGRAMDATA,
    OS_SPECIALFOLDER_PROGRAMFILES,
    OS_SPECIALFOLDER_PROGRAMFILESX86,
    OS_SPECIALFOLDER_WINDOWSDIR,
    OS_SPECIALFOLDER_SYSTEMDIR,
    OS_SPECIALFOLDER_SYSTEM32DIR,
    OS_SPECIALFOLDER_STARTMENUPROGRAMS,
    OS_SPECIALFOLDER_MYPICTURES,
    OS_SPECIALFOLDER_MYDOCUMENTS,
    OS_SPECIALFOLDER_TMPDIR,
    OS_SPECIALFOLDER_TMPDIRENV,
    OS_SPECIALFOLDER_LAST,
};

// What the process is, from its identity document.
enum EOSCFGENTITY : int32_t {
    OS_CFGENTITY_UNDEFINED = 0,
    OS_CFGENTITY_APPLICATION = 1,
    OS_CFGENTITY_DRIVER = 2,
    OS_CFGENTITY_UTILITY = 3,
    OS_CFGENTITY_APPUTILITY = 4,
    OS_CFGENTITY_DLL = 5,
};

// Facts about the machine: InfoGetString, InfoGetLong, InfoGetLongLong, InfoGetBool.
enum EOSCFGINFO : int32_t {
    OS_CFGINFO_OS_BUILDSTRING = 1,
    OS_CFGINFO_OS_NAMESTRING = 2,
    OS_CFGINFO_OS_VERSIONSTRING = 3,
    OS_CFGINFO_OS_KERNELVERSIONSTRING = 4,
    OS_CFGINFO_OS_DISTRIBUTION = 5,
    OS_CFGINFO_RESERVED6 = 6,
    OS_CFGINFO_OS_PLATFORM = 7,
    OS_CFGINFO_RESERVED8 = 8,
    OS_CFGINFO_OS_USERNAME = 9,
    OS_CFGINFO_MEM_TOTALPHYSICAL = 10,
    OS_CFGINFO_MEM_AVAILABLEPHYSICAL = 11,
    OS_CFGINFO_MEM_TOTALVIRTUAL = 12,
    OS_CFGINFO_MEM_AVAILABLEVIRTUAL = 13,
    OS_CFGINFO_MEM_TOTALPAGEFILE = 14,
    OS_CFGINFO_MEM_AVAILABLEPAGEFILE = 15,
    OS_CFGINFO_MEM_LOAD = 16,
    OS_CFGINFO_CPU_CACHESIZE = 17,
    OS_CFGINFO_CPU_FAMILY = 18,
    OS_CFGINFO_CPU_IS_FPU = 19,
    OS_CFGINFO_CPU_IS_MMX = 20,
    OS_CFGINFO_CPU_IS_SSE = 21,
    OS_CFGINFO_CPU_IS_SSE2 = 22,
    OS_CFGINFO_CPU_IS_SSE3 = 23,
    OS_CFGINFO_CPU_IS_SSSE3 = 24,
    OS_CFGINFO_CPU_IS_SSE41 = 25,
    OS_CFGINFO_CPU_IS_SSE42 = 26,
    OS_CFGINFO_CPU_IS_SSE4A = 27,
    OS_CFGINFO_CPU_IS_POPCNT = 28,
    OS_CFGINFO_CPU_IS_3DNOW = 29,
    OS_CFGINFO_CPU_LEVEL = 30,
    OS_CFGINFO_CPU_MODEL = 31,
    OS_CFGINFO_CPU_MHZ = 32,
    OS_CFGINFO_CPU_MODELSTRING = 33,
    OS_CFGINFO_CPU_STEPPING = 34,
    OS_CFGINFO_CPU_TOTAL = 35,
    OS_CFGINFO_CPU_VENDORSTRING = 36,
    OS_CFGINFO_CPU_HYPERVENDORSTRING = 37,
    OS_CFGINFO_CPU_PROCESSBITS = 38,
    OS_CFGINFO_CPU_MACHINEBITS = 39,
    OS_CFGINFO_CPU_IS_HYPERTHREADING = 40,
    OS_CFGINFO_VOLUME_DEVICEID = 41,
    OS_CFGINFO_VOLUME_SERIALNUMBER = 42,
    OS_CFGINFO_NETWORK_HOSTNAME = 43,
    OS_CFGINFO_RESERVED44 = 44,
    OS_CFGINFO_OS_NAMERAWSTRING = 45,
    OS_CFGINFO_CPU_VENDORNAMESTRING = 46,
};

// The keys of the brand document by number.
enum EOSCFGBRANDTAG : int32_t {
    OS_CFGBRANDTAG_BRANDXML = 1,
    OS_CFGBRANDTAG_MASTER = 2,
    OS_CFGBRANDTAG_COMPANYNAME = 3,
    OS_CFGBRANDTAG_COMPANYNAMESHORT = 4,
    OS_CFGBRANDTAG_COMPANYPREFIX = 5,
    OS_CFGBRANDTAG_PRODUCTNAME = 6,
    OS_CFGBRANDTAG_URLCOMPANY = 7,
    OS_CFGBRANDTAG_URLSUPPORT = 8,
    OS_CFGBRANDTAG_URLSUPPORTMODEL = 9,
    OS_CFGBRANDTAG_MACMFGIDENTITY = 10,
    OS_CFGBRANDTAG_DEFAULTLANGUAGE = 11,
    OS_CFGBRANDTAG_SUPPORTEDLANGUAGES = 12,
    OS_CFGBRANDTAG_COPYRIGHT = 13,
    OS_CFGBRANDTAG_QRXTITLE = 14,
    OS_CFGBRANDTAG_COMPNAME = 15,
    OS_CFGBRANDTAG_CDTCHK = 16,
    OS_CFGBRANDTAG_SLG = 17,
    OS_CFGBRANDTAG_READABLEFOLDERNAME = 18,
    OS_CFGBRANDTAG_WRITEABLEFOLDERNAME = 19,
};

enum EOSCFGREGISTRY : int32_t {
    OS_CFGREGISTRY_MACHINE = 1,
    OS_CFGREGISTRY_USER = 2,
};

enum EOSCFGUSELOCALORROAMING : int32_t {
    OS_CFGUSELOCALORROAMING_LOCAL = 0,
    OS_CFGUSELOCALORROAMING_ROAMING = 1,
};

// The family of writeable folders that a file belongs to.
enum EOSCFGPATHMODE : int32_t {
    OS_CFGPATHMODE_LEGACY = 1,
    OS_CFGPATHMODE_SHARED = 2,
    OS_CFGPATHMODE_USER = 3,
};

// Texts such as "17"; the year has four digits.
struct OsCfgVersion {
    char szMajor[16];
    char szMinor[16];
    char szPatch[16];
    char szBuild[16];
    char szDay[16];
    char szMonth[16];
    char szYear[16];
};

struct OsCfgEnv {
    const char* szName;
    const char* szValue;
};

// The environment as "name=value" texts, for a child that shall get another one than this process has.
std::vector<std::string> OsCfgCopyEnvironment();

// What ServicesArgumentsClear clears.
enum EOSCFGARGUMENTSCLEAR : int32_t {
    OS_CFGARGUMENTSCLEAR_DOCUMENT = 1,       // the held document
    OS_CFGARGUMENTSCLEAR_THREAD = 2,         // the variables of this process and thread
    OS_CFGARGUMENTSCLEAR_SHARED = 4,         // with 2: the variables without a key too
    OS_CFGARGUMENTSCLEAR_ALL = 8,            // every inherited variable
    OS_CFGARGUMENTSCLEAR_LOGCOLLECTOR = 16,  // port and process ids of the log collector
};

class COsCfgImpl;

// The settings have no lock: whoever sets one does so before other threads read it. All the rest may be called from
// every thread once the services have started.
class COsCfg {
public:
    // Becomes g_poscfg before it loads anything.
    COsCfg(const char* uniquename, EOSCFGENTITY entity, const char* arguments, const OsCfgVersion& version,
           bool forcesetaccess, const char* drvletapp);
    ~COsCfg();
    COsCfg(const COsCfg&) = delete;
    COsCfg& operator=(const COsCfg&) = delete;

    // Settings. Get never gives null while there is an implementation; an unset value is the empty text. An owned value
    // was made with malloc, and belongs to the configuration from then on.
    const char* Get(uint32_t section, uint32_t tag) const;
    const char* Get(const char* section, const char* tag) const;
    EOSSTS Set(uint32_t section, uint32_t tag, const char* value, bool owned);
    EOSSTS Set(const char* section, const char* tag, const char* value, bool owned);
    void Load();
    void SetModelName(const char* name);
    // Writes everything that the configuration knows to a text file in the folder (null: the log folder).
    EOSSTS Dump(const char* folder);

    // Ini files through the process's cache of 16 files. With shunt, settings for debugging and simulation go to the
    // program's own file instead.
    EOSSTS ProfileGet(const char* file, const char* section, const char* key, char* value, size_t size, bool lock,
                      bool shunt);
    EOSSTS ProfileSet(const char* file, const char* section, const char* key, const char* value, bool shunt);
    EOSSTS ProfileDelete(const char* file, const char* section, const char* key);
    EOSSTS ProfileFlush(const char* file, bool lock, bool debug);
    EOSSTS ProfileConvertFilename(char* out, size_t size, const char* path, bool debug);
    EOSSTS ConstIniGet(const char* section, const char* key, char* value, size_t size);
    EOSSTS ConstIniSet(const char* section, const char* key, const char* value);
    EOSSTS ConstIniFlush(bool all);
    EOSSTS GetRegistry(EOSCFGREGISTRY kind, const char* name, char* value, size_t size, uint8_t unused);

    // Log-folder housekeeping.
    void ManageLogDirectories(const char* folder);
    void StopManageLogDirectories(bool wait);

    // Paths. Up to two placeholders ("XMODELDIRX", "XSERIALNUMBERX", "XBRANDX") are replaced.
    static EOSSTS GetPath(char* path, size_t size, EOSPATH kind, const char* find1 = nullptr, const char* put1 = nullptr,
                          const char* find2 = nullptr, const char* put2 = nullptr);
    static EOSSTS GetPathWidechar(wchar_t* path, size_t count, EOSPATH kind, const char* find1 = nullptr,
                                  const char* put1 = nullptr, const char* find2 = nullptr, const char* put2 = nullptr);
    static const char* GetNameFromEospath(EOSPATH kind);
    static EOSPATH GetEospathFromName(const char* name);
    static void SetConstIniPath(char* target, size_t size, const char* folder);
    static bool UseLegacyButtons(const char* modeldirectory);
    static void SetZorProfilesDir(const char* document);
    static const char* GetZorProfilesDir();
    static bool AreProfilesShared();
    static bool DisableCreateDirectory();
    // raw: bit 0 the installation asks for per-user folders, bit 1 there is no terminal.
    static int UseUsersFolder(bool raw, EOSCFGUSELOCALORROAMING* localorroaming = nullptr);
    static bool UseUsersFolderForModeldir(const char* modeldirectory);
    static bool GetUsersFolder(const char* user, char* path, size_t size, bool withmodel, bool withbrand);
    static bool FixLocalLogPath(char* path, size_t size, const char* modeldirectory, bool forceroaming, bool anymodel);
    static bool GetLocalLogFlag(const char* name, int index, char* entry, size_t size, bool* local);
    static int NeedLocalAndRoaming();
    static void SetLocalLogFlags();
    static bool GetTwainDsm(char* path, size_t size, bool ignored);

    // User and shell.
    static const char* GetUsername(char** administrator = nullptr);
    static void GetSpecialFolder(char* path, size_t size, EOSSPECIALFOLDER folder);
    static void GetSpecialFolder(wchar_t* path, size_t count, EOSSPECIALFOLDER folder);
    static int System(const char* command);
    static int System(const wchar_t* command);

    // System constants of the installation, and the files that are generated from older ones.
    static const char* SysConstGetAll(bool reload);
    static const char* SysConstGetValue(const char* key, const char* defaultvalue = nullptr, bool* found = nullptr);
    static int TlsSecurityLevel();
    const char* TembraGetReportFunctions();
    static EOSSTS GenerateProtectedConstiniModeldir(const char* name, bool force, bool deletemode, const char* replacement);
    static EOSSTS GenerateProtectedConstiniModeldirHelper(const char* owner, const char* folder, bool force,
                                                          bool deletemode);
    static EOSSTS GenerateProtectedConstiniBrand(bool force, bool deletemode, const char* replacement);
    static void FirstLogin(const char* ignored);

    // Facts about the machine. The index names a processor; log: complain about items that have no such answer.
    static const char* InfoGetString(EOSCFGINFO item, uint32_t index, bool log);
    static int64_t InfoGetLongLong(EOSCFGINFO item, uint32_t index, bool log);
    static uint32_t InfoGetLong(EOSCFGINFO item, uint32_t index, bool log);
    static bool InfoGetBool(EOSCFGINFO item, uint32_t index, bool log);
    static uint32_t NumberOfProcessors();
    static bool IsSystemUser();
    // Ends with an empty pair; valid until the next call.
    static OsCfgEnv* GetEnvList();
    static const char* GetVideoInfo();
    static bool IsVirtualMachine();
    static bool CreateConsole(int count, char** arguments, bool sudo, bool force);

    // The file that carries this framework.
    static void* GetHmodule();
    static bool IsLibrary();
    static void GetModuleName(const void* address, char* path, size_t size, bool log);
    static const char* GetVersion();

    // Brand.
    static const char* GetBrandValue(const char* key);
    static const char* GetBrandValue(EOSCFGBRANDTAG tag);
    static const char* GetBrandCompanyNameShortForPath();
    static bool BrandGetCopyright(char* text, size_t size);
    const char* GetBrandXml(uint32_t width, bool report);
    // A tracked text that the caller frees.
    static char* BuildDrvletIdentity(const char* identity, const char* modeldirectory, const char* configkey,
                                     const char* simmodel, int64_t pidapp, int64_t piddriverext, const char* addr,
                                     const char* port, const char* portread, const char* portwrite, bool appsave,
                                     bool devsave);

    // Environment and what a process hands to its threads and children.
    static void ServicesArgumentsSetAndLock(bool set);
    static void ServicesArgumentsGet(char* document, size_t size, bool purge);
    static void ServicesArgumentsClear(int flags);
    static EOSSTS SetEnv(const char* name, const char* value);
    static EOSSTS SetEnvUtf8ToUnicode(const char* name, const char* value);
    static int ExistEnv(const char* name);
    static EOSSTS GetEnv(const char* name, const char* defaultvalue, size_t size, char* value, bool wide = false);
    static int32_t GetEnvLong(const char* name, int32_t defaultvalue);
    static bool GetEnvBool(const char* name, bool defaultvalue);
    static const char* GetDrvletMode();
    static const char* GetDrvletApp();
    static const char* GetDrvletCallersuniquename();
    static const char* GetDrvletIdentity();
    static const char* GetDrvletModeldir();
    static const char* GetDrvletType();
    static void GetLogCollectorSettings(int* port, int64_t* pidapp, int64_t* pidlogcollector);
    static void SetLogCollectorSettings(int port, int64_t pidlogcollector);

    // Facts about the process.
    static bool IsService(bool terminalonly);
    static bool IsTopmostApplication();
    static bool IsVelmond();
    static bool IsWia();
    static bool IsWiaDisabled();
    static bool IsXp();
    static bool IsUsersFolderRemote();
    static bool IsDebugging();
    static bool IsDebuggingLive();
    static bool PcIsServerSystem();
    static void DebugDelay();
    static EOSSTS WriteRegistry();
    static EOSSTS SetAccess(const char* path, EOSFILEACCESS access);
    static void CreateSecurityAttributes(const char* uniquename);
    static void DestroySecurityAttributes();
    static void* GetSecurityAttributesFile();
    static void* GetSecurityAttributesEvent();
    static void* GetSecurityAttributesMutex();
    // An end pointer for strtol that nobody reads.
    static char** GetThrowAwayPointer();

private:
    friend struct OsCfgValues* OsCfgCurrentValues();
    COsCfgImpl* m_poscfgimpl = nullptr;
};

// A setting of this process; the empty text also without a configuration.
inline const char* OsCfgSetting(EOSCFGSECTION section, EOSCFGTAG tag)
{
    const char* const text = g_poscfg ? g_poscfg->Get(section, tag) : nullptr;
    return text ? text : "";
}
inline const char* OsCfgSetting(EOSCFGTAG tag)
{
    return OsCfgSetting(OS_CFGSECTION_DSIDENTITY, tag);
}

// Body of the log collector's housekeeping thread; its argument is the run folder's path.
void* ManageLogDirectoriesLaunchpad(void* thread);
