#define OS_UNIT "db_id_autoscan"
// Whether scanning starts by itself when paper is loaded. Its keywords read the other way round: "true" is off.

#include "db/items/db_rules.h"

// Only a developer's override offers something else than off.
EDBSTS CAUTOSCAN::FixDefault()
{
    CDbEnum::FixDefault();
    const int forced = COsCfg::GetEnvLong("ZOR_FORCEAUTOSCAN", DbCfgNumber(DB_CFGTAG_FORCEAUTOSCAN));
    if (forced != 0 && forced != 1)
        return DB_STS_SUCCESS;
    const int only = forced ? DB_ID_AUTOSCAN_ENUM_TRUE : DB_ID_AUTOSCAN_ENUM_FALSE;
    DeleteAllDefaultItems();
    AddDefaultItem(only);
    SetOwnDefaultLong(only);
    FixDefaultReset();
    return DB_STS_SUCCESS;
}
