// Needs its own key, and is undefined all the same where there is no timeout to switch.
#define OS_UNIT "db_id_powerofftimeoutenabled"

#include "db/items/db_rules.h"

EDBSTS CPOWEROFFTIMEOUTENABLED::FixDefault()
{
    return DbSupportedByKey(this, "powerofftimeoutenabled");
}

EDBSTS CPOWEROFFTIMEOUTENABLED::FixAccess()
{
    return DbAccessIf(this, DbItems()->IsIdSupported(DB_ID_POWEROFFTIMEOUT), DB_ACCESS_READWRITE, DB_ACCESS_UNDEFINED);
}
