// Limits the brightness modes to the model's list, if it has one.
#define OS_UNIT "db_id_colorbrightnessmode"

#include "db/items/tone/db_tone.h"

EDBSTS CCOLORBRIGHTNESSMODE::FixDefault()
{
    return DbListedModes(this, "colorbrightnessmode");
}
