// Exists only along with custom dropouts, and is sent only in the state in which one is learned.
#define OS_UNIT "db_id_ecdocustomcleardata"

#include "db/items/dropout/db_dropout.h"

EDBSTS CECDOCUSTOMCLEARDATA::FixDefault()
{
    return DbCustomDropoutFixDefault<CDbEnum>(this);
}

void CECDOCUSTOMCLEARDATA::MakeXml(long value, EDBDEVICEDATA mask)
{
    if (TestDbState(DB_STATE_CUSTOMLEARN))
        CDbEnum::MakeXml(value, mask);
}
