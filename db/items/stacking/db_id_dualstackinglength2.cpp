// Holds the upper of the two stacking lengths and keeps it from dropping below the first.
#define OS_UNIT "db_id_dualstackinglength2"

#include "db/items/stacking/db_dualstacking.h"

EDBSTS CDUALSTACKINGLENGTH2::FixDefault()
{
    return DbDualStackingLength(this, "dualstackinglength2");
}

EDBSTS CDUALSTACKINGLENGTH2::FixCurrent()
{
    DbKeepNotBelow(this, DB_ID_DUALSTACKINGLENGTH1);
    return DbRecheckAccess(this, {DB_ID_DUALSTACKINGENABLED, DB_ID_DUALSTACKINGLENGTHMODE});
}

EDBSTS CDUALSTACKINGLENGTH2::FixAccess()
{
    // Hidden unless the mode is "between"; in that mode it's merely disabled while dual stacking
    // is off.
    const bool between = DbValue(DB_ID_DUALSTACKINGLENGTHMODE) == DB_ID_DUALSTACKINGLENGTHMODE_ENUM_BETWEEN;
    return DbAccessIf(this, between && DbIsDualStacking(), DB_ACCESS_READWRITE,
                      between ? DB_ACCESS_DISABLED : DB_ACCESS_HIDDEN);
}
