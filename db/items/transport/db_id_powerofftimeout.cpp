// Holds the time until power-off, open to the user while DB_ID_POWEROFFTIMEOUTENABLED is on.
#define OS_UNIT "db_id_powerofftimeout"

#include "db/items/db_rules.h"

EDBSTS CPOWEROFFTIMEOUT::FixCurrent()
{
    return DbRecheckAccess(this, {DB_ID_POWEROFFTIMEOUTENABLED});
}
EDBSTS CPOWEROFFTIMEOUT::FixAccess()
{
    return DbAccessIf(this, DbValue(DB_ID_POWEROFFTIMEOUTENABLED, kDbTrue) == kDbTrue);
}

// A scanner that can only sleep gets the time as that of its sleep.
void CPOWEROFFTIMEOUT::MakeXml(long value, EDBDEVICEDATA mask)
{
    // Either the key says so, or the scan is from a flatbed on a model without DB_ID_ENERGYSTAR.
    const bool sleeps = DbHasKey("swappowerandsleep") ||
                        (DbItems()->NeedScanFromFlatbed(false) && !DbItems()->IsIdSupported(DB_ID_ENERGYSTAR));
    if (!sleeps)
        return CDbRange::MakeXml(value, mask);
    // A value of 15 is sent as lowpowermodetimeout 15 and powerofftimeout 0.
    DbSend(this, "lowpowermodetimeout", static_cast<int>(value), mask);
    DbSend(this, "powerofftimeout", 0, mask);
}
