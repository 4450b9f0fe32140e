#define OS_UNIT "db_id_patchhead3"

#include "db/items/db_rules.h"

// clang-format off
EDBSTS CPATCHHEAD3::FixDefault() { return DbIaFixDefault(this); }
EDBSTS CPATCHHEAD3::FixCurrent() { return DbIaFixCurrent(this); }
EDBSTS CPATCHHEAD3::FixAccess() { return DbIaFixAccess(this); }
EDBSTS CPATCHHEAD3::Validate(EDBID_WINDOW window, int value) { return DbIaValidate(this, window, value); }
void CPATCHHEAD3::MakeXml(long value, EDBDEVICEDATA mask) { DbIaMakeXml(this, value, mask); }
// clang-format on
