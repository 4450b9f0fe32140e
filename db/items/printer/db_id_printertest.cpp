// Allows the test print unless the paper source is the platen, and looks again when that source
// changes.
#define OS_UNIT "db_id_printertest"

#include "db/items/db_rules.h"

EDBSTS CPRINTERTEST::FixDefault()
{
    return DbSupportedByKey(this, "printer");
}

EDBSTS CPRINTERTEST::FixCurrent()
{
    return DbRecheckAccess(this, {DB_ID_PAPERSOURCE});
}

EDBSTS CPRINTERTEST::FixAccess()
{
    return DbAccessIf(this, DbValue(DB_ID_PAPERSOURCE) != DB_ID_PAPERSOURCE_ENUM_PLATEN);
}
