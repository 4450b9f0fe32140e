// Hands the horizontal offset to the rules shared by the frame's lengths.
#define OS_UNIT "db_id_framexoffset"

#include "db/items/frame/db_frame.h"

EDBSTS CFRAMEXOFFSET::FixDefault()
{
    return DbFrameFixDefault(this);
}

EDBSTS CFRAMEXOFFSET::FixCurrent()
{
    return DbFrameFixCurrent(this);
}

EDBSTS CFRAMEXOFFSET::FixAccess()
{
    return DbFrameFixAccess(this);
}

void CFRAMEXOFFSET::MakeXml(long, EDBDEVICEDATA mask)
{
    DbFrameMakeXml(this, mask);
}

// Tried together with the window's other frame settings, so a value within the range can still be
// refused.
EDBSTS CFRAMEXOFFSET::Validate(EDBID_WINDOW window, int value)
{
    return DbFrameValidateOffset(this, window, value);
}
