#define OS_UNIT "db_frame"
// The frame's offsets, width and height are one family: the page size sets them, the sheet limits them.

#include "db/items/frame/db_frame.h"

#include "db/core/db_flatbed.h"

namespace {

bool IsVertical(EDBID id)
{
    return id == DB_ID_FRAMEHEIGHT || id == DB_ID_FRAMEYOFFSET;
}

// What a page size makes of one length. Some cropping modes centre the page on the sheet.
int LengthOfPage(EDBID id, int size, EDBID_CROPPINGMODE mode, int sheetwidth, int sheetheight)
{
    return DbItems()->Convert1200FromSupportedSizes(
        static_cast<EDBID_SUPPORTEDSIZES>(size), DbItems()->IsCroppingBoxAlignmentCenter(mode), sheetwidth, sheetheight, id);
}

int LengthOfPage(EDBID id, int size, EDBID_CROPPINGMODE mode)
{
    return LengthOfPage(id, size, mode, DbValue(DB_ID_PHYSICALWIDTH), DbValue(DB_ID_PHYSICALHEIGHTADJUST));
}

// The named size that a newly cropped frame takes; none for a free frame.
int PageSize(int window, EDBBIN bin)
{
    const int size = DbItems()->IsIdSupported(DB_ID_WINDOWSIZE) ? DbValueInWindow(window, DB_ID_WINDOWSIZE, bin)
                                                                : static_cast<int>(DB_ID_WINDOWSIZE_ENUM_NONE);
    return size != DB_ID_WINDOWSIZE_ENUM_NONE ? size : DbMachineValue(DB_ID_SUPPORTEDSIZES);
}

// Long paper begins at its leading edge. Its other lengths are the same in all bins.
int LengthOfLongPaper(EDBID id, CDbDatum* like)
{
    return id == DB_ID_FRAMEYOFFSET ? 0 : DbValueInWindow(like->GetWindow(), id, like->GetBin());
}

// Where a page as wide as the frame begins.
int OffsetOfWidth(int width, int mode)
{
    constexpr int kStep = 12;
    const bool centred = DbItems()->IsCroppingBoxAlignmentCenter(static_cast<EDBID_CROPPINGMODE>(mode));
    return centred ? (DbValue(DB_ID_PHYSICALWIDTH) - width) / 2 / kStep * kStep : 0;
}

// What is left of a page that has lost its name begins where the new cropping mode has a page. The user's own frame stays
// where it is: one that is tilted, or whose offset or width he has chosen.
int OffsetOfFreeFrame(const CDbDatum* like, CDbDatum* cropping)
{
    const DbFrame frame = DbGetFrame(like->GetWindow(), like->GetBin());
    const DbFlatbed* const flatbed = DbItems()->GetFlatbed();
    if (frame.angle != 0 || flatbed->HasPlaced(DB_ID_FRAMEXOFFSET, frame.x) ||
        flatbed->HasPlaced(DB_ID_FRAMEWIDTH, frame.width))
        return frame.x;
    // Modes without a frame leave it where a fixed one was.
    const int former = cropping->GetPreviousLong();
    const bool ispages = frame.x == OffsetOfWidth(frame.width, former) ||
                         (!DbItems()->IsCroppingBoxAllow(static_cast<EDBID_CROPPINGMODE>(former)) &&
                          frame.x == OffsetOfWidth(frame.width, DB_ID_CROPPINGMODE_ENUM_TRANSPORT));
    return ispages ? OffsetOfWidth(frame.width, cropping->GetCurrentLong()) : frame.x;
}

EDBSTS AccessOfFrame(CDbRange* item, EDBID_CROPPINGMODE mode)
{
    const bool fixed = mode == DB_ID_CROPPINGMODE_ENUM_CONTINUOUS && item->GetId() == DB_ID_FRAMEYOFFSET;
    return DbAccessIf(item, DbOffersFreeSize() && DbItems()->IsCroppingBoxAllow(mode) && !fixed, DB_ACCESS_READWRITE,
                      DB_ACCESS_DISABLEDRW);
}

void FollowCropping(CDbRange* item, CDbDatum* modified)
{
    const auto mode = static_cast<EDBID_CROPPINGMODE>(modified->GetCurrentLong());
    AccessOfFrame(item, mode);
    if (!DbItems()->IsCroppingBoxAllow(mode))
        return;
    const int size = PageSize(modified->GetWindow(), modified->GetBin());
    if (size != DB_ID_SUPPORTEDSIZES_ENUM_NONE)
        item->SetCurrentLong(LengthOfPage(item->GetId(), size, mode));
    else if (item->GetId() == DB_ID_FRAMEXOFFSET)
        item->SetCurrentLong(OffsetOfFreeFrame(mode == DB_ID_CROPPINGMODE_ENUM_CONTINUOUS ? modified : item, modified));
    else if (mode == DB_ID_CROPPINGMODE_ENUM_CONTINUOUS)
        item->SetCurrentLong(LengthOfLongPaper(item->GetId(), modified));
}

}  // namespace

EDBSTS DbFrameFixDefault(CDbRange* item)
{
    CDatabase* const db = DbItems();
    const EDBID id = item->GetId();
    const int sheetheight = db->ConfigRangeGetMax("sheetheight", DB_CONFIGTARGET_MODEL);
    const int sheetwidth = db->ConfigRangeGetMax("sheetwidth", DB_CONFIGTARGET_MODEL);
    const int min = item->GetDefaultMin();
    const bool offset = id == DB_ID_FRAMEXOFFSET || id == DB_ID_FRAMEYOFFSET;
    const int max = (IsVertical(id) ? sheetheight : sheetwidth) - (offset ? min : 0);
    item->SetDefault(max, min, max, item->GetDefaultStep());
    item->SetOwnDefaultLong(
        LengthOfPage(id, db->GetDefaultSupportedSizes(), DbCroppingMode(0, item->GetBin()), sheetwidth, sheetheight));
    item->FixDefaultReset();
    if (IsVertical(id))
        db->FixRangeFromPhysicalHeightAdjust(item, false, false);
    DbSetOtherWindows(item, item->GetCurrentLong());
    return item->CDbRange::FixDefault();
}

EDBSTS DbFrameFixCurrent(CDbRange* item)
{
    CDbDatum* const modified = CDbDatum::GetModified();
    const int changed = DbModifiedId();
    if (changed == 0 || (DbIsProfileApplied() && changed != DB_ID_PHYSICALHEIGHTADJUST))
        return DB_STS_SUCCESS;
    const EDBID id = item->GetId();
    const EDBBIN bin = item->GetBin();
    const bool own = modified->GetBin() == bin;
    const auto islongpaper = [&] {
        return DbCroppingMode(modified->GetWindow(), modified->GetBin()) == DB_ID_CROPPINGMODE_ENUM_CONTINUOUS;
    };

    if (changed == id) {
        if ((!own || id == DB_ID_FRAMEYOFFSET) && islongpaper())
            item->SetCurrentLong(LengthOfLongPaper(id, modified));
        if (own && IsVertical(id))
            DbItems()->FixRangeFromPhysicalHeightAdjust(item, true, false);
        return DB_STS_SUCCESS;
    }
    switch (changed) {
    case DB_ID_CROPPINGMODE:
        if (DbIsCroppedAnew(item))
            FollowCropping(item, modified);
        break;
    case DB_ID_PHYSICALHEIGHTADJUST:
        if (IsVertical(id))
            DbItems()->FixRangeFromPhysicalHeightAdjust(item, false, false);
        break;
    case DB_ID_SUPPORTEDSIZES: {
        const int length = LengthOfPage(id, modified->GetCurrentLong(), DbCroppingMode(0, bin));
        item->SetCurrentLong(length);
        DbSetOtherWindows(item, length);
        break;
    }
    case DB_ID_WINDOWSIZE:
        if (modified->GetCurrentLong() != DB_ID_WINDOWSIZE_ENUM_NONE && (own || islongpaper()))
            item->SetCurrentLong(LengthOfPage(id, modified->GetCurrentLong(), DbCroppingMode(0, bin)));
        break;
    default: break;
    }
    return DB_STS_SUCCESS;
}

EDBSTS DbFrameFixAccess(CDbRange* item)
{
    return AccessOfFrame(item, DbCroppingMode(0, item->GetBin()));
}

EDBSTS DbFrameValidateOffset(CDbRange* item, EDBID_WINDOW window, int value)
{
    DbFrame frame = DbGetFrame(window, item->GetBin());
    (item->GetId() == DB_ID_FRAMEXOFFSET ? frame.x : frame.y) = value;
    return DbIsOnSheet(frame, item->GetBin()) ? item->CDbRange::Validate(window, value) : DB_STS_BADVALUE;
}

// A preview with a fixed frame shows the whole sheet, so that the user can draw a frame on it.
void DbFrameMakeXml(CDbRange* item, EDBDEVICEDATA mask)
{
    CDatabase* const db = DbItems();
    const bool wholesheet =
        mask == DB_DEVICEDATA_SETTINGS && DbValue(DB_ID_PREVIEWMODE) == kDbTrue &&
        db->GetCroppingForPreview(DbCroppingMode(0, item->GetBin())) == DB_ID_CROPPINGMODE_ENUM_TRANSPORT;
    if (!wholesheet) {
        item->CDbRange::MakeXml(db->GetAdjustedFrame(item), mask);
        return;
    }
    const bool flatbed = db->NeedScanFromFlatbed(false);
    int length = 0;
    if (item->GetId() == DB_ID_FRAMEWIDTH)
        length = db->ConfigRangeGetMax("sheetwidth", flatbed ? DB_CONFIGTARGET_FLATBED : DB_CONFIGTARGET_ADF);
    else if (item->GetId() == DB_ID_FRAMEHEIGHT)
        length =
            flatbed ? db->ConfigRangeGetMax("sheetheight", DB_CONFIGTARGET_FLATBED) : DbValue(DB_ID_PHYSICALHEIGHTADJUST);
    item->CDbRange::MakeXml(length, mask);
}
