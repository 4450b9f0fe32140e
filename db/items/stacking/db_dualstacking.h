#pragma once

#include "db/items/db_rules.h"

inline bool DbIsDualStacking()
{
    return DbValue(DB_ID_DUALSTACKINGENABLED) == kDbTrue;
}

// The limits of a length; without them those of the default profile stay.
EDBSTS DbDualStackingLength(CDbRange* item, const char* key);
