#define OS_UNIT "os_coscfg"
// Facts about the process: its files, its version, what it was handed by whoever started it.

#include <cerrno>
#include <climits>
#include <cstdlib>
#include <cstring>
#include <string>

#include <dlfcn.h>
#include <link.h>
#include <strings.h>
#include <sys/stat.h>
#include <unistd.h>

#include "os/config/os_coscfgimpl.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/files/os_cosfile.h"
#include "os/files/os_sharedpath.h"
#include "os/xml/os_cosresource.h"

namespace {

struct ProcessPath {
    const char* szSymbol;
    EOSPATH eospath;
};

constexpr ProcessPath s_ospathlookup[] = {
#define OS_CFG_PATH(number, symbol) {"OS_PATH_" #symbol, OS_PATH_##symbol},
#include "os/config/os_coscfg_paths.inc"
#undef OS_CFG_PATH
};
static_assert(sizeof(s_ospathlookup) / sizeof(s_ospathlookup[0]) == OS_PATH_LAST + 1);

// Looks through the loaded objects for the full path of one of them.
struct ProcessSearch {
    std::string strPart;
    std::string strFound;
};

int ProcessSearchObject(dl_phdr_info* info, size_t, void* data)
{
    auto* search = static_cast<ProcessSearch*>(data);
    if (!info->dlpi_name || !strstr(info->dlpi_name, search->strPart.c_str()))
        return 0;
    search->strFound = info->dlpi_name;
    return 1;
}

std::string ProcessProgramPath()
{
    char path[PATH_MAX];
    const ssize_t length = readlink("/proc/self/exe", path, sizeof(path));
    return length > 0 ? std::string(path, length) : std::string();
}

}  // namespace

const char* COsCfg::GetNameFromEospath(EOSPATH kind)
{
    return kind >= OS_PATH_UNDEFINED && kind < OS_PATH_LAST ? s_ospathlookup[kind].szSymbol : "";
}

EOSPATH COsCfg::GetEospathFromName(const char* name)
{
    for (int kind = 1; name && kind < OS_PATH_LAST; ++kind)
        if (strcasecmp(s_ospathlookup[kind].szSymbol, name) == 0)
            return s_ospathlookup[kind].eospath;
    return OS_PATH_UNDEFINED;
}

void COsCfg::GetModuleName(const void* address, char* path, size_t size, bool log)
{
    if (!path || size == 0)
        return;
    path[0] = '\0';

    const std::string program = ProcessProgramPath();
    if (!address) {
        if (program.empty() && log)
            OsLogSerious("readlink failed...");
        COsString::SStrCpy(path, size, program.c_str());
        return;
    }

    Dl_info info;
    if (!dladdr(const_cast<void*>(address), &info) || !info.dli_fname) {
        if (log)
            OsLogSerious("dladdr failed...");
        return;
    }
    const char* const slash = strrchr(info.dli_fname, '/');
    const std::string file = slash ? slash + 1 : info.dli_fname;
    std::string found = info.dli_fname;
    if (found[0] != '/') {
        ProcessSearch search{"/" + found + ".", {}};
        dl_iterate_phdr(ProcessSearchObject, &search);
        if (!search.strFound.empty())
            found = search.strFound;
        else if (program.ends_with("/" + file))
            found = program;
        else if (char absolute[PATH_MAX]; realpath(info.dli_fname, absolute))
            found = absolute;  // loaded by a path from the current folder
    }
    COsString::SStrCpy(path, size, found.c_str());
}

static mode_t ProcessModeFor(EOSFILEACCESS access, mode_t mode)
{
    constexpr mode_t read = S_IRUSR | S_IRGRP, write = S_IWUSR | S_IWGRP, execute = S_IXUSR | S_IXGRP;
    switch (access) {
    case OS_FILEACCESS_READ: return (mode | read) & ~write;
    case OS_FILEACCESS_WRITE: return (mode | write) & ~read;
    case OS_FILEACCESS_READWRITE: return mode | read | write;
    case OS_FILEACCESS_EXECUTE: return mode | execute;
    }
    return mode;
}

EOSSTS COsCfg::SetAccess(const char* path, EOSFILEACCESS access)
{
    struct stat info;
    if (!path || OsPathStat(path, &info) != 0) {
        OsLogDebug("file not found...<%s>", path ? path : "");
        return path ? OsPathFailure(OS_STS_FAIL) : OS_STS_FAIL;
    }
    if (access < OS_FILEACCESS_READ || access > OS_FILEACCESS_EXECUTE) {
        OsLogSerious("unrecognized a_eosfileaccess...%d", access);
        return OS_STS_FAIL;
    }
    if (OsPathChmod(path, [access](mode_t mode) { return ProcessModeFor(access, mode); }) != 0) {
        OsLogDebug("chmod failed...<%s>", path);
        return OsPathFailure(OS_STS_FAIL);
    }
    return OS_STS_SUCCESS;
}

const char* COsCfg::GetVersion()
{
    thread_local char s_szVersion[32];
    const OsCfgValues* const values = OsCfgCurrentValues();
    const bool configured = values && values->m_blVersionFromConfiguration;
    char version[32] = "";
    if (configured ||
        COsResource::GetVersion("OsResourceGetLocal", version, sizeof(version), "VERSION", true) != OS_STS_SUCCESS) {
        auto field = [](EOSCFGTAG tag) { return static_cast<int>(strtol(OsCfgSetting(tag), nullptr, 0)); };
        COsString::StrConvertVersionFromFields(version, sizeof(version), true, field(OS_CFGTAG_VERSION_MAJORNUM),
                                               field(OS_CFGTAG_VERSION_MINORNUM), field(OS_CFGTAG_VERSION_PATCHNUM),
                                               field(OS_CFGTAG_VERSION_BUILDNUM));
    }
    memcpy(s_szVersion, version, sizeof(s_szVersion));
    return s_szVersion;
}

bool COsCfg::IsVelmond()
{
    static const bool s_blVelmond = [] {
        const std::string program = ProcessProgramPath();
        if (program.empty())
            OsLogError("readlink failed...");
        return program.find("velmond") != std::string::npos;
    }();
    return s_blVelmond;
}

// clang-format off
const char* COsCfg::GetDrvletApp() { return s_osservicesdrvletinfo.szDrvletApp; }
const char* COsCfg::GetDrvletCallersuniquename() { return s_osservicesdrvletinfo.szCallersUniqueName; }
const char* COsCfg::GetDrvletIdentity() { return s_osservicesdrvletinfo.szDrvletIdentity; }
const char* COsCfg::GetDrvletModeldir() { return s_osservicesdrvletinfo.szModelDirectory; }
// clang-format on

// "prefix-drvlet-app" is a "drvlet-app". Fixed once the hand-over has been read.
const char* COsCfg::GetDrvletType()
{
    const char* const name = s_osservicesdrvletinfo.szCallersUniqueName;
    const char* const type = s_osservicesdrvletinfo.blProcessed ? strstr(name, "-drvlet-") : nullptr;
    return type ? type + 1 : "";
}

bool COsCfg::IsTopmostApplication()
{
    return s_blTopMostApplication;
}
bool COsCfg::DisableCreateDirectory()
{
    return s_blDisableCreateDirectory;
}

// What other platforms answer differently.
// clang-format off
bool COsCfg::IsWia() { return false; }
bool COsCfg::IsWiaDisabled() { return true; }
bool COsCfg::IsXp() { return false; }
bool COsCfg::IsUsersFolderRemote() { return false; }
bool COsCfg::IsDebugging() { return false; }
bool COsCfg::IsDebuggingLive() { return false; }
bool COsCfg::PcIsServerSystem() { return false; }
// clang-format on
void COsCfg::DebugDelay() {}
EOSSTS COsCfg::WriteRegistry()
{
    return OS_STS_SUCCESS;
}
void COsCfg::CreateSecurityAttributes(const char*) {}
void COsCfg::DestroySecurityAttributes() {}
void* COsCfg::GetSecurityAttributesFile()
{
    return nullptr;
}
void* COsCfg::GetSecurityAttributesEvent()
{
    return nullptr;
}
void* COsCfg::GetSecurityAttributesMutex()
{
    return nullptr;
}

EOSSTS COsCfgImpl::SetFolders()
{
    OsLogSerious("Not supported");
    return OS_STS_FAIL;
}

char** COsCfg::GetThrowAwayPointer()
{
    static thread_local char* s_szThrowAway;
    return &s_szThrowAway;
}
