// Decides which cameras are on, with one setting for each side and kind of image, in each window.
// Validate refuses a value that would leave too few cameras, while FixCurrent switches cameras
// after the paper source, the document, the sleeve or the automatic colour choice has changed.
// That rule runs for every camera's setting by itself, so its branches pick which camera acts, and
// that one may switch the others too.
#define OS_UNIT "db_id_cameraenable"

#include <algorithm>
#include <cstdlib>

#include "db/items/db_rules.h"
#include "os/core/os_habits.h"

namespace {

// Returned by Validate when no camera would be on, or when a two-sided document would lose a side.
// Reset relies on it as well.
constexpr EDBSTS kNoCameraLeft = 13;

// Gives null for a camera that isn't supported, which callers use as a test.
CDbDatum* CameraIn(int window, EDBBIN bin)
{
    return DbFindSupported(window, DB_ID_CAMERAENABLE, bin);
}

void EnableCamera(int window, EDBBIN bin, bool on)
{
    // A camera that isn't found is passed over silently.
    if (CDbDatum* const camera = CDbDatum::DbDatumFind(window, DB_ID_CAMERAENABLE, bin))
        camera->SetCurrentLong(on ? kDbTrue : kDbFalse);
}

// Both sides of an image are scanned where one was.
void KeepBothSides(EDBBIN bin)
{
    const EDBBIN other = CDbDatum::GetBinOtherSide(bin);
    for (int window = 0; window < DbItems()->GetWindowMax(); ++window) {
        // Each window is judged alone: one with neither side on stays off.
        if (!DbIsCameraOn(window, bin) && !DbIsCameraOn(window, other))
            continue;
        EnableCamera(window, bin, true);
        EnableCamera(window, other, true);
    }
}

// The kept side takes over an image that only the other side had; then the other side goes off.
void KeepOneSide(EDBBIN bin, bool keptsideon)
{
    const EDBBIN other = CDbDatum::GetBinOtherSide(bin);
    for (int window = 0; window < DbItems()->GetWindowMax(); ++window) {
        // Needs both cameras, and at least one of them on; otherwise the window is left as it is.
        if (!CameraIn(window, bin) || !CameraIn(window, other) ||
            (!DbIsCameraOn(window, bin) && !DbIsCameraOn(window, other)))
            continue;
        // If the kept side already has an image of its own, it doesn't gain the other side's
        // kinds.
        if (!keptsideon)
            EnableCamera(window, bin, true);
        EnableCamera(window, other, false);
    }
}

// All images at once: the second camera's rule would see what the first one's has changed.
void ScanOneSide(bool front)
{
    const EDBBIN bitonal = front ? DB_BIN_BITONAL_FRONT : DB_BIN_BITONAL_REAR;
    const EDBBIN color = CDbDatum::GetBinSameSide(bitonal);
    // Read before the loop, as its first pass may switch on the kept side. With both rear cameras
    // on and the front off, both kinds move to the front; read later, the colour one would be
    // lost.
    const bool keptsideon = DbIsCameraOn(bitonal) || DbIsCameraOn(color);
    for (const EDBBIN bin : {bitonal, color})
        KeepOneSide(bin, keptsideon);
}

// A folded sleeve gives one kind of image of both halves.
void FoldSleeve()
{
    CDatabase* const db = DbItems();
    // The format of the image now selected decides which kind is kept for both halves.
    CDbDatum* const formatdatum = db->FindInWindowBin(db->GetWindowBin(), DB_ID_IMAGEFORMAT);
    const int format = formatdatum ? formatdatum->GetCurrentLong() : 0;
    const bool bw = format == DB_ID_IMAGEFORMAT_ENUM_BW;
    const EDBBIN front = bw ? DB_BIN_BITONAL_FRONT : DB_BIN_COLOR_FRONT;
    for (const EDBBIN bin : {front, CDbDatum::GetBinOtherSide(front)}) {
        // The kept pair goes on before the other pair goes off, so that neither side is without a
        // camera in between.
        db->SetCurrentLongFromIdBin(DB_ID_CAMERAENABLE, bin, kDbTrue);
        if (!bw)
            db->SetCurrentLongFromIdBin(DB_ID_IMAGEFORMAT, bin, format);
    }
    const EDBBIN off = CDbDatum::GetBinSameSide(front);
    for (const EDBBIN bin : {off, CDbDatum::GetBinOtherSide(off)})
        db->SetCurrentLongFromIdBin(DB_ID_CAMERAENABLE, bin, kDbFalse);
    // Selects the front image that was kept, since the one selected before may have been on the
    // rear.
    db->SetCurrentLongFromId(DB_ID_WINDOWBIN, db->ComposeWindowBin(EDBID_WINDOW{}, front), false);
}

}  // namespace

// Which cameras are on never counts as a difference between sides or images.
int CCAMERAENABLE::Compare(long, long)
{
    return 0;
}

// The default of a bitonal camera is off. Where that would leave a side without an image, its other camera goes back to its
// default as well.
void CCAMERAENABLE::Reset()
{
    CDbEnum::Reset();
    CDbDatum* const twin = CameraIn(0, GetBinSameSide(GetBin()));
    // Validate is asked about the value just reset. If the bitonal front was the side's only image
    // and is now off, the colour front returns to its own default.
    if (twin && !DbIsProfileApplied() && Validate(EDBID_WINDOW{}, GetCurrentLong()) == kNoCameraLeft)
        twin->SetCurrentLong(twin->GetOwnDefaultLong());
}

EDBSTS CCAMERAENABLE::FixDefault()
{
    const bool missing = !DbHasImage(GetBin());
    const bool others = DbHasImage(DbIsBitonalBin(GetBin()) ? DB_BIN_COLOR_FRONT : DB_BIN_BITONAL_FRONT);
    if (missing)
        SetAccess(DB_ACCESS_UNDEFINED);
    // A missing camera defaults to off, and one whose kind is the only one present defaults to on.
    // With both kinds the default stays as it was.
    if (missing || !others) {
        Base()->SetOwnDefaultLong(missing ? kDbFalse : kDbTrue);
        FixDefaultReset();
    }
    // By default only window 0 has cameras on.
    for (int window = 1; window < DbItems()->GetWindowMax(); ++window)
        EnableCamera(window, GetBin(), false);
    return CDbEnum::FixDefault();
}

EDBSTS CCAMERAENABLE::FixAccess()
{
    // The flatbed has no rear side; the access of front cameras isn't touched here.
    if (!DbIsFrontBin(GetBin()))
        DbAccessIf(this, DbValue(DB_ID_PAPERSOURCE) != DB_ID_PAPERSOURCE_ENUM_PLATEN);
    return DB_STS_SUCCESS;
}

EDBSTS CCAMERAENABLE::Validate(EDBID_WINDOW window, int value)
{
    const EDBSTS status = CDbEnum::Validate(window, value);
    // Only window 0 must keep a camera; the other windows may have all of theirs off.
    if (status != DB_STS_SUCCESS || window != 0)
        return status;

    const auto on = [&](EDBBIN bin) {
        // Judges the state as if the value were already set: this camera counts with the new
        // value, the others with their current one.
        return (bin == GetBin() ? value : DbValueInBin(DB_ID_CAMERAENABLE, bin, kDbFalse)) == kDbTrue;
    };
    const bool front = on(DB_BIN_BITONAL_FRONT) || on(DB_BIN_COLOR_FRONT);
    const bool rear = on(DB_BIN_BITONAL_REAR) || on(DB_BIN_COLOR_REAR);
    if (!front && !rear && !DbIsProfileApplied())
        return kNoCameraLeft;
    // This entry lifts only the rule for two-sided documents; the test for no camera at all has
    // already been made.
    if (DbCfgNumber(DB_CFGTAG_FORCEALLOWREARONLY) != 0)
        return DB_STS_SUCCESS;
    const bool twosided = DbValue(DB_ID_INPUTDOCUMENT) == DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED;
    // With a two-sided document and the colour rear off, switching off the bitonal rear is
    // refused; with a one-sided document it passes if a front camera is on.
    return twosided && !(front && rear) ? kNoCameraLeft : DB_STS_SUCCESS;
}

EDBSTS CCAMERAENABLE::FixCurrent()
{
    CDbDatum* const modified = GetModified();
    // A camera doesn't react to its own change, and a profile's cameras are left as the profile
    // set them.
    if (!modified || WasModified() || DbIsProfileApplied())
        return DB_STS_SUCCESS;
    const EDBBIN bin = GetBin();
    const bool front = DbIsFrontBin(bin);
    // Only a setting of type long has a number to read; others count as 0.
    const int value = modified->GetDataType() == DB_DATATYPE_LONG ? modified->GetCurrentLong() : 0;

    // Of the cameras that a change concerns, the first one's rule does it for all.
    const bool first = DbIsBitonalBin(bin) || !CameraIn(0, GetBinSameSide(bin));
    const bool colorfront = DbIsCameraOn(DB_BIN_COLOR_FRONT);
    const bool bitonalfront = DbIsCameraOn(DB_BIN_BITONAL_FRONT);
    const bool colorrear = DbIsCameraOn(DB_BIN_COLOR_REAR);
    const bool bitonalrear = DbIsCameraOn(DB_BIN_BITONAL_REAR);

    switch (modified->GetId()) {
    case DB_ID_PAPERSOURCE:
        // Away from the flatbed, the rear cameras become available again but aren't switched on.
        if (value != DB_ID_PAPERSOURCE_ENUM_PLATEN) {
            if (!front)
                SetAccess(DB_ACCESS_READWRITE);
        } else if (!front) {
            SetCurrentLong(kDbFalse);
            SetAccess(DB_ACCESS_DISABLED);
        } else if (!colorfront && !bitonalfront) {
            // A front without any image takes over the kinds that are on at the rear: the colour
            // rear alone brings on the colour front.
            if (colorrear)
                EnableCamera(0, DB_BIN_COLOR_FRONT, true);
            if (bitonalrear)
                EnableCamera(0, DB_BIN_BITONAL_FRONT, true);
        }
        break;
    case DB_ID_INPUTDOCUMENT:
        if (DbIsFromFlatbed())
            break;  // its cameras are those of the front, whatever a document in the feeder has
        if (value == DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED) {
            // Both front cameras act here, each for its own kind of image, so the test for the
            // first one isn't needed.
            if (front)
                KeepBothSides(bin);
        } else if (value == DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT || value == DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR) {
            // Just one camera acts, the first of the side that is kept, because ScanOneSide
            // handles both kinds.
            if (first && front == (value == DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT))
                ScanOneSide(front);
        } else {
            OsLogSerious("Unrecognized value...");
        }
        break;
    case DB_ID_SLEEVEDOCUMENT:
        if (DbIsFromFlatbed())
            break;
        switch (value) {
        case DB_ID_SLEEVEDOCUMENT_ENUM_NONE: break;
        case DB_ID_SLEEVEDOCUMENT_ENUM_FOLDED:
        case DB_ID_SLEEVEDOCUMENT_ENUM_TWOSIDED:
            if (front)
                KeepBothSides(bin);
            // Comes after both sides are on, and then narrows them to one kind.
            if (value == DB_ID_SLEEVEDOCUMENT_ENUM_FOLDED)
                FoldSleeve();
            break;
        case DB_ID_SLEEVEDOCUMENT_ENUM_ONESIDEDFRONT:
        case DB_ID_SLEEVEDOCUMENT_ENUM_ONESIDEDREAR:
            // A two-sided document keeps both its sides even if the sleeve is one-sided.
            if (first && front == (value == DB_ID_SLEEVEDOCUMENT_ENUM_ONESIDEDFRONT) &&
                DbValue(DB_ID_INPUTDOCUMENT) != DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED)
                ScanOneSide(front);
            break;
        default: OsLogSerious("Unrecognized value..."); break;
        }
        break;
    // Acts only where the side has both kinds on, so that the colour image remains when the
    // bitonal one goes off.
    case DB_ID_AUTOCOLORCONTENT:
        // The scanner chooses between the images: only the colour one is asked for.
        if (value != DB_ID_AUTOCOLORCONTENT_ENUM_NONE &&
            (modified->GetBin() == bin || modified->GetBin() == GetBinSameSide(bin)) &&
            (front ? bitonalfront && colorfront : bitonalrear && colorrear))
            for (int window = 0; window < DbItems()->GetWindowMax(); ++window)
                EnableCamera(window, front ? DB_BIN_BITONAL_FRONT : DB_BIN_BITONAL_REAR, false);
        break;
    default: break;
    }
    return DB_STS_SUCCESS;
}
