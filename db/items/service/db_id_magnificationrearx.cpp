// Needs the "duplex" key, as it concerns the rear, and asks the magnification rule with the extra
// flag set.
#define OS_UNIT "db_id_magnificationrearx"

#include "db/items/db_rules.h"

EDBSTS CMAGNIFICATIONREARX::FixDefault()
{
    return DbSupportedByKey(this, "duplex");
}
EDBSTS CMAGNIFICATIONREARX::FixCurrent()
{
    return DbRecheckAccess(this, {DB_ID_FIRMWARE});
}
EDBSTS CMAGNIFICATIONREARX::FixAccess()
{
    return DbMagnificationAccess(this, true);
}
