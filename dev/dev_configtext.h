#pragma once
// Texts of the model configuration, which is what a session has learned about its scanner.

#include "db/core/database/db_cdatabase.h"

// An entry's text; the other one without such an entry.
inline const char* DevConfigText(CDatabase* database, const char* key, EDBCONFIGTARGET target = DB_CONFIGTARGET_MODEL,
                                 const char* otherwise = "")
{
    const char* const text = database->ConfigExists(key, target) ? database->ConfigGetString(key, target) : nullptr;
    return text ? text : otherwise;
}

// Where it keeps what a device tells of itself. Every device has a serial number of its own; that of the scanner is the
// model's.
inline EDBCONFIGTARGET DevTargetOf(EDBID_FIRMWARE firmware)
{
    return firmware == DB_ID_FIRMWARE_ENUM_FLATBED ? DB_CONFIGTARGET_FLATBED : DB_CONFIGTARGET_ADF;
}
inline EDBCONFIGTARGET DevSerialNumberTarget(EDBID_FIRMWARE firmware)
{
    return firmware == DB_ID_FIRMWARE_ENUM_FLATBED ? DB_CONFIGTARGET_FLATBED : DB_CONFIGTARGET_MODEL;
}
inline const char* DevSerialNumber(CDatabase* database, EDBID_FIRMWARE firmware)
{
    return DevConfigText(database, "serialnumber", DevSerialNumberTarget(firmware));
}
