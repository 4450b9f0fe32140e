#define OS_UNIT "db_id_addborder"

#include "db/items/cropping/db_edgefill.h"
#include "db/items/frame/db_frame.h"

static bool HasBorder(int croppingmode)
{
    return croppingmode == DB_ID_CROPPINGMODE_ENUM_AUTOMATICBORDERDETECTION ||
           croppingmode == DB_ID_CROPPINGMODE_ENUM_TRANSPORT;
}

EDBSTS CADDBORDER::FixAccess()
{
    return DbAccessIf(this, HasBorder(DbCroppingMode(0, GetBin())));
}

EDBSTS CADDBORDER::FixCurrent()
{
    if (DbIsProfileApplied())
        return DB_STS_SUCCESS;
    if (DbIsCroppedAnew(this)) {
        const bool border = HasBorder(GetModified()->GetCurrentLong());
        if (!border)
            SetCurrentLong(kDbFalse);
        DbAccessIf(this, border);
    } else if (DbWasEdgeFillMadeAutomatic(this)) {
        SetAccess(DB_ACCESS_READWRITE);
    }
    return DB_STS_SUCCESS;
}

void CADDBORDER::MakeXml(long value, EDBDEVICEDATA mask)
{
    CDbEnum::MakeXml(GetAccess() == DB_ACCESS_READWRITE ? DbPreviewValue(value, kDbFalse) : kDbFalse, mask);
}
