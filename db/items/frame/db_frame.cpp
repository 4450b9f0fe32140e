// Collects a frame from its five settings and tests it against the sheet, and holds what the
// frame's rules ask about cropping and page sizes.
#define OS_UNIT "db_frame"

#include "db/items/frame/db_frame.h"

DbFrame DbGetFrame(int window, EDBBIN bin)
{
    const auto value = [&](EDBID id) { return DbValueInWindow(window, id, bin); };
    // The order must match the members of DbFrame, as they are filled by position.
    return {value(DB_ID_FRAMEXOFFSET), value(DB_ID_FRAMEYOFFSET), value(DB_ID_FRAMEWIDTH), value(DB_ID_FRAMEHEIGHT),
            value(DB_ID_IMAGESKEWANGLE)};
}

bool DbIsOnSheet(const DbFrame& frame, EDBBIN bin)
{
    CDatabase* const db = DbItems();
    // The smallest lengths come from the items of window 0, whichever window the frame belongs to.
    const auto min = [&](EDBID id) { return db->RangeGetCurrentMin(CDbDatum::DbDatumFind(0, id, bin)); };
    return db->IsValidFrame(frame.x, frame.y, frame.width, frame.height, frame.angle, min(DB_ID_FRAMEWIDTH),
                            min(DB_ID_FRAMEHEIGHT), DbMachineValue(DB_ID_PHYSICALWIDTH),
                            DbMachineValue(DB_ID_PHYSICALHEIGHTADJUST));
}

EDBID_CROPPINGMODE DbCroppingMode(int window, EDBBIN bin)
{
    return static_cast<EDBID_CROPPINGMODE>(DbValueInWindow(window, DB_ID_CROPPINGMODE, bin));
}

bool DbIsCroppedAnew(const CDbDatum* item)
{
    // When another bin goes from continuous to transport, the previous value makes this true; when
    // it goes from transport to document, this is false.
    CDbDatum* const modified = CDbDatum::GetModified();
    return DbWasModified({DB_ID_CROPPINGMODE}) &&
           (modified->GetBin() == item->GetBin() || modified->GetCurrentLong() == DB_ID_CROPPINGMODE_ENUM_CONTINUOUS ||
            modified->GetPreviousLong() == DB_ID_CROPPINGMODE_ENUM_CONTINUOUS);
}

bool DbOffersFreeSize()
{
    CDbDatum* const sizes = DbItems()->FindDirect(DB_BIN_MACHINE, DB_ID_SUPPORTEDSIZES);
    // A machine without this item offers no free size.
    return sizes && static_cast<CDbEnum*>(sizes)->HasCurrentItem(DB_ID_SUPPORTEDSIZES_ENUM_NONE);
}

void DbFitPageSizes(CDbEnum* item)
{
    CDatabase* const db = DbItems();
    db->EnumSizeConstrainDefaultList(item);
    db->ConvertLoadCustomSupportedSizes();
    for (int size = DB_ID_SUPPORTEDSIZES_ENUM_USER0; size <= DB_ID_SUPPORTEDSIZES_ENUM_USER9; ++size)
        item->AddDefaultItem(size);
    // The user's sizes were added after the first pass, so the list is constrained once more.
    db->EnumSizeConstrainDefaultList(item);
}
