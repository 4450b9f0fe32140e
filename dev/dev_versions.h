#pragma once
// The versions that the database knows, by the scanner that they belong to.

#include "db/core/db_types.h"
#include "db/core/model/db_cdbversion.h"

struct DevVersion {
    const char* name;
    EDBID_FIRMWARE firmware;  // 0: of the driver and its programs
    const char* (CDbVersion::*get)();
};

inline constexpr EDBID_FIRMWARE kDevVersionDriver = static_cast<EDBID_FIRMWARE>(0);

inline constexpr DevVersion kDevVersions[] = {
    {"driver", kDevVersionDriver, &CDbVersion::GetVersionDriver},
    {"driverquarn", kDevVersionDriver, &CDbVersion::GetVersionDriverQuarn},
    {"ui", kDevVersionDriver, &CDbVersion::GetVersionUi},
    {"sorvik", kDevVersionDriver, &CDbVersion::GetVersionSorvik},
    {"yarrow", kDevVersionDriver, &CDbVersion::GetVersionYarrow},
    {"caller", kDevVersionDriver, &CDbVersion::GetVersionCaller},
    {"number", DB_ID_FIRMWARE_ENUM_ADF, &CDbVersion::GetVersionNumberAdf},
    {"text", DB_ID_FIRMWARE_ENUM_ADF, &CDbVersion::GetVersionTextAdf},
    {"device", DB_ID_FIRMWARE_ENUM_ADF, &CDbVersion::GetVersionDeviceAdf},
    {"devicemanager", DB_ID_FIRMWARE_ENUM_ADF, &CDbVersion::GetVersionDeviceManagerAdf},
    {"firmware", DB_ID_FIRMWARE_ENUM_ADF, &CDbVersion::GetVersionFirmwareAdf},
    {"firmwaretcm", DB_ID_FIRMWARE_ENUM_ADF, &CDbVersion::GetVersionFirmwareTcmAdf},
    {"ziriv", DB_ID_FIRMWARE_ENUM_ADF, &CDbVersion::GetVersionZirivAdf},
    {"zirivnumber", DB_ID_FIRMWARE_ENUM_ADF, &CDbVersion::GetVersionNumberZirivAdf},
    {"zirivtext", DB_ID_FIRMWARE_ENUM_ADF, &CDbVersion::GetVersionTextZirivAdf},
    {"number", DB_ID_FIRMWARE_ENUM_FLATBED, &CDbVersion::GetVersionNumberFlatbed},
    {"text", DB_ID_FIRMWARE_ENUM_FLATBED, &CDbVersion::GetVersionTextFlatbed},
    {"device", DB_ID_FIRMWARE_ENUM_FLATBED, &CDbVersion::GetVersionDeviceFlatbed},
    {"devicemanager", DB_ID_FIRMWARE_ENUM_FLATBED, &CDbVersion::GetVersionDeviceManagerFlatbed},
    {"firmware", DB_ID_FIRMWARE_ENUM_FLATBED, &CDbVersion::GetVersionFirmwareFlatbed},
    {"firmwaretcm", DB_ID_FIRMWARE_ENUM_FLATBED, &CDbVersion::GetVersionFirmwareTcmFlatbed},
    {"ziriv", DB_ID_FIRMWARE_ENUM_FLATBED, &CDbVersion::GetVersionZirivFlatbed},
    {"zirivnumber", DB_ID_FIRMWARE_ENUM_FLATBED, &CDbVersion::GetVersionNumberZirivFlatbed},
    {"zirivtext", DB_ID_FIRMWARE_ENUM_FLATBED, &CDbVersion::GetVersionTextZirivFlatbed},
};
