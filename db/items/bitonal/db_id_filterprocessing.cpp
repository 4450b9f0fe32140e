// Copies a change between the front and rear bitonal images, and is open only under an adaptive
// threshold.
#define OS_UNIT "db_id_filterprocessing"

#include "db/items/bitonal/db_binarization.h"

// The bitonal images of both sides share it.
EDBSTS CFILTERPROCESSING::FixCurrent()
{
    if (!DbWasModified({DB_ID_FILTERPROCESSING}) || DbIsColorBin(GetBin()) ||
        GetModified()->GetBin() != GetBinOtherSide(GetBin()))
        return DB_STS_SUCCESS;
    SetCurrentLong(GetModified()->GetCurrentLong());
    // Each side has its own halftone mode, so the access is decided again here.
    return FixAccess();
}

EDBSTS CFILTERPROCESSING::FixAccess()
{
    return DbAccessIf(this, DbIsAdaptiveThresholding(DbValueInWindow(0, DB_ID_HALFTONES, GetBin())));
}
