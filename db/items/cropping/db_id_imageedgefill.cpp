#define OS_UNIT "db_id_imageedgefill"

#include "db/items/cropping/db_edgefill.h"

EDBSTS CIMAGEEDGEFILL::FixDefault()
{
    return DbEdgeSwitchFixDefault(this);
}

// Only the edges of a straight page can be found automatically. Long paper is cropped alike in all images, so that a change
// of another one counts, too.
EDBSTS CIMAGEEDGEFILL::FixCurrent()
{
    const bool automatic = GetCurrentLong() == DB_ID_IMAGEEDGEFILL_ENUM_AUTOMATIC ||
                           GetCurrentLong() == DB_ID_IMAGEEDGEFILL_ENUM_AUTOMATICWITHTEAR;
    if (automatic && DbWasModified({DB_ID_AUTOMATICDESKEW, DB_ID_CROPPINGMODE}) &&
        (DbValueInWindow(0, DB_ID_CROPPINGMODE, GetBin()) != DB_ID_CROPPINGMODE_ENUM_AUTOMATICBORDERDETECTION ||
         DbValueInWindow(0, DB_ID_AUTOMATICDESKEW, GetBin()) != kDbTrue))
        SetCurrentLong(DB_ID_IMAGEEDGEFILL_ENUM_NONE);
    return DB_STS_SUCCESS;
}
