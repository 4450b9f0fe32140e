// Holds the rules that the barcode settings share. Their FixDefault methods take lists and ranges
// from here, FixAccess asks whether barcodes are read, and FixCurrent follows the side's other
// image before access is decided again. The extents of the search region also call
// DbFitBarcodeRegion, which corrects extent and offset together.
#define OS_UNIT "db_barcode"

#include "db/items/barcode/db_barcode.h"

#include <cstring>

// One entry is enough, even if it is "none".
bool DbHasBarcodeList(const char* key)
{
    return DbItems()->ConfigEnumGetFirst(key, DB_CONFIGTARGET_ADF) != nullptr;
}

void DbTakeBarcodeListOfImageProcessing(CDbEnum* item)
{
    DbItems()->BuildDefaultEnumFromDbConfig(item, "ziriv", true);
    // An empty list leaves the access alone; the callers then set it to undefined themselves.
    if (item->GetDefaultItemCount() > 0)
        item->SetAccess(DB_ACCESS_DISABLEDRW);
}

EDBSTS DbBarcodeAccess(CDbDatum* item, EDBACCESS reading)
{
    return DbAccessIf(item, DbValueInBin(DB_ID_BARCODEENABLE, item->GetBin()) == kDbTrue, reading);
}

EDBSTS DbBarcodeAfterChange(CDbEnum* item)
{
    // While a profile is applied, neither the other image nor the access is followed.
    if (DbIsProfileApplied())
        return DB_STS_SUCCESS;
    DbFollowSameSide(item);
    return DbRecheckAccess(item, {DB_ID_BARCODEENABLE});
}

bool DbWasModifiedOnSide(const CDbDatum* item, std::initializer_list<int> ids)
{
    // Comes first because GetModified is used without a null test below. A change in the front's
    // colour image then counts for its bitonal image, but not for the rear.
    if (!DbWasModified(ids))
        return false;
    const EDBBIN bin = CDbDatum::GetModified()->GetBin();
    return bin == item->GetBin() || bin == CDbDatum::GetBinSameSide(item->GetBin());
}

DbBarcodeSheet DbGetBarcodeSheet()
{
    CDatabase* const db = DbItems();
    const int width = db->ConfigRangeGetMax("sheetwidth", DB_CONFIGTARGET_MODEL);
    const int height = db->ConfigRangeGetMax("sheetheight", DB_CONFIGTARGET_MODEL);
    return {width, height, DbIsProfileApplied() ? height : DbValue(DB_ID_PHYSICALHEIGHTADJUST, height)};
}

// The scanner reads barcodes, and can do so in a part of the page.
static bool IsRegionSupported()
{
    constexpr char kTypes[] = "barcodetype";
    const char* type = DbItems()->ConfigEnumGetFirst(kTypes, DB_CONFIGTARGET_ADF);
    // Skips "none" entries: a list of "none" alone ends in null and means no region.
    while (type && strcmp(type, "none") == 0)
        type = DbItems()->ConfigEnumGetNext(kTypes, type, DB_CONFIGTARGET_ADF);
    return type && DbHasBarcodeList("barcodesearcharea");
}

EDBSTS DbBarcodeRegionDefault(CDbRange* item, int value, int max)
{
    // The qualified name runs the range's own version; a virtual call would come back here through
    // the item's override.
    item->CDbRange::FixDefault();
    if (item->GetAccess() == DB_ACCESS_UNDEFINED)
        return DB_STS_SUCCESS;
    // The range is set first, and the default follows only if that range was accepted.
    if (!IsRegionSupported())
        item->SetAccess(DB_ACCESS_UNDEFINED);
    else if (item->SetDefault(max, item->GetDefaultMin(), max, item->GetDefaultStep()) == DB_STS_SUCCESS)
        item->SetOwnDefaultLong(value);
    item->FixDefaultReset();
    return DB_STS_SUCCESS;
}

EDBSTS DbBarcodeRegionAccess(CDbRange* item)
{
    return DbAccessIf(
        item, DbValueInWindow0(DB_ID_BARCODEENABLE, item->GetBin()) == kDbTrue &&
                  DbValueInWindow0(DB_ID_BARCODESEARCHAREA, item->GetBin()) == DB_ID_BARCODESEARCHAREA_ENUM_PARTIALDOCUMENT);
}

EDBSTS DbBarcodeOffsetAfterChange(CDbRange* item)
{
    DbFollowSameSide(item);
    return DbRecheckAccess(item, {DB_ID_BARCODEENABLE, DB_ID_BARCODESEARCHAREA});
}

// With a sheet of 13200, an offset of 3000 and an extent of 12000, the extent shrinks to 10200.
// With an offset of 13000 and a smallest extent of 300, only 200 would remain, so the extent
// becomes 300 and the offset 12900.
EDBSTS DbFitBarcodeRegion(CDbRange* extent, CDbDatum* offset, int sheet)
{
    // What changed may stand in the side's other image, and holds for this one too.
    const auto value = [](CDbDatum* datum, int otherwise) {
        if (DbWasModified({datum->GetId()}))
            return CDbDatum::GetModified()->GetCurrentLong();
        // An undefined offset counts as 0 and an undefined extent as the whole sheet.
        return datum->GetAccess() != DB_ACCESS_UNDEFINED ? datum->GetCurrentLong() : otherwise;
    };
    const int start = value(offset, 0);
    const int length = value(extent, sheet);
    const int min = extent->GetMin();
    // The side's other image may have moved the new offset back since this one took it.
    if (DbWasModified({offset->GetId()}) && offset->GetCurrentLong() != start)
        offset->SetCurrentLong(start);
    if (start + length <= sheet) {
        extent->SetCurrentLong(length);
    } else if (sheet - start >= min) {
        extent->SetCurrentLong(sheet - start);
    } else {
        extent->SetCurrentLong(min);
        offset->SetCurrentLong(sheet - min);
    }
    return DB_STS_SUCCESS;
}
