// Opens contrast in colour bins by the brightness mode, and in the others by adaptive
// thresholding.
#define OS_UNIT "db_id_contrast"

#include "db/items/bitonal/db_binarization.h"
#include "db/items/tone/db_tone.h"

EDBSTS CCONTRAST::FixCurrent()
{
    // Which of the two matters depends on the bin, so both are watched.
    return DbRecheckAccess(this, {DB_ID_COLORBRIGHTNESSMODE, DB_ID_HALFTONES}, true);
}

EDBSTS CCONTRAST::FixAccess()
{
    if (DbIsColorBin(GetBin()))
        return DbManualBrightnessAccess(this);
    return DbAccessIf(this, DbIsAdaptiveThresholding(DbValueInBin(DB_ID_HALFTONES, GetBin())));
}
