#define OS_UNIT "db_multidoclocate"

#include "db/items/paper/db_multidoclocate.h"

EDBSTS DbMultiDocLocateAccess(CDbEnum* item, bool elsewhere)
{
    const auto inuse = [](EDBID id, int none) {
        CDbDatum* const other = CDbDatum::DbDatumFind(0, id, DB_BIN_MACHINE);
        return other && other->GetCurrentLong() != none && other->GetAccess() == DB_ACCESS_READWRITE;
    };
    const bool off = elsewhere || inuse(DB_ID_IMAGEMERGE, DB_ID_IMAGEMERGE_ENUM_NONE) ||
                     inuse(DB_ID_TOGGLEPATCH, DB_ID_TOGGLEPATCH_ENUM_DISABLED);
    if (off)
        item->SetCurrentLong(kDbFalse);
    return DbAccessIf(item, !off);
}
