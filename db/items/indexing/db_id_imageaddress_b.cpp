#define OS_UNIT "db_id_imageaddress_b"

#include "db/items/db_rules.h"

// clang-format off
EDBSTS CIMAGEADDRESS_B::FixDefault() { return DbIaFixDefault(this); }
EDBSTS CIMAGEADDRESS_B::FixCurrent() { return DbIaFixCurrent(this); }
EDBSTS CIMAGEADDRESS_B::FixAccess() { return DbIaFixAccess(this); }
EDBSTS CIMAGEADDRESS_B::Validate(EDBID_WINDOW window, const char* text) { return DbIaValidate(this, window, text); }
// clang-format on
