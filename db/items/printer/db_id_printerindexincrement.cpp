// Offers values 1 to 7 as far as the model lists them, and gives way when the reset takes its
// patch.
#define OS_UNIT "db_id_printerindexincrement"

#include "db/items/printer/db_printer.h"

EDBSTS CPRINTERINDEXINCREMENT::FixDefault()
{
    return DbPrintingList(this, "printerindexincrement", 7);
}

EDBSTS CPRINTERINDEXINCREMENT::FixCurrent()
{
    DbKeepIndexPatchesApart(this, DB_ID_PRINTERINDEXRESET);
    return DbPrintingAfterChange(this);
}

EDBSTS CPRINTERINDEXINCREMENT::FixAccess()
{
    return DbPrinterAccess(this);
}
