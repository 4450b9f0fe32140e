#define OS_UNIT "db_id_indicatorswarmup"
// Whether messages show while the lamps warm up.

#include "db/items/indicators/db_indicators.h"
#include "os/config/os_coscfg.h"

EDBSTS CINDICATORSWARMUP::FixDefault()
{
    int value = kDbFalse;
    switch (DbCfgNumber(DB_CFGTAG_FORCEINDICATORSWARMUP)) {
    case DB_INDICATORS_ON: value = kDbTrue; break;
    case DB_INDICATORS_BYAPPLICATION:
        switch (DbWhoIndicates()) {
        case DbIndicatorClient::Quiet: break;
        case DbIndicatorClient::Older: value = kDbTrue; break;
        case DbIndicatorClient::Current: return DB_STS_SUCCESS;
        }
        break;
    case DB_INDICATORS_ASTHEYARE: return DB_STS_SUCCESS;
    default: break;
    }
    SetCurrentLong(value);
    return DB_STS_SUCCESS;
}

EDBSTS CINDICATORSWARMUP::FixCurrent()
{
    CDbDatum* const modified = GetModified();
    if (DbModifiedId() == DB_ID_INDICATORS && modified->GetCurrentLong() == kDbFalse) {
        const bool keep =
            DbCfgNumber(OS_CFGTAG_APPLICATIONBRISKO) != 0 || DbCfgNumber(DB_CFGTAG_FORCEINDICATORSWARMUPNOFIX) != 0;
        SetCurrentLong(keep ? kDbTrue : kDbFalse);
    } else if (DbModifiedId() == DB_ID_INDICATORSMODE) {
        CDbEnum* const mode = static_cast<CDbEnum*>(modified);
        const bool warmup = mode->HasCurrentItem(DB_ID_INDICATORSMODE_ENUM_WARNING) &&
                            mode->HasCurrentItem(DB_ID_INDICATORSMODE_ENUM_WARMUP) &&
                            !mode->HasCurrentItem(DB_ID_INDICATORSMODE_ENUM_INFO) &&
                            !mode->HasCurrentItem(DB_ID_INDICATORSMODE_ENUM_ERROR);
        SetCurrentLong(warmup ? kDbTrue : kDbFalse);
    }
    return DB_STS_SUCCESS;
}
