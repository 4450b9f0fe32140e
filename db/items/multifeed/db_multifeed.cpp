#define OS_UNIT "db_multifeed"

#include "db/items/multifeed/db_multifeed.h"

bool DbIsUltrasonicOn()
{
    constexpr int kNone = DB_ID_ULTRASONICSENSITIVITY_ENUM_DISABLED;
    return DbValueInWindow0(DB_ID_ULTRASONICSENSITIVITY, DB_BIN_MACHINE, kNone) != kNone;
}

bool DbIsMultifeedDetected()
{
    return DbMachineValue(DB_ID_PAPERSOURCE) != DB_ID_PAPERSOURCE_ENUM_PLATEN &&
           (DbMachineValue(DB_ID_MULTIFEEDLENGTHENABLED) == kDbTrue || DbIsUltrasonicOn());
}

void DbTurnSensorsOn()
{
    const auto value = [](EDBID sensor) { return DbValueInWindow0(sensor, DB_BIN_MACHINE, DB_SENSOR_OFF); };
    for (const EDBID sensor : kDbUltrasonicSensors)
        if (value(sensor) != DB_SENSOR_OFF)
            return;
    for (const EDBID sensor : kDbUltrasonicSensors)
        if (CDbDatum* const datum = DbFindSupported(0, sensor, DB_BIN_MACHINE))
            datum->SetCurrentLong(DB_SENSOR_ON);
}

EDBSTS DbValidateSensor(CDbEnum* item, EDBID_WINDOW window, int value)
{
    const EDBSTS status = item->CDbEnum::Validate(window, value);
    if (status != DB_STS_SUCCESS || value != DB_SENSOR_OFF)
        return status;
    for (const EDBID sensor : kDbUltrasonicSensors)
        if (sensor != item->GetId() && DbValueInWindow0(sensor, DB_BIN_MACHINE, DB_SENSOR_OFF) != DB_SENSOR_OFF)
            return DB_STS_SUCCESS;
    return DB_STS_BADVALUE;
}
