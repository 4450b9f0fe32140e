// Leaves its access to the shared diagnostic helpers, also when settings change.
#define OS_UNIT "db_id_diagtransportmotor"

#include "db/items/db_rules.h"

EDBSTS CDIAGTRANSPORTMOTOR::FixDefault()
{
    return DbDiagnosticAccess(this);
}
EDBSTS CDIAGTRANSPORTMOTOR::FixCurrent()
{
    return DbDiagnosticAccessAfterChange(this);
}
