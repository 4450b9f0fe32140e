// A string that exists only along with custom dropouts and is sent only while one is learned.
#define OS_UNIT "db_id_ecdocustomlearn"

#include "db/items/dropout/db_dropout.h"

EDBSTS CECDOCUSTOMLEARN::FixDefault()
{
    return DbCustomDropoutFixDefault<CDbString>(this);
}

void CECDOCUSTOMLEARN::MakeXml(long value, EDBDEVICEDATA mask)
{
    if (TestDbState(DB_STATE_CUSTOMLEARN))
        CDbString::MakeXml(value, mask);
}
