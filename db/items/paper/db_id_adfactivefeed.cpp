#define OS_UNIT "db_id_adfactivefeed"

#include "db/items/db_rules.h"

EDBSTS CADFACTIVEFEED::FixDefault()
{
    return DbOrderedList(this, "adfactivefeed", 1, 4);
}
