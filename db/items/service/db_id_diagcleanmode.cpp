// Takes its access from the shared diagnostic rules, at the default and after changes.
#define OS_UNIT "db_id_diagcleanmode"

#include "db/items/db_rules.h"

EDBSTS CDIAGCLEANMODE::FixDefault()
{
    return DbDiagnosticAccess(this);
}
EDBSTS CDIAGCLEANMODE::FixCurrent()
{
    return DbDiagnosticAccessAfterChange(this);
}
