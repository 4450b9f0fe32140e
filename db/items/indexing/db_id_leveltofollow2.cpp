#define OS_UNIT "db_id_leveltofollow2"

#include "db/items/db_rules.h"

EDBSTS CLEVELTOFOLLOW2::FixDefault()
{
    return DbSupportedWithIa(this);
}
EDBSTS CLEVELTOFOLLOW2::FixCurrent()
{
    return DbIaFixCurrent(this);
}
EDBSTS CLEVELTOFOLLOW2::Validate(EDBID_WINDOW window, int value)
{
    return DbIaValidate(this, window, value);
}
