#define OS_UNIT "db_id_barcodecount"

#include "db/items/barcode/db_barcode.h"

// A count that can only be one is no setting.
static EDBACCESS AccessWhileReading(CBARCODECOUNT* item)
{
    return item->GetDefaultMax() == 1 ? DB_ACCESS_HIDDENRW : DB_ACCESS_READWRITE;
}

EDBSTS CBARCODECOUNT::FixDefault()
{
    constexpr char kKey[] = "barcodecount";
    CDatabase* const db = DbItems();
    if (!DbHasKey("barcodecount_adf_rangemax")) {
        SetAccess(DB_ACCESS_UNDEFINED);
        return DB_STS_SUCCESS;
    }
    DbSetRange(this, db->ConfigRangeGetMin(kKey, DB_CONFIGTARGET_ADF), db->ConfigRangeGetMax(kKey, DB_CONFIGTARGET_ADF));
    if (GetDefaultMax() == 1)
        SetAccess(DB_ACCESS_HIDDENRW);
    return DB_STS_SUCCESS;
}

// Runs before the side's other image knows whether barcodes are read: the changed value tells.
EDBSTS CBARCODECOUNT::FixCurrent()
{
    if (DbIsProfileApplied())
        return DB_STS_SUCCESS;
    DbFollowSameSide(this);
    if (DbWasModifiedOnSide(this, {DB_ID_BARCODEENABLE}))
        return DbAccessIf(this, GetModified()->GetCurrentLong() == kDbTrue, AccessWhileReading(this));
    return DB_STS_SUCCESS;
}

EDBSTS CBARCODECOUNT::FixAccess()
{
    return DbBarcodeAccess(this, AccessWhileReading(this));
}
