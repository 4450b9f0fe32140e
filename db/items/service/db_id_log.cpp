// Gives a choice only from two listed items up; below that it's read-only.
#define OS_UNIT "db_id_log"

#include "db/items/db_rules.h"

EDBSTS CLOG::FixAccess()
{
    return DbAccessIf(this, GetCurrentItemCount() >= 2, DB_ACCESS_READWRITE, DB_ACCESS_READONLY);
}
