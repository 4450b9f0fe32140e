#define OS_UNIT "db_id_units"

#include <strings.h>

#include "db/items/db_rules.h"
#include "os/config/os_coscfg.h"
#include "os/core/os_coslocale.h"

EDBSTS CUNITS::FixDefault()
{
    constexpr uint32_t kDriver = 1001;
    constexpr uint32_t kForceUnits = 1001;
    constexpr int kMetric = 1;
    const char* const forced = g_poscfg ? g_poscfg->Get(kDriver, kForceUnits) : "";
    const bool inches = strcasecmp(forced, "inches") == 0 ||
                        (strcasecmp(forced, "centimeters") != 0 && COsLocale::GetMeasurement() != kMetric);
    SetOwnDefaultLong(inches ? DB_ID_UNITS_ENUM_INCHES : DB_ID_UNITS_ENUM_CENTIMETERS);
    FixDefaultReset();
    return DB_STS_SUCCESS;
}
