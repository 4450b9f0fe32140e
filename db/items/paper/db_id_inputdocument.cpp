#define OS_UNIT "db_id_inputdocument"
// Which sides of a document are scanned.

#include <utility>

#include "db/items/db_rules.h"

namespace {

int SidesWithCameras()
{
    const auto on = [](EDBBIN bin) { return DbValueInWindow0(DB_ID_CAMERAENABLE, bin) == kDbTrue; };
    if (!on(DB_BIN_BITONAL_REAR) && !on(DB_BIN_COLOR_REAR))
        return DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT;
    const bool front = on(DB_BIN_BITONAL_FRONT) || on(DB_BIN_COLOR_FRONT);
    return front ? DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED : DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR;
}

int FrontCameras()
{
    int cameras = 0;
    for (const EDBBIN bin : {DB_BIN_BITONAL_FRONT, DB_BIN_COLOR_FRONT})
        cameras |= DbIsCameraOn(0, bin) ? 1 << bin : 0;
    return cameras;
}

// The rear cameras went off with the flatbed, by a rule that comes earlier in the pass. When other images were chosen
// meanwhile, those of the rear follow, unless the sides are different.
void TurnRearsOnAgain(int sides, int rears, bool samefronts)
{
    DbTurnCamerasOn(static_cast<EDBID_INPUTDOCUMENT>(sides));
    if (rears == 0 || sides != DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED ||
        !(samefronts || DbValue(DB_ID_SIDESDIFFERENT) == kDbTrue))
        return;
    for (const EDBBIN bin : {DB_BIN_BITONAL_REAR, DB_BIN_COLOR_REAR})
        if (CDbDatum* const camera = DbFindSupported(0, DB_ID_CAMERAENABLE, bin))
            camera->SetCurrentLong(rears >> bin & 1 ? kDbTrue : kDbFalse);
}

// A flatbed sees the front only. What it changes comes back with the feeder.
void OfferSides(CINPUTDOCUMENT* item, bool flatbed)
{
    const int value = item->GetCurrentLong();
    const bool wasflatbed = item->GetCurrentItemCount() == 1 && item->GetDefaultItemCount() > 1;
    DbFlatbedChanges& changes = CDbDatum::ms_pdatumcommon->flatbed;
    if (DbIsProfileApplied())
        changes.inputdocument = changes.rears = 0;
    item->DeleteAllCurrentItems();
    if (flatbed) {
        if (!wasflatbed && !DbIsProfileApplied()) {
            changes.inputdocument = value;
            changes.fronts = FrontCameras();
        }
        item->AddCurrentItem(DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT);
        item->SetCurrentLong(DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT);
        return;
    }
    for (int i = 0; i < item->GetDefaultItemCount(); ++i)
        item->AddCurrentItem(item->GetDefaultItem(i));
    const int former = std::exchange(changes.inputdocument, 0);
    const int rears = std::exchange(changes.rears, 0);
    const bool comesback = wasflatbed && item->HasCurrentItem(former);
    item->SetCurrentLong(comesback ? former : value);
    if (comesback)
        TurnRearsOnAgain(former, rears, FrontCameras() == changes.fronts);
}

// Whether the paper source's rule for patch sheets finds a feeder to change to.
bool CanLeaveFlatbed()
{
    CDbDatum* const source = DbFindSupported(0, DB_ID_PAPERSOURCE, DB_BIN_MACHINE);
    return source && (DbItems()->EnumHasCurrentItem(source, DB_ID_PAPERSOURCE_ENUM_AUTO) ||
                      DbItems()->EnumHasCurrentItem(source, DB_ID_PAPERSOURCE_ENUM_ADF));
}

// Images can be printed on where there are some.
void AllowPrintOnImage(EDBID side, bool scanned)
{
    if (CDbDatum* const print = DbFindSupported(0, side, DB_BIN_MACHINE))
        DbAccessIf(print, scanned, DB_ACCESS_READWRITE, DB_ACCESS_DISABLEDRW);
}

}  // namespace

EDBSTS CINPUTDOCUMENT::FixDefault()
{
    if (!DbHasKey("duplex")) {
        DeleteDefaultItem(DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED);
        DeleteDefaultItem(DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR);
    }
    SetOwnDefaultLong(SidesWithCameras());
    FixDefaultReset();
    return CDbEnum::FixDefault();
}

EDBSTS CINPUTDOCUMENT::FixCurrent()
{
    const int id = DbModifiedId();
    const int before = GetCurrentLong();
    const int value = DbWasModified({DB_ID_CROPPINGMODE, DB_ID_PAPERSOURCE, DB_ID_SLEEVEDOCUMENT, DB_ID_TOGGLEPATCH})
                          ? GetModified()->GetCurrentLong()
                          : 0;
    const auto change = [this](int from, int to) {
        if (GetCurrentLong() == from && HasCurrentItem(to))
            SetCurrentLong(to);
    };

    switch (id) {
    case DB_ID_CAMERAENABLE:
        if (GetCurrentItemCount() != 1)
            SetCurrentLong(SidesWithCameras());
        break;
    case DB_ID_CROPPINGMODE:
    case DB_ID_TOGGLEPATCH: {
        // Long paper and patch sheets end scanning from the flatbed; the paper source's own rule comes later in this pass.
        const bool feeds = id == DB_ID_CROPPINGMODE ? value == DB_ID_CROPPINGMODE_ENUM_CONTINUOUS
                                                    : value != DB_ID_TOGGLEPATCH_ENUM_DISABLED && CanLeaveFlatbed();
        if (feeds && !DbIsProfileApplied() && DbMachineValue(DB_ID_PAPERSOURCE) == DB_ID_PAPERSOURCE_ENUM_PLATEN)
            OfferSides(this, false);
        break;
    }
    case DB_ID_PAPERSOURCE: OfferSides(this, value == DB_ID_PAPERSOURCE_ENUM_PLATEN); break;
    case DB_ID_SLEEVEDOCUMENT:
        if (value == DB_ID_SLEEVEDOCUMENT_ENUM_FOLDED || value == DB_ID_SLEEVEDOCUMENT_ENUM_TWOSIDED) {
            change(DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT, DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED);
            change(DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR, DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED);
        } else if (value == DB_ID_SLEEVEDOCUMENT_ENUM_ONESIDEDFRONT) {
            change(DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR, DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT);
        } else if (value == DB_ID_SLEEVEDOCUMENT_ENUM_ONESIDEDREAR) {
            change(DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT, DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR);
        }
        break;
    default: break;
    }
    if (!DbIsProfileApplied() && (WasModified() || GetCurrentLong() != before)) {
        AllowPrintOnImage(DB_ID_PRINTONIMAGEFRONT, GetCurrentLong() != DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR);
        AllowPrintOnImage(DB_ID_PRINTONIMAGEREAR, GetCurrentLong() != DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT);
    }
    return DB_STS_SUCCESS;
}
