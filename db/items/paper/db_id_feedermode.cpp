#define OS_UNIT "db_id_feedermode"

#include "db/items/db_rules.h"

EDBSTS CFEEDERMODE::FixDefault()
{
    DbFilteredList(this);
    const int count = GetDefaultItemCount();
    if (count <= 1)
        SetAccess(count == 0 ? DB_ACCESS_UNDEFINED : DB_ACCESS_HIDDENRW);
    else if (!HasDefaultItem(GetOwnDefaultLong()))
        SetOwnDefaultLong(DB_ID_FEEDERMODE_ENUM_NONE);
    return DB_STS_SUCCESS;
}
