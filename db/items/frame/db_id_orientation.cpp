// Opens the setting when the turned frame would still lie on the sheet, and tests again when the
// cropping or the frame changes. Validate makes a separate test for one of the values.
#define OS_UNIT "db_id_orientation"
// The frame can be laid on the sheet turned by a quarter, as long as it still fits.

#include <utility>

#include "db/items/frame/db_frame.h"

static EDBSTS AccessOfOrientation(CDbDatum* item, int mode, int window, EDBBIN bin)
{
    const bool movable = mode == DB_ID_CROPPINGMODE_ENUM_DOCUMENT || mode == DB_ID_CROPPINGMODE_ENUM_PHOTOINROI;
    const bool framed = movable || mode == DB_ID_CROPPINGMODE_ENUM_TRANSPORT || mode == DB_ID_CROPPINGMODE_ENUM_CONTINUOUS;
    const DbFrame frame = DbGetFrame(window, bin);
    // With x 1200, y 600, width 9600 and height 12000, the turned frame has x 600, y 1200, width
    // 12000 and height 9600. In the modes that aren't movable its y is 0.
    const DbFrame turned = {frame.y, movable ? frame.x : 0, frame.height, frame.width, frame.angle};
    return DbAccessIf(item, framed && DbIsOnSheet(turned, bin), DB_ACCESS_READWRITE, DB_ACCESS_DISABLEDRW);
}

EDBSTS CORIENTATION::FixAccess()
{
    return AccessOfOrientation(this, DbCroppingMode(0, GetBin()), 0, GetBin());
}

EDBSTS CORIENTATION::FixCurrent()
{
    // Mode, window and bin are all those of the changed item, so long paper in another bin is
    // judged by that bin's frame.
    if (DbIsCroppedAnew(this))
        return AccessOfOrientation(this, GetModified()->GetCurrentLong(), GetModified()->GetWindow(),
                                   GetModified()->GetBin());
    return DbRecheckAccess(this, {DB_ID_FRAMEHEIGHT, DB_ID_FRAMEWIDTH, DB_ID_FRAMEYOFFSET, DB_ID_IMAGESKEWANGLE}, true);
}

EDBSTS CORIENTATION::Validate(EDBID_WINDOW window, int value)
{
    const EDBSTS status = CDbEnum::Validate(window, value);
    // The other values need no more than the enum's own check.
    if (status != DB_STS_SUCCESS || value != DB_ID_ORIENTATION_ENUM_ROT270)
        return status;
    DbFrame turned = DbGetFrame(window, GetBin());
    std::swap(turned.width, turned.height);
    return DbIsOnSheet(turned, GetBin()) ? DB_STS_SUCCESS : DB_STS_NOTMODIFIABLE;
}
