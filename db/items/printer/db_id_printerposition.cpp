#define OS_UNIT "db_id_printerposition"
// Where the imprinter begins, along the sheet.

#include "db/items/printer/db_printer.h"

EDBSTS CPRINTERPOSITION::FixDefault()
{
    DbSupportedByKey(this, "printer");
    if (GetAccess() == DB_ACCESS_UNDEFINED)
        return DB_STS_SUCCESS;
    DbRangeFromMinimum(this, "printerposition");
    return DbItems()->FixRangeFromPhysicalHeightAdjust(this, false, true);
}

EDBSTS CPRINTERPOSITION::FixCurrent()
{
    if (DbWasModified({DB_ID_PHYSICALHEIGHTADJUST, DB_ID_PRINTERPOSITION}))
        return DbItems()->FixRangeFromPhysicalHeightAdjust(this, WasModified(), false);
    return DbWasPrintingOrIndexingModified() ? FixAccess() : DB_STS_SUCCESS;
}

// The test print needs a place, too, and turns the imprinter off.
EDBSTS CPRINTERPOSITION::FixAccess()
{
    const bool prints = DbMachineValue(DB_ID_PRINTERENABLED) != kDbFalse &&
                        DbMachineValue(DB_ID_PAPERSOURCE) != DB_ID_PAPERSOURCE_ENUM_PLATEN;
    return DbAccessIf(this, prints || DbValue(DB_ID_PRINTERTEST) == kDbTrue);
}
