// Is the last type under the "dualstackingpatchtype10thru15" key, which it needs along with
// "dualstacking"; the switch sets its access.
#define OS_UNIT "db_id_dualstackingpatchtype15"

#include "db/items/stacking/db_dualstacking.h"

EDBSTS CDUALSTACKINGPATCHTYPE15::FixDefault()
{
    return DbSupportedByKeys(this, {"dualstacking", "dualstackingpatchtype10thru15"});
}
EDBSTS CDUALSTACKINGPATCHTYPE15::FixCurrent()
{
    return DbRecheckAccess(this, {DB_ID_DUALSTACKINGENABLED});
}
EDBSTS CDUALSTACKINGPATCHTYPE15::FixAccess()
{
    return DbAccessIf(this, DbIsDualStacking());
}
