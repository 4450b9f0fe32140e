// Takes its support from the check common to stamp items.
#define OS_UNIT "db_id_stampgraphic"

#include "db/items/stamp/db_stamp.h"

EDBSTS CSTAMPGRAPHIC::FixDefault()
{
    return DbStampSupported(this);
}
