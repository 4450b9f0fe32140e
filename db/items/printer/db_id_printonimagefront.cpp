// Opens printing on the front image only for documents that are two-sided or front only; the
// indexing format may switch it.
#define OS_UNIT "db_id_printonimagefront"

#include "db/items/printer/db_printer.h"

EDBSTS CPRINTONIMAGEFRONT::FixDefault()
{
    return DbSupportedByKey(this, "printonimage");
}

EDBSTS CPRINTONIMAGEFRONT::FixCurrent()
{
    return DbPrintOnSideAfterChange(this);
}

EDBSTS CPRINTONIMAGEFRONT::FixAccess()
{
    return DbPrintOnSideAccess(this, DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT);
}
