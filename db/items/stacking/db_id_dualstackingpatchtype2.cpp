// Needs only the general "dualstacking" key, unlike types 10 to 15, and follows the dual stacking
// switch.
#define OS_UNIT "db_id_dualstackingpatchtype2"

#include "db/items/stacking/db_dualstacking.h"

EDBSTS CDUALSTACKINGPATCHTYPE2::FixDefault()
{
    return DbSupportedByKey(this, "dualstacking");
}
EDBSTS CDUALSTACKINGPATCHTYPE2::FixCurrent()
{
    return DbRecheckAccess(this, {DB_ID_DUALSTACKINGENABLED});
}
EDBSTS CDUALSTACKINGPATCHTYPE2::FixAccess()
{
    return DbAccessIf(this, DbIsDualStacking());
}
