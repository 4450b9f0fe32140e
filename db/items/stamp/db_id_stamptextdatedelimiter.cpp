// Accepts a date delimiter only if the whole stamp text still passes with it. Access follows
// DB_ID_STAMPTEXT.
#define OS_UNIT "db_id_stamptextdatedelimiter"

#include "db/items/stamp/db_stamp.h"

EDBSTS CSTAMPTEXTDATEDELIMITER::FixDefault()
{
    return DbStampSupported(this);
}

EDBSTS CSTAMPTEXTDATEDELIMITER::FixCurrent()
{
    return DbStampAccessAfterChange(this, DB_ID_STAMPTEXT);
}

EDBSTS CSTAMPTEXTDATEDELIMITER::FixAccess()
{
    return DbStampAccess(this, DB_ID_STAMPTEXT);
}

EDBSTS CSTAMPTEXTDATEDELIMITER::Validate(EDBID_WINDOW window, int value)
{
    const EDBSTS status = CDbEnum::Validate(window, value);
    // A value that the enum check refuses returns with that status, before the text is tried.
    return status == DB_STS_SUCCESS ? DbCheckStampText({DB_ID_STAMPTEXTDATEDELIMITER, value}) : status;
}
