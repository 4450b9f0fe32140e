#define OS_UNIT "db_id_xresolution"

#include "db/items/db_rules.h"

// A preview is scanned coarsely, unless the user wants it fine.
void CXRESOLUTION::MakeXml(long value, EDBDEVICEDATA mask)
{
    const long coarse = TestDbState(DB_STATE_CUSTOMLEARN) ? DB_ID_XRESOLUTION_ENUM_200 : DB_ID_XRESOLUTION_ENUM_150;
    const bool fine = DbValue(DB_ID_PREVIEWQUALITY, DB_ID_PREVIEWQUALITY_ENUM_NORMAL) != DB_ID_PREVIEWQUALITY_ENUM_NORMAL;
    CDbEnum::MakeXml(fine ? value : DbPreviewValue(value, coarse), mask);
}
