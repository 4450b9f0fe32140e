// Follows printing in support and access. It is the last message that BuildPrintStrings hands
// over; its id has to lie five above that of the first.
#define OS_UNIT "db_id_printerwritesequencemessage6"

#include "db/items/printer/db_printer.h"

EDBSTS CPRINTERWRITESEQUENCEMESSAGE6::FixDefault()
{
    return DbPrintingSupported(this);
}

EDBSTS CPRINTERWRITESEQUENCEMESSAGE6::FixCurrent()
{
    return DbPrintingAfterChange(this);
}

EDBSTS CPRINTERWRITESEQUENCEMESSAGE6::FixAccess()
{
    return DbPrinterAccess(this);
}

EDBSTS CPRINTERWRITESEQUENCEMESSAGE6::Validate(EDBID_WINDOW window, const char* text)
{
    return DbCheckPrinting(CDbString::Validate(window, text), {DB_ID_PRINTERWRITESEQUENCEMESSAGE6, 0, text});
}
