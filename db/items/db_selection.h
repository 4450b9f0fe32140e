#pragma once
// Settings that hold several values at once: their current list is what the user chose.

#include "db/items/db_rules.h"

// Each answers the value that found no room, where the copy ended; else 0.
int DbCopySelection(CDbDatum* to, CDbDatum* from);
int DbCopySelectionToAllImages(EDBID id);  // from the front's bitonal image, or its colour one where there is no other

// All images of a sheet are to be treated alike.
bool DbAreSidesTheSame();
