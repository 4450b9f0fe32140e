#define OS_UNIT "db_id_blankpagecontent"

#include "db/items/db_rules.h"

static bool IsBlankToldByContent(const CDbDatum* item)
{
    return DbValueInWindow(item->GetWindow(), DB_ID_BLANKPAGEMODE, item->GetBin()) == DB_ID_BLANKPAGEMODE_ENUM_CONTENT;
}

// An application that sets all values one after the other also sets the size that isn't in use.
EDBSTS CBLANKPAGECONTENT::FixCurrent()
{
    return DbRecheckAccess(this, {DB_ID_BLANKPAGEMODE, DB_ID_BLANKPAGESIZE}, true);
}

EDBSTS CBLANKPAGECONTENT::FixAccess()
{
    return DbAccessIf(this, IsBlankToldByContent(this));
}

void CBLANKPAGECONTENT::MakeXml(long value, EDBDEVICEDATA mask)
{
    if (IsBlankToldByContent(this))
        CDbRange::MakeXml(value, mask);
}
