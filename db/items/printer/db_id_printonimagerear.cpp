// Opens printing on the rear image only for documents that are two-sided or rear only; indexing
// may switch it.
#define OS_UNIT "db_id_printonimagerear"

#include "db/items/printer/db_printer.h"

EDBSTS CPRINTONIMAGEREAR::FixDefault()
{
    return DbSupportedByKey(this, "printonimage");
}

EDBSTS CPRINTONIMAGEREAR::FixCurrent()
{
    return DbPrintOnSideAfterChange(this);
}

EDBSTS CPRINTONIMAGEREAR::FixAccess()
{
    return DbPrintOnSideAccess(this, DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR);
}
