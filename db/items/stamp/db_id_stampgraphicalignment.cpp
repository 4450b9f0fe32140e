// Depends on the graphic setting: its access is tested against that item and renewed after
// changes.
#define OS_UNIT "db_id_stampgraphicalignment"

#include "db/items/stamp/db_stamp.h"

EDBSTS CSTAMPGRAPHICALIGNMENT::FixDefault()
{
    return DbStampSupported(this);
}

EDBSTS CSTAMPGRAPHICALIGNMENT::FixCurrent()
{
    return DbStampAccessAfterChange(this, DB_ID_STAMPGRAPHIC);
}

EDBSTS CSTAMPGRAPHICALIGNMENT::FixAccess()
{
    return DbStampAccess(this, DB_ID_STAMPGRAPHIC);
}
