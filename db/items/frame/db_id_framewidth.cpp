// Hands the width to the rules shared by the frame's lengths, which tell it by its id.
#define OS_UNIT "db_id_framewidth"

#include "db/items/frame/db_frame.h"

EDBSTS CFRAMEWIDTH::FixDefault()
{
    return DbFrameFixDefault(this);
}

EDBSTS CFRAMEWIDTH::FixCurrent()
{
    return DbFrameFixCurrent(this);
}

EDBSTS CFRAMEWIDTH::FixAccess()
{
    return DbFrameFixAccess(this);
}

// The value passed in is ignored; the shared rule works out the length.
void CFRAMEWIDTH::MakeXml(long, EDBDEVICEDATA mask)
{
    DbFrameMakeXml(this, mask);
}
