#define OS_UNIT "db_id_ecdotreatascolor"

#include <cstring>

#include "db/items/dropout/db_dropout.h"

EDBSTS CECDOTREATASCOLOR::FixDefault()
{
    return DbCustomDropoutFixDefault<CDbEnum>(this);
}

// Only dropouts of filled-in forms have this choice.
EDBSTS CECDOTREATASCOLOR::FixAccess()
{
    const DbEcdo* const entry = DbFindDropout(DbItems()->DeviceGetEcdoHeader(), DbValue(DB_ID_ECDO));
    const bool form = entry && strcmp(entry->algorithm, "normalformdata") == 0;
    return DbSetDropoutAccess(this, form ? DB_ACCESS_READWRITE : DB_ACCESS_DISABLED);
}

// The dropout of the current image may be another one after any change.
EDBSTS CECDOTREATASCOLOR::FixCurrent()
{
    return FixAccess();
}

void CECDOTREATASCOLOR::MakeXml(long value, EDBDEVICEDATA mask)
{
    if (GetAccess() == DB_ACCESS_READWRITE)
        CDbDatum::MakeXml(value, mask, nullptr);
}
