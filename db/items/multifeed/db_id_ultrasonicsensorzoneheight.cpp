#define OS_UNIT "db_id_ultrasonicsensorzoneheight"
// How much of a sheet the sensors skip that ignore a zone, such as a label.

#include "db/items/multifeed/db_multifeed.h"

EDBSTS CULTRASONICSENSORZONEHEIGHT::FixDefault()
{
    for (const EDBID id : kDbUltrasonicSensors) {
        CDbDatum* const sensor = DbFindSupported(0, id, DB_BIN_MACHINE);
        if (DbItems()->IsIdSupported(DB_ID_ULTRASONICSENSITIVITY) && sensor &&
            static_cast<CDbEnum*>(sensor)->HasCurrentItem(DB_SENSOR_IGNOREZONE)) {
            FixDefaultReset();
            return DB_STS_SUCCESS;
        }
    }
    SetAccess(DB_ACCESS_UNDEFINED);
    return DB_STS_SUCCESS;
}

EDBSTS CULTRASONICSENSORZONEHEIGHT::FixCurrent()
{
    return DbRecheckAccess(
        this, {DB_ID_ULTRASONICSENSITIVITY, DB_ID_ULTRASONICSENSORCENTER, DB_ID_ULTRASONICSENSORLEFT,
               DB_ID_ULTRASONICSENSORLEFTCENTER, DB_ID_ULTRASONICSENSORRIGHT, DB_ID_ULTRASONICSENSORRIGHTCENTER});
}

EDBSTS CULTRASONICSENSORZONEHEIGHT::FixAccess()
{
    constexpr int kNone = DB_ID_ULTRASONICSENSITIVITY_ENUM_DISABLED;
    bool ignored = false;
    for (const EDBID sensor : kDbUltrasonicSensors)
        ignored = ignored || DbValueInWindow0(sensor, DB_BIN_MACHINE) == DB_SENSOR_IGNOREZONE;
    return DbAccessIf(this, ignored && DbValueInWindow0(DB_ID_ULTRASONICSENSITIVITY, DB_BIN_MACHINE) != kNone);
}
