// Adds no condition to the shared diagnostic rules for default and change.
#define OS_UNIT "db_id_diagimagetest"

#include "db/items/db_rules.h"

EDBSTS CDIAGIMAGETEST::FixDefault()
{
    return DbDiagnosticAccess(this);
}
EDBSTS CDIAGIMAGETEST::FixCurrent()
{
    return DbDiagnosticAccessAfterChange(this);
}
