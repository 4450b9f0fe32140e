#define OS_UNIT "db_id_imageedgefillallsize"

#include "db/items/cropping/db_edgefill.h"

EDBSTS CIMAGEEDGEFILLALLSIZE::FixDefault()
{
    return DbEdgeSwitchFixDefault(this);
}

EDBSTS CIMAGEEDGEFILLALLSIZE::FixCurrent()
{
    if (DbWasModifiedInBin(this, {DB_ID_IMAGEEDGEFILLALLSIDES}))
        SetCurrentLong(GetModified()->GetCurrentLong());
    return DbRecheckAccess(this, {DB_ID_IMAGEEDGEFILL});
}

EDBSTS CIMAGEEDGEFILLALLSIZE::FixAccess()
{
    return DbEdgeSwitchFixAccess(this);
}
