#define OS_UNIT "db_id_imageedgefillallsides"

#include "db/items/cropping/db_edgefill.h"

EDBSTS CIMAGEEDGEFILLALLSIDES::FixDefault()
{
    return DbEdgeSwitchFixDefault(this);
}

EDBSTS CIMAGEEDGEFILLALLSIDES::FixCurrent()
{
    return DbRecheckAccess(this, {DB_ID_IMAGEEDGEFILL});
}

EDBSTS CIMAGEEDGEFILLALLSIDES::FixAccess()
{
    return DbEdgeSwitchFixAccess(this);
}
