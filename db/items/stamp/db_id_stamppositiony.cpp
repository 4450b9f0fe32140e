// Hands its key "stamppositiony" to the shared position default.
#define OS_UNIT "db_id_stamppositiony"

#include "db/items/stamp/db_stamp.h"

EDBSTS CSTAMPPOSITIONY::FixDefault()
{
    return DbStampPositionDefault(this, "stamppositiony");
}
