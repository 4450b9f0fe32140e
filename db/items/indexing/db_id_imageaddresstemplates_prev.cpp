#define OS_UNIT "db_id_imageaddresstemplates_prev"

#include "db/items/db_rules.h"

EDBSTS CIMAGEADDRESSTEMPLATES_PREV::FixCurrent()
{
    return DbIaFixCurrent(this);
}
