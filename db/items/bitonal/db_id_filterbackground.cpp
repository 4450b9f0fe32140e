#define OS_UNIT "db_id_filterbackground"

#include "db/items/bitonal/db_binarization.h"

// Has another view of its access than FixAccess: the one that ran last holds.
EDBSTS CFILTERBACKGROUND::FixCurrent()
{
    const bool follows =
        DbWasModified({DB_ID_FILTERBACKGROUND})
            ? !WasModified()
            : DbWasModifiedInBin(this, {DB_ID_HALFTONES, DB_ID_IMAGEFORMAT}) && GetModified()->GetWindow() == GetWindow();
    if (!follows)
        return DB_STS_SUCCESS;
    const bool gray = DbValueInWindow(0, DB_ID_IMAGEFORMAT, GetBin()) == DB_ID_IMAGEFORMAT_ENUM_GRAY_8;
    return DbAccessIf(this, !DbIsColorBin(GetBin()) || gray);
}

EDBSTS CFILTERBACKGROUND::FixAccess()
{
    return DbAccessIf(this, DbIsThresholding(DbValueInWindow(0, DB_ID_HALFTONES, GetBin())));
}
