#define OS_UNIT "db_id_imageaddress_a"

#include "db/items/db_rules.h"

// clang-format off
EDBSTS CIMAGEADDRESS_A::FixDefault() { return DbIaFixDefault(this); }
EDBSTS CIMAGEADDRESS_A::FixCurrent() { return DbIaFixCurrent(this); }
EDBSTS CIMAGEADDRESS_A::FixAccess() { return DbIaFixAccess(this); }
EDBSTS CIMAGEADDRESS_A::Validate(EDBID_WINDOW window, const char* text) { return DbIaValidate(this, window, text); }
// clang-format on
