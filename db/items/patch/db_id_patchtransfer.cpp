#define OS_UNIT "db_id_patchtransfer"

#include "db/items/db_rules.h"

// clang-format off
EDBSTS CPATCHTRANSFER::FixDefault() { return DbSupportedWithIa(this); }
EDBSTS CPATCHTRANSFER::FixCurrent() { return DbIaFixCurrent(this); }
EDBSTS CPATCHTRANSFER::FixAccess() { return DbIaFixAccess(this); }
void CPATCHTRANSFER::MakeXml(long value, EDBDEVICEDATA mask) { DbIaMakeXml(this, value, mask); }
// clang-format on
