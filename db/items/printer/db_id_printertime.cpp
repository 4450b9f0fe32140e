// Accepts an empty text or a time of day in 24 hours; with a profile applied no text is checked.
#define OS_UNIT "db_id_printertime"
// A time to print in place of the present one.

#include <cstdlib>

#include "db/items/printer/db_printer.h"

EDBSTS CPRINTERTIME::FixDefault()
{
    return DbPrintingSupported(this);
}

EDBSTS CPRINTERTIME::FixCurrent()
{
    return DbPrintingAfterChange(this);
}

EDBSTS CPRINTERTIME::FixAccess()
{
    return DbPrinterAccess(this);
}

EDBSTS CPRINTERTIME::Validate(EDBID_WINDOW window, const char* text)
{
    if (DbIsProfileApplied())
        return DB_STS_SUCCESS;
    const EDBSTS status = CDbString::Validate(window, text);
    if (status != DB_STS_SUCCESS)
        return status;
    // The shape is tested first, so both numbers have two digits: 23:59 passes, 24:00 and 9:30
    // don't.
    const bool istime = !text[0] || (DbHasShape(text, "00:00") && atoi(text) <= 23 && atoi(text + 3) <= 59);
    return istime ? DB_STS_SUCCESS : DB_STS_BADVALUE;
}
