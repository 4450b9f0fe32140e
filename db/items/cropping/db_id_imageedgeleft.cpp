#define OS_UNIT "db_id_imageedgeleft"

#include "db/items/cropping/db_edgefill.h"

EDBSTS CIMAGEEDGELEFT::FixDefault()
{
    return DbEdgeFixDefault(this);
}

EDBSTS CIMAGEEDGELEFT::FixCurrent()
{
    return DbEdgeFixCurrent(this);
}

EDBSTS CIMAGEEDGELEFT::FixAccess()
{
    return DbEdgeFixAccess(this);
}

void CIMAGEEDGELEFT::MakeXml(long value, EDBDEVICEDATA mask)
{
    DbEdgeMakeXml(this, value, mask);
}
