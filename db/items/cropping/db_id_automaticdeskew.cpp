#define OS_UNIT "db_id_automaticdeskew"
// Most cropping modes decide by themselves whether a page is straightened.

#include "db/items/cropping/db_edgefill.h"
#include "db/items/frame/db_frame.h"
#include "os/core/os_habits.h"

namespace {

enum class Deskew { Unknown, Choice, Always, Never };

Deskew DeskewOf(int croppingmode)
{
    switch (croppingmode) {
    case DB_ID_CROPPINGMODE_ENUM_AUTOMATICBORDERDETECTION: return Deskew::Choice;
    case DB_ID_CROPPINGMODE_ENUM_DOCUMENT:
    case DB_ID_CROPPINGMODE_ENUM_AGGRESSIVEAUTOCROP:
    case DB_ID_CROPPINGMODE_ENUM_PHOTO:
    case DB_ID_CROPPINGMODE_ENUM_PHOTOINROI: return Deskew::Always;
    case DB_ID_CROPPINGMODE_ENUM_TRANSPORT:
    case DB_ID_CROPPINGMODE_ENUM_CONTINUOUS: return Deskew::Never;
    default: OsLogError("Unrecognized cropping mode...%d", croppingmode); return Deskew::Unknown;
    }
}

}  // namespace

// Nothing but the kind's rule.
EDBSTS CAUTOMATICDESKEW::FixDefault()
{
    return CDbEnum::FixDefault();
}

EDBSTS CAUTOMATICDESKEW::FixAccess()
{
    const Deskew deskew = DeskewOf(DbCroppingMode(0, GetBin()));
    return deskew != Deskew::Unknown ? DbAccessIf(this, deskew == Deskew::Choice) : DB_STS_SUCCESS;
}

EDBSTS CAUTOMATICDESKEW::FixCurrent()
{
    if (DbIsProfileApplied())
        return DB_STS_SUCCESS;
    Deskew deskew = Deskew::Unknown;
    if (DbIsCroppedAnew(this))
        deskew = DeskewOf(GetModified()->GetCurrentLong());
    else if (DbWasEdgeFillMadeAutomatic(this))
        deskew = Deskew::Choice;
    if (deskew == Deskew::Unknown)
        return DB_STS_SUCCESS;
    SetCurrentLong(deskew == Deskew::Never ? kDbFalse : kDbTrue);
    return DbAccessIf(this, deskew == Deskew::Choice);
}

void CAUTOMATICDESKEW::MakeXml(long value, EDBDEVICEDATA mask)
{
    const auto croppingmode = static_cast<EDBID_CROPPINGMODE>(DbValueInBin(DB_ID_CROPPINGMODE, GetBin()));
    const bool wholesheet = DbValue(DB_ID_PREVIEWMODE) == kDbTrue &&
                            DbItems()->GetCroppingForPreview(croppingmode) == DB_ID_CROPPINGMODE_ENUM_TRANSPORT;
    CDbEnum::MakeXml(wholesheet ? kDbFalse : value, mask);
}
