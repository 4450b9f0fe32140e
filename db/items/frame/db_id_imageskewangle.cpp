// Decides when the angle can be changed and when it returns to 0. On a change, the cases only note
// whether the frame must be straight, and the reset follows in one place at the end.
#define OS_UNIT "db_id_imageskewangle"

#include "db/items/frame/db_frame.h"

// Long paper can't be scanned askew.
static EDBSTS AccessOfAngle(CDbDatum* item, EDBID_CROPPINGMODE mode)
{
    return DbAccessIf(item, mode != DB_ID_CROPPINGMODE_ENUM_CONTINUOUS && DbItems()->IsCroppingBoxAllow(mode),
                      DB_ACCESS_READWRITE, DB_ACCESS_DISABLEDRW);
}

EDBSTS CIMAGESKEWANGLE::FixAccess()
{
    return AccessOfAngle(this, DbCroppingMode(0, GetBin()));
}

EDBSTS CIMAGESKEWANGLE::FixCurrent()
{
    CDbDatum* const modified = GetModified();
    bool straight = false;
    switch (DbModifiedId()) {
    case DB_ID_CROPPINGMODE:
        if (DbIsCroppedAnew(this)) {
            straight = modified->GetCurrentLong() == DB_ID_CROPPINGMODE_ENUM_CONTINUOUS;
            // The mode comes from the changed item, which for long paper may be that of another
            // bin.
            AccessOfAngle(this, static_cast<EDBID_CROPPINGMODE>(modified->GetCurrentLong()));
        }
        break;
    case DB_ID_IMAGESKEWANGLE:
        // An angle set while this bin is cropped as long paper is taken back at once.
        straight = modified->GetBin() == GetBin() &&
                   DbCroppingMode(modified->GetWindow(), GetBin()) == DB_ID_CROPPINGMODE_ENUM_CONTINUOUS;
        break;
    // A named page size straightens the frame in all bins, whereas a window size below counts only
    // for its own bin.
    case DB_ID_SUPPORTEDSIZES: straight = modified->GetCurrentLong() != DB_ID_SUPPORTEDSIZES_ENUM_NONE; break;
    case DB_ID_WINDOWSIZE:
        straight = modified->GetBin() == GetBin() && modified->GetCurrentLong() != DB_ID_WINDOWSIZE_ENUM_NONE;
        break;
    default: break;
    }
    if (straight)
        SetCurrentLong(0);
    return DB_STS_SUCCESS;
}

void CIMAGESKEWANGLE::MakeXml(long value, EDBDEVICEDATA mask)
{
    CDbRange::MakeXml(DbPreviewValue(value, 0), mask);
}
