#define OS_UNIT "db_id_ultrasonicsensorcenter"

#include "db/items/multifeed/db_multifeed.h"

// clang-format off
EDBSTS CULTRASONICSENSORCENTER::FixDefault() { return DbSupportedWith(this, DB_ID_ULTRASONICSENSITIVITY); }
EDBSTS CULTRASONICSENSORCENTER::FixCurrent() { return DbRecheckAccess(this, {DB_ID_ULTRASONICSENSITIVITY}); }
EDBSTS CULTRASONICSENSORCENTER::FixAccess() { return DbAccessIf(this, DbIsUltrasonicOn()); }
EDBSTS CULTRASONICSENSORCENTER::Validate(EDBID_WINDOW window, int value) { return DbValidateSensor(this, window, value); }
// clang-format on
