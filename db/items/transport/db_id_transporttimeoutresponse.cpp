// Builds the choices for what follows a feeder timeout, from the configuration if it lists some
// and otherwise from the default items already there. Access then follows DB_ID_ADFTIMEOUTENABLED.
#define OS_UNIT "db_id_transporttimeoutresponse"

#include "db/items/db_rules.h"

EDBSTS CTRANSPORTTIMEOUTRESPONSE::FixDefault()
{
    // The configuration's key differs from the item's name.
    constexpr char kKey[] = "adftimeoutresponse";
    if (DbItems()->ConfigEnumGetFirst(kKey, DB_CONFIGTARGET_MODEL)) {
        DbItems()->BuildOrderedListFromDbConfig(this, 1, 4, kKey, DB_CONFIGTARGET_MODEL);
        DbItems()->ProfileUpdateShare(DB_ID_TRANSPORTTIMEOUTRESPONSE);
    } else if (GetDefaultItemCount() > 0) {
        SetAccess(DB_ACCESS_READWRITE);
        // Without a configured list, a current or default value that isn't among the items moves
        // to the first current one.
        if (!HasCurrentItem(GetCurrentLong()))
            SetCurrentLong(GetCurrentItem(0));
        if (!HasDefaultItem(GetOwnDefaultLong()))
            SetOwnDefaultLong(GetCurrentItem(0));
    } else {
        SetAccess(DB_ACCESS_UNDEFINED);
    }
    return CDbEnum::FixDefault();
}

EDBSTS CTRANSPORTTIMEOUTRESPONSE::FixCurrent()
{
    return DbRecheckAccess(this, {DB_ID_ADFTIMEOUTENABLED});
}
EDBSTS CTRANSPORTTIMEOUTRESPONSE::FixAccess()
{
    return DbAccessIf(this, DbValue(DB_ID_ADFTIMEOUTENABLED) == kDbTrue);
}
