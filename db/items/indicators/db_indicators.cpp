#define OS_UNIT "db_indicators"

#include "db/items/indicators/db_indicators.h"

#include "os/config/os_coscfg.h"

DbIndicatorClient DbWhoIndicates()
{
    constexpr int kCurrentProtocol = 203;
    if (DbCfgNumber(OS_CFGTAG_SANETWAINVERSION) >= 1)
        return DbIndicatorClient::Quiet;
    return COsCfg::GetEnvLong("ZOR_APPPROTOCOL", 0) < kCurrentProtocol ? DbIndicatorClient::Older
                                                                       : DbIndicatorClient::Current;
}
