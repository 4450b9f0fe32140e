#define OS_UNIT "db_id_physicalwidth"

#include "db/items/db_rules.h"

// The sheet is as wide as the scanner.
EDBSTS CPHYSICALWIDTH::FixDefault()
{
    const int width = DbItems()->ConfigRangeGetMax("sheetwidth", DB_CONFIGTARGET_MODEL);
    SetDefault(width, width, width, GetDefaultStep());
    FixDefaultReset();
    return CDbRange::FixDefault();
}
