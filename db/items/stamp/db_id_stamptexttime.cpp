// Access follows DB_ID_STAMPTEXT in the same bin and is worked out again when that switch was
// modified.
#define OS_UNIT "db_id_stamptexttime"

#include "db/items/stamp/db_stamp.h"

EDBSTS CSTAMPTEXTTIME::FixDefault()
{
    return DbStampSupported(this);
}

EDBSTS CSTAMPTEXTTIME::FixCurrent()
{
    return DbStampAccessAfterChange(this, DB_ID_STAMPTEXT);
}

EDBSTS CSTAMPTEXTTIME::FixAccess()
{
    return DbStampAccess(this, DB_ID_STAMPTEXT);
}
