#define OS_UNIT "db_id_patchtype13"

#include "db/items/patch/db_patchaction.h"

EDBSTS CPATCHTYPE13::FixDefault()
{
    return DbPatchActionDefault(this);
}
EDBSTS CPATCHTYPE13::FixCurrent()
{
    return DbPatchActionFollow(this);
}
EDBSTS CPATCHTYPE13::FixAccess()
{
    return DbPatchActionAccess(this);
}
