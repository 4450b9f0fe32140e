#define OS_UNIT "db_id_patchfeature1"

#include "db/items/db_rules.h"

// clang-format off
EDBSTS CPATCHFEATURE1::FixDefault() { return DbIaFixDefault(this); }
EDBSTS CPATCHFEATURE1::FixCurrent() { return DbIaFixCurrent(this); }
EDBSTS CPATCHFEATURE1::FixAccess() { return DbIaFixAccess(this); }
void CPATCHFEATURE1::MakeXml(long value, EDBDEVICEDATA mask) { DbIaMakeXml(this, value, mask); }
// clang-format on
