#define OS_UNIT "db_id_imageedgebottom"

#include "db/items/cropping/db_edgefill.h"

EDBSTS CIMAGEEDGEBOTTOM::FixDefault()
{
    return DbEdgeFixDefault(this);
}

EDBSTS CIMAGEEDGEBOTTOM::FixCurrent()
{
    return DbEdgeFixCurrent(this);
}

EDBSTS CIMAGEEDGEBOTTOM::FixAccess()
{
    return DbEdgeFixAccess(this);
}

void CIMAGEEDGEBOTTOM::MakeXml(long value, EDBDEVICEDATA mask)
{
    DbEdgeMakeXml(this, value, mask);
}
