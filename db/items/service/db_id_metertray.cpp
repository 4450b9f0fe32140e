// Rechecks the flagged meter rule when the firmware has changed.
#define OS_UNIT "db_id_metertray"

#include "db/items/db_rules.h"

EDBSTS CMETERTRAY::FixCurrent()
{
    return DbRecheckAccess(this, {DB_ID_FIRMWARE});
}
EDBSTS CMETERTRAY::FixAccess()
{
    return DbMeterAccess(this, true);
}
