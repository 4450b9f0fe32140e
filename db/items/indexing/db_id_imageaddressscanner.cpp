#define OS_UNIT "db_id_imageaddressscanner"

#include "db/items/db_rules.h"

EDBSTS CIMAGEADDRESSSCANNER::FixDefault()
{
    return DbIaFixDefault(this);
}
EDBSTS CIMAGEADDRESSSCANNER::FixCurrent()
{
    return DbIaFixCurrent(this);
}
EDBSTS CIMAGEADDRESSSCANNER::FixAccess()
{
    return DbIaFixAccess(this);
}
