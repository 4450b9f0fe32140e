// Gets its access from the shared diagnostic helpers, first and after changes.
#define OS_UNIT "db_id_diagfrontlamps"

#include "db/items/db_rules.h"

EDBSTS CDIAGFRONTLAMPS::FixDefault()
{
    return DbDiagnosticAccess(this);
}
EDBSTS CDIAGFRONTLAMPS::FixCurrent()
{
    return DbDiagnosticAccessAfterChange(this);
}
