// Ties support for the item to the "cartridgedetect" configuration key.
#define OS_UNIT "db_id_cartridgedetected"

#include "db/items/db_rules.h"

EDBSTS CCARTRIDGEDETECTED::FixDefault()
{
    return DbSupportedByKey(this, "cartridgedetect");
}
