#pragma once
// Settings that hold several values at once: their current list is what the user chose. The images of a side share it, and
// both sides do when they are to be treated alike.

#include "db/items/db_rules.h"

// Follows the side's other image and, when one of the given settings changed, the front.
EDBSTS DbFollowSelection(CDbEnum* item, std::initializer_list<int> sides);
