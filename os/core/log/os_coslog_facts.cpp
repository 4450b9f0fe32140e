// Collects the lines that the log's header shows about machine, operating system, program and,
// inside a library, the library itself. LogGatherFacts is the entry; it also looks up the account
// that a new log file is given to. Setup calls it only when a header is due, and PrintHeader later
// prints the facts in the order in which they are stored here. A value that can't be found becomes
// a placeholder, so the header is still written.
#define OS_UNIT "os_coslog"

// What the log's header tells about system, program and user.

#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include <dlfcn.h>

#include "os/config/os_coscfg.h"
#include "os/core/log/os_coslogimpl.h"
#include "os/core/memory/os_cosmem.h"
#include "os/core/os_user.h"
#include "os/core/text/os_cosstring.h"
#include "os/core/threads/os_costhread.h"
#include "os/files/os_cosfile.h"
#include "os/xml/os_cosresource.h"

namespace {

// The buffer starts empty, so a version that wasn't filled in shows as "(none)" without a look at
// the call's status.
std::string LogVersionResource(const char* file, const char* resource)
{
    char version[64] = "";
    COsResource::GetVersion(file, version, sizeof version, resource, true);
    return version[0] ? version : "(none)";
}

// Puts the version together from four settings, which needs the configuration object. Without
// that, or when the conversion leaves the buffer empty, the answer is "(n/a)".
std::string LogConfiguredVersion()
{
    if (!g_poscfg)
        return "(n/a)";
    const auto field = [](EOSCFGTAG tag) { return static_cast<int>(strtol(OsCfgSetting(tag), nullptr, 10)); };
    char version[64] = "";
    COsString::StrConvertVersionFromFields(version, sizeof version, true, field(OS_CFGTAG_VERSION_MAJORNUM),
                                           field(OS_CFGTAG_VERSION_MINORNUM), field(OS_CFGTAG_VERSION_PATCHNUM),
                                           field(OS_CFGTAG_VERSION_BUILDNUM));
    return version[0] ? version : "(n/a)";
}

// The number of the installation medium, from the model's setup.txt.
std::string LogMediumNumber()
{
    char path[512] = "";
    char cd[64] = "";
    // The order of the tests counts: the path is filled in by GetPath, and ProfileGet needs both
    // the object and the file.
    if (g_poscfg && COsCfg::GetPath(path, sizeof path, OS_PATH_READABLE_FILE_MODELDIR_SETUPTXT) == OS_STS_SUCCESS &&
        COsFile::Exists(path))
        g_poscfg->ProfileGet(path, "versions", "CD", cd, sizeof cd, true, false);
    return cd[0] ? cd : "(n/a)";
}

// The kernel separates the arguments with zero bytes, and the string made from the buffer ends at
// the first. "scan", zero, "-v" thus gives "scan": the program as it was called, which may be a
// relative path. An unreadable file gives an empty string.
std::string LogProgramPath()
{
    char path[512] = "";
    if (FILE* const file = fopen("/proc/self/cmdline", "re")) {
        const size_t length = fread(path, 1, sizeof path - 1, file);
        path[length] = '\0';
        fclose(file);
    }
    return path;
}

std::string LogText(const char* format, ...) __attribute__((format(printf, 1, 2)));
// Cuts the text at 1023 characters. Longer parts, such as the program's path, are added as strings
// by the caller instead.
std::string LogText(const char* format, ...)
{
    char text[1024];
    va_list args;
    va_start(args, format);
    vsnprintf(text, sizeof text, format, args);
    va_end(args);
    return text;
}

std::string LogSystemFacts()
{
    static constexpr const char* s_aszIntegrity[] = {"undefined", "protected-low",  "low",  "protected-medium",
                                                     "medium",    "protected-high", "high", "last"};
    const auto number = [](EOSCFGINFO item) { return static_cast<int>(COsCfg::InfoGetLong(item, 0, false)); };
    const auto large = [](EOSCFGINFO item) { return static_cast<long long>(COsCfg::InfoGetLongLong(item, 0, false)); };
    const int bits = number(OS_CFGINFO_CPU_MACHINEBITS);
    // The pmask and cpurev fields are constant zeros here. The casts in the helpers above make
    // each argument fit its conversion in the format.
    return LogText(
        "### systemInfo <arch:%d ps:%d pmask:0x%08lx ncpu:%d cputype:%d cpulevel:%d cpurev:%d bits:proc-%d/mach-%d "
        "spd:~%d pid:%llu pmem:%lld/%lld vmem:%lld/%lld memload:%d integrity:%s>",
        bits == 64 ? 9 : 0, static_cast<int>(COsMem::GetPageSize()), 0UL, number(OS_CFGINFO_CPU_TOTAL),
        number(OS_CFGINFO_CPU_MODEL), number(OS_CFGINFO_CPU_LEVEL), 0, number(OS_CFGINFO_CPU_PROCESSBITS), bits,
        number(OS_CFGINFO_CPU_MHZ), COsThread::GetProcessId(), large(OS_CFGINFO_MEM_TOTALPHYSICAL),
        large(OS_CFGINFO_MEM_AVAILABLEPHYSICAL), large(OS_CFGINFO_MEM_TOTALVIRTUAL), large(OS_CFGINFO_MEM_AVAILABLEVIRTUAL),
        number(OS_CFGINFO_MEM_LOAD), s_aszIntegrity[std::clamp(COsThread::GetProcessIntegrity(), 0, 7)]);
}

}  // namespace

void LogGatherFacts(LogSettings& settings)
{
    // Without an account uid and gid stay as they came. LogOpenAppend changes no owner while uid
    // is -1.
    if (const std::optional<OsUserAccount> account = OsFindUserAccount(COsCfg::GetUsername())) {
        settings.uid = account->user;
        settings.gid = account->group;
    }

    const bool library = COsCfg::IsLibrary();
    const std::string program = LogProgramPath();
    const std::string cd = LogMediumNumber();
    const auto versions = [&cd](const std::string& configured, const char* file) {
        return "cd=" + cd + " versioncfg=" + configured + " versionresource=" + LogVersionResource(file, "VERSION") +
               " versionsimple=" + LogVersionResource(file, "VERSIONSIMPLE");
    };
    // Replaces the facts of an earlier header. The order matters to PrintHeader, which gives the
    // second fact, osInfo, the longer time stamp.
    settings.facts = {
        LogSystemFacts(),
        LogText("### osInfo <Os:%s Kernel:%s>", COsCfg::InfoGetString(OS_CFGINFO_OS_NAMESTRING, 0, false),
                COsCfg::InfoGetString(OS_CFGINFO_OS_KERNELVERSIONSTRING, 0, false)),
        "### appInfo <" + program + "> " +
            (library ? versions("(n/a)", program.c_str()) : versions(LogConfiguredVersion(), OS_RESOURCE_LOCAL)),
    };
    if (!library)
        return;
    Dl_info info{};
    // Asks for the module that holds this very function, which is the library. If the lookup
    // fails, info stays zeroed and the name is printed empty.
    dladdr(reinterpret_cast<const void*>(&LogGatherFacts), &info);
    settings.facts.push_back(LogText("### dllInfo <%s> %p ", info.dli_fname ? info.dli_fname : "", info.dli_fbase) +
                             versions(LogConfiguredVersion(), OS_RESOURCE_LOCAL));
}
