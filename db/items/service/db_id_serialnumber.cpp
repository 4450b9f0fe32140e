// Keeps the item read-write throughout; the restriction sits in Validate, which ignores the value
// and looks only at the GUI state.
#define OS_UNIT "db_id_serialnumber"
// Only the settings program changes it.

#include "db/items/db_rules.h"

EDBSTS CSERIALNUMBER::FixAccess()
{
    SetAccess(DB_ACCESS_READWRITE);
    return DB_STS_SUCCESS;
}

EDBSTS CSERIALNUMBER::Validate(EDBID_WINDOW, const char*)
{
    return TestDbState(DB_STATE_GUI) ? DB_STS_SUCCESS : DB_STS_BADVALUE;
}
