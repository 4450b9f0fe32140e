// Lets the user choose where on the page barcodes are searched, as long as barcodes are read at
// all.
#define OS_UNIT "db_id_barcodesearcharea"

#include "db/items/barcode/db_barcode.h"

EDBSTS CBARCODESEARCHAREA::FixDefault()
{
    constexpr char kKey[] = "barcodesearcharea";
    CDbDatum::FixDefault();
    if (GetAccess() == DB_ACCESS_UNDEFINED)
        return DB_STS_SUCCESS;
    if (DbHasBarcodeList(kKey)) {
        DbItems()->BuildOrderedListFromDbConfig(this, 1, 3, kKey, DB_CONFIGTARGET_ADF);
        if (GetDefaultItemCount() > 0) {
            FixDefaultReset();
            return CDbEnum::FixDefault();
        }
    }
    // Reached both when the feeder has no such list and when none of its entries made it into this
    // one.
    SetAccess(DB_ACCESS_UNDEFINED);
    return DB_STS_SUCCESS;
}

EDBSTS CBARCODESEARCHAREA::FixCurrent()
{
    return DbBarcodeAfterChange(this);
}

EDBSTS CBARCODESEARCHAREA::FixAccess()
{
    return DbBarcodeAccess(this);
}
