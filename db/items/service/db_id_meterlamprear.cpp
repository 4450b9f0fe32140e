// Needs the "duplex" key, and unlike the front lamp passes true to the shared meter rule.
#define OS_UNIT "db_id_meterlamprear"

#include "db/items/db_rules.h"

EDBSTS CMETERLAMPREAR::FixDefault()
{
    return DbSupportedByKey(this, "duplex");
}
EDBSTS CMETERLAMPREAR::FixCurrent()
{
    return DbRecheckAccess(this, {DB_ID_FIRMWARE});
}
EDBSTS CMETERLAMPREAR::FixAccess()
{
    return DbMeterAccess(this, true);
}
