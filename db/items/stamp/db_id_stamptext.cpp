// Ties support for the stamp's text switch to the "stamp" key.
#define OS_UNIT "db_id_stamptext"

#include "db/items/stamp/db_stamp.h"

EDBSTS CSTAMPTEXT::FixDefault()
{
    return DbStampSupported(this);
}
