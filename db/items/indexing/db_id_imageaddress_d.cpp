#define OS_UNIT "db_id_imageaddress_d"

#include "db/items/db_rules.h"

// clang-format off
EDBSTS CIMAGEADDRESS_D::FixDefault() { return DbIaFixDefault(this); }
EDBSTS CIMAGEADDRESS_D::FixCurrent() { return DbIaFixCurrent(this); }
EDBSTS CIMAGEADDRESS_D::FixAccess() { return DbIaFixAccess(this); }
EDBSTS CIMAGEADDRESS_D::Validate(EDBID_WINDOW window, const char* text) { return DbIaValidate(this, window, text); }
// clang-format on
