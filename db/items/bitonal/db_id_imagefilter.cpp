// Is open only under a thresholding mode, and rechecks this when the mode changes.
#define OS_UNIT "db_id_imagefilter"

#include "db/items/bitonal/db_binarization.h"

EDBSTS CIMAGEFILTER::FixCurrent()
{
    return DbRecheckAccess(this, {DB_ID_HALFTONES}, true);
}

EDBSTS CIMAGEFILTER::FixAccess()
{
    return DbAccessIf(this, DbIsThresholding(DbValueInBin(DB_ID_HALFTONES, GetBin())));
}
