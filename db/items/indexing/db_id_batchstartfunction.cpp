#define OS_UNIT "db_id_batchstartfunction"

#include "db/items/db_rules.h"

// clang-format off
EDBSTS CBATCHSTARTFUNCTION::FixDefault() { return DbIaFixDefault(this); }
EDBSTS CBATCHSTARTFUNCTION::FixCurrent() { return DbIaFixCurrent(this); }
EDBSTS CBATCHSTARTFUNCTION::FixAccess() { return DbIaFixAccess(this); }
EDBSTS CBATCHSTARTFUNCTION::Validate(EDBID_WINDOW window, int value) { return DbIaValidate(this, window, value); }
// clang-format on
