// Follows printing like the first message. A text that is refused for its own length still reaches
// DbCheckPrinting, which logs the limit and returns the refusal unchanged.
#define OS_UNIT "db_id_printerwritesequencemessage2"

#include "db/items/printer/db_printer.h"

EDBSTS CPRINTERWRITESEQUENCEMESSAGE2::FixDefault()
{
    return DbPrintingSupported(this);
}

EDBSTS CPRINTERWRITESEQUENCEMESSAGE2::FixCurrent()
{
    return DbPrintingAfterChange(this);
}

EDBSTS CPRINTERWRITESEQUENCEMESSAGE2::FixAccess()
{
    return DbPrinterAccess(this);
}

EDBSTS CPRINTERWRITESEQUENCEMESSAGE2::Validate(EDBID_WINDOW window, const char* text)
{
    return DbCheckPrinting(CDbString::Validate(window, text), {DB_ID_PRINTERWRITESEQUENCEMESSAGE2, 0, text});
}
