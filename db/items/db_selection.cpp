#define OS_UNIT "db_selection"

#include "db/items/db_selection.h"

int DbCopySelection(CDbDatum* to, CDbDatum* from)
{
    CDatabase* const db = DbItems();
    db->EnumDeleteAllItems(to);
    for (int i = 0, count = db->EnumGetCurrentItemCount(from); i < count; ++i)
        if (const int value = db->EnumGetCurrentItem(from, i); db->EnumAddItem(to, value) != DB_STS_SUCCESS)
            return value;
    return 0;
}

int DbCopySelectionToAllImages(EDBID id)
{
    CDbDatum* front = CDbDatum::DbDatumFind(0, id, DB_BIN_BITONAL_FRONT);
    if (front->GetAccess() == DB_ACCESS_UNDEFINED)
        front = CDbDatum::DbDatumFind(0, id, DB_BIN_COLOR_FRONT);
    for (int bin = DB_BIN_BITONAL_FRONT; bin < DB_BIN_LAST; ++bin) {
        CDbDatum* const image = CDbDatum::DbDatumFind(0, id, bin);
        if (const int failed = image == front ? 0 : DbCopySelection(image, front))
            return failed;
    }
    return 0;
}

bool DbAreSidesTheSame()
{
    return DbValue(DB_ID_INPUTDOCUMENT) == DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED && DbValue(DB_ID_SIDESDIFFERENT) == kDbFalse;
}
