#define OS_UNIT "db_id_backgroundadjustapplyto"

#include "db/items/db_rules.h"

EDBSTS CBACKGROUNDADJUSTAPPLYTO::FixCurrent()
{
    return DbRecheckAccess(this, {DB_ID_BACKGROUNDADJUSTMODE}, true);
}

EDBSTS CBACKGROUNDADJUSTAPPLYTO::FixAccess()
{
    if (GetAccess() == DB_ACCESS_UNDEFINED || !DbIsColorBin(GetBin()))
        return DB_STS_SUCCESS;
    return DbAccessIf(this,
                      DbValueInBin(DB_ID_BACKGROUNDADJUSTMODE, GetBin()) == DB_ID_BACKGROUNDADJUSTMODE_ENUM_CHANGETOWHITE);
}
