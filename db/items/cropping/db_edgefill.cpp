#define OS_UNIT "db_edgefill"

#include "db/items/cropping/db_edgefill.h"

#include <algorithm>

namespace {

bool IsAutomatic(int fill)
{
    return fill == DB_ID_IMAGEEDGEFILL_ENUM_AUTOMATIC || fill == DB_ID_IMAGEEDGEFILL_ENUM_AUTOMATICWITHTEAR;
}

// Top and bottom lie along the width of a sheet; how far they reach into it depends on its height.
bool IsAlongWidth(const CDbDatum* item)
{
    return item->GetId() == DB_ID_IMAGEEDGETOP || item->GetId() == DB_ID_IMAGEEDGEBOTTOM;
}

const char* SheetKey(const CDbDatum* item)
{
    return IsAlongWidth(item) ? "sheetheight" : "sheetwidth";
}

bool AreAllAlike(EDBBIN bin)
{
    return DbValueInWindow(0, DB_ID_IMAGEEDGEFILLALLSIDES, bin) == kDbTrue;
}

}  // namespace

bool DbWasEdgeFillMadeAutomatic(const CDbDatum* item)
{
    // Long paper ends for all images together.
    return DbWasModified({DB_ID_IMAGEEDGEFILL}) && IsAutomatic(CDbDatum::GetModified()->GetCurrentLong()) &&
           (CDbDatum::GetModified()->GetBin() == item->GetBin() ||
            DbValueInWindow(0, DB_ID_CROPPINGMODE, item->GetBin()) == DB_ID_CROPPINGMODE_ENUM_CONTINUOUS);
}

bool DbIsEdgeColored(EDBBIN bin)
{
    const int fill = DbValueInWindow0(DB_ID_IMAGEEDGEFILL, bin);
    return fill == DB_ID_IMAGEEDGEFILL_ENUM_WHITE || fill == DB_ID_IMAGEEDGEFILL_ENUM_BLACK;
}

EDBSTS DbEdgeSwitchFixDefault(CDbEnum* item)
{
    return DbItems()->FixAccessEdgeFill(item) != DB_ACCESS_UNDEFINED ? item->CDbEnum::FixDefault() : DB_STS_SUCCESS;
}

EDBSTS DbEdgeSwitchFixAccess(CDbEnum* item)
{
    return DbAccessIf(item, DbIsEdgeColored(item->GetBin()));
}

EDBSTS DbEdgeFixDefault(CDbRange* item)
{
    CDatabase* const db = DbItems();
    if (db->FixAccessEdgeFill(item) == DB_ACCESS_UNDEFINED)
        return DB_STS_SUCCESS;
    const int min = item->GetDefaultMin();
    item->SetDefault(min, min, db->ConfigRangeGetMax(SheetKey(item), DB_CONFIGTARGET_MODEL), item->GetDefaultStep());
    item->FixDefaultReset();
    if (IsAlongWidth(item))
        db->FixRangeFromPhysicalHeightAdjust(item, false, false);
    return item->CDbRange::FixDefault();
}

// With equal edges the others take the top one's width, which alone can then be changed.
EDBSTS DbEdgeFixAccess(CDbRange* item)
{
    if (!DbIsEdgeColored(item->GetBin()))
        return DbAccessIf(item, false);
    return DbAccessIf(item, item->GetId() == DB_ID_IMAGEEDGETOP || !AreAllAlike(item->GetBin()), DB_ACCESS_READWRITE,
                      DB_ACCESS_DISABLEDRW);
}

EDBSTS DbEdgeFixCurrent(CDbRange* item)
{
    const EDBBIN bin = item->GetBin();
    const bool copies = item->GetId() != DB_ID_IMAGEEDGETOP && AreAllAlike(bin);
    const auto limit = [item](bool onlyshrink) {
        if (IsAlongWidth(item))
            DbItems()->FixRangeFromPhysicalHeightAdjust(item, onlyshrink, false);
    };

    if (DbWasModified({DB_ID_PHYSICALHEIGHTADJUST}))
        limit(false);
    else if (DbWasModifiedInBin(item, {item->GetId()}))
        limit(true);
    else if (copies && DbWasModifiedInBin(item, {DB_ID_IMAGEEDGETOP, DB_ID_IMAGEEDGEFILLALLSIDES})) {
        item->SetCurrentLong(DbValueInWindow(0, DB_ID_IMAGEEDGETOP, bin));
        limit(true);
    }
    return DbRecheckAccess(item, {DB_ID_IMAGEEDGEFILL, DB_ID_IMAGEEDGEFILLALLSIDES});
}

void DbEdgeMakeXml(CDbRange* item, long value, EDBDEVICEDATA mask)
{
    const EDBCONFIGTARGET target = DbItems()->NeedScanFromFlatbed(false) ? DB_CONFIGTARGET_FLATBED : DB_CONFIGTARGET_ADF;
    item->CDbRange::MakeXml(std::min<long>(value, DbItems()->ConfigRangeGetMax(SheetKey(item), target)), mask);
}
