// Decides which calibrations the user can choose and whether the item is shown. Both the default
// and the firmware-change path rebuild the current list from scratch, then either hide the item
// when the list is empty or open it and pick a valid value. They differ in how they tell a
// flatbed: the default goes by a configuration key, a later change by the firmware in use.
#define OS_UNIT "db_id_calibrationtype"

#include "db/items/db_rules.h"

// Adds what the configuration lists for the module.
void BuildListFromDbConfig(CCALIBRATIONTYPE* item, EDBCONFIGTARGET target)
{
    constexpr char kCalibrations[] = "calibrationtype";
    CDatabase* const db = DbItems();
    // Each step continues from the previous keyword. A keyword that the lexicon doesn't know, or
    // whose value isn't among the default items, is skipped.
    for (const char* keyword = db->ConfigEnumGetFirst(kCalibrations, target); keyword;
         keyword = db->ConfigEnumGetNext(kCalibrations, keyword, target))
        if (const DbLookup2Enum* const entry = db->LookupLexiconEnum(item->GetLookup(), keyword))
            if (item->HasDefaultItem(entry->value))
                item->AddCurrentItem(entry->value);
}

namespace {

// What the module tells. One that doesn't has all calibrations, a flatbed without the missing ones.
void OfferCalibrations(CCALIBRATIONTYPE* item, bool flatbed, std::initializer_list<int> missing)
{
    const EDBCONFIGTARGET target = flatbed ? DB_CONFIGTARGET_FLATBED : DB_CONFIGTARGET_ADF;
    item->DeleteAllCurrentItems();
    // A configured list is final: neither the flatbed removals nor the image rule below touch it.
    // If none of its keywords fit, the list stays empty and the caller hides the item.
    if (DbItems()->ConfigExists("calibrationtypeenabled", target))
        return BuildListFromDbConfig(item, target);
    for (int i = 0; i < item->GetDefaultItemCount(); ++i)
        item->AddCurrentItem(item->GetDefaultItem(i));
    if (flatbed)
        for (const int type : missing)
            item->DeleteCurrentItem(type);
    // The variant without a target is offered only where the plain image calibration isn't.
    if (item->HasCurrentItem(DB_ID_CALIBRATIONTYPE_ENUM_IMAGE))
        item->DeleteCurrentItem(DB_ID_CALIBRATIONTYPE_ENUM_IMAGENOTARGET);
}

void HideCalibrations(CCALIBRATIONTYPE* item)
{
    // Added first, so that the value set next is in the otherwise empty list.
    item->AddCurrentItem(DB_ID_CALIBRATIONTYPE_ENUM_IMAGE);
    item->SetCurrentLong(DB_ID_CALIBRATIONTYPE_ENUM_IMAGE);
    item->SetAccess(DB_ACCESS_HIDDEN);
}

}  // namespace

EDBSTS CCALIBRATIONTYPE::FixDefault()
{
    OfferCalibrations(
        this, DbHasKey("modeldirectoryflatbed"),
        {DB_ID_CALIBRATIONTYPE_ENUM_UDDS, DB_ID_CALIBRATIONTYPE_ENUM_MAGNIFICATION, DB_ID_CALIBRATIONTYPE_ENUM_PATCHREADER});
    if (GetCurrentItemCount() == 0) {
        HideCalibrations(this);
    } else {
        SetAccess(DB_ACCESS_READWRITE);
        // The first offered calibration steps in only when the own default was dropped.
        if (!HasCurrentItem(GetOwnDefaultLong()))
            SetCurrentLong(GetCurrentItem(0));
    }
    return CDbEnum::FixDefault();
}

EDBSTS CCALIBRATIONTYPE::FixCurrent()
{
    if (!DbWasModified({DB_ID_FIRMWARE}))
        return DB_STS_SUCCESS;
    OfferCalibrations(this, DbItems()->GetFirmware() == DB_ID_FIRMWARE_ENUM_FLATBED,
                      {DB_ID_CALIBRATIONTYPE_ENUM_UDDS, DB_ID_CALIBRATIONTYPE_ENUM_MAGNIFICATION,
                       DB_ID_CALIBRATIONTYPE_ENUM_MAGNIFICATIONTEST, DB_ID_CALIBRATIONTYPE_ENUM_PATCHREADER});
    if (GetCurrentItemCount() == 0) {
        HideCalibrations(this);
    } else {
        SetAccess(DB_ACCESS_READWRITE);
        // Unlike at the default, the value is set anew each time, so an earlier choice doesn't
        // survive a firmware change.
        SetCurrentLong(HasCurrentItem(GetOwnDefaultLong()) ? GetOwnDefaultLong() : GetCurrentItem(0));
    }
    if (CDbDatum* const keep = DbFindSupported(0, DB_ID_CALIBRATEKEEPIMAGE, DB_BIN_MACHINE))
        static_cast<CDbEnum*>(keep)->FixAccess();
    return DB_STS_SUCCESS;
}

EDBSTS CCALIBRATIONTYPE::FixAccess()
{
    return DbAccessIf(this, GetCurrentItemCount() > 0, DB_ACCESS_READWRITE, DB_ACCESS_HIDDEN);
}
