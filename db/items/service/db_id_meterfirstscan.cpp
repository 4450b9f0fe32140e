// Takes its access from the shared meter rule, again after firmware changes.
#define OS_UNIT "db_id_meterfirstscan"

#include "db/items/db_rules.h"

EDBSTS CMETERFIRSTSCAN::FixCurrent()
{
    return DbRecheckAccess(this, {DB_ID_FIRMWARE});
}
EDBSTS CMETERFIRSTSCAN::FixAccess()
{
    return DbMeterAccess(this);
}
