// Checks the index again after changes to indexing, printing or digits. With four digits and
// printing on, a stored 12345 fails and becomes 0, while 1234 stays.
#define OS_UNIT "db_id_printerindex"

#include "db/items/printer/db_printer.h"

// An index that can't be printed any more starts anew.
EDBSTS CPRINTERINDEX::FixCurrent()
{
    if (DbWasModified({DB_ID_INDEXINGFORMAT, DB_ID_PRINTERENABLED, DB_ID_PRINTERINDEXDIGITS, DB_ID_PRINTONIMAGEFRONT,
                       DB_ID_PRINTONIMAGEREAR}) &&
        Validate(GetWindow(), GetCurrentLong()) != DB_STS_SUCCESS)
        SetCurrentLong(0);
    return DB_STS_SUCCESS;
}

EDBSTS CPRINTERINDEX::Validate(EDBID_WINDOW window, int value)
{
    return DbValidatePrinterIndex(this, window, value, "Length of printer index exceed the maximum number of digits");
}
