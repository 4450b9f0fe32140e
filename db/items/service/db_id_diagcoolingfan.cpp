// Relies on the shared diagnostic helpers for its first access and later updates.
#define OS_UNIT "db_id_diagcoolingfan"

#include "db/items/db_rules.h"

EDBSTS CDIAGCOOLINGFAN::FixDefault()
{
    return DbDiagnosticAccess(this);
}
EDBSTS CDIAGCOOLINGFAN::FixCurrent()
{
    return DbDiagnosticAccessAfterChange(this);
}
