// The text size has no check of its own here; its access follows DB_ID_STAMPTEXT in the same bin.
#define OS_UNIT "db_id_stamptextsize"

#include "db/items/stamp/db_stamp.h"

EDBSTS CSTAMPTEXTSIZE::FixDefault()
{
    return DbStampSupported(this);
}

EDBSTS CSTAMPTEXTSIZE::FixCurrent()
{
    return DbStampAccessAfterChange(this, DB_ID_STAMPTEXT);
}

EDBSTS CSTAMPTEXTSIZE::FixAccess()
{
    return DbStampAccess(this, DB_ID_STAMPTEXT);
}
