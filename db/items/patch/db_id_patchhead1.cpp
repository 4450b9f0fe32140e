#define OS_UNIT "db_id_patchhead1"

#include "db/items/db_rules.h"

// clang-format off
EDBSTS CPATCHHEAD1::FixDefault() { return DbIaFixDefault(this); }
EDBSTS CPATCHHEAD1::FixCurrent() { return DbIaFixCurrent(this); }
EDBSTS CPATCHHEAD1::FixAccess() { return DbIaFixAccess(this); }
EDBSTS CPATCHHEAD1::Validate(EDBID_WINDOW window, int value) { return DbIaValidate(this, window, value); }
void CPATCHHEAD1::MakeXml(long value, EDBDEVICEDATA mask) { DbIaMakeXml(this, value, mask); }
// clang-format on
