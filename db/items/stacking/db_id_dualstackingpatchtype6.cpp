// Is supported with the "dualstacking" key and can be set while dual stacking is switched on.
#define OS_UNIT "db_id_dualstackingpatchtype6"

#include "db/items/stacking/db_dualstacking.h"

EDBSTS CDUALSTACKINGPATCHTYPE6::FixDefault()
{
    return DbSupportedByKey(this, "dualstacking");
}
EDBSTS CDUALSTACKINGPATCHTYPE6::FixCurrent()
{
    return DbRecheckAccess(this, {DB_ID_DUALSTACKINGENABLED});
}
EDBSTS CDUALSTACKINGPATCHTYPE6::FixAccess()
{
    return DbAccessIf(this, DbIsDualStacking());
}
