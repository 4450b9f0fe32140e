#define OS_UNIT "db_indicators"

#include "db/items/indicators/db_indicators.h"

#include "os/config/os_coscfg.h"

int DbForcedIndicators()
{
    constexpr uint32_t kForceIndicators = 1010;
    return DbConfigNumber(kForceIndicators);
}

int DbForcedIndicatorsWarmup()
{
    constexpr uint32_t kForceIndicatorsWarmup = 1009;
    return DbConfigNumber(kForceIndicatorsWarmup);
}

DbIndicatorClient DbWhoIndicates()
{
    constexpr int kCurrentProtocol = 203;
    if (DbConfigNumber(OS_CFGTAG_SANETWAINVERSION) >= 1)
        return DbIndicatorClient::Quiet;
    return COsCfg::GetEnvLong("ZOR_APPPROTOCOL", 0) < kCurrentProtocol ? DbIndicatorClient::Older : DbIndicatorClient::Current;
}
