#define OS_UNIT "db_id_patchfeature6"

#include "db/items/db_rules.h"

// clang-format off
EDBSTS CPATCHFEATURE6::FixDefault() { return DbIaFixDefault(this); }
EDBSTS CPATCHFEATURE6::FixCurrent() { return DbIaFixCurrent(this); }
EDBSTS CPATCHFEATURE6::FixAccess() { return DbIaFixAccess(this); }
void CPATCHFEATURE6::MakeXml(long value, EDBDEVICEDATA mask) { DbIaMakeXml(this, value, mask); }
// clang-format on
