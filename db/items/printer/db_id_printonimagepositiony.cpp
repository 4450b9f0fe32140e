// Needs the key for printing on the image and both limits; without them no range is set.
#define OS_UNIT "db_id_printonimagepositiony"

#include "db/items/printer/db_printer.h"

EDBSTS CPRINTONIMAGEPOSITIONY::FixDefault()
{
    DbSupportedByKeys(this, {"printonimage", "printonimagepositiony_rangemin", "printonimagepositiony_rangemax"});
    if (GetAccess() != DB_ACCESS_UNDEFINED)
        DbRangeFromMinimum(this, "printonimagepositiony");
    return DB_STS_SUCCESS;
}

EDBSTS CPRINTONIMAGEPOSITIONY::FixCurrent()
{
    // The indexing format counts as well, since it can switch printing on the image on or off.
    return DbWasPrintingOrIndexingModified() ? FixAccess() : DB_STS_SUCCESS;
}

EDBSTS CPRINTONIMAGEPOSITIONY::FixAccess()
{
    return DbAccessIf(this, DbItems()->IsDigitalPrintingEnabled());
}
