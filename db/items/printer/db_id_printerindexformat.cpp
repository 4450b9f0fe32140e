// Ties the index format to printing for support and access; BuildPrintStrings reads it for every
// trial text.
#define OS_UNIT "db_id_printerindexformat"

#include "db/items/printer/db_printer.h"

EDBSTS CPRINTERINDEXFORMAT::FixDefault()
{
    return DbPrintingSupported(this);
}

EDBSTS CPRINTERINDEXFORMAT::FixCurrent()
{
    return DbPrintingAfterChange(this);
}

EDBSTS CPRINTERINDEXFORMAT::FixAccess()
{
    return DbPrinterAccess(this);
}
