// Ties the access of barcode enhancement to one configuration key.
#define OS_UNIT "db_id_barcodeenhancement"

#include "db/items/db_rules.h"

EDBSTS CBARCODEENHANCEMENT::FixDefault()
{
    return DbReadWriteByKey(this, "barcodeenhancement");
}
