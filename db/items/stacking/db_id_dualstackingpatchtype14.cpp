// Asks for both the dual stacking key and the key of types 10 to 15, then follows the switch.
#define OS_UNIT "db_id_dualstackingpatchtype14"

#include "db/items/stacking/db_dualstacking.h"

EDBSTS CDUALSTACKINGPATCHTYPE14::FixDefault()
{
    return DbSupportedByKeys(this, {"dualstacking", "dualstackingpatchtype10thru15"});
}
EDBSTS CDUALSTACKINGPATCHTYPE14::FixCurrent()
{
    return DbRecheckAccess(this, {DB_ID_DUALSTACKINGENABLED});
}
EDBSTS CDUALSTACKINGPATCHTYPE14::FixAccess()
{
    return DbAccessIf(this, DbIsDualStacking());
}
