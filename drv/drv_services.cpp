#define OS_UNIT "drv_services"

#include "drv/drv_services.h"

#include <cstdio>
#include <cstring>
#include <mutex>

#include "os/config/os_coscfg.h"
#include "os/config/os_services.h"
#include "os/usb/os_cosusb.h"

namespace {

constexpr OsCfgLookup kDrvSections[] = {
    {"dsIdentity", 1001}, {"Images", 1002}, {"Simulation", 1003}, {"EncryptionProfiles", 1004}, {nullptr, OS_CFG_LOCAL},
};

// The driver's own settings. A tag that nothing reads keeps the others' numbers in place.
constexpr OsCfgLookup kDrvTags[] = {
    {"ForceUnits", 1001},
    {"ForceHistoryOff", 1002},
    {"ForceOpenTimeout", 1003},
    {"Unused1004", 1004},
    {"ForceProfileResetAll", 1005},
    {"Unused1006", 1006},
    {"Unused1007", 1007},
    {"Unused1008", 1008},
    {"ForceIndicatorsWarmup", 1009},
    {"ForceIndicators", 1010},
    {"ForceZirivUseImageEnd", 1011},
    {"ForceImageCacheSize200", 1012},
    {"ForceImageCacheSize300", 1013},
    {"ForceIndicatorsWarmupNoFix", 1014},
    {"Unused1015", 1015},
    {"Unused1016", 1016},
    {"Unused1017", 1017},
    {"Unused1018", 1018},
    {"Unused1019", 1019},
    {"ForceRemoveBw", 1020},
    {"Unused1021", 1021},
    {"ForceSetAlwaysSets", 1022},
    {"ForcePatchCodeDetectionEnabled", 1023},
    {"Unused1024", 1024},
    {"Unused1025", 1025},
    {"ForceSheetCount", 1026},
    {"ForceImageCount", 1027},
    {"ForceImageEndBlankZirivImages", 1028},
    {"Unused1029", 1029},
    {"Unused1030", 1030},
    {"Unused1031", 1031},
    {"Unused1032", 1032},
    {"ForceUpdateScannerOnOpen", 1033},
    {"ForceProfileConfig", 1034},
    {"Unused1035", 1035},
    {"Unused1036", 1036},
    {"ForceSleeveDocumentFix", 1037},
    {"Unused1038", 1038},
    {"Unused1039", 1039},
    {"Unused1040", 1040},
    {"Unused1041", 1041},
    {"ForceZirivCall", 1042},
    {"ForceZirivOff", 1043},
    {"SkipIAValidation", 1044},
    {"ForceAllowRearOnly", 1045},
    {"ForceBarcodeSubCommandOff", 1046},
    {"ForceImageCacheSize", 1047},
    {"Unused1048", 1048},
    {"ForceFeederLoaded", 1049},
    {"Unused1050", 1050},
    {"ForceProfileSync", 1051},
    {"ForceAutoScan", 1052},
    {"Unused1053", 1053},
    {"Unused1054", 1054},
    {"Unused1055", 1055},
    {"Unused1056", 1056},
    {"simulation", 1057},
    {"Unused1058", 1058},
    {"simflatbed", 1059},
    {"Unused1060", 1060},
    {"Unused1061", 1061},
    {"Unused1062", 1062},
    {"Unused1063", 1063},
    {"Unused1064", 1064},
    {"Unused1065", 1065},
    {nullptr, OS_CFG_LOCAL},
};

struct DrvDefault {
    int tag;
    const char* value;
};
constexpr DrvDefault kDrvDefaults[] = {
    {1012, "0"}, {1013, "0"}, {1023, "3"}, {1028, "0"}, {1044, "0"}, {1047, "0"}, {1049, "1"},
};

OsCfgCell s_drvCells[std::size(kDrvSections) * std::size(kDrvTags)];

std::mutex s_drvServicesMutex;
int s_drvServicesCount = 0;
bool s_drvServicesStarted = false;

}  // namespace

bool DrvServicesAcquire(const char* task)
{
    const std::lock_guard<std::mutex> lock(s_drvServicesMutex);
    if (s_drvServicesCount == 0) {
        if (s_drvServicesStarted)
            return false;
        s_drvServicesStarted = true;
        OsServicesProcessInterfaceOpen(task && strstr(task, "<interfaceopen>") ? task : "<interfaceopen></interfaceopen>", false);

        constexpr int kIdentity = 1;  // the first section
        for (const DrvDefault& one : kDrvDefaults)
            s_drvCells[kIdentity * std::size(kDrvTags) + one.tag - OS_CFG_LOCAL].szValue = one.value;
        char arguments[256];
        snprintf(arguments, sizeof arguments,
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
    if (s_drvServicesCount > 0 && --s_drvServicesCount == 0)
        OsServicesStop();
}
