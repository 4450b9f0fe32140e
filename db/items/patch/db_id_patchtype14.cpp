#define OS_UNIT "db_id_patchtype14"

#include "db/items/patch/db_patchaction.h"

EDBSTS CPATCHTYPE14::FixDefault()
{
    return DbPatchActionDefault(this);
}
EDBSTS CPATCHTYPE14::FixCurrent()
{
    return DbPatchActionFollow(this);
}
EDBSTS CPATCHTYPE14::FixAccess()
{
    return DbPatchActionAccess(this);
}
