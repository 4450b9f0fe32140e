#define OS_UNIT "db_id_snaptosizeenabled"

#include "db/items/db_rules.h"

EDBSTS CSNAPTOSIZEENABLED::FixDefault()
{
    return DbSupportedByKey(this, "snaptosize");
}
