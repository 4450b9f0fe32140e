// Ties support for the item to the "iacheckdigit" configuration key.
#define OS_UNIT "db_id_checkdigit"

#include "db/items/db_rules.h"

EDBSTS CCHECKDIGIT::FixDefault()
{
    return DbSupportedByKey(this, "iacheckdigit");
}
