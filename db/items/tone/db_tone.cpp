// Shared rules for brightness, colour balance and compression. The items ask here whether their
// mode, read in window 0 for their own bin, leaves the setting to the user.
#define OS_UNIT "db_tone"

#include "db/items/tone/db_tone.h"

#include "os/config/os_coscfg.h"

EDBSTS DbManualBrightnessAccess(CDbDatum* item)
{
    const int mode = DbValueInWindow0(DB_ID_COLORBRIGHTNESSMODE, item->GetBin());
    return DbAccessIf(item, mode == DB_ID_COLORBRIGHTNESSMODE_ENUM_MANUAL, DB_ACCESS_READWRITE, DB_ACCESS_DISABLEDRW);
}

bool DbIsGray(EDBBIN bin)
{
    return DbValueInWindow(0, DB_ID_IMAGEFORMAT, bin) == DB_ID_IMAGEFORMAT_ENUM_GRAY_8;
}

EDBSTS DbColorBalanceAccess(CDbRange* item)
{
    const EDBBIN bin = item->GetBin();
    // Without colours the item is simply off; a colour image in another mode than manual gets
    // DISABLEDRW instead.
    if (!DbIsColorBin(bin) || DbIsGray(bin))
        return DbAccessIf(item, false);
    return DbAccessIf(item, DbValueInWindow0(DB_ID_COLORBALANCEMODE, bin) == DB_ID_COLORBALANCEMODE_ENUM_MANUAL,
                      DB_ACCESS_READWRITE, DB_ACCESS_DISABLEDRW);
}

EDBSTS DbColorBalanceAccessAfterChange(CDbRange* item)
{
    return DbRecheckAccess(item, {DB_ID_COLORBALANCEMODE, DB_ID_IMAGEFORMAT}, true);
}

EDBSTS DbListedModes(CDbEnum* item, const char* key)
{
    // The qualified call can't come back to the item's own FixDefault, which is what calls this
    // function.
    item->CDbDatum::FixDefault();
    if (item->GetAccess() != DB_ACCESS_UNDEFINED && DbItems()->ConfigEnumGetFirst(key, DB_CONFIGTARGET_MODEL))
        DbFilteredList(item);
    return DB_STS_SUCCESS;
}

bool DbIsCompressionAllowed()
{
    // Either one forbids compression: "false" listed under the key, or a configured number of 1 or
    // more.
    return !DbItems()->ConfigEnumExists("compressionallowed", "false", DB_CONFIGTARGET_MODEL) &&
           DbCfgNumber(OS_CFGTAG_SANETWAINVERSION) <= 0;
}
