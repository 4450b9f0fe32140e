#define OS_UNIT "db_id_autocolorignorebackground"

#include "db/items/db_rules.h"

EDBSTS CAUTOCOLORIGNOREBACKGROUND::FixDefault()
{
    return DbSupportedByKey(this, "autocolorignorebackground");
}

EDBSTS CAUTOCOLORIGNOREBACKGROUND::FixCurrent()
{
    DbFollowSameSide(this);
    return DbRecheckAccess(this, {DB_ID_AUTOCOLORCONTENT});
}

EDBSTS CAUTOCOLORIGNOREBACKGROUND::FixAccess()
{
    return DbAccessIf(this, DbValueInBin(DB_ID_AUTOCOLORCONTENT, GetBin()) != DB_ID_AUTOCOLORCONTENT_ENUM_NONE);
}
