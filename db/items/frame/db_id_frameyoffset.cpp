// Hands the vertical offset to the rules shared by the frame's lengths.
#define OS_UNIT "db_id_frameyoffset"

#include "db/items/frame/db_frame.h"

EDBSTS CFRAMEYOFFSET::FixDefault()
{
    return DbFrameFixDefault(this);
}

EDBSTS CFRAMEYOFFSET::FixCurrent()
{
    return DbFrameFixCurrent(this);
}

EDBSTS CFRAMEYOFFSET::FixAccess()
{
    return DbFrameFixAccess(this);
}

void CFRAMEYOFFSET::MakeXml(long, EDBDEVICEDATA mask)
{
    DbFrameMakeXml(this, mask);
}

// Tried together with the window's other frame settings, so a value within the range can still be
// refused.
EDBSTS CFRAMEYOFFSET::Validate(EDBID_WINDOW window, int value)
{
    return DbFrameValidateOffset(this, window, value);
}
