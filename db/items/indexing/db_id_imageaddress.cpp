#define OS_UNIT "db_id_imageaddress"

#include "db/items/db_rules.h"

EDBSTS CIMAGEADDRESS::FixDefault()
{
    return DbIaFixDefault(this);
}
EDBSTS CIMAGEADDRESS::FixCurrent()
{
    return DbIaFixCurrent(this);
}
EDBSTS CIMAGEADDRESS::Validate(EDBID_WINDOW window, const char* text)
{
    return DbIaValidate(this, window, text);
}

// The access follows the indexing format with the value.
EDBSTS CIMAGEADDRESS::FixAccess()
{
    if (!DbItems()->GetDbIa())
        SetAccess(DB_ACCESS_UNDEFINED);
    return DB_STS_SUCCESS;
}
