// Opens a colour bin's brightness to the user while its brightness mode is manual.
#define OS_UNIT "db_id_brightness"

#include "db/items/tone/db_tone.h"

EDBSTS CBRIGHTNESS::FixCurrent()
{
    return DbRecheckAccess(this, {DB_ID_COLORBRIGHTNESSMODE}, true);
}

EDBSTS CBRIGHTNESS::FixAccess()
{
    // Other bins keep the access they have.
    return DbIsColorBin(GetBin()) ? DbManualBrightnessAccess(this) : DB_STS_SUCCESS;
}
