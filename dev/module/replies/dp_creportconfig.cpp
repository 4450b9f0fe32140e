#define OS_UNIT "dp_creportconfig"
// The reports of current settings, meters and the serial number.

#include "dev/module/replies/dp_reports.h"

#define DP_SETTING(element, Name, ...)                                   \
    EOSSTS CReportConfig::EnterReportconfig##Name(OsXmlCallback* report) \
    {                                                                    \
        return DpStoreSetting(report, OS_UNIT);                          \
    }
#include "dev/module/replies/dp_settings.inc"
#undef DP_SETTING

#define DP_METER(Name)                                                 \
    EOSSTS CReportMeter::EnterReportmeter##Name(OsXmlCallback* report) \
    {                                                                  \
        return DpStoreSetting(report, "dp_creportmeter");              \
    }
DP_METER(Meterfirstscan)
DP_METER(Meterlampfront)
DP_METER(Meterlamprear)
DP_METER(Meterpagecount)
DP_METER(Meterpower)
DP_METER(Meterrearexit)
DP_METER(Metertransport)
DP_METER(Metertray)
#undef DP_METER

EOSSTS CReportSerialNumber::EnterReportserialnumberSerialnumber(OsXmlCallback* report)
{
    return DpStoreSetting(report, "dp_creportserialnumber");
}
