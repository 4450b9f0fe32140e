// Takes the second message of the stamp, checked as a candidate together with the template and the
// other messages.
#define OS_UNIT "db_id_stamptextmessage2"

#include "db/items/stamp/db_stamp.h"

EDBSTS CSTAMPTEXTMESSAGE2::FixDefault()
{
    return DbStampSupported(this);
}

EDBSTS CSTAMPTEXTMESSAGE2::FixCurrent()
{
    return DbStampAccessAfterChange(this, DB_ID_STAMPTEXT);
}

EDBSTS CSTAMPTEXTMESSAGE2::FixAccess()
{
    return DbStampAccess(this, DB_ID_STAMPTEXT);
}

EDBSTS CSTAMPTEXTMESSAGE2::Validate(EDBID_WINDOW, const char* text)
{
    // The number is a mere filler; the text is what counts.
    return DbCheckStampText({DB_ID_STAMPTEXTMESSAGE2, 0, text});
}
