#define OS_UNIT "db_id_printer"

#include "db/items/db_rules.h"

EDBSTS CPRINTER::FixDefault()
{
    return DbSupportedByKey(this, "printer");
}
