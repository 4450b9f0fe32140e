// Drops the binarization modes that the model lacks from the default list.
#define OS_UNIT "db_id_halftones"

#include "db/items/db_rules.h"

EDBSTS CHALFTONES::FixDefault()
{
    CDatabase* const db = DbItems();
    const auto remove = [this](int mode) {
        DeleteDefaultItem(mode);
        FixDefaultReset();
    };
    // Both entries are needed: the mode must be listed and its action must be supported.
    if (!db->ConfigEnumExists("app_binarizationmode", "autoatpwithqualitycheck", DB_CONFIGTARGET_MODEL) ||
        !db->ConfigEnumExists("app_binarizationmode_action", "support", DB_CONFIGTARGET_MODEL))
        remove(DB_ID_HALFTONES_ENUM_AUTOATPWITHQUALITYCHECK);
    if (!DbHasKey("autoatpbasic"))
        remove(DB_ID_HALFTONES_ENUM_AUTOATPBASIC);
    return CDbEnum::FixDefault();
}
