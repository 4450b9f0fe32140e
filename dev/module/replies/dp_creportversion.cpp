#define OS_UNIT "dp_creportversion"

#include <cstdlib>
#include <cstring>
#include <string>

#include "db/core/database/db_cdatabase.h"
#include "db/core/model/db_cdbversion.h"
#include "dev/module/replies/dp_reports.h"

namespace {

using VersionSetter = void (CDbVersion::*)(const char*);

EOSSTS VersionStore(const OsXmlCallback* element, const char* version, VersionSetter adf, VersionSetter flatbed)
{
    if (CDatabase* const database = DpDatabase(element))
        (database->GetDbVersion()->*(DpFirmware(element) == DB_ID_FIRMWARE_ENUM_FLATBED ? flatbed : adf))(version);
    return OS_STS_SUCCESS;
}

}  // namespace

std::string DpVersionText(const char* number)
{
    if (strchr(number, '.'))
        return number;
    const unsigned long value = strtoul(number, nullptr, 10);
    const unsigned long third = value / 100 % 100;
    const unsigned long fourth = value % 100;
    std::string text = std::to_string(value / 1000000) + "." + std::to_string(value / 10000 % 100);
    if (third || fourth)
        text += "." + std::to_string(third);
    if (fourth)
        text += "." + std::to_string(fourth);
    return text;
}

EOSSTS CReportVersion::EnterReportversionVersionnumber(OsXmlCallback* element)
{
    const std::string version = DpVersionText(element->szContent);
    VersionStore(element, version.c_str(), &CDbVersion::SetVersionNumberAdf, &CDbVersion::SetVersionNumberFlatbed);
    return VersionStore(element, version.c_str(), &CDbVersion::SetVersionFirmwareAdf,
                        &CDbVersion::SetVersionFirmwareFlatbed);
}

EOSSTS CReportVersion::EnterReportversionVersiontext(OsXmlCallback* element)
{
    return VersionStore(element, element->szContent, &CDbVersion::SetVersionTextAdf, &CDbVersion::SetVersionTextFlatbed);
}

#define DP_VERSION(element, Adf, Flatbed)                                                                               \
    EOSSTS CReportVersionUser::EnterReportversionuser##element(OsXmlCallback* report)                                   \
    {                                                                                                                   \
        return VersionStore(report, report->szContent, &CDbVersion::SetVersion##Adf, &CDbVersion::SetVersion##Flatbed); \
    }
DP_VERSION(Versiondevicemanager, DeviceManagerAdf, DeviceManagerFlatbed)
DP_VERSION(Versionfirmware, FirmwareAdf, FirmwareFlatbed)
DP_VERSION(Versionfirmwaretcm, FirmwareTcmAdf, FirmwareTcmFlatbed)
DP_VERSION(Versionziriv, ZirivAdf, ZirivFlatbed)
DP_VERSION(Versiondevice, DeviceAdf, DeviceFlatbed)
DP_VERSION(Versionui, Ui, Ui)
#undef DP_VERSION
