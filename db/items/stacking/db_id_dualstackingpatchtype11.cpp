// Is supported by the general dual stacking key together with the one for types 10 to 15, and
// opens with the switch.
#define OS_UNIT "db_id_dualstackingpatchtype11"

#include "db/items/stacking/db_dualstacking.h"

EDBSTS CDUALSTACKINGPATCHTYPE11::FixDefault()
{
    return DbSupportedByKeys(this, {"dualstacking", "dualstackingpatchtype10thru15"});
}
EDBSTS CDUALSTACKINGPATCHTYPE11::FixCurrent()
{
    return DbRecheckAccess(this, {DB_ID_DUALSTACKINGENABLED});
}
EDBSTS CDUALSTACKINGPATCHTYPE11::FixAccess()
{
    return DbAccessIf(this, DbIsDualStacking());
}
