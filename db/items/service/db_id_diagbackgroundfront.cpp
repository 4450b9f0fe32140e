// Leaves both the default and later changes to the shared diagnostic rules.
#define OS_UNIT "db_id_diagbackgroundfront"

#include "db/items/db_rules.h"

EDBSTS CDIAGBACKGROUNDFRONT::FixDefault()
{
    return DbDiagnosticAccess(this);
}
EDBSTS CDIAGBACKGROUNDFRONT::FixCurrent()
{
    return DbDiagnosticAccessAfterChange(this);
}
