#define OS_UNIT "db_id_imageedgeright"

#include "db/items/cropping/db_edgefill.h"

EDBSTS CIMAGEEDGERIGHT::FixDefault()
{
    return DbEdgeFixDefault(this);
}

EDBSTS CIMAGEEDGERIGHT::FixCurrent()
{
    return DbEdgeFixCurrent(this);
}

EDBSTS CIMAGEEDGERIGHT::FixAccess()
{
    return DbEdgeFixAccess(this);
}

void CIMAGEEDGERIGHT::MakeXml(long value, EDBDEVICEDATA mask)
{
    DbEdgeMakeXml(this, value, mask);
}
