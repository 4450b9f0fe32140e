// Has the shared stamp check decide whether it's supported.
#define OS_UNIT "db_id_stampfirstpageonly"

#include "db/items/stamp/db_stamp.h"

EDBSTS CSTAMPFIRSTPAGEONLY::FixDefault()
{
    return DbStampSupported(this);
}
