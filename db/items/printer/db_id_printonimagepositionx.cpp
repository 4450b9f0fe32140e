// Needs both ends of its range in the configuration, besides printing on the image.
#define OS_UNIT "db_id_printonimagepositionx"

#include "db/items/printer/db_printer.h"

EDBSTS CPRINTONIMAGEPOSITIONX::FixDefault()
{
    DbSupportedByKeys(this, {"printonimage", "printonimagepositionx_rangemin", "printonimagepositionx_rangemax"});
    if (GetAccess() != DB_ACCESS_UNDEFINED)
        DbRangeFromMinimum(this, "printonimagepositionx");
    return DB_STS_SUCCESS;
}

EDBSTS CPRINTONIMAGEPOSITIONX::FixCurrent()
{
    return DbWasPrintingOrIndexingModified() ? FixAccess() : DB_STS_SUCCESS;
}

EDBSTS CPRINTONIMAGEPOSITIONX::FixAccess()
{
    // Only printing on the image counts: the imprinter has a position of its own.
    return DbAccessIf(this, DbItems()->IsDigitalPrintingEnabled());
}
