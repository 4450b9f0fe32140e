#define OS_UNIT "db_id_ultrasonicsensitivity"

#include "db/items/db_rules.h"

EDBSTS CULTRASONICSENSITIVITY::FixCurrent()
{
    return DbRecheckAccess(this, {DB_ID_PAPERSOURCE});
}
EDBSTS CULTRASONICSENSITIVITY::FixAccess()
{
    return DbAccessIf(this, DbMachineValue(DB_ID_PAPERSOURCE) != DB_ID_PAPERSOURCE_ENUM_PLATEN);
}
