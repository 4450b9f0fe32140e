#define OS_UNIT "db_id_sleevemultidoclocate"

#include "db/items/paper/db_multidoclocate.h"

EDBSTS CSLEEVEMULTIDOCLOCATE::FixDefault()
{
    return DbReadWriteByKey(this, "sleevemultidoclocate");
}
EDBSTS CSLEEVEMULTIDOCLOCATE::FixCurrent()
{
    return DbMultiDocLocateFollow(this);
}

EDBSTS CSLEEVEMULTIDOCLOCATE::FixAccess()
{
    const int sleeve = DbMachineValue(DB_ID_SLEEVEDOCUMENT);
    return DbMultiDocLocateAccess(this, sleeve == DB_ID_SLEEVEDOCUMENT_ENUM_NONE ||
                                            sleeve == DB_ID_SLEEVEDOCUMENT_ENUM_FOLDED ||
                                            DbMachineValue(DB_ID_PAPERSOURCE) == DB_ID_PAPERSOURCE_ENUM_PLATEN);
}
