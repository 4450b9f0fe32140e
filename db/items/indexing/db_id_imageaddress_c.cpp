#define OS_UNIT "db_id_imageaddress_c"

#include "db/items/db_rules.h"

// clang-format off
EDBSTS CIMAGEADDRESS_C::FixDefault() { return DbIaFixDefault(this); }
EDBSTS CIMAGEADDRESS_C::FixCurrent() { return DbIaFixCurrent(this); }
EDBSTS CIMAGEADDRESS_C::FixAccess() { return DbIaFixAccess(this); }
EDBSTS CIMAGEADDRESS_C::Validate(EDBID_WINDOW window, const char* text) { return DbIaValidate(this, window, text); }
// clang-format on
