#define OS_UNIT "db_id_imagemerge"
// Both sides of a sheet in one image: whatever gives more than one image a side, or just one side, rules it out.

#include "db/items/db_rules.h"

namespace {

constexpr EDBBIN kCameraBins[] = {DB_BIN_BITONAL_FRONT, DB_BIN_BITONAL_REAR, DB_BIN_COLOR_FRONT, DB_BIN_COLOR_REAR};

bool IsOn(EDBID id)
{
    return DbMachineValue(id) == kDbTrue && DbIsReadWrite(id);
}

bool HasTwoSides()
{
    const int sleeve = DbMachineValue(DB_ID_SLEEVEDOCUMENT);
    const bool sleeveok = sleeve == DB_ID_SLEEVEDOCUMENT_ENUM_NONE || sleeve == DB_ID_SLEEVEDOCUMENT_ENUM_FOLDED ||
                          !DbIsReadWrite(DB_ID_SLEEVEDOCUMENT);
    return sleeveok && DbMachineValue(DB_ID_INPUTDOCUMENT) == DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED &&
           DbMachineValue(DB_ID_PAPERSOURCE) != DB_ID_PAPERSOURCE_ENUM_PLATEN;
}

bool HasOneDocument()
{
    return !IsOn(DB_ID_SLEEVEMULTIDOCLOCATE) && !IsOn(DB_ID_FLATBEDMULTIDOCLOCATE) &&
           (DbMachineValue(DB_ID_SPLITDOCUMENTCOUNT) == DB_ID_SPLITDOCUMENTCOUNT_ENUM_NONE ||
            !DbIsReadWrite(DB_ID_SPLITDOCUMENTCOUNT));
}

// One image of each side, both of the same kind, and nothing that chooses between images.
bool HasOneKindOfImage()
{
    const auto isgray = [](EDBBIN bin) { return DbValueInWindow0(DB_ID_IMAGEFORMAT, bin) == DB_ID_IMAGEFORMAT_ENUM_GRAY_8; };
    const bool color = DbIsCameraOn(0, DB_BIN_COLOR_FRONT);
    const bool bitonal = DbIsCameraOn(0, DB_BIN_BITONAL_FRONT);
    if (color == bitonal || color != DbIsCameraOn(0, DB_BIN_COLOR_REAR) || bitonal != DbIsCameraOn(0, DB_BIN_BITONAL_REAR) ||
        isgray(DB_BIN_COLOR_FRONT) != isgray(DB_BIN_COLOR_REAR))
        return false;
    for (const EDBBIN bin : kCameraBins) {
        if (DbValueInWindow0(DB_ID_AUTOCOLORCONTENT, bin, DB_ID_AUTOCOLORCONTENT_ENUM_NONE) !=
            DB_ID_AUTOCOLORCONTENT_ENUM_NONE)
            return false;
        for (int window = 1; window < DbItems()->GetWindowMax(); ++window)
            if (DbIsCameraOn(window, bin))
                return false;
    }
    return DbValueInWindow0(DB_ID_TOGGLEPATCH, DB_BIN_MACHINE, DB_ID_TOGGLEPATCH_ENUM_DISABLED) ==
           DB_ID_TOGGLEPATCH_ENUM_DISABLED;
}

// Runs a later item's rule before its turn in this pass.
void FollowNow(EDBID id)
{
    if (CDbDatum* const item = DbFindSupported(0, id, DB_BIN_MACHINE))
        static_cast<CDbEnum*>(item)->FixCurrent();
}

}  // namespace

EDBSTS CIMAGEMERGE::FixDefault()
{
    if (DbHasKey("duplex"))
        return DbOrderedList(this, "imagemerge", 1, 6);
    SetAccess(DB_ACCESS_UNDEFINED);
    return DB_STS_SUCCESS;
}

EDBSTS CIMAGEMERGE::FixCurrent()
{
    if (DbWasModified({DB_ID_SLEEVEDOCUMENT}))
        for (const EDBID id : {DB_ID_INPUTDOCUMENT, DB_ID_SLEEVEMULTIDOCLOCATE, DB_ID_SPLITDOCUMENTCOUNT})
            FollowNow(id);
    return DbRecheckAccess(this, {DB_ID_AUTOCOLORCONTENT, DB_ID_CAMERAENABLE, DB_ID_FLATBEDMULTIDOCLOCATE, DB_ID_IMAGEFORMAT,
                                  DB_ID_INPUTDOCUMENT, DB_ID_PAPERSOURCE, DB_ID_SIDESDIFFERENT, DB_ID_SLEEVEDOCUMENT,
                                  DB_ID_SLEEVEMULTIDOCLOCATE, DB_ID_SPLITDOCUMENTCOUNT, DB_ID_TOGGLEPATCH, DB_ID_WINDOWBIN});
}

EDBSTS CIMAGEMERGE::FixAccess()
{
    if (GetAccess() == DB_ACCESS_UNDEFINED)
        return DB_STS_SUCCESS;
    return DbAccessIf(
        this, HasTwoSides() && DbMachineValue(DB_ID_SIDESDIFFERENT) != kDbTrue && HasOneDocument() && HasOneKindOfImage(),
        DB_ACCESS_READWRITE, DB_ACCESS_DISABLEDRW);
}

void CIMAGEMERGE::MakeXml(long value, EDBDEVICEDATA mask)
{
    constexpr long kNone = DB_ID_IMAGEMERGE_ENUM_NONE;
    CDbEnum::MakeXml(GetAccess() == DB_ACCESS_READWRITE ? DbPreviewValue(value, kNone) : kNone, mask);
}
