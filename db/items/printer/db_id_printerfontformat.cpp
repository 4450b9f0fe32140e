// Accepts the key printerhighres alone as support, which DbPrintingSupported would not; access
// then follows printing as usual.
#define OS_UNIT "db_id_printerfontformat"

#include "db/items/printer/db_printer.h"

EDBSTS CPRINTERFONTFORMAT::FixDefault()
{
    return DbSupportedByAnyKey(this, {"printer", "printonimage", "printerhighres"});
}

EDBSTS CPRINTERFONTFORMAT::FixCurrent()
{
    return DbPrintingAfterChange(this);
}

EDBSTS CPRINTERFONTFORMAT::FixAccess()
{
    return DbPrinterAccess(this);
}
