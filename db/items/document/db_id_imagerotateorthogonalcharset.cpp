#define OS_UNIT "db_id_imagerotateorthogonalcharset"
// The scripts by which automatic rotation finds out where a page's top is. A user chooses several.

#include "db/items/db_selection.h"

// Arabic is offered, but never chosen by default.
EDBSTS CIMAGEROTATEORTHOGONALCHARSET::FixDefault()
{
    constexpr char kKey[] = "imagerotateorthogonalcharset";
    CDbDatum::FixDefault();
    if (GetAccess() == DB_ACCESS_UNDEFINED)
        return DB_STS_SUCCESS;
    SetSelectionList(true);
    if (DbItems()->ConfigEnumGetFirst(kKey, DB_CONFIGTARGET_ADF)) {
        DbFilteredList(this, DB_CONFIGTARGET_ADF);
        if (GetDefaultItemCount() > 0) {
            DeleteCurrentItem(DB_ID_IMAGEROTATEORTHOGONALCHARSET_ENUM_ARABIC);
            return CDbEnum::FixDefault();
        }
    }
    SetAccess(DB_ACCESS_UNDEFINED);
    return DB_STS_SUCCESS;
}

void CIMAGEROTATEORTHOGONALCHARSET::Reset()
{
    if (GetDefaultItemCount() == 0) {
        SetAccess(DB_ACCESS_UNDEFINED);
        return;
    }
    CDbEnum::Reset();
    DeleteCurrentItem(DB_ID_IMAGEROTATEORTHOGONALCHARSET_ENUM_ARABIC);
}

EDBSTS CIMAGEROTATEORTHOGONALCHARSET::FixCurrent()
{
    if (DbIsProfileApplied())
        return DB_STS_SUCCESS;
    return DbWasModified({DB_ID_ORTHOGONALROTATE}) ? FixAccess()
                                                   : DbFollowSelection(this, {DB_ID_INPUTDOCUMENT, DB_ID_SIDESDIFFERENT});
}

EDBSTS CIMAGEROTATEORTHOGONALCHARSET::FixAccess()
{
    switch (DbValueInBin(DB_ID_ORTHOGONALROTATE, GetBin())) {
    case DB_ID_ORTHOGONALROTATE_ENUM_AUTOMATIC:
    case DB_ID_ORTHOGONALROTATE_ENUM_AUTOMATIC_90:
    case DB_ID_ORTHOGONALROTATE_ENUM_AUTOMATIC_180:
    case DB_ID_ORTHOGONALROTATE_ENUM_AUTOMATIC_270: return DbAccessIf(this, true);
    default: return DbAccessIf(this, false);
    }
}
