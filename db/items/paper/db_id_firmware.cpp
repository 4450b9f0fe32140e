#define OS_UNIT "db_id_firmware"
// The scanner module that device calls address: the feeder or the flatbed beside it.

#include <cstring>

#include "db/items/db_rules.h"

EDBSTS CFIRMWARE::FixDefault()
{
    CDatabase* const db = DbItems();
    if (DbHasKey("modeldirectoryflatbed")) {
        const char* const type =
            DbHasKey("devicetypeflatbed") ? db->ConfigGetString("devicetypeflatbed", DB_CONFIGTARGET_MODEL) : nullptr;
        if (type && strcmp(type, "flatbedintegrated") == 0)
            return CDbEnum::FixDefault();
        SetOwnDefaultLong(DB_ID_FIRMWARE_ENUM_FLATBED);
        FixDefaultReset();
    } else if (!DbHasKey("inquiryflatbed")) {
        DeleteAllDefaultItems();
        AddDefaultItem(DB_ID_FIRMWARE_ENUM_ADF);
        SetOwnDefaultLong(DB_ID_FIRMWARE_ENUM_ADF);
        SetAccess(DB_ACCESS_DISABLEDRW);
        FixDefaultReset();
    } else if (HasDefaultItem(DB_ID_FIRMWARE_ENUM_ADF)) {
        SetOwnDefaultLong(DB_ID_FIRMWARE_ENUM_ADF);
        FixDefaultReset();
    }
    return CDbEnum::FixDefault();
}
