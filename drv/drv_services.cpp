#define OS_UNIT "drv_services"

#include "drv/drv_services.h"

#include <dlfcn.h>

#include <cstdio>
#include <cstring>
#include <mutex>
#include <utility>

#include "db/core/db_cfg.h"
#include "os/config/os_services.h"
#include "os/usb/os_cosusb.h"

namespace {

constexpr OsCfgLookup kDrvSections[] = {
    {"dsIdentity", DB_CFGSECTION_DSIDENTITY},
    {"Images", DB_CFGSECTION_IMAGES},
    {"Simulation", DB_CFGSECTION_SIMULATION},
    {"EncryptionProfiles", DB_CFGSECTION_ENCRYPTIONPROFILES},
    {nullptr, OS_CFG_LOCAL},
};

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

// Applications unload the library when their scanner was busy, or forget to close it. It stays loaded nevertheless as long
// as the services run: their threads are in its code.
void* s_drvServicesLibrary = nullptr;

void* OpenOwnLibrary()
{
    Dl_info file{};
    return dladdr(&s_drvServicesLibrary, &file) ? dlopen(file.dli_fname, RTLD_LAZY | RTLD_NOLOAD) : nullptr;
}

}  // namespace

bool DrvServicesAcquire(const char* task)
{
    const std::lock_guard<std::mutex> lock(s_drvServicesMutex);
    if (s_drvServicesCount == 0) {
        if (s_drvServicesStarted)
            return false;
        s_drvServicesStarted = true;
        s_drvServicesLibrary = OpenOwnLibrary();
        OsServicesProcessInterfaceOpen(task && strstr(task, "<interfaceopen>") ? task : "<interfaceopen></interfaceopen>",
                                       false);

        constexpr size_t kIdentity = DB_CFGSECTION_DSIDENTITY - OS_CFG_LOCAL;
        for (const DrvDefault& one : kDrvDefaults)
            s_drvCells[kIdentity * std::size(kDrvTags) + one.tag - OS_CFG_LOCAL].szValue = one.value;
        char arguments[256];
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
    if (s_drvServicesCount == 0 || --s_drvServicesCount > 0)
        return;
    OsServicesStop();
    if (void* const library = std::exchange(s_drvServicesLibrary, nullptr))
        dlclose(library);  // the caller has it open, too
}
