#define OS_UNIT "db_id_adfseparation"

#include "db/items/db_rules.h"

EDBSTS CADFSEPARATION::FixDefault()
{
    return DbOrderedList(this, "adfseparation", 1, 3);
}
