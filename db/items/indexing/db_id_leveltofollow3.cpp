#define OS_UNIT "db_id_leveltofollow3"

#include "db/items/db_rules.h"

EDBSTS CLEVELTOFOLLOW3::FixDefault()
{
    return DbSupportedWithIa(this);
}
EDBSTS CLEVELTOFOLLOW3::FixCurrent()
{
    return DbIaFixCurrent(this);
}
EDBSTS CLEVELTOFOLLOW3::Validate(EDBID_WINDOW window, int value)
{
    return DbIaValidate(this, window, value);
}
