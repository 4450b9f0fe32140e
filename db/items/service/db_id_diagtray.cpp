// Applies the shared diagnostic access rules without any further condition.
#define OS_UNIT "db_id_diagtray"

#include "db/items/db_rules.h"

EDBSTS CDIAGTRAY::FixDefault()
{
    return DbDiagnosticAccess(this);
}
EDBSTS CDIAGTRAY::FixCurrent()
{
    return DbDiagnosticAccessAfterChange(this);
}
