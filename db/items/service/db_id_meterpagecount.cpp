// Follows the shared meter rule and is rechecked when the firmware changes.
#define OS_UNIT "db_id_meterpagecount"

#include "db/items/db_rules.h"

EDBSTS CMETERPAGECOUNT::FixCurrent()
{
    return DbRecheckAccess(this, {DB_ID_FIRMWARE});
}
EDBSTS CMETERPAGECOUNT::FixAccess()
{
    return DbMeterAccess(this);
}
