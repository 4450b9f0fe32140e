// Keeps the reset value within the printed digits, falling back to 0 when it no longer fits.
#define OS_UNIT "db_id_printerindexresetvalue"

#include "db/items/printer/db_printer.h"

EDBSTS CPRINTERINDEXRESETVALUE::FixDefault()
{
    return DbRangeOfKey(this, "printerindexresetvalue");
}

EDBSTS CPRINTERINDEXRESETVALUE::FixCurrent()
{
    // Only the indexing format can still matter here, and it changes the access, not the room for
    // digits.
    if (!DbWasPrintingModified() && !DbWasModified({DB_ID_PRINTERINDEXDIGITS}))
        return DbPrintingAfterChange(this);
    FixAccess();
    const EDBSTS status = Validate(GetWindow(), GetCurrentLong());
    // Not modifiable says nothing about the number itself, so the value is kept then.
    if (status != DB_STS_SUCCESS && status != DB_STS_NOTMODIFIABLE)
        SetCurrentLong(0);
    return DB_STS_SUCCESS;
}

EDBSTS CPRINTERINDEXRESETVALUE::FixAccess()
{
    return DbPrinterAccess(this);
}

EDBSTS CPRINTERINDEXRESETVALUE::Validate(EDBID_WINDOW window, int value)
{
    return DbValidatePrinterIndex(this, window, value,
                                  "Length of printer index reset value exceeds the maximum number of digits");
}
