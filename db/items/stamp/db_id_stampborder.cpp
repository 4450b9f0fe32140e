// Leaves the question of support to the shared stamp check.
#define OS_UNIT "db_id_stampborder"

#include "db/items/stamp/db_stamp.h"

EDBSTS CSTAMPBORDER::FixDefault()
{
    return DbStampSupported(this);
}
