#define OS_UNIT "db_id_autocolorcontent"
// Whether the scanner chooses between a side's images by its colours. It can't while another rule asks for both or neither.

#include "db/items/db_rules.h"
#include "os/core/os_habits.h"

namespace {

// Both kinds of image are wanted of the sides that a document has (EDBID_INPUTDOCUMENT), the bin's among them.
bool AreBothWanted(EDBBIN bin, int sides)
{
    // A profile may want both kinds of one side and leave the choice on the other: each camera's change looks at its own.
    if (DbIsProfileApplied())
        return false;
    if (sides != DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED && DbIsFrontBin(bin) != (sides == DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT))
        return false;
    return (DbIsCameraOn(DB_BIN_COLOR_FRONT) || DbIsCameraOn(DB_BIN_COLOR_REAR)) &&
           (DbIsCameraOn(DB_BIN_BITONAL_FRONT) || DbIsCameraOn(DB_BIN_BITONAL_REAR));
}

bool IsRuledOut(CDbDatum* item)
{
    CDbDatum* const modified = CDbDatum::GetModified();
    const EDBBIN bin = item->GetBin();
    const int value = modified->GetCurrentLong();
    const auto unexpected = [&] {
        OsLogError("Unexpected %s: %d", DbItems()->GetName(modified), value);
        return false;
    };
    switch (modified->GetId()) {
    case DB_ID_CAMERAENABLE:
        return value == kDbTrue && (modified->GetBin() == bin || modified->GetBin() == CDbDatum::GetBinSameSide(bin)) &&
               DbIsCameraOn(CDbDatum::GetBinSameSide(modified->GetBin()));
    case DB_ID_INPUTDOCUMENT:
        return value >= DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED && value <= DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR
                   ? AreBothWanted(bin, value)
                   : unexpected();
    case DB_ID_SLEEVEDOCUMENT:
        switch (value) {
        case DB_ID_SLEEVEDOCUMENT_ENUM_NONE: return false;
        case DB_ID_SLEEVEDOCUMENT_ENUM_FOLDED: return true;
        case DB_ID_SLEEVEDOCUMENT_ENUM_TWOSIDED: return AreBothWanted(bin, DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED);
        case DB_ID_SLEEVEDOCUMENT_ENUM_ONESIDEDFRONT: return AreBothWanted(bin, DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT);
        case DB_ID_SLEEVEDOCUMENT_ENUM_ONESIDEDREAR: return AreBothWanted(bin, DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR);
        default: return unexpected();
        }
    case DB_ID_PAPERSOURCE:
        return value == DB_ID_PAPERSOURCE_ENUM_PLATEN && DbIsFrontBin(bin) && !DbIsCameraOn(DB_BIN_COLOR_FRONT) &&
               !DbIsCameraOn(DB_BIN_BITONAL_FRONT);
    case DB_ID_TOGGLEPATCH: return value != DB_ID_TOGGLEPATCH_ENUM_DISABLED;
    default: return false;
    }
}

}  // namespace

EDBSTS CAUTOCOLORCONTENT::FixCurrent()
{
    if (DbWasModified({DB_ID_AUTOCOLORCONTENT}))
        DbFollowSameSide(this);
    else if (DbWasModified(
                 {DB_ID_CAMERAENABLE, DB_ID_INPUTDOCUMENT, DB_ID_SLEEVEDOCUMENT, DB_ID_PAPERSOURCE, DB_ID_TOGGLEPATCH}) &&
             IsRuledOut(this))
        SetCurrentLong(DB_ID_AUTOCOLORCONTENT_ENUM_NONE);
    return DB_STS_SUCCESS;
}

void CAUTOCOLORCONTENT::MakeXml(long value, EDBDEVICEDATA mask)
{
    const char* detect = "on";
    if (value == DB_ID_AUTOCOLORCONTENT_ENUM_NONE || DbValue(DB_ID_PREVIEWMODE) == kDbTrue)
        detect = "off";
    else if (DbValueInWindow0(DB_ID_ACDLEARNMODE, DB_BIN_MACHINE) == kDbTrue)
        detect = "learn";
    else if (DbIsCameraOn(0, GetBin()) && DbIsCameraOn(0, GetBinSameSide(GetBin())))
        detect = "detectonly";
    CDbDatum::MakeXml(reinterpret_cast<long>(detect), mask, "autocolordetect");
}
