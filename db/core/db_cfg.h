#pragma once
// The driver's own settings in the configuration of the process, beside the framework's (OsCfgSetting).

#include <cstdint>
#include <cstdlib>

#include "os/config/os_coscfg.h"

enum EDBCFGSECTION : uint32_t {
    DB_CFGSECTION_DSIDENTITY = 1001,
    DB_CFGSECTION_IMAGES = 1002,
    DB_CFGSECTION_SIMULATION = 1003,
    DB_CFGSECTION_ENCRYPTIONPROFILES = 1004,
};

// DB_CFGTAG_FORCEUNITS = 1001, ...; the names, numbers and defaults stand in db_cfg_tags.inc.
enum EDBCFGTAG : uint32_t {
#define DB_CFG_TAG(number, symbol, name, value) DB_CFGTAG_##symbol = number,
#include "db/core/db_cfg_tags.inc"
#undef DB_CFG_TAG
};

// A setting's text; "" when nothing is set.
inline const char* DbCfgSetting(EDBCFGSECTION section, EDBCFGTAG tag)
{
    const char* const text = g_poscfg ? g_poscfg->Get(section, tag) : nullptr;
    return text ? text : "";
}
inline const char* DbCfgSetting(EDBCFGTAG tag)
{
    return DbCfgSetting(DB_CFGSECTION_DSIDENTITY, tag);
}

// A setting as a number, also "0x..."; 0 when nothing is set.
inline int DbCfgNumber(EDBCFGTAG tag)
{
    return static_cast<int>(strtol(DbCfgSetting(tag), nullptr, 0));
}
inline int DbCfgNumber(EOSCFGTAG tag)
{
    return static_cast<int>(strtol(OsCfgSetting(tag), nullptr, 0));
}
