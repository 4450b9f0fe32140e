// Depends on the "duplex" key; its access comes from the magnification rule with the flag that the
// front items leave out.
#define OS_UNIT "db_id_magnificationreary"

#include "db/items/db_rules.h"

EDBSTS CMAGNIFICATIONREARY::FixDefault()
{
    return DbSupportedByKey(this, "duplex");
}
EDBSTS CMAGNIFICATIONREARY::FixCurrent()
{
    return DbRecheckAccess(this, {DB_ID_FIRMWARE});
}
EDBSTS CMAGNIFICATIONREARY::FixAccess()
{
    return DbMagnificationAccess(this, true);
}
