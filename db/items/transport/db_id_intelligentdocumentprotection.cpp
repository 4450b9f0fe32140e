#define OS_UNIT "db_id_intelligentdocumentprotection"
// How soon the feeder stops when a document sounds as if it were damaged.

#include "db/items/db_rules.h"

EDBSTS CINTELLIGENTDOCUMENTPROTECTION::FixDefault()
{
    DbFilteredList(this);
    DbReadonlyIfSingle(this);
    return CDbEnum::FixDefault();
}

EDBSTS CINTELLIGENTDOCUMENTPROTECTION::FixCurrent()
{
    return DbRecheckAccess(this, {DB_ID_PAPERSOURCE});
}

EDBSTS CINTELLIGENTDOCUMENTPROTECTION::FixAccess()
{
    return DbAccessIf(this, GetCurrentItemCount() > 0 && DbValue(DB_ID_PAPERSOURCE) != DB_ID_PAPERSOURCE_ENUM_PLATEN,
                      DB_ACCESS_READWRITE, DB_ACCESS_HIDDEN);
}
