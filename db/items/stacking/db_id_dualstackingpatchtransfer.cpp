// Is supported through the "dualstacking" key; its access is checked again whenever dual stacking
// is switched on or off.
#define OS_UNIT "db_id_dualstackingpatchtransfer"

#include "db/items/stacking/db_dualstacking.h"

EDBSTS CDUALSTACKINGPATCHTRANSFER::FixDefault()
{
    return DbSupportedByKey(this, "dualstacking");
}
EDBSTS CDUALSTACKINGPATCHTRANSFER::FixCurrent()
{
    return DbRecheckAccess(this, {DB_ID_DUALSTACKINGENABLED});
}
EDBSTS CDUALSTACKINGPATCHTRANSFER::FixAccess()
{
    return DbAccessIf(this, DbIsDualStacking());
}
