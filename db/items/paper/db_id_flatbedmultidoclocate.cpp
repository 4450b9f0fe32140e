#define OS_UNIT "db_id_flatbedmultidoclocate"

#include "db/items/paper/db_multidoclocate.h"

EDBSTS CFLATBEDMULTIDOCLOCATE::FixDefault()
{
    return DbReadWriteByKey(this, "flatbedmultidoclocate");
}
EDBSTS CFLATBEDMULTIDOCLOCATE::FixCurrent()
{
    return DbMultiDocLocateFollow(this);
}

EDBSTS CFLATBEDMULTIDOCLOCATE::FixAccess()
{
    return DbMultiDocLocateAccess(this, DbMachineValue(DB_ID_PAPERSOURCE) == DB_ID_PAPERSOURCE_ENUM_ADF);
}
