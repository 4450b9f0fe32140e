#define OS_UNIT "db_id_autocoloramount"

#include "db/items/color/db_autocolor.h"

EDBSTS CAUTOCOLORAMOUNT::FixCurrent()
{
    return DbAutoColorFixCurrent(this, {9, 47, 116});
}

EDBSTS CAUTOCOLORAMOUNT::FixAccess()
{
    return DbAutoColorFixAccess(this);
}
