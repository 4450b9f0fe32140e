// Takes the sixth message of the stamp, checked as a candidate together with the template and the
// other messages.
#define OS_UNIT "db_id_stamptextmessage6"

#include "db/items/stamp/db_stamp.h"

EDBSTS CSTAMPTEXTMESSAGE6::FixDefault()
{
    return DbStampSupported(this);
}

EDBSTS CSTAMPTEXTMESSAGE6::FixCurrent()
{
    return DbStampAccessAfterChange(this, DB_ID_STAMPTEXT);
}

EDBSTS CSTAMPTEXTMESSAGE6::FixAccess()
{
    return DbStampAccess(this, DB_ID_STAMPTEXT);
}

EDBSTS CSTAMPTEXTMESSAGE6::Validate(EDBID_WINDOW, const char* text)
{
    // The number is a mere filler; the text is what counts.
    return DbCheckStampText({DB_ID_STAMPTEXTMESSAGE6, 0, text});
}
