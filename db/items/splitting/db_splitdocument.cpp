// Sets up and maintains the range that both split lengths use.
#define OS_UNIT "db_splitdocument"

#include "db/items/splitting/db_splitdocument.h"

EDBSTS DbSplitDocumentLength(CDbRange* item)
{
    if (!DbCanSplitDocuments()) {
        item->SetAccess(DB_ACCESS_UNDEFINED);
    } else if (DbHasKey("splitdocumentlength_rangemin") || DbHasKey("splitdocumentlength_rangemax")) {
        // Either range key is enough to get here. The height adjustment works on the range set by
        // this call, so it has to follow.
        DbRangeFromMinimum(item, "splitdocumentlength");
        DbItems()->FixRangeFromPhysicalHeightAdjust(item, false, true);
    }
    return DB_STS_SUCCESS;
}

void DbFollowSheetHeight(CDbRange* item)
{
    // Also runs when the length itself was changed, not just the sheet height.
    if (DbWasModified({DB_ID_PHYSICALHEIGHTADJUST}) || item->WasModified())
        DbItems()->FixRangeFromPhysicalHeightAdjust(item, false, false);
}
