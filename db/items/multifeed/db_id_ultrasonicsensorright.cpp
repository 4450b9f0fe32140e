#define OS_UNIT "db_id_ultrasonicsensorright"

#include "db/items/multifeed/db_multifeed.h"

// clang-format off
EDBSTS CULTRASONICSENSORRIGHT::FixDefault() { return DbSupportedWith(this, DB_ID_ULTRASONICSENSITIVITY); }
EDBSTS CULTRASONICSENSORRIGHT::FixCurrent() { return DbRecheckAccess(this, {DB_ID_ULTRASONICSENSITIVITY}); }
EDBSTS CULTRASONICSENSORRIGHT::FixAccess() { return DbAccessIf(this, DbIsUltrasonicOn()); }
EDBSTS CULTRASONICSENSORRIGHT::Validate(EDBID_WINDOW window, int value) { return DbValidateSensor(this, window, value); }
// clang-format on
