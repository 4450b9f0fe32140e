#define OS_UNIT "db_id_indexingsheet"

#include "db/items/db_rules.h"

EDBSTS CINDEXINGSHEET::FixDefault()
{
    return DbIaFixDefault(this);
}
EDBSTS CINDEXINGSHEET::FixCurrent()
{
    return DbIaFixCurrent(this);
}
EDBSTS CINDEXINGSHEET::FixAccess()
{
    return DbIaFixAccess(this);
}
