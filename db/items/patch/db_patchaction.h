#pragma once
// What a sheet with one of the patch codes 10 to 15 does. An action belongs to one code at most: the last one set.

#include "db/items/db_rules.h"

EDBSTS DbPatchActionDefault(CDbEnum* item);
EDBSTS DbPatchActionFollow(CDbEnum* item);
EDBSTS DbPatchActionAccess(CDbEnum* item);
