// Lets the meter rule, called with true, decide again after a firmware change.
#define OS_UNIT "db_id_metertransport"

#include "db/items/db_rules.h"

EDBSTS CMETERTRANSPORT::FixCurrent()
{
    return DbRecheckAccess(this, {DB_ID_FIRMWARE});
}
EDBSTS CMETERTRANSPORT::FixAccess()
{
    return DbMeterAccess(this, true);
}
