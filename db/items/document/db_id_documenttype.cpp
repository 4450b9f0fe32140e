#define OS_UNIT "db_id_documenttype"

#include "db/items/document/db_document.h"

EDBSTS CDOCUMENTTYPE::FixDefault()
{
    DbFilteredList(this);
    return CDbEnum::FixDefault();
}

EDBSTS CDOCUMENTTYPE::FixCurrent()
{
    return DbFollowDocument(this, &DbColorTableDocument::documenttype);
}

void CDOCUMENTTYPE::MakeXml(long value, EDBDEVICEDATA mask)
{
    const int chosen = DbItems()->GetOverride()->documenttype;
    CDbDatum::MakeXml(chosen ? chosen : value, mask, nullptr);
}
