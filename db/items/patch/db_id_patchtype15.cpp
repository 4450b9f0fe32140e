#define OS_UNIT "db_id_patchtype15"

#include "db/items/patch/db_patchaction.h"

EDBSTS CPATCHTYPE15::FixDefault()
{
    return DbPatchActionDefault(this);
}
EDBSTS CPATCHTYPE15::FixCurrent()
{
    return DbPatchActionFollow(this);
}
EDBSTS CPATCHTYPE15::FixAccess()
{
    return DbPatchActionAccess(this);
}
