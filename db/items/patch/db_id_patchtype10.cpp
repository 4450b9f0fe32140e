#define OS_UNIT "db_id_patchtype10"

#include "db/items/patch/db_patchaction.h"

EDBSTS CPATCHTYPE10::FixDefault()
{
    return DbPatchActionDefault(this);
}
EDBSTS CPATCHTYPE10::FixCurrent()
{
    return DbPatchActionFollow(this);
}
EDBSTS CPATCHTYPE10::FixAccess()
{
    return DbPatchActionAccess(this);
}
