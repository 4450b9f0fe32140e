// Depends on the boldness mode being automatic, but only for colour images.
#define OS_UNIT "db_id_foregroundboldnessaggressiveness"

#include "db/items/db_rules.h"

EDBSTS CFOREGROUNDBOLDNESSAGGRESSIVENESS::FixCurrent()
{
    return DbRecheckAccess(this, {DB_ID_FOREGROUNDBOLDNESSMODE}, true);
}

EDBSTS CFOREGROUNDBOLDNESSAGGRESSIVENESS::FixAccess()
{
    // Bitonal images leave here with the access they had, whatever the mode is.
    if (GetAccess() == DB_ACCESS_UNDEFINED || !DbIsColorBin(GetBin()))
        return DB_STS_SUCCESS;
    return DbAccessIf(
        this, DbValueInWindow(0, DB_ID_FOREGROUNDBOLDNESSMODE, GetBin()) == DB_ID_FOREGROUNDBOLDNESSMODE_ENUM_AUTOMATIC);
}
