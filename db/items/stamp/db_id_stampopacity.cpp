// Relies on the common stamp check for its support.
#define OS_UNIT "db_id_stampopacity"

#include "db/items/stamp/db_stamp.h"

EDBSTS CSTAMPOPACITY::FixDefault()
{
    return DbStampSupported(this);
}
