// Has no rule of its own; the shared diagnostic helpers set its access.
#define OS_UNIT "db_id_diagbackgroundrear"

#include "db/items/db_rules.h"

EDBSTS CDIAGBACKGROUNDREAR::FixDefault()
{
    return DbDiagnosticAccess(this);
}
EDBSTS CDIAGBACKGROUNDREAR::FixCurrent()
{
    return DbDiagnosticAccessAfterChange(this);
}
