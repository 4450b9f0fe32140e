#define OS_UNIT "db_id_batchendfunction"

#include "db/items/db_rules.h"

EDBSTS CBATCHENDFUNCTION::FixDefault()
{
    return DbIaFixDefault(this);
}
EDBSTS CBATCHENDFUNCTION::FixCurrent()
{
    return DbIaFixCurrent(this);
}
EDBSTS CBATCHENDFUNCTION::FixAccess()
{
    return DbIaFixAccess(this);
}
