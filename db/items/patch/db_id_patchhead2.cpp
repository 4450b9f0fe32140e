#define OS_UNIT "db_id_patchhead2"

#include "db/items/db_rules.h"

// clang-format off
EDBSTS CPATCHHEAD2::FixDefault() { return DbIaFixDefault(this); }
EDBSTS CPATCHHEAD2::FixCurrent() { return DbIaFixCurrent(this); }
EDBSTS CPATCHHEAD2::FixAccess() { return DbIaFixAccess(this); }
EDBSTS CPATCHHEAD2::Validate(EDBID_WINDOW window, int value) { return DbIaValidate(this, window, value); }
void CPATCHHEAD2::MakeXml(long value, EDBDEVICEDATA mask) { DbIaMakeXml(this, value, mask); }
// clang-format on
