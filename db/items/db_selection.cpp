#define OS_UNIT "db_selection"

#include "db/items/db_selection.h"

#include "os/core/os_habits.h"

namespace {

// These answer the value that found no room, where the copy ended; else 0.

int CopySelection(CDbDatum* to, CDbDatum* from)
{
    CDatabase* const db = DbItems();
    db->EnumDeleteAllItems(to);
    for (int i = 0, count = db->EnumGetCurrentItemCount(from); i < count; ++i)
        if (const int value = db->EnumGetCurrentItem(from, i); db->EnumAddItem(to, value) != DB_STS_SUCCESS)
            return value;
    return 0;
}

// From the front's bitonal image, or its colour one where there is no other.
int CopySelectionToAllImages(EDBID id)
{
    CDbDatum* front = CDbDatum::DbDatumFind(0, id, DB_BIN_BITONAL_FRONT);
    if (front->GetAccess() == DB_ACCESS_UNDEFINED)
        front = CDbDatum::DbDatumFind(0, id, DB_BIN_COLOR_FRONT);
    for (int bin = DB_BIN_BITONAL_FRONT; bin < DB_BIN_LAST; ++bin) {
        CDbDatum* const image = CDbDatum::DbDatumFind(0, id, bin);
        if (const int failed = image == front ? 0 : CopySelection(image, front))
            return failed;
    }
    return 0;
}

bool AreSidesTheSame()
{
    return DbValue(DB_ID_INPUTDOCUMENT) == DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED && DbValue(DB_ID_SIDESDIFFERENT) == kDbFalse;
}

}  // namespace

EDBSTS DbFollowSelection(CDbEnum* item, std::initializer_list<int> sides)
{
    int failed = 0;
    CDbDatum* const modified = CDbDatum::GetModified();
    if (DbWasModified(sides) && AreSidesTheSame())
        failed = CopySelectionToAllImages(item->GetId());
    else if (DbWasModified({item->GetId()}) && modified->GetBin() == CDbDatum::GetBinSameSide(item->GetBin()))
        failed = CopySelection(item, modified);
    if (!failed)
        return DB_STS_SUCCESS;
    OsLogError("EnumAddItem failed...%d", failed);
    return DB_STS_FAIL;
}
