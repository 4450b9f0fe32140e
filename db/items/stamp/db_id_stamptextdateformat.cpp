// Accepts a date format only if the whole stamp text still passes with it. Access follows
// DB_ID_STAMPTEXT.
#define OS_UNIT "db_id_stamptextdateformat"

#include "db/items/stamp/db_stamp.h"

EDBSTS CSTAMPTEXTDATEFORMAT::FixDefault()
{
    return DbStampSupported(this);
}

EDBSTS CSTAMPTEXTDATEFORMAT::FixCurrent()
{
    return DbStampAccessAfterChange(this, DB_ID_STAMPTEXT);
}

EDBSTS CSTAMPTEXTDATEFORMAT::FixAccess()
{
    return DbStampAccess(this, DB_ID_STAMPTEXT);
}

EDBSTS CSTAMPTEXTDATEFORMAT::Validate(EDBID_WINDOW window, int value)
{
    const EDBSTS status = CDbEnum::Validate(window, value);
    // The text is tried only with a value that the enum check has passed.
    return status == DB_STS_SUCCESS ? DbCheckStampText({DB_ID_STAMPTEXTDATEFORMAT, value}) : status;
}
