// Lets the shared diagnostic rules set the access and renew it after changes.
#define OS_UNIT "db_id_diaglockcamera"

#include "db/items/db_rules.h"

EDBSTS CDIAGLOCKCAMERA::FixDefault()
{
    return DbDiagnosticAccess(this);
}
EDBSTS CDIAGLOCKCAMERA::FixCurrent()
{
    return DbDiagnosticAccessAfterChange(this);
}
