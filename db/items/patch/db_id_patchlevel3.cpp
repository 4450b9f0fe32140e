#define OS_UNIT "db_id_patchlevel3"

#include "db/items/db_rules.h"

// clang-format off
EDBSTS CPATCHLEVEL3::FixDefault() { return DbIaFixDefault(this); }
EDBSTS CPATCHLEVEL3::FixCurrent() { return DbIaFixCurrent(this); }
EDBSTS CPATCHLEVEL3::FixAccess() { return DbIaFixAccess(this); }
void CPATCHLEVEL3::MakeXml(long value, EDBDEVICEDATA mask) { DbIaMakeXml(this, value, mask); }
// clang-format on
