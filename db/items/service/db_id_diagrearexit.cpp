// Depends on the shared diagnostic helpers alone, for the default and for changes.
#define OS_UNIT "db_id_diagrearexit"

#include "db/items/db_rules.h"

EDBSTS CDIAGREAREXIT::FixDefault()
{
    return DbDiagnosticAccess(this);
}
EDBSTS CDIAGREAREXIT::FixCurrent()
{
    return DbDiagnosticAccessAfterChange(this);
}
