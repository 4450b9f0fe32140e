#define OS_UNIT "db_id_batchlevel"

#include "db/items/db_rules.h"

// clang-format off
EDBSTS CBATCHLEVEL::FixDefault() { return DbIaFixDefault(this); }
EDBSTS CBATCHLEVEL::FixCurrent() { return DbIaFixCurrent(this); }
EDBSTS CBATCHLEVEL::FixAccess() { return DbIaFixAccess(this); }
EDBSTS CBATCHLEVEL::Validate(EDBID_WINDOW window, int value) { return DbIaValidate(this, window, value); }
// clang-format on
