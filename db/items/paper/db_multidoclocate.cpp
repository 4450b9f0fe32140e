#define OS_UNIT "db_multidoclocate"

#include "db/items/paper/db_multidoclocate.h"

EDBSTS DbMultiDocLocateAccess(CDbEnum* item, bool elsewhere)
{
    const bool off = elsewhere || DbIsInUse(DB_ID_IMAGEMERGE) || DbIsInUse(DB_ID_TOGGLEPATCH);
    if (off)
        item->SetCurrentLong(kDbFalse);
    return DbAccessIf(item, !off);
}
