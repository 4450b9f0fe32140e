// Shares its two support keys with the other types from 10 to 15 and is rechecked when dual
// stacking is switched.
#define OS_UNIT "db_id_dualstackingpatchtype13"

#include "db/items/stacking/db_dualstacking.h"

EDBSTS CDUALSTACKINGPATCHTYPE13::FixDefault()
{
    return DbSupportedByKeys(this, {"dualstacking", "dualstackingpatchtype10thru15"});
}
EDBSTS CDUALSTACKINGPATCHTYPE13::FixCurrent()
{
    return DbRecheckAccess(this, {DB_ID_DUALSTACKINGENABLED});
}
EDBSTS CDUALSTACKINGPATCHTYPE13::FixAccess()
{
    return DbAccessIf(this, DbIsDualStacking());
}
