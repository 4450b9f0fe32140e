#define OS_UNIT "db_id_leveltofollow1"

#include "db/items/db_rules.h"

EDBSTS CLEVELTOFOLLOW1::FixDefault()
{
    return DbSupportedWithIa(this);
}
EDBSTS CLEVELTOFOLLOW1::FixCurrent()
{
    return DbIaFixCurrent(this);
}
EDBSTS CLEVELTOFOLLOW1::Validate(EDBID_WINDOW window, int value)
{
    return DbIaValidate(this, window, value);
}
