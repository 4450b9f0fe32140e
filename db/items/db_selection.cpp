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
    CDbDatum* const front = CDbDatum::DbDatumFind(0, id, DB_BIN_BITONAL_FRONT);
    for (const EDBBIN bin : {DB_BIN_BITONAL_REAR, DB_BIN_COLOR_FRONT, DB_BIN_COLOR_REAR})
        if (const int failed = DbCopySelection(CDbDatum::DbDatumFind(0, id, bin), front))
            return failed;
    return 0;
}

bool DbAreSidesTheSame()
{
    return DbValue(DB_ID_INPUTDOCUMENT) == DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED && DbValue(DB_ID_SIDESDIFFERENT) == kDbFalse;
}
