#define OS_UNIT "db_autocolor"

#include "db/items/color/db_autocolor.h"

EDBSTS DbAutoColorFixAccess(CDbRange* item)
{
    return DbAccessIf(item, DbValueInWindow0(DB_ID_AUTOCOLORCONTENT, item->GetBin()) == DB_ID_AUTOCOLORCONTENT_ENUM_CUSTOM);
}

EDBSTS DbAutoColorFixCurrent(CDbRange* item, const DbAutoColorLimits& limits)
{
    if (DbWasModified({item->GetId()})) {
        DbFollowSameSide(item);
        return DB_STS_SUCCESS;
    }
    CDbDatum* const modified = CDbDatum::GetModified();
    if (DbWasModified({DB_ID_AUTOCOLORCONTENT}) &&
        (modified->GetBin() == item->GetBin() || modified->GetBin() == CDbDatum::GetBinSameSide(item->GetBin())))
        switch (modified->GetCurrentLong()) {
        case DB_ID_AUTOCOLORCONTENT_ENUM_NONE: item->SetCurrentLong(item->GetOwnDefaultLong()); break;
        case DB_ID_AUTOCOLORCONTENT_ENUM_LOW: item->SetCurrentLong(limits.low); break;
        case DB_ID_AUTOCOLORCONTENT_ENUM_MEDIUM: item->SetCurrentLong(limits.medium); break;
        case DB_ID_AUTOCOLORCONTENT_ENUM_HIGH: item->SetCurrentLong(limits.high); break;
        default: break;
        }
    return DbAutoColorFixAccess(item);
}
