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
    return DbAccessIf(this, DbValue(DB_ID_PAPERSOURCE) != DB_ID_PAPERSOURCE_ENUM_PLATEN && DbMachineValue(DB_ID_PRINTERTEST) != kDbTrue);
}
