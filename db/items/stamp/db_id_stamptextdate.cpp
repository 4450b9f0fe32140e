// Access follows DB_ID_STAMPTEXT in the same bin and is worked out again when that switch was
// modified.
#define OS_UNIT "db_id_stamptextdate"

#include "db/items/stamp/db_stamp.h"

EDBSTS CSTAMPTEXTDATE::FixDefault()
{
    return DbStampSupported(this);
}

EDBSTS CSTAMPTEXTDATE::FixCurrent()
{
    return DbStampAccessAfterChange(this, DB_ID_STAMPTEXT);
}

EDBSTS CSTAMPTEXTDATE::FixAccess()
{
    return DbStampAccess(this, DB_ID_STAMPTEXT);
}
