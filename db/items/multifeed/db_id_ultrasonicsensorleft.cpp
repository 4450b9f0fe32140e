#define OS_UNIT "db_id_ultrasonicsensorleft"

#include "db/items/multifeed/db_multifeed.h"

// clang-format off
EDBSTS CULTRASONICSENSORLEFT::FixDefault() { return DbSupportedWith(this, DB_ID_ULTRASONICSENSITIVITY); }
EDBSTS CULTRASONICSENSORLEFT::FixCurrent() { return DbRecheckAccess(this, {DB_ID_ULTRASONICSENSITIVITY}); }
EDBSTS CULTRASONICSENSORLEFT::FixAccess() { return DbAccessIf(this, DbIsUltrasonicOn()); }
EDBSTS CULTRASONICSENSORLEFT::Validate(EDBID_WINDOW window, int value) { return DbValidateSensor(this, window, value); }
// clang-format on
