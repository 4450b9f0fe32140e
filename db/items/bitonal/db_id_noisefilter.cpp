// Lists the noise filters and opens them only under a thresholding mode.
#define OS_UNIT "db_id_noisefilter"

#include "db/items/bitonal/db_binarization.h"

EDBSTS CNOISEFILTER::FixDefault()
{
    DbOrderedList(this, "filternoise", 1, 6, DbListForm::IfListed);
    // A default that isn't listed gives way to the first entry; an empty list keeps it.
    if (GetDefaultItemCount() > 0 && !HasDefaultItem(GetOwnDefaultLong()))
        SetOwnDefaultLong(GetDefaultItem(0));
    return DB_STS_SUCCESS;
}

EDBSTS CNOISEFILTER::FixCurrent()
{
    return DbRecheckAccess(this, {DB_ID_HALFTONES}, true);
}

EDBSTS CNOISEFILTER::FixAccess()
{
    return DbAccessIf(this, DbIsThresholding(DbValueInWindow(0, DB_ID_HALFTONES, GetBin())));
}
