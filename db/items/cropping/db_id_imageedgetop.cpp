#define OS_UNIT "db_id_imageedgetop"

#include "db/items/cropping/db_edgefill.h"

EDBSTS CIMAGEEDGETOP::FixDefault()
{
    return DbEdgeFixDefault(this);
}

EDBSTS CIMAGEEDGETOP::FixCurrent()
{
    return DbEdgeFixCurrent(this);
}

EDBSTS CIMAGEEDGETOP::FixAccess()
{
    return DbEdgeFixAccess(this);
}

void CIMAGEEDGETOP::MakeXml(long value, EDBDEVICEDATA mask)
{
    DbEdgeMakeXml(this, value, mask);
}
