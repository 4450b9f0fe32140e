// Answers the questions that the dropout settings share before they touch their values or access.
// What changed is read from the one modified item that CDbDatum holds, so the change test belongs
// in the handling of a change.
#define OS_UNIT "db_dropout"

#include "db/items/dropout/db_dropout.h"

bool DbHasDropouts(CDbDatum* item)
{
    constexpr char kArrived[] = "gotecdovalues";
    CDatabase* const db = DbItems();
    if (DbHasKey(kArrived) && db->ConfigGetNumber(kArrived, DB_CONFIGTARGET_MODEL) == 1)
        return true;
    // Asking has an effect: without the lists, the item itself becomes undefined.
    item->SetAccess(DB_ACCESS_UNDEFINED);
    return false;
}

bool DbCanDropOut(const CDbDatum* item)
{
    return !DbIsColorBin(item->GetBin()) ||
           DbValueInWindow0(DB_ID_IMAGEFORMAT, item->GetBin()) == DB_ID_IMAGEFORMAT_ENUM_GRAY_8;
}

bool DbWasDropoutChanged(const CDbDatum* item)
{
    // A changed window bin is compared by the image bin that it maps to, not by the bin of the
    // changed item.
    if (DbWasModified({DB_ID_WINDOWBIN}))
        return DbItems()->GetBinFromWindowBin(static_cast<EDBID_WINDOWBIN>(CDbDatum::GetModified()->GetCurrentLong())) ==
               item->GetBin();
    return DbWasModifiedInBin(item, {DB_ID_ECDO, DB_ID_ECDOCUSTOM, DB_ID_IMAGEFORMAT});
}

EDBSTS DbSetDropoutAccess(CDbDatum* item, EDBACCESS access)
{
    if (item->GetAccess() != access) {
        item->SetAccess(access);
        DbItems()->NotifySet(DB_NOTIFY_CONSTRAINT, item);
    }
    return DB_STS_SUCCESS;
}
