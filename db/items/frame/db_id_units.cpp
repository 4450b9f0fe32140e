#define OS_UNIT "db_id_units"

#include <strings.h>

#include "db/items/db_rules.h"
#include "os/core/text/os_coslocale.h"

EDBSTS CUNITS::FixDefault()
{
    constexpr int kMetric = 1;
    const char* const forced = DbCfgSetting(DB_CFGTAG_FORCEUNITS);
    const bool inches = strcasecmp(forced, "inches") == 0 ||
                        (strcasecmp(forced, "centimeters") != 0 && COsLocale::GetMeasurement() != kMetric);
    SetOwnDefaultLong(inches ? DB_ID_UNITS_ENUM_INCHES : DB_ID_UNITS_ENUM_CENTIMETERS);
    FixDefaultReset();
    return DB_STS_SUCCESS;
}
