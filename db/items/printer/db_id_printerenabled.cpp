#define OS_UNIT "db_id_printerenabled"

#include "db/items/db_rules.h"

EDBSTS CPRINTERENABLED::FixDefault()
{
    return DbSupportedByKey(this, "printer");
}

// Counters that the user wants turn printing on, and without anything else to print off again.
EDBSTS CPRINTERENABLED::FixCurrent()
{
    if (DbWasModified({DB_ID_INDEXINGFORMAT}) && !DbIsProfileApplied())
        return DbItems()->TurnPrintingOnOff(DB_ID_PRINTERENABLED, this, GetModified()->GetCurrentLong());
    return DbRecheckAccess(this, {DB_ID_PAPERSOURCE, DB_ID_PRINTERTEST});
}

EDBSTS CPRINTERENABLED::FixAccess()
{
    const bool free =
        DbValue(DB_ID_PAPERSOURCE) != DB_ID_PAPERSOURCE_ENUM_PLATEN && DbMachineValue(DB_ID_PRINTERTEST) != kDbTrue;
    const bool returns = free && GetAccess() != DB_ACCESS_READWRITE;
    DbAccessIf(this, free);
    // The date's settings come earlier in the walk, when printing still counted as off.
    if (returns)
        for (const EDBID id : {DB_ID_PRINTERDATE, DB_ID_PRINTERDATEDELIMITER, DB_ID_PRINTERDATEFORMAT})
            if (CDbDatum* const item = DbItems()->Find(id))
                DbPrinterAccess(item);
    return DB_STS_SUCCESS;
}
