#define OS_UNIT "db_id_backgroundadjustmode"

#include "db/items/db_rules.h"

EDBSTS CBACKGROUNDADJUSTMODE::FixDefault()
{
    return DbOrderedList(this, "backgroundadjustmode", 1, 5, DbListForm::IfListed);
}
