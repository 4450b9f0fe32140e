#pragma once
// The scanner can tell by its colours which image of a sheet is wanted. How eagerly it does is a side's setting: the
// bitonal and the colour image of a side share it.

#include "db/items/db_rules.h"

// What a side's limit becomes for each eagerness.
struct DbAutoColorLimits {
    int low, medium, high;
};

EDBSTS DbAutoColorFixCurrent(CDbRange* item, const DbAutoColorLimits& limits);
// Only the user's own eagerness has limits to change.
EDBSTS DbAutoColorFixAccess(CDbRange* item);
