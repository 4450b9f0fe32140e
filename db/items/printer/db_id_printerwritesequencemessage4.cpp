// Follows printing in support and access. While checks are skipped or a profile is applied,
// DbCheckPrinting lets a text pass, whatever the string's own check said.
#define OS_UNIT "db_id_printerwritesequencemessage4"

#include "db/items/printer/db_printer.h"

EDBSTS CPRINTERWRITESEQUENCEMESSAGE4::FixDefault()
{
    return DbPrintingSupported(this);
}

EDBSTS CPRINTERWRITESEQUENCEMESSAGE4::FixCurrent()
{
    return DbPrintingAfterChange(this);
}

EDBSTS CPRINTERWRITESEQUENCEMESSAGE4::FixAccess()
{
    return DbPrinterAccess(this);
}

EDBSTS CPRINTERWRITESEQUENCEMESSAGE4::Validate(EDBID_WINDOW window, const char* text)
{
    return DbCheckPrinting(CDbString::Validate(window, text), {DB_ID_PRINTERWRITESEQUENCEMESSAGE4, 0, text});
}
