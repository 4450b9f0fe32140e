// Follows the dual stacking switch once the "dualstacking" key is there; the length mode plays no
// part.
#define OS_UNIT "db_id_dualstackingpatchtype1"

#include "db/items/stacking/db_dualstacking.h"

EDBSTS CDUALSTACKINGPATCHTYPE1::FixDefault()
{
    return DbSupportedByKey(this, "dualstacking");
}
EDBSTS CDUALSTACKINGPATCHTYPE1::FixCurrent()
{
    return DbRecheckAccess(this, {DB_ID_DUALSTACKINGENABLED});
}
EDBSTS CDUALSTACKINGPATCHTYPE1::FixAccess()
{
    return DbAccessIf(this, DbIsDualStacking());
}
