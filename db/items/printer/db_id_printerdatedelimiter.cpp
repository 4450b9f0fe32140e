// Lets the date delimiter follow printing in support and access; a value its enum accepts must
// also pass a trial build of the print text.
#define OS_UNIT "db_id_printerdatedelimiter"

#include "db/items/printer/db_printer.h"

EDBSTS CPRINTERDATEDELIMITER::FixDefault()
{
    return DbPrintingSupported(this);
}

EDBSTS CPRINTERDATEDELIMITER::FixCurrent()
{
    return DbPrintingAfterChange(this);
}

EDBSTS CPRINTERDATEDELIMITER::FixAccess()
{
    return DbPrinterAccess(this);
}

EDBSTS CPRINTERDATEDELIMITER::Validate(EDBID_WINDOW window, int value)
{
    return DbCheckPrinting(CDbEnum::Validate(window, value), {DB_ID_PRINTERDATEDELIMITER, value});
}
