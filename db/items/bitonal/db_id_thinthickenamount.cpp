// Takes the range of the amount from one configuration key.
#define OS_UNIT "db_id_thinthickenamount"

#include "db/items/db_rules.h"

EDBSTS CTHINTHICKENAMOUNT::FixDefault()
{
    return DbRangeOfKey(this, "thinthickenamount");
}
