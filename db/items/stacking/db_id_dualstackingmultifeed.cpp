// Depends on the "dualstacking" key for support and on the dual stacking switch, rechecked at each
// change, for access.
#define OS_UNIT "db_id_dualstackingmultifeed"

#include "db/items/stacking/db_dualstacking.h"

EDBSTS CDUALSTACKINGMULTIFEED::FixDefault()
{
    return DbSupportedByKey(this, "dualstacking");
}
EDBSTS CDUALSTACKINGMULTIFEED::FixCurrent()
{
    return DbRecheckAccess(this, {DB_ID_DUALSTACKINGENABLED});
}
EDBSTS CDUALSTACKINGMULTIFEED::FixAccess()
{
    return DbAccessIf(this, DbIsDualStacking());
}
