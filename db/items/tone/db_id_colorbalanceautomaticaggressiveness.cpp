// Gives access while the balance of a colour bin is automatic and its image isn't gray.
#define OS_UNIT "db_id_colorbalanceautomaticaggressiveness"

#include "db/items/tone/db_tone.h"

EDBSTS CCOLORBALANCEAUTOMATICAGGRESSIVENESS::FixCurrent()
{
    return DbColorBalanceAccessAfterChange(this);
}

EDBSTS CCOLORBALANCEAUTOMATICAGGRESSIVENESS::FixAccess()
{
    const EDBBIN bin = GetBin();
    // Outside the colour bins the access stays as it is.
    if (!DbIsColorBin(bin))
        return DB_STS_SUCCESS;
    return DbAccessIf(
        this, !DbIsGray(bin) && DbValueInWindow0(DB_ID_COLORBALANCEMODE, bin) == DB_ID_COLORBALANCEMODE_ENUM_AUTOMATIC);
}
