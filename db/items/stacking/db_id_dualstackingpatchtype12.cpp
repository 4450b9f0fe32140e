// Takes two keys for support, the general one and that for types 10 to 15; the switch decides the
// access.
#define OS_UNIT "db_id_dualstackingpatchtype12"

#include "db/items/stacking/db_dualstacking.h"

EDBSTS CDUALSTACKINGPATCHTYPE12::FixDefault()
{
    return DbSupportedByKeys(this, {"dualstacking", "dualstackingpatchtype10thru15"});
}
EDBSTS CDUALSTACKINGPATCHTYPE12::FixCurrent()
{
    return DbRecheckAccess(this, {DB_ID_DUALSTACKINGENABLED});
}
EDBSTS CDUALSTACKINGPATCHTYPE12::FixAccess()
{
    return DbAccessIf(this, DbIsDualStacking());
}
