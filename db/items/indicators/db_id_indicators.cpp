#define OS_UNIT "db_id_indicators"

#include "db/items/indicators/db_indicators.h"

EDBSTS CINDICATORS::FixDefault()
{
    int value = kDbFalse;
    switch (DbCfgNumber(DB_CFGTAG_FORCEINDICATORS)) {
    case DB_INDICATORS_ON: value = kDbTrue; break;
    case DB_INDICATORS_BYAPPLICATION:
        switch (DbWhoIndicates()) {
        case DbIndicatorClient::Quiet: break;
        case DbIndicatorClient::Older: return DB_STS_SUCCESS;
        case DbIndicatorClient::Current: value = kDbTrue; break;
        }
        break;
    case DB_INDICATORS_ASTHEYARE: return DB_STS_SUCCESS;
    default: break;
    }
    SetOwnDefaultLong(value);
    SetCurrentLong(value);
    return DB_STS_SUCCESS;
}
