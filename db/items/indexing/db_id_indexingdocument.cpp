#define OS_UNIT "db_id_indexingdocument"

#include "db/items/db_rules.h"

EDBSTS CINDEXINGDOCUMENT::FixDefault()
{
    return DbIaFixDefault(this);
}
EDBSTS CINDEXINGDOCUMENT::FixCurrent()
{
    return DbIaFixCurrent(this);
}
EDBSTS CINDEXINGDOCUMENT::FixAccess()
{
    return DbIaFixAccess(this);
}
