// Is open only while blank pages are told by their compressed size; the mode comes from window 0.
#define OS_UNIT "db_id_blankpagesize"

#include "db/items/db_rules.h"

EDBSTS CBLANKPAGESIZE::FixCurrent()
{
    return DbRecheckAccess(this, {DB_ID_BLANKPAGEMODE}, true);
}

EDBSTS CBLANKPAGESIZE::FixAccess()
{
    return DbAccessIf(this, DbValueInWindow(0, DB_ID_BLANKPAGEMODE, GetBin()) == DB_ID_BLANKPAGEMODE_ENUM_COMPSIZE,
                      DB_ACCESS_READWRITE, DB_ACCESS_DISABLEDRW);
}
