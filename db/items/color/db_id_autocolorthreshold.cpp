#define OS_UNIT "db_id_autocolorthreshold"

#include "db/items/color/db_autocolor.h"

EDBSTS CAUTOCOLORTHRESHOLD::FixCurrent()
{
    return DbAutoColorFixCurrent(this, {20, 20, 20});
}

EDBSTS CAUTOCOLORTHRESHOLD::FixAccess()
{
    return DbAutoColorFixAccess(this);
}
