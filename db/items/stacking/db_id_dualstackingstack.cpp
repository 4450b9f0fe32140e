// Needs the "dualstacking" key; its access is renewed when dual stacking is switched on or off.
#define OS_UNIT "db_id_dualstackingstack"

#include "db/items/stacking/db_dualstacking.h"

EDBSTS CDUALSTACKINGSTACK::FixDefault()
{
    return DbSupportedByKey(this, "dualstacking");
}
EDBSTS CDUALSTACKINGSTACK::FixCurrent()
{
    return DbRecheckAccess(this, {DB_ID_DUALSTACKINGENABLED});
}
EDBSTS CDUALSTACKINGSTACK::FixAccess()
{
    return DbAccessIf(this, DbIsDualStacking());
}
