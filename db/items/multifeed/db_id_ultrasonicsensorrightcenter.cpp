#define OS_UNIT "db_id_ultrasonicsensorrightcenter"

#include "db/items/multifeed/db_multifeed.h"

// clang-format off
EDBSTS CULTRASONICSENSORRIGHTCENTER::FixDefault() { return DbSupportedWith(this, DB_ID_ULTRASONICSENSITIVITY); }
EDBSTS CULTRASONICSENSORRIGHTCENTER::FixCurrent() { return DbRecheckAccess(this, {DB_ID_ULTRASONICSENSITIVITY}); }
EDBSTS CULTRASONICSENSORRIGHTCENTER::FixAccess() { return DbAccessIf(this, DbIsUltrasonicOn()); }
EDBSTS CULTRASONICSENSORRIGHTCENTER::Validate(EDBID_WINDOW window, int value) { return DbValidateSensor(this, window, value); }
// clang-format on
