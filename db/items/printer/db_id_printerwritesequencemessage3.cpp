// Follows printing in support and access. The candidate carries the text, with 0 for its number,
// and is tried together with the other messages and the sequence.
#define OS_UNIT "db_id_printerwritesequencemessage3"

#include "db/items/printer/db_printer.h"

EDBSTS CPRINTERWRITESEQUENCEMESSAGE3::FixDefault()
{
    return DbPrintingSupported(this);
}

EDBSTS CPRINTERWRITESEQUENCEMESSAGE3::FixCurrent()
{
    return DbPrintingAfterChange(this);
}

EDBSTS CPRINTERWRITESEQUENCEMESSAGE3::FixAccess()
{
    return DbPrinterAccess(this);
}

EDBSTS CPRINTERWRITESEQUENCEMESSAGE3::Validate(EDBID_WINDOW window, const char* text)
{
    return DbCheckPrinting(CDbString::Validate(window, text), {DB_ID_PRINTERWRITESEQUENCEMESSAGE3, 0, text});
}
