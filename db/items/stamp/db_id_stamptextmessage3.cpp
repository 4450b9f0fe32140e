// Takes the third message of the stamp, checked as a candidate together with the template and the
// other messages.
#define OS_UNIT "db_id_stamptextmessage3"

#include "db/items/stamp/db_stamp.h"

EDBSTS CSTAMPTEXTMESSAGE3::FixDefault()
{
    return DbStampSupported(this);
}

EDBSTS CSTAMPTEXTMESSAGE3::FixCurrent()
{
    return DbStampAccessAfterChange(this, DB_ID_STAMPTEXT);
}

EDBSTS CSTAMPTEXTMESSAGE3::FixAccess()
{
    return DbStampAccess(this, DB_ID_STAMPTEXT);
}

EDBSTS CSTAMPTEXTMESSAGE3::Validate(EDBID_WINDOW, const char* text)
{
    // The number is a mere filler; the text is what counts.
    return DbCheckStampText({DB_ID_STAMPTEXTMESSAGE3, 0, text});
}
