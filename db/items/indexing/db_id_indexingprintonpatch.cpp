#define OS_UNIT "db_id_indexingprintonpatch"

#include "db/items/db_rules.h"

EDBSTS CINDEXINGPRINTONPATCH::FixDefault()
{
    return DbIaFixDefault(this);
}
EDBSTS CINDEXINGPRINTONPATCH::FixCurrent()
{
    return DbIaFixCurrent(this);
}
EDBSTS CINDEXINGPRINTONPATCH::FixAccess()
{
    return DbIaFixAccess(this);
}
