#define OS_UNIT "db_id_printerimageaddressformat"

#include "db/items/printer/db_printer.h"

EDBSTS CPRINTERIMAGEADDRESSFORMAT::FixDefault()
{
    return DbPrintingSupportedWithIa(this);
}

// The image address is padded alike whether or not it is printed: nothing to follow, always the user's.
EDBSTS CPRINTERIMAGEADDRESSFORMAT::FixCurrent()
{
    return DB_STS_SUCCESS;
}

EDBSTS CPRINTERIMAGEADDRESSFORMAT::FixAccess()
{
    return DB_STS_SUCCESS;
}
