#define OS_UNIT "db_id_backgroundadjustaggressiveness"

#include "db/items/db_rules.h"

EDBSTS CBACKGROUNDADJUSTAGGRESSIVENESS::FixCurrent()
{
    return DbRecheckAccess(this, {DB_ID_BACKGROUNDADJUSTMODE}, true);
}

EDBSTS CBACKGROUNDADJUSTAGGRESSIVENESS::FixAccess()
{
    if (GetAccess() == DB_ACCESS_UNDEFINED || !DbIsColorBin(GetBin()))
        return DB_STS_SUCCESS;
    const int mode = DbValueInWindow(0, DB_ID_BACKGROUNDADJUSTMODE, GetBin());
    return DbAccessIf(
        this, mode != DB_ID_BACKGROUNDADJUSTMODE_ENUM_NONE && mode != DB_ID_BACKGROUNDADJUSTMODE_ENUM_AUTOMATICBASIC);
}
