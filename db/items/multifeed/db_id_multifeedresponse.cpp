#define OS_UNIT "db_id_multifeedresponse"

#include "db/items/multifeed/db_multifeed.h"

EDBSTS CMULTIFEEDRESPONSE::FixDefault()
{
    return DbFilteredChoice(this);
}

EDBSTS CMULTIFEEDRESPONSE::FixCurrent()
{
    return DbMultifeedFollow(this);
}
EDBSTS CMULTIFEEDRESPONSE::FixAccess()
{
    return DbAccessIf(this, DbIsMultifeedDetected());
}
