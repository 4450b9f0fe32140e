#pragma once
// Sheets that stick together are detected by their length or by ultrasonic sensors across the paper's way.

#include "db/items/db_rules.h"

bool DbIsUltrasonicOn();
// By either way, and the paper comes from the feeder.
bool DbIsMultifeedDetected();

template <class Item>
EDBSTS DbMultifeedFollow(Item* item)
{
    return DbRecheckAccess(item, {DB_ID_MULTIFEEDLENGTHENABLED, DB_ID_PAPERSOURCE, DB_ID_ULTRASONICSENSITIVITY});
}

inline constexpr EDBID kDbUltrasonicSensors[] = {DB_ID_ULTRASONICSENSORLEFT, DB_ID_ULTRASONICSENSORLEFTCENTER,
                                                 DB_ID_ULTRASONICSENSORCENTER, DB_ID_ULTRASONICSENSORRIGHTCENTER,
                                                 DB_ID_ULTRASONICSENSORRIGHT};
// All sensors have the same values.
enum : int { DB_SENSOR_OFF = 1, DB_SENSOR_ON = 2, DB_SENSOR_IGNOREZONE = 3 };

// All of them, when none is: it would detect nothing.
void DbTurnSensorsOn();
// One sensor stays on.
EDBSTS DbValidateSensor(CDbEnum* item, EDBID_WINDOW window, int value);
