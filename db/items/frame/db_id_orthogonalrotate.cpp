// Sends the rotation through DbPreviewValue, with none as the alternative.
#define OS_UNIT "db_id_orthogonalrotate"

#include "db/items/db_rules.h"

void CORTHOGONALROTATE::MakeXml(long value, EDBDEVICEDATA mask)
{
    CDbEnum::MakeXml(DbPreviewValue(value, DB_ID_ORTHOGONALROTATE_ENUM_NONE), mask);
}
