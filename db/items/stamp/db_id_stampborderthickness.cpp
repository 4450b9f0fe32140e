// Follows the border setting: its access is checked against that item, also after a change.
#define OS_UNIT "db_id_stampborderthickness"

#include "db/items/stamp/db_stamp.h"

EDBSTS CSTAMPBORDERTHICKNESS::FixDefault()
{
    return DbStampSupported(this);
}

EDBSTS CSTAMPBORDERTHICKNESS::FixCurrent()
{
    return DbStampAccessAfterChange(this, DB_ID_STAMPBORDER);
}

EDBSTS CSTAMPBORDERTHICKNESS::FixAccess()
{
    return DbStampAccess(this, DB_ID_STAMPBORDER);
}
