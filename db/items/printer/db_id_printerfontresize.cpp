// Takes the limits for resizing the font from the model's configuration and lets access follow
// printing.
#define OS_UNIT "db_id_printerfontresize"

#include "db/items/printer/db_printer.h"

EDBSTS CPRINTERFONTRESIZE::FixDefault()
{
    constexpr char kKey[] = "printerfontresize";
    CDatabase* const db = DbItems();
    DbSupportedByKey(this, "printerfontresize_rangemax");
    DbSupportedByAnyKey(this, {"printer", "printonimage", "printerhighres"});
    // The checks above leave their answer in the access; the limits are read only for an item that
    // is still supported.
    if (GetAccess() != DB_ACCESS_UNDEFINED)
        DbSetRange(this, db->ConfigRangeGetMin(kKey, DB_CONFIGTARGET_MODEL),
                   db->ConfigRangeGetMax(kKey, DB_CONFIGTARGET_MODEL));
    return DB_STS_SUCCESS;
}

EDBSTS CPRINTERFONTRESIZE::FixCurrent()
{
    return DbPrintingAfterChange(this);
}

EDBSTS CPRINTERFONTRESIZE::FixAccess()
{
    return DbPrinterAccess(this);
}
