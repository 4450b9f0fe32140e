#define OS_UNIT "db_id_backgroundplaten"
// The background of a flatbed beside the feeder.

#include "db/items/db_rules.h"

EDBSTS CBACKGROUNDPLATEN::FixDefault()
{
    if (DbHasKey("modeldirectoryflatbed")) {
        DbFilteredList(this);
        DbReadonlyIfSingle(this);
        if (GetDefaultItemCount() > 1 && HasDefaultItem(DB_ID_BACKGROUNDPLATEN_ENUM_BLACK))
            SetOwnDefaultLong(DB_ID_BACKGROUNDPLATEN_ENUM_BLACK);
    } else {
        SetAccess(DB_ACCESS_UNDEFINED);
    }
    return CDbEnum::FixDefault();
}
