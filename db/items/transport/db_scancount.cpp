// Answers what the sheet count and the image count both ask: whether a change puts a count out of
// force, whether it can be set, and whether the feeder counts at all.
#define OS_UNIT "db_scancount"

#include "db/items/transport/db_scancount.h"

#include "os/config/os_coscfg.h"

bool DbIsCountOver(EDBID other)
{
    CDbDatum* const modified = CDbDatum::GetModified();
    if (!DbWasModified({other, DB_ID_BATCHCOUNTENABLED, DB_ID_CROPPINGMODE}))
        return false;
    // Read only now that the modified item is known to be one of the three.
    const int value = modified->GetCurrentLong();
    switch (modified->GetId()) {
    case DB_ID_BATCHCOUNTENABLED: return value == kDbTrue;
    case DB_ID_CROPPINGMODE: return value == DB_ID_CROPPINGMODE_ENUM_CONTINUOUS;
    // The other count wins from 1 on; its 0 sets no limit.
    default: return value > 0;
    }
}

EDBSTS DbCountAccess(CDbRange* item, EDBACCESS off)
{
    // On the flatbed a count of 2 or more loses its access unless repeating is forced; 0 and 1
    // keep it.
    const bool once = DbValue(DB_ID_PAPERSOURCE) == DB_ID_PAPERSOURCE_ENUM_PLATEN && item->GetCurrentLong() >= 2 &&
                      DbCfgNumber(OS_CFGTAG_FORCEREPEATPLATEN) == 0;
    return DbAccessIf(item, !once, DB_ACCESS_READWRITE, off);
}

int DbForcedSheetCount()
{
    const int sheets = COsCfg::GetEnvLong("ZOR_SHEETCOUNT", 0);
    // The environment goes before the configuration, unless it gives less than 1.
    return sheets >= 1 ? sheets : DbCfgNumber(DB_CFGTAG_FORCESHEETCOUNT);
}

bool DbIsFeederCounting()
{
    return DbValue(DB_ID_PREVIEWMODE) != kDbTrue && !CDbDatum::TestDbState(DB_STATE_SCANLEARN) &&
           !DbItems()->NeedScanFromFlatbed(false);
}
