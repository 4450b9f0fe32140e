#define OS_UNIT "db_id_windowsize"
// The named page size that a window's frame matches.

#include "db/items/frame/db_frame.h"

static EDBSTS AccessOfWindowSize(CDbDatum* item, int croppingmode)
{
    return DbAccessIf(item,
                      DbOffersFreeSize() && DbItems()->IsCroppingBoxAllow(static_cast<EDBID_CROPPINGMODE>(croppingmode)),
                      DB_ACCESS_READWRITE, DB_ACCESS_DISABLEDRW);
}

EDBSTS CWINDOWSIZE::FixDefault()
{
    DbFitPageSizes(this);
    SetOwnDefaultLong(DbItems()->GetDefaultSupportedSizes());
    FixDefaultReset();
    DbItems()->FixImagePresetFromPhysicalHeightAdjust(this);
    return CDbEnum::FixDefault();
}

EDBSTS CWINDOWSIZE::FixAccess()
{
    return AccessOfWindowSize(this, DbCroppingMode(0, GetBin()));
}

EDBSTS CWINDOWSIZE::FixCurrent()
{
    CDbDatum* const modified = GetModified();
    if (!modified)
        return DB_STS_SUCCESS;
    const int window = modified->GetWindow();
    const EDBBIN bin = modified->GetBin();
    const bool other = bin != GetBin();
    const auto changed = [&](EDBID id) { return DbValueInWindow(window, id, bin); };
    const auto islongpaper = [&] { return changed(DB_ID_CROPPINGMODE) == DB_ID_CROPPINGMODE_ENUM_CONTINUOUS; };

    switch (modified->GetId()) {
    case DB_ID_CROPPINGMODE: {
        const int mode = modified->GetCurrentLong();
        if (other && mode == DB_ID_CROPPINGMODE_ENUM_CONTINUOUS)
            SetCurrentLong(changed(DB_ID_WINDOWSIZE));
        if (DbIsCroppedAnew(this))
            AccessOfWindowSize(this, mode);
        break;
    }
    case DB_ID_FRAMEHEIGHT:
    case DB_ID_FRAMEWIDTH:
    case DB_ID_FRAMEXOFFSET:
    case DB_ID_FRAMEYOFFSET:
    case DB_ID_IMAGESKEWANGLE:
        if (other && !islongpaper())
            break;
        if (changed(DB_ID_IMAGESKEWANGLE) != 0)
            SetCurrentLong(DB_ID_WINDOWSIZE_ENUM_NONE);
        else
            SetCurrentLong(DbItems()->ConvertWindowSizeFromFrame(changed(DB_ID_FRAMEXOFFSET), changed(DB_ID_FRAMEYOFFSET),
                                                                 changed(DB_ID_FRAMEWIDTH), changed(DB_ID_FRAMEHEIGHT)));
        break;
    case DB_ID_PHYSICALHEIGHTADJUST: DbItems()->FixImagePresetFromPhysicalHeightAdjust(this); break;
    case DB_ID_SUPPORTEDSIZES:
        for (int one = 0; !DbIsProfileApplied() && one < DbItems()->GetWindowMax(); ++one)
            if (CDbDatum* const size = DbDatumFind(one, DB_ID_WINDOWSIZE, GetBin()))
                size->SetCurrentLong(modified->GetCurrentLong());
        break;
    case DB_ID_WINDOWSIZE:
        if (other && islongpaper())
            SetCurrentLong(modified->GetCurrentLong());
        break;
    default: break;
    }
    return DB_STS_SUCCESS;
}
