// Accepts a counter format only if the whole stamp text still passes with it. Access follows
// DB_ID_STAMPTEXT.
#define OS_UNIT "db_id_stamptextindexformat"

#include "db/items/stamp/db_stamp.h"

EDBSTS CSTAMPTEXTINDEXFORMAT::FixDefault()
{
    return DbStampSupported(this);
}

EDBSTS CSTAMPTEXTINDEXFORMAT::FixCurrent()
{
    return DbStampAccessAfterChange(this, DB_ID_STAMPTEXT);
}

EDBSTS CSTAMPTEXTINDEXFORMAT::FixAccess()
{
    return DbStampAccess(this, DB_ID_STAMPTEXT);
}

EDBSTS CSTAMPTEXTINDEXFORMAT::Validate(EDBID_WINDOW window, int value)
{
    const EDBSTS status = CDbEnum::Validate(window, value);
    // The enum check's own status is returned if it fails, and the text check's otherwise.
    return status == DB_STS_SUCCESS ? DbCheckStampText({DB_ID_STAMPTEXTINDEXFORMAT, value}) : status;
}
