#define OS_UNIT "db_id_transporttimeout"
// How long the feeder waits for paper.

#include "db/items/db_rules.h"

EDBSTS CTRANSPORTTIMEOUT::FixCurrent()
{
    return DbRecheckAccess(this, {DB_ID_ADFTIMEOUTENABLED});
}
EDBSTS CTRANSPORTTIMEOUT::FixAccess()
{
    return DbAccessIf(this, DbValue(DB_ID_ADFTIMEOUTENABLED) == kDbTrue);
}

void CTRANSPORTTIMEOUT::MakeXml(long value, EDBDEVICEDATA mask)
{
    CDbRange::MakeXml(value, mask);
    // With an empty feeder the scan goes to the flatbed at once, which has no rear.
    const bool flatbednext = !TestDbState(DB_STATE_CUSTOMLEARN) &&
                             DbMachineValue(DB_ID_PAPERSOURCE) == DB_ID_PAPERSOURCE_ENUM_AUTO &&
                             DbMachineValue(DB_ID_INPUTDOCUMENT) != DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR;
    DbSend(this, "adftimeoutfirstpage", flatbednext ? 0 : static_cast<int>(value), mask);
}
