// Follows the shared diagnostic access rules, with nothing of its own.
#define OS_UNIT "db_id_diagflatbed"

#include "db/items/db_rules.h"

EDBSTS CDIAGFLATBED::FixDefault()
{
    return DbDiagnosticAccess(this);
}
EDBSTS CDIAGFLATBED::FixCurrent()
{
    return DbDiagnosticAccessAfterChange(this);
}
