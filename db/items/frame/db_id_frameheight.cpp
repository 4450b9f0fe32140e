// Hands the height to the rules shared by the frame's lengths, which tell it by its id.
#define OS_UNIT "db_id_frameheight"

#include "db/items/frame/db_frame.h"

EDBSTS CFRAMEHEIGHT::FixDefault()
{
    return DbFrameFixDefault(this);
}

EDBSTS CFRAMEHEIGHT::FixCurrent()
{
    return DbFrameFixCurrent(this);
}

EDBSTS CFRAMEHEIGHT::FixAccess()
{
    return DbFrameFixAccess(this);
}

// The value passed in is ignored; the shared rule works out the length.
void CFRAMEHEIGHT::MakeXml(long, EDBDEVICEDATA mask)
{
    DbFrameMakeXml(this, mask);
}
