#define OS_UNIT "db_id_supportedsizes"
// The page size of the whole scan. It follows the frames: what the user draws may be a known size.

#include "db/items/frame/db_frame.h"

namespace {

EDBSTS AccessOfSizes(CDbDatum* item, int croppingmode)
{
    return DbAccessIf(item, DbItems()->IsCroppingBoxAllow(static_cast<EDBID_CROPPINGMODE>(croppingmode)),
                      DB_ACCESS_READWRITE, DB_ACCESS_DISABLEDRW);
}

bool AreAllWindows(int size)
{
    for (int window = 0; window < DbItems()->GetWindowMax(); ++window)
        for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin)
            if (DbValueInWindow(window, DB_ID_WINDOWSIZE, static_cast<EDBBIN>(bin)) != size)
                return false;
    return true;
}

}  // namespace

EDBSTS CSUPPORTEDSIZES::FixDefault()
{
    DbFitPageSizes(this);
    if (const int size = DbItems()->GetDefaultSupportedSizes(); HasDefaultItem(size))
        SetOwnDefaultLong(size);
    FixDefaultReset();
    return DbItems()->FixImagePresetFromPhysicalHeightAdjust(this);
}

EDBSTS CSUPPORTEDSIZES::FixAccess()
{
    const EDBBIN bin = DbItems()->GetBinFromWindowBin(DbItems()->GetWindowBin());
    return AccessOfSizes(this, DbValueInBin(DB_ID_CROPPINGMODE, bin, DB_ID_CROPPINGMODE_ENUM_AUTOMATICBORDERDETECTION));
}

EDBSTS CSUPPORTEDSIZES::FixCurrent()
{
    switch (DbModifiedId()) {
    case DB_ID_CROPPINGMODE: return AccessOfSizes(this, GetModified()->GetCurrentLong());
    case DB_ID_FRAMEHEIGHT:
    case DB_ID_FRAMEWIDTH:
    case DB_ID_FRAMEXOFFSET:
    case DB_ID_FRAMEYOFFSET:
    case DB_ID_IMAGESKEWANGLE:
        if (const int size = DbItems()->ConvertSupportedSizesFromCurrentFrame(); HasCurrentItem(size))
            SetCurrentLong(size);
        return DB_STS_SUCCESS;
    case DB_ID_PHYSICALHEIGHTADJUST: return DbItems()->FixImagePresetFromPhysicalHeightAdjust(this);
    case DB_ID_WINDOWBIN: return FixAccess();
    case DB_ID_WINDOWSIZE: {
        const int size = GetModified()->GetCurrentLong();
        SetCurrentLong(AreAllWindows(size) ? size : static_cast<int>(DB_ID_SUPPORTEDSIZES_ENUM_NONE));
        return DB_STS_SUCCESS;
    }
    default: return DB_STS_SUCCESS;
    }
}
