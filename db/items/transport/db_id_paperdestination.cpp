// Lists the model's paper destinations in order, and leaves the item undefined on a model that
// lists none.
#define OS_UNIT "db_id_paperdestination"

#include "db/items/db_rules.h"

EDBSTS CPAPERDESTINATION::FixDefault()
{
    return DbOrderedList(this, "paperdestination", 1, 4, DbListForm::WithKind);
}

EDBSTS CPAPERDESTINATION::FixAccess()
{
    if (!DbItems()->ConfigEnumGetFirst("paperdestination", DB_CONFIGTARGET_MODEL))
        SetAccess(DB_ACCESS_UNDEFINED);
    return DB_STS_SUCCESS;
}
