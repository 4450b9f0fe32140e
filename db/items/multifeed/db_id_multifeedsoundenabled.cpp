#define OS_UNIT "db_id_multifeedsoundenabled"

#include "db/items/multifeed/db_multifeed.h"

EDBSTS CMULTIFEEDSOUNDENABLED::FixCurrent()
{
    return DbMultifeedFollow(this);
}
EDBSTS CMULTIFEEDSOUNDENABLED::FixAccess()
{
    return DbAccessIf(this, DbIsMultifeedDetected());
}
