// Offers values 1 to 10 as far as the model lists them; a chosen format must also pass a trial
// build of the text.
#define OS_UNIT "db_id_printertimeformat"

#include "db/items/printer/db_printer.h"

EDBSTS CPRINTERTIMEFORMAT::FixDefault()
{
    return DbPrintingList(this, "printertimeformat", 10);
}

EDBSTS CPRINTERTIMEFORMAT::FixCurrent()
{
    return DbPrintingAfterChange(this);
}

EDBSTS CPRINTERTIMEFORMAT::FixAccess()
{
    return DbPrinterAccess(this);
}

EDBSTS CPRINTERTIMEFORMAT::Validate(EDBID_WINDOW window, int value)
{
    return DbCheckPrinting(CDbEnum::Validate(window, value), {DB_ID_PRINTERTIMEFORMAT, value});
}
