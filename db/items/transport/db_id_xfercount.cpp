#define OS_UNIT "db_id_xfercount"
// After how many images a scan ends; 0 scans them all.

#include "db/items/transport/db_scancount.h"
#include "os/core/os_habits.h"

EDBSTS CXFERCOUNT::FixCurrent()
{
    return DbFollowCounts(this, DB_ID_PAGECOUNT);
}
EDBSTS CXFERCOUNT::FixAccess()
{
    return DbCountAccess(this, DB_ACCESS_DISABLEDRW);
}

void CXFERCOUNT::MakeXml(long value, EDBDEVICEDATA mask)
{
    if (DbValue(DB_ID_PREVIEWMODE) == kDbTrue) {
        // A preview is one sheet.
        int images = 0;
        for (const EDBBIN camera : {DB_BIN_BITONAL_FRONT, DB_BIN_BITONAL_REAR, DB_BIN_COLOR_FRONT, DB_BIN_COLOR_REAR})
            images += DbItems()->GetCameraEnable(camera);
        if (images == 0)
            OsLogSerious("There are no cameras enabled...");
        else
            CDbRange::MakeXml(images, mask);
        return;
    }
    if (!DbIsFeederCounting())
        return CDbRange::MakeXml(0, mask);
    if (DbValue(DB_ID_PAGECOUNT) > 0 || DbForcedSheetCount() >= 1)
        return;  // the sheet count has written it
    const int forced = DbCfgNumber(DB_CFGTAG_FORCEIMAGECOUNT);
    CDbRange::MakeXml(forced >= 1 ? forced : value, mask);
}
