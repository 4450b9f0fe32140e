// Is open only while streak removal is on in the same bin, and follows that switch.
#define OS_UNIT "db_id_streakremovalaggressiveness"

#include "db/items/db_rules.h"

EDBSTS CSTREAKREMOVALAGGRESSIVENESS::FixCurrent()
{
    return DbRecheckAccess(this, {DB_ID_STREAKREMOVALENABLED}, true);
}

EDBSTS CSTREAKREMOVALAGGRESSIVENESS::FixAccess()
{
    return DbAccessIf(this, DbValueInBin(DB_ID_STREAKREMOVALENABLED, GetBin()) == kDbTrue);
}
