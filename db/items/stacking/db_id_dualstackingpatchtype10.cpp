// Needs a second key, "dualstackingpatchtype10thru15", besides "dualstacking"; access then follows
// the dual stacking switch.
#define OS_UNIT "db_id_dualstackingpatchtype10"

#include "db/items/stacking/db_dualstacking.h"

EDBSTS CDUALSTACKINGPATCHTYPE10::FixDefault()
{
    return DbSupportedByKeys(this, {"dualstacking", "dualstackingpatchtype10thru15"});
}
EDBSTS CDUALSTACKINGPATCHTYPE10::FixCurrent()
{
    return DbRecheckAccess(this, {DB_ID_DUALSTACKINGENABLED});
}
EDBSTS CDUALSTACKINGPATCHTYPE10::FixAccess()
{
    return DbAccessIf(this, DbIsDualStacking());
}
