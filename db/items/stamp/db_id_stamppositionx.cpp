// Hands its key "stamppositionx" to the shared position default.
#define OS_UNIT "db_id_stamppositionx"

#include "db/items/stamp/db_stamp.h"

EDBSTS CSTAMPPOSITIONX::FixDefault()
{
    return DbStampPositionDefault(this, "stamppositionx");
}
