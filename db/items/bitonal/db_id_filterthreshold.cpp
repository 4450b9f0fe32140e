#define OS_UNIT "db_id_filterthreshold"

#include "db/items/bitonal/db_binarization.h"

// Nothing to follow: its access is decided anew only with that of all settings.
EDBSTS CFILTERTHRESHOLD::FixCurrent()
{
    return DB_STS_SUCCESS;
}

EDBSTS CFILTERTHRESHOLD::FixAccess()
{
    return DbAccessIf(this, DbIsThresholding(DbValueInWindow(0, DB_ID_HALFTONES, GetBin())));
}
