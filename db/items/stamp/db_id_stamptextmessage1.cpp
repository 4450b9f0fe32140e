// Takes the first message of the stamp, checked as a candidate together with the template and the
// other messages.
#define OS_UNIT "db_id_stamptextmessage1"

#include "db/items/stamp/db_stamp.h"

EDBSTS CSTAMPTEXTMESSAGE1::FixDefault()
{
    return DbStampSupported(this);
}

EDBSTS CSTAMPTEXTMESSAGE1::FixCurrent()
{
    return DbStampAccessAfterChange(this, DB_ID_STAMPTEXT);
}

EDBSTS CSTAMPTEXTMESSAGE1::FixAccess()
{
    return DbStampAccess(this, DB_ID_STAMPTEXT);
}

EDBSTS CSTAMPTEXTMESSAGE1::Validate(EDBID_WINDOW, const char* text)
{
    // The 0 only fills the number's place, as this candidate is a text.
    return DbCheckStampText({DB_ID_STAMPTEXTMESSAGE1, 0, text});
}
