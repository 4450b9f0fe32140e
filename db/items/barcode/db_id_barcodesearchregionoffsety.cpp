// Limits how far down the barcode region can start, and follows the side's other image.
#define OS_UNIT "db_id_barcodesearchregionoffsety"

#include "db/items/barcode/db_barcode.h"

// Leaves room for the smallest region.
EDBSTS CBARCODESEARCHREGIONOFFSETY::FixDefault()
{
    CDbDatum* const height = DbItems()->FindInBin(GetBin(), DB_ID_BARCODESEARCHREGIONHEIGHT);
    const int smallest = height ? DbItems()->RangeGetCurrentMin(height) : 0;
    // Uses the model's largest height; the rule of the region's height later fits the offset to
    // the current sheet.
    return DbBarcodeRegionDefault(this, GetDefaultMin(), DbGetBarcodeSheet().height - smallest);
}

EDBSTS CBARCODESEARCHREGIONOFFSETY::FixCurrent()
{
    return DbBarcodeOffsetAfterChange(this);
}

EDBSTS CBARCODESEARCHREGIONOFFSETY::FixAccess()
{
    return DbBarcodeRegionAccess(this);
}
