#define OS_UNIT "db_id_patchcodedetectionenabled"
// Goes with indexing by image address. What a configuration or the application wants holds until the first change.

#include "db/items/db_rules.h"
#include "os/config/os_coscfg.h"

EDBSTS CPATCHCODEDETECTIONENABLED::FixDefault()
{
    constexpr int kFirstWithoutDetection = 205;
    const EDBSTS status = DbIaFixDefault(this);
    if (!DbItems()->GetDbIa())
        return status;
    int value = kDbFalse;
    switch (DbCfgNumber(DB_CFGTAG_FORCEPATCHCODEDETECTIONENABLED)) {
    case 0: return status;
    case 1: break;
    case 2: value = kDbTrue; break;
    default:
        if (COsCfg::GetEnvLong("ZOR_APPPROTOCOL", 0) < kFirstWithoutDetection)
            return status;
        break;
    }
    SetOwnDefaultLong(value);
    SetProfileLong(value);
    SetCurrentLong(value);
    return status;
}

EDBSTS CPATCHCODEDETECTIONENABLED::FixCurrent()
{
    return DbIaFixCurrent(this);
}
EDBSTS CPATCHCODEDETECTIONENABLED::FixAccess()
{
    return DbIaFixAccess(this);
}
