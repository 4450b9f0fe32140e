#define OS_UNIT "db_id_patchtype11"

#include "db/items/patch/db_patchaction.h"

EDBSTS CPATCHTYPE11::FixDefault()
{
    return DbPatchActionDefault(this);
}
EDBSTS CPATCHTYPE11::FixCurrent()
{
    return DbPatchActionFollow(this);
}
EDBSTS CPATCHTYPE11::FixAccess()
{
    return DbPatchActionAccess(this);
}
