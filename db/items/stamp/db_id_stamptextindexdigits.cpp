// Accepts a number of counter digits only if the whole stamp text still passes with it. Access
// follows DB_ID_STAMPTEXT.
#define OS_UNIT "db_id_stamptextindexdigits"

#include "db/items/stamp/db_stamp.h"

EDBSTS CSTAMPTEXTINDEXDIGITS::FixDefault()
{
    return DbStampSupported(this);
}

EDBSTS CSTAMPTEXTINDEXDIGITS::FixCurrent()
{
    return DbStampAccessAfterChange(this, DB_ID_STAMPTEXT);
}

EDBSTS CSTAMPTEXTINDEXDIGITS::FixAccess()
{
    return DbStampAccess(this, DB_ID_STAMPTEXT);
}

EDBSTS CSTAMPTEXTINDEXDIGITS::Validate(EDBID_WINDOW window, int value)
{
    const EDBSTS status = CDbRange::Validate(window, value);
    // The range comes first; a number outside it returns without the text being tried.
    return status == DB_STS_SUCCESS ? DbCheckStampText({DB_ID_STAMPTEXTINDEXDIGITS, value}) : status;
}
