#define OS_UNIT "db_id_sleevedocument"
// What lies in a carrier sleeve. A folded sheet becomes one image of both halves, which many settings exclude.

#include "db/items/db_rules.h"
#include "os/core/os_habits.h"

EDBSTS CSLEEVEDOCUMENT::FixDefault()
{
    return DbFilteredChoice(this);
}

EDBSTS CSLEEVEDOCUMENT::FixCurrent()
{
    const auto unfold = [this](bool excluded, const char* why) {
        if (!excluded || GetCurrentLong() != DB_ID_SLEEVEDOCUMENT_ENUM_FOLDED)
            return;
        OsLogDebug("Sleeve cannot be 'FOLDED' when %s", why);
        DbSetListed(this, DB_ID_SLEEVEDOCUMENT_ENUM_NONE);
    };
    const auto showside = [this](int sleeve, const char* side) {
        if (GetCurrentLong() == DB_ID_SLEEVEDOCUMENT_ENUM_NONE || GetCurrentLong() == sleeve)
            return;
        OsLogDebug("Sleeve must be %s when InputDoc is %s", side, side);
        DbSetListed(this, sleeve);
    };
    CDbDatum* const modified = GetModified();
    const auto value = [modified] { return modified->GetCurrentLong(); };
    const auto allowed = [modified] { return modified->GetAccess() == DB_ACCESS_READWRITE; };

    if (DbWasModified({DB_ID_PAPERSOURCE}))
        DbAccessIf(this, !DbIsFromFlatbed(), DB_ACCESS_READWRITE, DB_ACCESS_DISABLEDRW);

    switch (DbModifiedId()) {
    case DB_ID_AUTOCOLORCONTENT:
        // Also that of an image that isn't the current one.
        unfold(value() != DB_ID_AUTOCOLORCONTENT_ENUM_NONE, "Auto Color Content is on");
        [[fallthrough]];
    case DB_ID_TOGGLEPATCH: DbItems()->ValidateSleeveDocument(); break;
    case DB_ID_INPUTDOCUMENT:
        if (DbIsProfileApplied() && DbIsFromFlatbed())
            break;  // the sleeve of a flatbed's profile waits for the feeder, as one that is chosen does
        if (value() == DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT)
            showside(DB_ID_SLEEVEDOCUMENT_ENUM_ONESIDEDFRONT, "onesidedfront");
        else if (value() == DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR)
            showside(DB_ID_SLEEVEDOCUMENT_ENUM_ONESIDEDREAR, "onesidedrear");
        break;
    case DB_ID_SIDESDIFFERENT: unfold(value() == kDbTrue, "SidesDifferent is TRUE"); break;
    case DB_ID_SLEEVEMULTIDOCLOCATE: unfold(value() == kDbTrue && allowed(), "SLEEVE MUDL is TRUE"); break;
    case DB_ID_SPLITDOCUMENTCOUNT:
        unfold(value() != DB_ID_SPLITDOCUMENTCOUNT_ENUM_NONE && allowed(), "SplitDocument is On");
        break;
    default: break;
    }
    return DB_STS_SUCCESS;
}
