// Uses the same diagnostic access rules at the default and after a change.
#define OS_UNIT "db_id_diagrearlamps"

#include "db/items/db_rules.h"

EDBSTS CDIAGREARLAMPS::FixDefault()
{
    return DbDiagnosticAccess(this);
}
EDBSTS CDIAGREARLAMPS::FixCurrent()
{
    return DbDiagnosticAccessAfterChange(this);
}
