// Makes the border color depend on the border setting, at each access check and after changes.
#define OS_UNIT "db_id_stampbordercolorhex"

#include "db/items/stamp/db_stamp.h"

EDBSTS CSTAMPBORDERCOLORHEX::FixDefault()
{
    return DbStampSupported(this);
}

EDBSTS CSTAMPBORDERCOLORHEX::FixCurrent()
{
    return DbStampAccessAfterChange(this, DB_ID_STAMPBORDER);
}

EDBSTS CSTAMPBORDERCOLORHEX::FixAccess()
{
    return DbStampAccess(this, DB_ID_STAMPBORDER);
}

EDBSTS CSTAMPBORDERCOLORHEX::Validate(EDBID_WINDOW, const char* text)
{
    // The window isn't used; the shared color check judges the text alone.
    return DbValidateStampColor(text);
}

void CSTAMPBORDERCOLORHEX::MakeXml(long text, EDBDEVICEDATA mask)
{
    CDbDatum::MakeXml(text, mask, nullptr);
}
