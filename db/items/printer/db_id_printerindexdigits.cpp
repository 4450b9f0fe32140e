// Sets the room that the index and its reset value are measured against; a new count must also
// pass a trial build of the text.
#define OS_UNIT "db_id_printerindexdigits"

#include "db/items/printer/db_printer.h"

EDBSTS CPRINTERINDEXDIGITS::FixDefault()
{
    return DbPrintingSupported(this);
}

EDBSTS CPRINTERINDEXDIGITS::FixCurrent()
{
    return DbPrintingAfterChange(this);
}

EDBSTS CPRINTERINDEXDIGITS::FixAccess()
{
    return DbPrinterAccess(this);
}

EDBSTS CPRINTERINDEXDIGITS::Validate(EDBID_WINDOW window, int value)
{
    return DbCheckPrinting(CDbRange::Validate(window, value), {DB_ID_PRINTERINDEXDIGITS, value});
}
