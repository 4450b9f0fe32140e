#define OS_UNIT "db_id_ultrasonicsensorleftcenter"

#include "db/items/multifeed/db_multifeed.h"

// clang-format off
EDBSTS CULTRASONICSENSORLEFTCENTER::FixDefault() { return DbSupportedWith(this, DB_ID_ULTRASONICSENSITIVITY); }
EDBSTS CULTRASONICSENSORLEFTCENTER::FixCurrent() { return DbRecheckAccess(this, {DB_ID_ULTRASONICSENSITIVITY}); }
EDBSTS CULTRASONICSENSORLEFTCENTER::FixAccess() { return DbAccessIf(this, DbIsUltrasonicOn()); }
EDBSTS CULTRASONICSENSORLEFTCENTER::Validate(EDBID_WINDOW window, int value) { return DbValidateSensor(this, window, value); }
// clang-format on
