#define OS_UNIT "db_dualstacking"

#include "db/items/stacking/db_dualstacking.h"

#include <string>

EDBSTS DbDualStackingLength(CDbRange* item, const char* key)
{
    const auto has = [](const std::string& one) { return DbItems()->ConfigExists(one.c_str(), DB_CONFIGTARGET_MODEL); };
    if (!has("dualstacking"))
        item->SetAccess(DB_ACCESS_UNDEFINED);
    else if (has(std::string(key) + "_rangemin") && has(std::string(key) + "_rangemax"))
        DbRangeFromMinimum(item, key);
    return DB_STS_SUCCESS;
}
