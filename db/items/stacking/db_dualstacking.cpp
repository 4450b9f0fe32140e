// Makes a length undefined without dual stacking, and otherwise reads its limits if both are
// configured.
#define OS_UNIT "db_dualstacking"

#include "db/items/stacking/db_dualstacking.h"

#include <string>

// For "dualstackinglength1" the keys are "dualstackinglength1_rangemin" and
// "dualstackinglength1_rangemax"; with just one of them, no limits are read.
EDBSTS DbDualStackingLength(CDbRange* item, const char* key)
{
    if (!DbHasKey("dualstacking"))
        item->SetAccess(DB_ACCESS_UNDEFINED);
    else if (DbHasKey((std::string(key) + "_rangemin").c_str()) && DbHasKey((std::string(key) + "_rangemax").c_str()))
        DbRangeFromMinimum(item, key);
    return DB_STS_SUCCESS;
}
