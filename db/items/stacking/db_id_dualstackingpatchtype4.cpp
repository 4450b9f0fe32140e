// Gets by with the "dualstacking" key alone; turning dual stacking on or off renews its access.
#define OS_UNIT "db_id_dualstackingpatchtype4"

#include "db/items/stacking/db_dualstacking.h"

EDBSTS CDUALSTACKINGPATCHTYPE4::FixDefault()
{
    return DbSupportedByKey(this, "dualstacking");
}
EDBSTS CDUALSTACKINGPATCHTYPE4::FixCurrent()
{
    return DbRecheckAccess(this, {DB_ID_DUALSTACKINGENABLED});
}
EDBSTS CDUALSTACKINGPATCHTYPE4::FixAccess()
{
    return DbAccessIf(this, DbIsDualStacking());
}
