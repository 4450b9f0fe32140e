// Blue's share takes its access from the rules common to the colour balance.
#define OS_UNIT "db_id_colorbalanceblue"

#include "db/items/tone/db_tone.h"

EDBSTS CCOLORBALANCEBLUE::FixCurrent()
{
    return DbColorBalanceAccessAfterChange(this);
}

EDBSTS CCOLORBALANCEBLUE::FixAccess()
{
    return DbColorBalanceAccess(this);
}
