#define OS_UNIT "db_id_patchhead4"

#include "db/items/db_rules.h"

// clang-format off
EDBSTS CPATCHHEAD4::FixDefault() { return DbIaFixDefault(this); }
EDBSTS CPATCHHEAD4::FixCurrent() { return DbIaFixCurrent(this); }
EDBSTS CPATCHHEAD4::FixAccess() { return DbIaFixAccess(this); }
EDBSTS CPATCHHEAD4::Validate(EDBID_WINDOW window, int value) { return DbIaValidate(this, window, value); }
void CPATCHHEAD4::MakeXml(long value, EDBDEVICEDATA mask) { DbIaMakeXml(this, value, mask); }
// clang-format on
