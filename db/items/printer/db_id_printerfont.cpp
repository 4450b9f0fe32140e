// Offers the fonts that the filtered list leaves; with none left the item becomes unsupported
// rather than an empty choice.
#define OS_UNIT "db_id_printerfont"

#include "db/items/printer/db_printer.h"

EDBSTS CPRINTERFONT::FixDefault()
{
    DbFilteredList(this);
    if (GetDefaultItemCount() == 0)
        SetAccess(DB_ACCESS_UNDEFINED);
    return DB_STS_SUCCESS;
}

EDBSTS CPRINTERFONT::FixCurrent()
{
    return DbPrintingAfterChange(this);
}

EDBSTS CPRINTERFONT::FixAccess()
{
    return DbPrinterAccess(this);
}
