// Takes its list of choices from one configuration key.
#define OS_UNIT "db_id_foregroundboldnessmode"

#include "db/items/db_rules.h"

EDBSTS CFOREGROUNDBOLDNESSMODE::FixDefault()
{
    return DbOrderedList(this, "foregroundboldnessmode", 1, 4, DbListForm::IfListed);
}
