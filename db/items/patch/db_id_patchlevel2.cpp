#define OS_UNIT "db_id_patchlevel2"

#include "db/items/db_rules.h"

// clang-format off
EDBSTS CPATCHLEVEL2::FixDefault() { return DbIaFixDefault(this); }
EDBSTS CPATCHLEVEL2::FixCurrent() { return DbIaFixCurrent(this); }
EDBSTS CPATCHLEVEL2::FixAccess() { return DbIaFixAccess(this); }
void CPATCHLEVEL2::MakeXml(long value, EDBDEVICEDATA mask) { DbIaMakeXml(this, value, mask); }
// clang-format on
