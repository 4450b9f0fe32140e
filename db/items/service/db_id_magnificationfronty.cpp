// Goes by the shared magnification rule, which is asked again after a firmware change.
#define OS_UNIT "db_id_magnificationfronty"

#include "db/items/db_rules.h"

EDBSTS CMAGNIFICATIONFRONTY::FixCurrent()
{
    return DbRecheckAccess(this, {DB_ID_FIRMWARE});
}
EDBSTS CMAGNIFICATIONFRONTY::FixAccess()
{
    return DbMagnificationAccess(this);
}
