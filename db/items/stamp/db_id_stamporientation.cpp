// Adds nothing to the common stamp check for support.
#define OS_UNIT "db_id_stamporientation"

#include "db/items/stamp/db_stamp.h"

EDBSTS CSTAMPORIENTATION::FixDefault()
{
    return DbStampSupported(this);
}
