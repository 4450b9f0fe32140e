// Lists the ways to search for barcodes, from the scanner or else from image processing, and
// follows the switch for reading them.
#define OS_UNIT "db_id_barcodesearchmode"

#include "db/items/barcode/db_barcode.h"

static constexpr char kBarcodeSearchModes[] = "barcodesearchmode";

EDBSTS CBARCODESEARCHMODE::FixDefault()
{
    CDbDatum::FixDefault();
    if (GetAccess() == DB_ACCESS_UNDEFINED)
        return DB_STS_SUCCESS;
    if (DbHasBarcodeList(kBarcodeSearchModes))
        DbItems()->BuildOrderedListFromDbConfig(this, 1, 5, kBarcodeSearchModes, DB_CONFIGTARGET_ADF);
    else
        DbTakeBarcodeListOfImageProcessing(this);
    if (GetDefaultItemCount() == 0) {
        SetAccess(DB_ACCESS_UNDEFINED);
        return DB_STS_SUCCESS;
    }
    FixDefaultReset();
    return CDbEnum::FixDefault();
}

EDBSTS CBARCODESEARCHMODE::FixCurrent()
{
    return DbBarcodeAfterChange(this);
}

EDBSTS CBARCODESEARCHMODE::FixAccess()
{
    // Repeats the choice made in FixDefault; plain read-write here would open a list that was
    // taken from image processing and disabled.
    return DbBarcodeAccess(this, DbHasBarcodeList(kBarcodeSearchModes) ? DB_ACCESS_READWRITE : DB_ACCESS_DISABLEDRW);
}
