#define OS_UNIT "db_id_pagesizelimit"
// A sheet that is longer counts as several: the limit is never shorter than the longest frame.

#include "db/items/db_rules.h"

static void FollowFrames(CPAGESIZELIMIT* item)
{
    const int bottom = DbItems()->GetHeightMax(CDbDatum::GetModified());
    const int min = item->GetMin();
    const int max = item->GetMax();
    const int current = item->GetCurrentLong();
    const int step = item->GetStep();
    if (bottom == 0) {
        if (min != item->GetDefaultMin())
            item->SetCurrent(current, item->GetDefaultMin(), max, step);
        return;
    }
    if (bottom > max)
        item->SetCurrent(max, max, max, step);
    else if (bottom != min)
        item->SetCurrent(bottom > current ? bottom : current, bottom, max, step);
    if (bottom > item->GetCurrentLong())
        item->SetCurrentLong(bottom);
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
    if (DbWasModified({DB_ID_PHYSICALHEIGHTADJUST}))
        return DbItems()->FixRangeFromPhysicalHeightAdjust(this, false, false);
    if (DbIsProfileApplied())
        return DB_STS_SUCCESS;
    if (DbWasModified({DB_ID_PAGESIZELIMIT}))
        return DbItems()->FixRangeFromPhysicalHeightAdjust(this, true, false);
    if (DbWasModified({DB_ID_AUTOCOLORCONTENT, DB_ID_CAMERAENABLE, DB_ID_CROPPINGMODE, DB_ID_FRAMEHEIGHT, DB_ID_FRAMEYOFFSET,
                       DB_ID_INPUTDOCUMENT, DB_ID_SLEEVEDOCUMENT, DB_ID_SUPPORTEDSIZES, DB_ID_TOGGLEPATCH,
                       DB_ID_WINDOWSIZE}))
        FollowFrames(this);
    return DbRecheckAccess(this, {DB_ID_MULTIFEEDLENGTHENABLED, DB_ID_PAPERSOURCE});
}
