// Uses the meter rule with its flag set, rechecked per firmware change.
#define OS_UNIT "db_id_meterpower"

#include "db/items/db_rules.h"

EDBSTS CMETERPOWER::FixCurrent()
{
    return DbRecheckAccess(this, {DB_ID_FIRMWARE});
}
EDBSTS CMETERPOWER::FixAccess()
{
    return DbMeterAccess(this, true);
}
