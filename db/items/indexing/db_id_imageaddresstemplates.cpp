#define OS_UNIT "db_id_imageaddresstemplates"

#include "db/items/db_rules.h"

EDBSTS CIMAGEADDRESSTEMPLATES::FixDefault()
{
    return DbIaFixDefault(this);
}
EDBSTS CIMAGEADDRESSTEMPLATES::FixCurrent()
{
    return DbIaFixCurrent(this);
}
EDBSTS CIMAGEADDRESSTEMPLATES::FixAccess()
{
    return DbIaFixAccess(this);
}
