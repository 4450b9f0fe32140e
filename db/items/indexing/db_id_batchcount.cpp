#define OS_UNIT "db_id_batchcount"

#include "db/items/db_rules.h"

EDBSTS CBATCHCOUNT::FixDefault()
{
    return DbIaFixDefault(this);
}
EDBSTS CBATCHCOUNT::FixCurrent()
{
    return DbIaFixCurrent(this);
}
EDBSTS CBATCHCOUNT::FixAccess()
{
    return DbIaFixAccess(this);
}
