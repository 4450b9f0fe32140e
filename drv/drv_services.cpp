// Starts the framework's services for the first entry point that asks, counts who uses them, and
// stops them with the last release. One mutex guards the count, the started flag and the library
// handle; the process id is atomic and can be read without it. Before the start, a table of
// settings gets the driver's defaults, and its address goes to the services as text. The check of
// the data folder stands apart from the count and only logs what it finds.
#define OS_UNIT "drv_services"

#include "drv/drv_services.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <mutex>
#include <string>
#include <utility>

#include "db/core/db_cfg.h"
#include "os/config/os_coscfg.h"
#include "os/config/os_services.h"
#include "os/core/log/os_lastresort.h"
#include "os/core/os_standardstreams.h"
#include "os/files/os_sharedpath.h"
#include "os/usb/os_cosusb.h"

namespace {

constexpr OsCfgLookup kDrvSections[] = {
    {"dsIdentity", DB_CFGSECTION_DSIDENTITY},
    {"Images", DB_CFGSECTION_IMAGES},
    {"Simulation", DB_CFGSECTION_SIMULATION},
    {"EncryptionProfiles", DB_CFGSECTION_ENCRYPTIONPROFILES},
    {nullptr, OS_CFG_LOCAL},
};

// Made from the same list as kDrvDefaults. The closing null entry counts in std::size, so a row of
// s_drvCells has one cell more than there are tags.
constexpr OsCfgLookup kDrvTags[] = {
#define DB_CFG_TAG(number, symbol, name, value) {name, number},
#include "db/core/db_cfg_tags.inc"
#undef DB_CFG_TAG
    {nullptr, OS_CFG_LOCAL},
};

struct DrvDefault {
    EDBCFGTAG tag;
    const char* value;
};
constexpr DrvDefault kDrvDefaults[] = {
#define DB_CFG_TAG(number, symbol, name, value) {DB_CFGTAG_##symbol, value},
#include "db/core/db_cfg_tags.inc"
#undef DB_CFG_TAG
};

OsCfgCell s_drvCells[std::size(kDrvSections) * std::size(kDrvTags)];

std::mutex s_drvServicesMutex;
int s_drvServicesCount = 0;
bool s_drvServicesStarted = false;
std::atomic<pid_t> s_drvServicesProcess{0};  // that has them; 0: none

// Applications unload the library when their scanner was busy, or forget to close it. It stays loaded nevertheless as long
// as the services run: their threads are in its code.
void* s_drvServicesLibrary = nullptr;

void* OpenOwnLibrary()
{
    // The address of a variable in this library leads to its file. RTLD_NOLOAD loads nothing: it
    // gives a handle to what is loaded already and counts one more user of it.
    Dl_info file{};
    return dladdr(&s_drvServicesLibrary, &file) ? dlopen(file.dli_fname, RTLD_LAZY | RTLD_NOLOAD) : nullptr;
}

// 0, or the errno. Only a write tells that a disk is full.
int TryToWriteIn(const std::string& folder)
{
    constexpr char kSomething[4096] = {};
    const std::string file = folder + "/writable." + std::to_string(getpid());
    const OsOpenedFile probe = OsPathOpen(file.c_str(), O_WRONLY | O_CREAT | O_EXCL, 0600, OS_PATHFLAG_QUIET);
    if (!probe)
        return errno;
    // Taken before the unlink, which may change errno itself.
    const int failure = write(probe.Get(), kSomething, sizeof kSomething) < 0 ? errno : 0;
    OsPathUnlink(file.c_str());
    return failure;
}

}  // namespace

bool DrvServicesAreOfAnotherProcess()
{
    // No lock here: in a forked child the copy of the mutex may be locked by a thread that the
    // child doesn't have.
    const pid_t process = s_drvServicesProcess;
    return process != 0 && process != getpid();
}

bool DrvServicesAcquire(const char* task)
{
    const std::lock_guard<std::mutex> lock(s_drvServicesMutex);
    OsOpenStandardStreams();
    if (s_drvServicesCount == 0) {
        // The flag survives the last release, so a count of 0 with the flag set means a second
        // start in the same load.
        if (s_drvServicesStarted) {
            OsLogLastResort(
                "the driver can't open again before its library was unloaded: a program that is linked with it opens "
                "it only once");
            return false;
        }
        s_drvServicesStarted = true;
        s_drvServicesProcess = getpid();
        s_drvServicesLibrary = OpenOwnLibrary();
        OsServicesProcessInterfaceOpen(task && strstr(task, "<interfaceopen>") ? task : "<interfaceopen></interfaceopen>",
                                       false);

        constexpr size_t kIdentity = DB_CFGSECTION_DSIDENTITY - OS_CFG_LOCAL;
        // Row times row width plus column: with n entries in kDrvTags, the tag OS_CFG_LOCAL + 3
        // gets cell kIdentity * n + 3.
        for (const DrvDefault& one : kDrvDefaults)
            s_drvCells[kIdentity * std::size(kDrvTags) + one.tag - OS_CFG_LOCAL].szValue = one.value;
        char arguments[256];
        // The services get only addresses, so the tables must be static. The text takes about 102
        // characters and three 64-bit pointers up to 18 each, 156 in all.
        snprintf(
            arguments, sizeof arguments,
            "<arguments><cfgsectionptr>%p</cfgsectionptr><cfgtagptr>%p</cfgtagptr><cfgdataptr>%p</cfgdataptr></arguments>",
            static_cast<const void*>(kDrvSections), static_cast<const void*>(kDrvTags), static_cast<void*>(s_drvCells));
        OsServicesStart(arguments, 1);
        COsUsb::StartVelmondDesktop(0, false);
    }
    ++s_drvServicesCount;
    return true;
}

void DrvServicesRelease()
{
    const std::lock_guard<std::mutex> lock(s_drvServicesMutex);
    // A release too many does nothing; the count never falls below zero.
    if (s_drvServicesCount == 0 || --s_drvServicesCount > 0)
        return;
    OsServicesStop();
    s_drvServicesProcess = 0;
    if (void* const library = std::exchange(s_drvServicesLibrary, nullptr))
        dlclose(library);  // the caller has it open, too
}

void DrvServicesCheckDataFolder()
{
    const std::string root = OsCfgSetting(OS_CFGTAG_ROOTPATH);
    if (root.empty())
        return;
    std::string fault;
    if (struct stat status; OsPathStat(root.c_str(), &status) != 0)
        fault = "is missing, and can't be made";
    else if (const int failure = TryToWriteIn(root))
        fault = std::string("can't be written: ") + strerror(failure);
    if (!fault.empty())
        OsLogLastResort("the driver can't open: its data folder " + fault + "...<" + root + ">");
}
