// Gets its access from the flagged meter rule, renewed when the firmware changes.
#define OS_UNIT "db_id_meterrearexit"

#include "db/items/db_rules.h"

EDBSTS CMETERREAREXIT::FixCurrent()
{
    return DbRecheckAccess(this, {DB_ID_FIRMWARE});
}
EDBSTS CMETERREAREXIT::FixAccess()
{
    return DbMeterAccess(this, true);
}
