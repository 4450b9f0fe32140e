// Red's share takes its access from the rules common to the colour balance.
#define OS_UNIT "db_id_colorbalancered"

#include "db/items/tone/db_tone.h"

EDBSTS CCOLORBALANCERED::FixCurrent()
{
    return DbColorBalanceAccessAfterChange(this);
}

EDBSTS CCOLORBALANCERED::FixAccess()
{
    return DbColorBalanceAccess(this);
}
