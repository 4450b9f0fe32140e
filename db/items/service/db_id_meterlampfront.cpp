// Asks the shared meter rule for its access whenever the firmware changes.
#define OS_UNIT "db_id_meterlampfront"

#include "db/items/db_rules.h"

EDBSTS CMETERLAMPFRONT::FixCurrent()
{
    return DbRecheckAccess(this, {DB_ID_FIRMWARE});
}
EDBSTS CMETERLAMPFRONT::FixAccess()
{
    return DbMeterAccess(this);
}
