#define OS_UNIT "db_id_patchfeature4"

#include "db/items/db_rules.h"

// clang-format off
EDBSTS CPATCHFEATURE4::FixDefault() { return DbIaFixDefault(this); }
EDBSTS CPATCHFEATURE4::FixCurrent() { return DbIaFixCurrent(this); }
EDBSTS CPATCHFEATURE4::FixAccess() { return DbIaFixAccess(this); }
void CPATCHFEATURE4::MakeXml(long value, EDBDEVICEDATA mask) { DbIaMakeXml(this, value, mask); }
// clang-format on
