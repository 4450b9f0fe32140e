// Lets the flavor of the codes be set only for Group 4 images outside the colour bins.
#define OS_UNIT "db_id_pixelflavorcodes"

#include "db/items/db_rules.h"
#include "os/core/os_habits.h"

EDBSTS CPIXELFLAVORCODES::FixCurrent()
{
    return DbRecheckAccess(this, {DB_ID_COMPRESSION}, true);
}

EDBSTS CPIXELFLAVORCODES::FixAccess()
{
    if (DbIsColorBin(GetBin()))
        return DbAccessIf(this, false);
    switch (DbValueInWindow(0, DB_ID_COMPRESSION, GetBin())) {
    case DB_ID_COMPRESSION_ENUM_NONE: return DbAccessIf(this, false);
    case DB_ID_COMPRESSION_ENUM_GROUP4: return DbAccessIf(this, true);
    // Such a bin should hold one of the two above; another value leaves the access alone.
    default: OsLogSerious("bad compression..."); return DB_STS_FAIL;
    }
}
