// Rechecks its access when the firmware changes; the shared magnification rule decides it.
#define OS_UNIT "db_id_magnificationfrontx"

#include "db/items/db_rules.h"

EDBSTS CMAGNIFICATIONFRONTX::FixCurrent()
{
    return DbRecheckAccess(this, {DB_ID_FIRMWARE});
}
EDBSTS CMAGNIFICATIONFRONTX::FixAccess()
{
    return DbMagnificationAccess(this);
}
