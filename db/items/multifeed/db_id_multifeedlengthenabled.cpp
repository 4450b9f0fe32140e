#define OS_UNIT "db_id_multifeedlengthenabled"

#include "db/items/db_rules.h"

EDBSTS CMULTIFEEDLENGTHENABLED::FixCurrent()
{
    return DbRecheckAccess(this, {DB_ID_PAPERSOURCE});
}
EDBSTS CMULTIFEEDLENGTHENABLED::FixAccess()
{
    return DbAccessIf(this, DbMachineValue(DB_ID_PAPERSOURCE) != DB_ID_PAPERSOURCE_ENUM_PLATEN);
}
