// Ties the first message to printing and tries a new text within the whole print text. Its id is
// the base from which BuildPrintStrings counts to the others.
#define OS_UNIT "db_id_printerwritesequencemessage1"

#include "db/items/printer/db_printer.h"

EDBSTS CPRINTERWRITESEQUENCEMESSAGE1::FixDefault()
{
    return DbPrintingSupported(this);
}

EDBSTS CPRINTERWRITESEQUENCEMESSAGE1::FixCurrent()
{
    return DbPrintingAfterChange(this);
}

EDBSTS CPRINTERWRITESEQUENCEMESSAGE1::FixAccess()
{
    return DbPrinterAccess(this);
}

EDBSTS CPRINTERWRITESEQUENCEMESSAGE1::Validate(EDBID_WINDOW window, const char* text)
{
    return DbCheckPrinting(CDbString::Validate(window, text), {DB_ID_PRINTERWRITESEQUENCEMESSAGE1, 0, text});
}
