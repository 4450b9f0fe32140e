// Limits how far the barcode region can start from the side, and follows the side's other image.
#define OS_UNIT "db_id_barcodesearchregionoffsetx"

#include "db/items/barcode/db_barcode.h"

// Leaves room for the smallest region.
EDBSTS CBARCODESEARCHREGIONOFFSETX::FixDefault()
{
    CDbDatum* const width = DbItems()->FindInBin(GetBin(), DB_ID_BARCODESEARCHREGIONWIDTH);
    const int smallest = width ? DbItems()->RangeGetCurrentMin(width) : 0;
    // With a longest side of 16800 and a smallest width of 300, the offset ends at 16500.
    return DbBarcodeRegionDefault(this, GetDefaultMin(), DbGetBarcodeSheet().Longest() - smallest);
}

EDBSTS CBARCODESEARCHREGIONOFFSETX::FixCurrent()
{
    return DbBarcodeOffsetAfterChange(this);
}

EDBSTS CBARCODESEARCHREGIONOFFSETX::FixAccess()
{
    return DbBarcodeRegionAccess(this);
}
