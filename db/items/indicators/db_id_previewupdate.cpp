#define OS_UNIT "db_id_previewupdate"

#include "db/items/db_rules.h"

EDBSTS CPREVIEWUPDATE::FixDefault()
{
    DbSupportedByKey(this, "preview");
    return CDbEnum::FixDefault();
}
