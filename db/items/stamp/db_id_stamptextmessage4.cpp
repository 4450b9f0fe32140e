// Takes the fourth message of the stamp, checked as a candidate together with the template and the
// other messages.
#define OS_UNIT "db_id_stamptextmessage4"

#include "db/items/stamp/db_stamp.h"

EDBSTS CSTAMPTEXTMESSAGE4::FixDefault()
{
    return DbStampSupported(this);
}

EDBSTS CSTAMPTEXTMESSAGE4::FixCurrent()
{
    return DbStampAccessAfterChange(this, DB_ID_STAMPTEXT);
}

EDBSTS CSTAMPTEXTMESSAGE4::FixAccess()
{
    return DbStampAccess(this, DB_ID_STAMPTEXT);
}

EDBSTS CSTAMPTEXTMESSAGE4::Validate(EDBID_WINDOW, const char* text)
{
    // The number is a mere filler; the text is what counts.
    return DbCheckStampText({DB_ID_STAMPTEXTMESSAGE4, 0, text});
}
