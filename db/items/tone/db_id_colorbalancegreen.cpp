// Green's share takes its access from the rules common to the colour balance.
#define OS_UNIT "db_id_colorbalancegreen"

#include "db/items/tone/db_tone.h"

EDBSTS CCOLORBALANCEGREEN::FixCurrent()
{
    return DbColorBalanceAccessAfterChange(this);
}

EDBSTS CCOLORBALANCEGREEN::FixAccess()
{
    return DbColorBalanceAccess(this);
}
