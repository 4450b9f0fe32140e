#define OS_UNIT "db_id_blankpagemode"

#include "db/items/db_rules.h"

// Blank pages are told by their size only once the image is compressed: the scanner doesn't look for them then.
void CBLANKPAGEMODE::MakeXml(long value, EDBDEVICEDATA mask)
{
    if (GetCurrentLong() == DB_ID_BLANKPAGEMODE_ENUM_COMPSIZE)
        value = DB_ID_BLANKPAGEMODE_ENUM_NONE;
    CDbEnum::MakeXml(value, mask);
}
