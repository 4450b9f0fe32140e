// Mirrors the index increment: values 1 to 7 from the model's list, given up when the increment
// takes the same patch.
#define OS_UNIT "db_id_printerindexreset"

#include "db/items/printer/db_printer.h"

EDBSTS CPRINTERINDEXRESET::FixDefault()
{
    return DbPrintingList(this, "printerindexreset", 7);
}

EDBSTS CPRINTERINDEXRESET::FixCurrent()
{
    DbKeepIndexPatchesApart(this, DB_ID_PRINTERINDEXINCREMENT);
    return DbPrintingAfterChange(this);
}

EDBSTS CPRINTERINDEXRESET::FixAccess()
{
    return DbPrinterAccess(this);
}
