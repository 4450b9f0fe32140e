#define OS_UNIT "db_id_sidesdifferent"

#include "db/items/db_rules.h"

// A folded sleeve is one document: its halves can't have settings of their own.
EDBSTS CSIDESDIFFERENT::FixCurrent()
{
    if (DbIsProfileApplied() || !DbWasModified({DB_ID_SLEEVEDOCUMENT}) ||
        GetModified()->GetCurrentLong() != DB_ID_SLEEVEDOCUMENT_ENUM_FOLDED)
        return DB_STS_SUCCESS;
    SetCurrentLong(kDbFalse);
    if (CDbDatum* const merge = DbFindSupported(0, DB_ID_IMAGEMERGE, DB_BIN_MACHINE))
        static_cast<CDbEnum*>(merge)->FixAccess();
    return DB_STS_SUCCESS;
}
