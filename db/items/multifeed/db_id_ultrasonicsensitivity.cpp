#define OS_UNIT "db_id_ultrasonicsensitivity"

#include "db/items/multifeed/db_multifeed.h"

EDBSTS CULTRASONICSENSITIVITY::FixCurrent()
{
    if (WasModified() && DbIsUltrasonicOn())
        DbTurnSensorsOn();
    return DbRecheckAccess(this, {DB_ID_PAPERSOURCE});
}
EDBSTS CULTRASONICSENSITIVITY::FixAccess()
{
    return DbAccessIf(this, DbMachineValue(DB_ID_PAPERSOURCE) != DB_ID_PAPERSOURCE_ENUM_PLATEN);
}
