#define OS_UNIT "db_id_batchcountenabled"

#include "db/items/db_rules.h"

EDBSTS CBATCHCOUNTENABLED::FixDefault()
{
    return DbIaFixDefault(this);
}
EDBSTS CBATCHCOUNTENABLED::FixCurrent()
{
    return DbIaFixCurrent(this);
}
EDBSTS CBATCHCOUNTENABLED::FixAccess()
{
    return DbIaFixAccess(this);
}
