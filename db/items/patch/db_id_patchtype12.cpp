#define OS_UNIT "db_id_patchtype12"

#include "db/items/patch/db_patchaction.h"

EDBSTS CPATCHTYPE12::FixDefault()
{
    return DbPatchActionDefault(this);
}
EDBSTS CPATCHTYPE12::FixCurrent()
{
    return DbPatchActionFollow(this);
}
EDBSTS CPATCHTYPE12::FixAccess()
{
    return DbPatchActionAccess(this);
}
