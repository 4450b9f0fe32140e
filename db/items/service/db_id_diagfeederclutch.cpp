// Hands the default and each change to the shared diagnostic access helpers.
#define OS_UNIT "db_id_diagfeederclutch"

#include "db/items/db_rules.h"

EDBSTS CDIAGFEEDERCLUTCH::FixDefault()
{
    return DbDiagnosticAccess(this);
}
EDBSTS CDIAGFEEDERCLUTCH::FixCurrent()
{
    return DbDiagnosticAccessAfterChange(this);
}
