// Keeps the width of the barcode region within the sheet, together with its horizontal offset.
#define OS_UNIT "db_id_barcodesearchregionwidth"

#include <algorithm>

#include "db/items/barcode/db_barcode.h"
#include "os/core/os_habits.h"

EDBSTS CBARCODESEARCHREGIONWIDTH::FixDefault()
{
    const DbBarcodeSheet sheet = DbGetBarcodeSheet();
    // For a width of 10200, a current height of 13200 and a largest height of 16800, the default
    // is 13200 and the maximum 16800.
    return DbBarcodeRegionDefault(this, std::max(sheet.width, sheet.current), sheet.Longest());
}

EDBSTS CBARCODESEARCHREGIONWIDTH::FixCurrent()
{
    if (DbIsProfileApplied())
        return DB_STS_SUCCESS;
    if (DbWasModified({DB_ID_BARCODEENABLE, DB_ID_BARCODESEARCHAREA}))
        return FixAccess();
    // The sheet's height matters here too, since a current height above the sheet's width becomes
    // the limit for the region's width.
    if (!DbWasModified({DB_ID_PHYSICALHEIGHTADJUST}) &&
        !DbWasModifiedOnSide(this, {DB_ID_BARCODESEARCHREGIONWIDTH, DB_ID_BARCODESEARCHREGIONOFFSETX}))
        return DB_STS_SUCCESS;
    CDbDatum* const offset = DbDatumFind(0, DB_ID_BARCODESEARCHREGIONOFFSETX, GetBin());
    if (!offset) {
        OsLogSerious("DbDatumFind failed...");
        return DB_STS_FAIL;
    }
    const DbBarcodeSheet sheet = DbGetBarcodeSheet();
    return DbFitBarcodeRegion(this, offset, std::max(sheet.width, sheet.current));
}

EDBSTS CBARCODESEARCHREGIONWIDTH::FixAccess()
{
    return DbBarcodeRegionAccess(this);
}
