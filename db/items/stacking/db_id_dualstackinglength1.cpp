// Holds the lower of the two stacking lengths and keeps it from passing the second.
#define OS_UNIT "db_id_dualstackinglength1"

#include "db/items/stacking/db_dualstacking.h"

EDBSTS CDUALSTACKINGLENGTH1::FixDefault()
{
    return DbDualStackingLength(this, "dualstackinglength1");
}

EDBSTS CDUALSTACKINGLENGTH1::FixCurrent()
{
    DbKeepNotAbove(this, DB_ID_DUALSTACKINGLENGTH2);
    return DbRecheckAccess(this, {DB_ID_DUALSTACKINGENABLED, DB_ID_DUALSTACKINGLENGTHMODE});
}

EDBSTS CDUALSTACKINGLENGTH1::FixAccess()
{
    constexpr int kNone = DB_ID_DUALSTACKINGLENGTHMODE_ENUM_NONE;
    // Any mode other than "none" compares with at least this length, so it opens for all of those
    // while dual stacking is on.
    return DbAccessIf(this, DbIsDualStacking() && DbValue(DB_ID_DUALSTACKINGLENGTHMODE, kNone) != kNone);
}
