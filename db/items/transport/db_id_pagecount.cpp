#define OS_UNIT "db_id_pagecount"
// After how many sheets a scan ends; 0 scans them all.

#include "db/items/transport/db_scancount.h"
#include "os/core/os_habits.h"

EDBSTS CPAGECOUNT::FixCurrent()
{
    return DbFollowCounts(this, DB_ID_XFERCOUNT);
}
EDBSTS CPAGECOUNT::FixAccess()
{
    return DbCountAccess(this, DB_ACCESS_DISABLED);
}

// A scanner that can't count sheets gets the number of their images.
void CPAGECOUNT::MakeXml(long value, EDBDEVICEDATA mask)
{
    const int sheets = static_cast<int>(value);
    const int forced = DbForcedSheetCount();
    const bool feeder = DbIsFeederCounting();
    if (DbHasKey("sheetcount")) {
        DbSend(this, "sheetcount", TestDbState(DB_STATE_SCANLEARN) ? 0 : forced >= 1 ? forced : sheets, mask);
        if (feeder && (forced >= 1 || sheets >= 1))
            return DbSend(this, "imagecount", 0, mask);
    }
    if (forced >= 1)
        return DbSend(this, "imagecount", forced, mask);
    if (sheets == 0 || !feeder)
        return;
    const int images = DbItems()->GetOutputImageCountGivenPageCount(sheets);
    if (images == 0)
        OsLogSerious("There are no cameras enabled...");
    else
        DbSend(this, "imagecount", images, mask);
}
