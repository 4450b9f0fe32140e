// Lets one configuration key decide whether text enhancement is supported.
#define OS_UNIT "db_id_textenhancement"

#include "db/items/db_rules.h"

EDBSTS CTEXTENHANCEMENT::FixDefault()
{
    return DbSupportedByKey(this, "textenhancement");
}
