#define OS_UNIT "db_id_croppingmode"
// How an image is cut out of what was scanned. Long paper is one mode for all images: they enter and leave it together.

#include "db/items/cropping/db_edgefill.h"

EDBSTS CCROPPINGMODE::FixDefault()
{
    const EDBSTS status = CDbEnum::FixDefault();
    return status == DB_STS_SUCCESS && GetAccess() != DB_ACCESS_UNDEFINED ? DbFilteredList(this) : status;
}

EDBSTS CCROPPINGMODE::FixCurrent()
{
    constexpr int kLongPaper = DB_ID_CROPPINGMODE_ENUM_CONTINUOUS;
    const bool longpaper = GetCurrentLong() == kLongPaper;
    const int value =
        DbWasModified({DB_ID_CROPPINGMODE, DB_ID_PAGECOUNT, DB_ID_XFERCOUNT, DB_ID_PAPERSOURCE, DB_ID_TOGGLEPATCH})
            ? GetModified()->GetCurrentLong()
            : 0;
    bool ends = false;
    switch (DbModifiedId()) {
    case DB_ID_CROPPINGMODE:
        if (!WasModified() && (value == kLongPaper || longpaper))
            SetCurrentLong(value);
        break;
    case DB_ID_IMAGEEDGEFILL:
        if (DbWasEdgeFillMadeAutomatic(this))
            SetCurrentLong(DB_ID_CROPPINGMODE_ENUM_AUTOMATICBORDERDETECTION);
        break;
    case DB_ID_PAGECOUNT:
    case DB_ID_XFERCOUNT: ends = value != 0; break;
    case DB_ID_PAPERSOURCE: ends = value == DB_ID_PAPERSOURCE_ENUM_PLATEN; break;
    case DB_ID_TOGGLEPATCH: ends = value != DB_ID_TOGGLEPATCH_ENUM_DISABLED; break;
    default: break;
    }
    if (longpaper && ends)
        SetCurrentLong(DB_ID_CROPPINGMODE_ENUM_TRANSPORT);
    return DB_STS_SUCCESS;
}

void CCROPPINGMODE::MakeXml(long value, EDBDEVICEDATA mask)
{
    if (DbValue(DB_ID_PREVIEWMODE) == kDbTrue)
        value = DbItems()->GetCroppingForPreview(static_cast<EDBID_CROPPINGMODE>(value));
    CDbEnum::MakeXml(value, mask);
}
