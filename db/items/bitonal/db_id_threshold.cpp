// Opens the threshold for bitonal images whose mode makes use of it.
#define OS_UNIT "db_id_threshold"

#include "db/items/db_rules.h"
#include "os/config/os_coscfg.h"

EDBSTS CTHRESHOLD::FixCurrent()
{
    return DbRecheckAccess(this, {DB_ID_HALFTONES}, true);
}

EDBSTS CTHRESHOLD::FixAccess()
{
    if (DbIsColorBin(GetBin()))
        return DbAccessIf(this, false);
    const int mode = DbValueInBin(DB_ID_HALFTONES, GetBin());
    const bool used = mode == DB_ID_HALFTONES_ENUM_AUTO || mode == DB_ID_HALFTONES_ENUM_THRESHOLDING;
    // With this configuration entry set, a mode that doesn't use the threshold leaves the access
    // as it was.
    if (!used && DbCfgNumber(OS_CFGTAG_APPLICATIONCORVEL) != 0)
        return DB_STS_SUCCESS;
    return DbAccessIf(this, used);
}
