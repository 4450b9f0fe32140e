#define OS_UNIT "db_id_dualstackingenabled"
// Sheets that are detected go to a stack of their own.

#include "db/items/db_rules.h"

EDBSTS CDUALSTACKINGENABLED::FixDefault()
{
    return DbSupportedByKey(this, "dualstacking");
}
