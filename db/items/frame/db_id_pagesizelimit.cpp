// Holds three things apart: the current limit, its lowest value and the length that the user
// wants. FollowFrames fits the wanted length between the frames and the maximum whenever a setting
// that bears on them changes. After a change of the sheet's height, the wanted length is put back
// first, then limited by the sheet, and only then raised for the frames, because FollowFrames
// relies on the maximum set before it.
#define OS_UNIT "db_id_pagesizelimit"
// A sheet that is longer counts as several: the limit is never shorter than the longest frame, and goes back to what the
// user wants with that.

#include <algorithm>

#include "db/items/db_rules.h"

static void FollowFrames(CPAGESIZELIMIT* item)
{
    const int max = item->GetMax();
    // std::clamp needs a lower bound that isn't above the upper one. With a default minimum of
    // 3000 and a maximum of 2400, both bounds become 2400.
    const int least = std::clamp(DbItems()->GetHeightMax(item), std::min(item->GetDefaultMin(), max), max);
    const int users = item->GetUsersLong();
    // If the user wants 6000 and the frames need 13200 of at most 16800, the limit is 13200.
    const int value = std::clamp(users, least, max);
    if (value != item->GetCurrentLong() || least != item->GetMin())
        item->SetCurrent(value, least, max, item->GetDefaultStep());
    // In that example 6000 is kept, so the limit returns to it once the frames need less. A wish
    // of 20000 would be cut to 16800.
    item->KeepUsersLong(std::min(users, value));
}

EDBSTS CPAGESIZELIMIT::FixDefault()
{
    constexpr const char* kKey = "multifeedlength";
    CDatabase* const db = DbItems();
    if (!DbHasKey("multifeedlength_rangemax")) {
        SetAccess(DB_ACCESS_UNDEFINED);
        return DB_STS_SUCCESS;
    }
    DbSetRange(this, db->ConfigRangeGetMin(kKey, DB_CONFIGTARGET_MODEL), db->ConfigRangeGetMax(kKey, DB_CONFIGTARGET_MODEL));
    db->FixRangeFromPhysicalHeightAdjust(this, false, true);
    return DB_STS_SUCCESS;
}

EDBSTS CPAGESIZELIMIT::FixAccess()
{
    return DbAccessIf(this, DbValue(DB_ID_PAPERSOURCE) != DB_ID_PAPERSOURCE_ENUM_PLATEN &&
                                DbValue(DB_ID_MULTIFEEDLENGTHENABLED) == kDbTrue);
}

EDBSTS CPAGESIZELIMIT::FixCurrent()
{
    if (DbWasModified({DB_ID_PHYSICALHEIGHTADJUST})) {
        // The frames may be shorter now, and what the sheet limits is the user's own length.
        const int users = GetUsersLong();
        // The default minimum replaces the one that the frames had raised.
        SetCurrent(users, GetDefaultMin(), GetMax(), GetDefaultStep());
        KeepUsersLong(users);
        const EDBSTS status = DbItems()->FixRangeFromPhysicalHeightAdjust(this, false, false);
        // With a profile applied, its limit isn't raised for the frames.
        if (!DbIsProfileApplied())
            FollowFrames(this);
        return status;
    }
    if (DbIsProfileApplied())
        return DB_STS_SUCCESS;
    // The new length is fitted to the sheet before the frames can raise it; the same change then
    // passes the next test too.
    if (DbWasModified({DB_ID_PAGESIZELIMIT}))
        DbItems()->FixRangeFromPhysicalHeightAdjust(this, true, false);
    if (DbWasModified({DB_ID_AUTOCOLORCONTENT, DB_ID_CAMERAENABLE, DB_ID_CROPPINGMODE, DB_ID_FRAMEHEIGHT, DB_ID_FRAMEYOFFSET,
                       DB_ID_INPUTDOCUMENT, DB_ID_PAGESIZELIMIT, DB_ID_SLEEVEDOCUMENT, DB_ID_SUPPORTEDSIZES,
                       DB_ID_TOGGLEPATCH, DB_ID_WINDOWSIZE}))
        FollowFrames(this);
    return DbRecheckAccess(this, {DB_ID_MULTIFEEDLENGTHENABLED, DB_ID_PAPERSOURCE});
}
