// Leaves support for staple detection to the key of that name.
#define OS_UNIT "db_id_stapledetection"

#include "db/items/db_rules.h"

EDBSTS CSTAPLEDETECTION::FixDefault()
{
    return DbSupportedByKey(this, "stapledetection");
}
