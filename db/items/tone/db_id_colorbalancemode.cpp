// Offers the balance modes that the model lists, with access in colour bins.
#define OS_UNIT "db_id_colorbalancemode"

#include "db/items/tone/db_tone.h"

EDBSTS CCOLORBALANCEMODE::FixDefault()
{
    return DbListedModes(this, "colorbalancemode");
}

EDBSTS CCOLORBALANCEMODE::FixCurrent()
{
    // The image format decides whether a bin is gray, and gray has no balance.
    return DbRecheckAccess(this, {DB_ID_IMAGEFORMAT}, true);
}

EDBSTS CCOLORBALANCEMODE::FixAccess()
{
    return DbIsColorBin(GetBin()) ? DbAccessIf(this, !DbIsGray(GetBin())) : DB_STS_SUCCESS;
}
