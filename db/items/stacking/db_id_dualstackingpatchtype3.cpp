// Ties support to the "dualstacking" key and access to the switch, with a recheck when that
// changes.
#define OS_UNIT "db_id_dualstackingpatchtype3"

#include "db/items/stacking/db_dualstacking.h"

EDBSTS CDUALSTACKINGPATCHTYPE3::FixDefault()
{
    return DbSupportedByKey(this, "dualstacking");
}
EDBSTS CDUALSTACKINGPATCHTYPE3::FixCurrent()
{
    return DbRecheckAccess(this, {DB_ID_DUALSTACKINGENABLED});
}
EDBSTS CDUALSTACKINGPATCHTYPE3::FixAccess()
{
    return DbAccessIf(this, DbIsDualStacking());
}
