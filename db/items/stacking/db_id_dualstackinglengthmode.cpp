// Needs the "dualstacking" key, and opens or closes with the switch that turns dual stacking on.
#define OS_UNIT "db_id_dualstackinglengthmode"

#include "db/items/stacking/db_dualstacking.h"

EDBSTS CDUALSTACKINGLENGTHMODE::FixDefault()
{
    return DbSupportedByKey(this, "dualstacking");
}
EDBSTS CDUALSTACKINGLENGTHMODE::FixCurrent()
{
    return DbRecheckAccess(this, {DB_ID_DUALSTACKINGENABLED});
}
EDBSTS CDUALSTACKINGLENGTHMODE::FixAccess()
{
    return DbAccessIf(this, DbIsDualStacking());
}
