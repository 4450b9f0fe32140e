// Keeps the height of the barcode region within the sheet, together with its vertical offset. A
// changed switch or search area affects only the access; a changed sheet height, extent or offset
// leads to a new fit.
#define OS_UNIT "db_id_barcodesearchregionheight"

#include "db/items/barcode/db_barcode.h"
#include "os/core/os_habits.h"

EDBSTS CBARCODESEARCHREGIONHEIGHT::FixDefault()
{
    const DbBarcodeSheet sheet = DbGetBarcodeSheet();
    return DbBarcodeRegionDefault(this, sheet.current, sheet.height);
}

EDBSTS CBARCODESEARCHREGIONHEIGHT::FixCurrent()
{
    if (DbWasModified({DB_ID_BARCODEENABLE, DB_ID_BARCODESEARCHAREA}))
        return FixAccess();
    const bool resized = DbWasModified({DB_ID_PHYSICALHEIGHTADJUST});
    if (!resized && !DbWasModifiedOnSide(this, {DB_ID_BARCODESEARCHREGIONHEIGHT, DB_ID_BARCODESEARCHREGIONOFFSETY}))
        return DB_STS_SUCCESS;
    CDbDatum* const offset = DbDatumFind(0, DB_ID_BARCODESEARCHREGIONOFFSETY, GetBin());
    if (!offset) {
        OsLogSerious("DbDatumFind failed...");
        return DB_STS_FAIL;
    }
    DbItems()->FixRangeFromPhysicalHeightAdjust(this, false, false);
    // A new sheet height is read from the changed setting itself, because DbGetBarcodeSheet gives
    // the largest height while a profile is applied.
    return DbFitBarcodeRegion(this, offset, resized ? GetModified()->GetCurrentLong() : DbGetBarcodeSheet().current);
}

EDBSTS CBARCODESEARCHREGIONHEIGHT::FixAccess()
{
    return DbBarcodeRegionAccess(this);
}
