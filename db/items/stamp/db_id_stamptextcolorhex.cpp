// Holds the colour of the stamp's text as one to six hex digits, which DbValidateStampColor
// checks. Access follows DB_ID_STAMPTEXT in the item's own bin.
#define OS_UNIT "db_id_stamptextcolorhex"

#include "db/items/stamp/db_stamp.h"

EDBSTS CSTAMPTEXTCOLORHEX::FixDefault()
{
    return DbStampSupported(this);
}

EDBSTS CSTAMPTEXTCOLORHEX::FixCurrent()
{
    return DbStampAccessAfterChange(this, DB_ID_STAMPTEXT);
}

EDBSTS CSTAMPTEXTCOLORHEX::FixAccess()
{
    return DbStampAccess(this, DB_ID_STAMPTEXT);
}

EDBSTS CSTAMPTEXTCOLORHEX::Validate(EDBID_WINDOW, const char* text)
{
    return DbValidateStampColor(text);
}

void CSTAMPTEXTCOLORHEX::MakeXml(long text, EDBDEVICEDATA mask)
{
    CDbDatum::MakeXml(text, mask, nullptr);
}
