#define OS_UNIT "db_id_background"
// The colour of what lies behind the paper.

#include <cstring>

#include "db/items/db_rules.h"

EDBSTS CBACKGROUND::FixDefault()
{
    DbFilteredList(this, DB_CONFIGTARGET_ADF);
    DbReadonlyIfSingle(this);
    if (GetDefaultItemCount() > 1 && HasDefaultItem(DB_ID_BACKGROUND_ENUM_BLACK))
        SetOwnDefaultLong(DB_ID_BACKGROUND_ENUM_BLACK);
    return CDbEnum::FixDefault();
}

EDBSTS CBACKGROUND::FixCurrent()
{
    if (!DbWasModified({DB_ID_BACKGROUND}))
        return DB_STS_SUCCESS;
    const char* const same = DbItems()->ConfigEnumGetFirst("backgroundsidessame", DB_CONFIGTARGET_MODEL);
    if (same && strcmp(same, "true") == 0)
        SetCurrentLong(GetModified()->GetCurrentLong());
    else
        DbFollowSameSide(this);
    return DB_STS_SUCCESS;
}

void CBACKGROUND::MakeXml(long value, EDBDEVICEDATA mask)
{
    if (!DbItems()->NeedScanFromFlatbed(false))
        CDbEnum::MakeXml(value, mask);
    else if (DbItems()->IsIdSupported(DB_ID_BACKGROUNDPLATEN))
        CDbEnum::MakeXml(DbMachineValue(DB_ID_BACKGROUNDPLATEN), mask);
}
