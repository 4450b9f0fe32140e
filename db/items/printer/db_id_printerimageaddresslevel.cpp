// Puts a second condition on top of the usual printing access: the level is shown only while
// indexing by image address.
#define OS_UNIT "db_id_printerimageaddresslevel"

#include "db/items/printer/db_printer.h"

// Has to run after DbPrinterAccess, whose access it overrides; otherwise a level without meaning
// would show again.
static EDBSTS HideWithoutImageAddress(CPRINTERIMAGEADDRESSLEVEL* item)
{
    if (DbMachineValue(DB_ID_INDEXINGFORMAT) != DB_ID_INDEXINGFORMAT_ENUM_IMAGEADDRESS)
        item->SetAccess(DB_ACCESS_HIDDENRW);
    return DB_STS_SUCCESS;
}

EDBSTS CPRINTERIMAGEADDRESSLEVEL::FixDefault()
{
    return DbPrintingSupportedWithIa(this);
}

EDBSTS CPRINTERIMAGEADDRESSLEVEL::FixCurrent()
{
    if (!DbWasPrintingOrIndexingModified())
        return DB_STS_SUCCESS;
    DbPrintingAfterChange(this);
    return HideWithoutImageAddress(this);
}

EDBSTS CPRINTERIMAGEADDRESSLEVEL::FixAccess()
{
    DbPrinterAccess(this);
    return HideWithoutImageAddress(this);
}
