// Works out how frames, offsets and paper sizes fit the sheet, whose height can come from
// DB_ID_PHYSICALHEIGHTADJUST or from the model's configuration. Some functions rewrite a setting's
// range or list when that height changes, others only answer what a frame amounts to on the feeder
// or the flatbed. NeedScanFromFlatbed makes that choice, and IsDefinedCropbox decides which images
// have a box that counts. The setters for the frame and the barcode region write their values
// first and leave it to FixCurrentAll to bring the other settings into line.
#define OS_UNIT "db_cdatabase"
// What the frames of all windows and the sheet's size allow each other.

#include <algorithm>

#include "db/core/database/db_cdatabase_state.h"
#include "db/core/db_flatbed.h"
#include "db/core/settings/db_cdbenum.h"
#include "db/core/settings/db_cdbframe.h"
#include "db/core/settings/db_cdbrange.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_coslocale.h"

namespace {

constexpr int kMetric = 1;  // COsLocale::GetMeasurement

// The height the user has adjusted, or the model's largest where that setting doesn't exist.
int SheetHeight(CDatabase* database)
{
    CDbDatum* const height = database->Find(DB_ID_PHYSICALHEIGHTADJUST);
    return height ? height->GetCurrentLong() : database->ConfigRangeGetMax("sheetheight", DB_CONFIGTARGET_MODEL);
}

// Calls visit(window, bin) for every image of every window in use whose camera scans a defined cropping box.
template <class Visit>
void ForCropboxes(CDatabase* database, Visit visit)
{
    // The box is asked for once per bin and not per window, so either all windows of a bin are
    // visited or none. The loop relies on the image bins lying in one run from bitonal front to
    // colour rear.
    for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin)
        if (database->IsDefinedCropbox(static_cast<EDBBIN>(bin)))
            for (int window = 0; window < database->GetWindowMax(); ++window)
                visit(window, bin);
}

}  // namespace

EDBID_SUPPORTEDSIZES CDatabase::GetDefaultSupportedSizes()
{
    // Without a locale object the answer is US letter.
    const bool metric = g_poslocale && g_poslocale->GetMeasurement() == kMetric;
    return metric ? DB_ID_SUPPORTEDSIZES_ENUM_A4 : DB_ID_SUPPORTEDSIZES_ENUM_USLETTER;
}

EDBSTS CDatabase::EnumSizeConstrainDefaultList(CDbDatum* datum)
{
    CDbEnum* const list = static_cast<CDbEnum*>(datum->Base());
    const int maxwidth = ConfigRangeGetMax("sheetwidth", DB_CONFIGTARGET_MODEL);
    const int maxheight = ConfigRangeGetMax("sheetheight", DB_CONFIGTARGET_MODEL);
    // Goes backwards because deleting an item moves the later ones down: after item 3 is deleted,
    // the former item 4 stands at 3, and it has been looked at already.
    for (int i = list->GetDefaultItemCount() - 1; i >= 0; --i) {
        const int size = list->GetDefaultItem(i);
        const DbSupportedSize& one = CDbFrame::GetSupportedSize(size);
        // None is kept whatever dimensions the table gives it. Width and height are compared as
        // they stand, so a size that would fit only when turned is dropped.
        if (size != DB_ID_SUPPORTEDSIZES_ENUM_NONE &&
            (one.width <= 0 || one.height <= 0 || one.width > maxwidth || one.height > maxheight))
            list->DeleteDefaultItem(size);
    }
    return DB_STS_SUCCESS;
}

EDBID_SUPPORTEDSIZES CDatabase::ConvertSupportedSizesFromCurrentFrame()
{
    // Zero means that no length has been seen yet. The first one found becomes the measure for all
    // later bins and windows, and a single one that differs makes the answer none: widths of 10200
    // and 10200 go on, 10200 and 9900 end the search.
    int width = 0;
    int height = 0;
    for (int window = 0; window < GetWindowMax(); ++window) {
        for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin) {
            // The lookup is used without a test, so the skew, offset and frame settings must exist
            // for each window and image bin. The horizontal offset isn't looked at: a frame that
            // is only shifted sideways can still match a size.
            const auto value = [&](EDBID id) {
                return CDbDatum::DbDatumFindQuick(window, id, bin)->GetCurrentLongNoCallback();
            };
            if (value(DB_ID_IMAGESKEWANGLE) != 0 || value(DB_ID_FRAMEYOFFSET) != 0)
                return DB_ID_SUPPORTEDSIZES_ENUM_NONE;
            const int w = value(DB_ID_FRAMEWIDTH);
            const int h = value(DB_ID_FRAMEHEIGHT);
            if ((width != 0 && w != width) || (height != 0 && h != height))
                return DB_ID_SUPPORTEDSIZES_ENUM_NONE;
            width = w;
            height = h;
        }
    }
    return m_state->frame->SupportedSizesFromCurrentFrame(0, 0, width, height);
}

// Gives the setting a new maximum that follows the sheet's height, and moves its current value
// inside it. With onlyshrink a limit above the present maximum changes nothing; otherwise the
// range may grow again, up to its default maximum. With honourmaximum a sheet height maximum in
// the configuration wins over the adjusted height.
EDBSTS CDatabase::FixRangeFromPhysicalHeightAdjust(CDbDatum* datum, bool onlyshrink, bool honourmaximum)
{
    if (!datum) {
        OsLogError("a_hdbdatum is NULL");
        return DB_STS_FAIL;
    }
    CDbRange* const range = static_cast<CDbRange*>(datum->Base());
    CDbDatum* const adjust = Find(DB_ID_PHYSICALHEIGHTADJUST);
    // The adjusted height is left out while a profile is applied; the model's largest height is
    // the limit then.
    const bool configured = !adjust || TestDbState(DB_STATE_PROFILE) ||
                            (honourmaximum && ConfigExists("sheetheight_rangemax", DB_CONFIGTARGET_MODEL));
    int limit = configured ? ConfigRangeGetMax("sheetheight", DB_CONFIGTARGET_MODEL) : adjust->GetCurrentLong();
    if (onlyshrink && limit > range->GetMax())
        return DB_STS_SUCCESS;
    limit = std::min(limit, range->GetDefaultMax());

    int value = datum->GetCurrentLong();
    if (datum->GetId() == DB_ID_FRAMEYOFFSET || datum->GetId() == DB_ID_FRAMEHEIGHT) {
        // Reads the other frame values from the window and bin of this very setting, so that the
        // values of one frame are measured together.
        const auto frame = [&](EDBID id) { return DbSupportedValue(datum->GetWindow(), id, datum->GetBin()); };
        const int y = frame(DB_ID_FRAMEYOFFSET);
        const auto extent = [&](int height) {
            return m_state->frame->GetMaxHeight(frame(DB_ID_FRAMEXOFFSET), y, frame(DB_ID_FRAMEWIDTH), height,
                                                frame(DB_ID_IMAGESKEWANGLE));
        };
        value = frame(datum->GetId());
        // Moves the frame up until its end meets the limit. With a limit of 13200, a height of
        // 5000 and an offset of 9000, the end at 14000 is too far and the offset becomes 8200. A
        // frame longer than the limit begins at 0.
        if (datum->GetId() == DB_ID_FRAMEYOFFSET) {
            // Uses the height that the frame covers once it is turned, not the value of the height
            // setting itself.
            if (const int height = extent(frame(DB_ID_FRAMEHEIGHT)); y + height > limit)
                value = std::max(limit - height, 0);
        } else if (extent(range->GetMin()) > limit) {
            value = std::min(value, limit);  // it's the width of a turned frame that is too long
        } else {
            // What a turned frame loses in height shortens it only in part.
            for (int over; value > range->GetMin() && (over = extent(value) - limit) > 0;)
                value = std::max(value - over, range->GetMin());
        }
    } else {
        value = std::min(value, limit);
    }
    return range->SetCurrent(value, range->GetMin(), limit, range->GetStep());
}

// Rebuilds the current list from the default one on each call, so sizes that were dropped for a
// short sheet come back when the sheet gets longer. Only the height decides here, not the width.
EDBSTS CDatabase::FixImagePresetFromPhysicalHeightAdjust(CDbDatum* datum)
{
    if (!datum) {
        OsLogError("a_hdbdatum is NULL");
        return DB_STS_FAIL;
    }
    CDbEnum* const list = static_cast<CDbEnum*>(datum->Base());
    const int limit = SheetHeight(this);
    // Read before the list is emptied, as the value is needed afterwards to see whether it is
    // still on offer. If it isn't, the first remaining size takes its place.
    const int current = datum->GetCurrentLong();
    list->DeleteAllCurrentItems();
    for (int i = 0; i < list->GetDefaultItemCount(); ++i) {
        const int size = list->GetDefaultItem(i);
        if (Convert1200FromSupportedSizes(static_cast<EDBID_SUPPORTEDSIZES>(size), false, 0, 0, DB_ID_FRAMEHEIGHT) <= limit)
            list->AddCurrentItem(size);
    }
    if (!list->HasCurrentItem(current))
        datum->SetCurrentLong(list->GetCurrentItem(0));
    return DB_STS_SUCCESS;
}

// Continuous mode centres the page on either source, transport mode only in the feeder.
static bool IsPageCentred(EDBID_CROPPINGMODE mode, bool flatbed)
{
    return mode == DB_ID_CROPPINGMODE_ENUM_CONTINUOUS || (mode == DB_ID_CROPPINGMODE_ENUM_TRANSPORT && !flatbed);
}

// Tells where a page of the chosen size begins across the sheet. There is no answer when no size
// is chosen, or when the frame's width isn't that of the size: for a size 10200 wide and a frame
// of 9900, the frame didn't come from the size. A mode that doesn't centre still gets an answer,
// worked out without centring.
std::optional<int> CDatabase::GetPageOffset(EDBID_WINDOW window, EDBBIN bin, bool flatbed)
{
    // The window's own size goes before the one for the whole machine, which is asked only when
    // the window has none.
    int size = DbSupportedValue(window, DB_ID_WINDOWSIZE, bin, DB_ID_WINDOWSIZE_ENUM_NONE);
    if (size == DB_ID_WINDOWSIZE_ENUM_NONE)
        size = DbSupportedValue(0, DB_ID_SUPPORTEDSIZES, DB_BIN_MACHINE, DB_ID_SUPPORTEDSIZES_ENUM_NONE);
    const auto mode = static_cast<EDBID_CROPPINGMODE>(DbSupportedValue(window, DB_ID_CROPPINGMODE, bin));
    const auto length = [&](EDBID id) {
        return Convert1200FromSupportedSizes(static_cast<EDBID_SUPPORTEDSIZES>(size), IsPageCentred(mode, flatbed),
                                             GetCurrentLongFromId(DB_ID_PHYSICALWIDTH),
                                             GetCurrentLongFromId(DB_ID_PHYSICALHEIGHTADJUST), id);
    };
    // While a profile is applied, its frame comes before the size that it makes.
    if (size == DB_ID_SUPPORTEDSIZES_ENUM_NONE ||
        length(DB_ID_FRAMEWIDTH) != DbSupportedValue(window, DB_ID_FRAMEWIDTH, bin))
        return std::nullopt;
    return length(DB_ID_FRAMEXOFFSET);
}

// One value of the current frame as it fits the sheet.
int CDatabase::GetAdjustedFrame(CDbDatum* datum)
{
    // Reads all four frame settings whichever one is asked for, because a length depends on its
    // offset. If one of them is missing, the setting's own value goes back unfitted.
    const EDBBIN bin = datum->GetBin();
    CDbDatum* const width = FindInBin(bin, DB_ID_FRAMEWIDTH);
    CDbDatum* const height = FindInBin(bin, DB_ID_FRAMEHEIGHT);
    CDbDatum* const xoffset = FindInBin(bin, DB_ID_FRAMEXOFFSET);
    CDbDatum* const yoffset = FindInBin(bin, DB_ID_FRAMEYOFFSET);
    if (!width || !height || !xoffset || !yoffset) {
        OsLogError("Couldn't find all the frame in bin %d", bin);
        return datum->GetCurrentLong();
    }
    const bool flatbed = NeedScanFromFlatbed(false);
    // The sheet's limits are those of the source that will scan, even though the frame itself is
    // set for the feeder.
    const EDBCONFIGTARGET target = flatbed ? DB_CONFIGTARGET_FLATBED : DB_CONFIGTARGET_ADF;
    const int sheetwidth = ConfigRangeGetMax("sheetwidth", target);
    const int sheetheight = ConfigRangeGetMax("sheetheight", target);

    // The frame is the feeder's, where the page may be centred.
    const std::optional<int> centred = GetPageOffset(GetWindow(), bin, /*flatbed=*/false);
    // True when the horizontal offset should be dropped: the page isn't taken from the feeder, the
    // user hasn't asked for the platen, and the offset is merely the one that centring gave. If no
    // centred offset is known, the flatbed object tells whether the frame was placed.
    const bool inplace = GetCurrentLongFromId(DB_ID_PAPERSOURCE) != DB_ID_PAPERSOURCE_ENUM_PLATEN &&
                         (flatbed || m_state->feederempty) &&
                         (centred ? xoffset->GetCurrentLong() == *centred : !m_state->flatbed->IsPlaced(xoffset));
    // A frame that is centred on a narrow sheet can begin left of it.
    const int x = inplace ? 0 : std::max(std::min(xoffset->GetCurrentLong(), sheetwidth), 0);
    // Limited only towards the sheet's end; an offset below zero stays as it is, unlike the
    // horizontal one.
    const int y = std::min(yoffset->GetCurrentLong(), sheetheight);
    // Cuts a length at the sheet's edge. On a sheet of 10200, an offset of 9000 and a length of
    // 2000 leave 1200. If the least length is 1500, the feeder gets 1500 and the flatbed 1200. A
    // length that wasn't cut is raised to the minimum on both.
    const auto fit = [&](CDbDatum* length, int offset, int sheet) {
        const int min = RangeGetCurrentMin(length);
        int fitted = length->GetCurrentLong();
        const bool cut = offset + fitted > sheet;
        if (cut)
            fitted = sheet - offset;
        // The feeder needs its least length even behind the sheet's edge, the flatbed has nothing there.
        return cut && flatbed ? fitted : std::max(fitted, min);
    };
    // The lengths are fitted against the offsets as corrected above, so separate calls for the
    // four settings describe one and the same frame.
    switch (datum->GetId()) {
    case DB_ID_FRAMEHEIGHT: return fit(height, y, sheetheight);
    case DB_ID_FRAMEWIDTH: return fit(width, x, sheetwidth);
    case DB_ID_FRAMEXOFFSET: return x;
    case DB_ID_FRAMEYOFFSET: return y;
    default: OsLogError("Unrecognized edbid %d ", datum->GetId()); return datum->GetCurrentLong();
    }
}

// Tells how far down the sheet the given setting makes the boxes reach. The answer is 0 when no
// image has a box that counts, and also for a setting that has no bearing on the height.
int CDatabase::GetHeightMax(CDbDatum* datum)
{
    const int sheetheight = GetCurrentLongFromId(DB_ID_PHYSICALHEIGHTADJUST);
    const int sheetwidth = GetCurrentLongFromId(DB_ID_PHYSICALWIDTH);
    const auto sizeheight = [&](int size) {
        return Convert1200FromSupportedSizes(static_cast<EDBID_SUPPORTEDSIZES>(size), true, sheetwidth, sheetheight,
                                             DB_ID_FRAMEHEIGHT);
    };
    int max = 0;
    switch (datum->GetId()) {
    case DB_ID_AUTOCOLORCONTENT:
    case DB_ID_CAMERAENABLE:
    case DB_ID_CROPPINGMODE:
    case DB_ID_FRAMEHEIGHT:
    case DB_ID_FRAMEYOFFSET:
    case DB_ID_INPUTDOCUMENT:
    case DB_ID_PAGESIZELIMIT:
    case DB_ID_TOGGLEPATCH:
        // The lowest edge counts, not the tallest frame: an offset of 3000 with a height of 9000
        // reaches 12000 and beats a frame of 11000 that starts at 0.
        ForCropboxes(this, [&](int window, int bin) {
            max = std::max(
                max, DbSupportedValue(window, DB_ID_FRAMEYOFFSET, bin) + DbSupportedValue(window, DB_ID_FRAMEHEIGHT, bin));
        });
        return max;
    // One size holds for the whole machine, so each visit stores the same number. The walk only
    // serves to leave 0 when there is no box.
    case DB_ID_SUPPORTEDSIZES: ForCropboxes(this, [&](int, int) { max = sizeheight(datum->GetCurrentLong()); }); return max;
    case DB_ID_WINDOWSIZE:
        ForCropboxes(this, [&](int window, int bin) {
            // A window whose size is 0 adds nothing.
            if (const int size = DbSupportedValue(window, DB_ID_WINDOWSIZE, bin))
                max = std::max(max, sizeheight(size));
        });
        return max;
    default: return 0;
    }
}

// Tells whether the image has a box of its own that the scan will use. Modes that find the page's
// edges themselves have none. Otherwise the box counts when its camera is on, but also when it is
// off and the image may still be chosen during the scan.
bool CDatabase::IsDefinedCropbox(EDBBIN bin)
{
    CDbDatum* const mode = FindInBin(bin, DB_ID_CROPPINGMODE);
    if (!mode)
        return false;
    if (!DbIsImageBin(bin)) {
        OsLogSerious("Unrecognized value...");
        return false;
    }
    switch (mode->GetCurrentLong()) {
    case DB_ID_CROPPINGMODE_ENUM_AUTOMATICBORDERDETECTION:
    case DB_ID_CROPPINGMODE_ENUM_AGGRESSIVEAUTOCROP:
    case DB_ID_CROPPINGMODE_ENUM_PHOTO: return false;
    default: break;
    }
    if (GetCameraEnable(bin))
        return true;
    constexpr int kNoPatch = DB_ID_TOGGLEPATCH_ENUM_DISABLED;
    // Toggle patch makes the box count for an image whose camera is off.
    if (DbSupportedValue(0, DB_ID_TOGGLEPATCH, DB_BIN_MACHINE, kNoPatch) != kNoPatch)
        return true;
    // The scanner may choose this image by the sheet's colour.
    const EDBBIN twin = CDbDatum::GetBinSameSide(bin);
    const auto choosescolor = [&](EDBBIN one) {
        CDbDatum* const content = FindInBin(one, DB_ID_AUTOCOLORCONTENT);
        return content && content->GetCurrentLong() != DB_ID_AUTOCOLORCONTENT_ENUM_NONE;
    };
    // With bitonal front off and colour front on, the bitonal box counts as soon as either of the
    // two has automatic colour content. If both are off, it doesn't.
    return GetCameraEnable(twin) && (choosescolor(bin) || choosescolor(twin));
}

bool CDatabase::IsCroppingBoxAllow(EDBID_CROPPINGMODE mode)
{
    // Judges the mode alone, without cameras. A mode not listed here is logged and refused,
    // whereas IsDefinedCropbox lets such a mode pass.
    switch (mode) {
    case DB_ID_CROPPINGMODE_ENUM_TRANSPORT:
    case DB_ID_CROPPINGMODE_ENUM_DOCUMENT:
    case DB_ID_CROPPINGMODE_ENUM_CONTINUOUS:
    case DB_ID_CROPPINGMODE_ENUM_PHOTOINROI: return true;
    case DB_ID_CROPPINGMODE_ENUM_AUTOMATICBORDERDETECTION:
    case DB_ID_CROPPINGMODE_ENUM_AGGRESSIVEAUTOCROP:
    case DB_ID_CROPPINGMODE_ENUM_PHOTO: return false;
    default: OsLogError("Unrecognized cropping mode...%d", mode); return false;
    }
}

bool CDatabase::IsCroppingBoxAlignmentCenter(EDBID_CROPPINGMODE mode)
{
    // Goes by the paper source the user has chosen and not by NeedScanFromFlatbed, so any source
    // other than the platen is treated as the feeder.
    return IsPageCentred(mode, GetCurrentLongFromId(DB_ID_PAPERSOURCE) == DB_ID_PAPERSOURCE_ENUM_PLATEN);
}

EDBID_CROPPINGMODE CDatabase::GetCroppingForPreview(EDBID_CROPPINGMODE mode)
{
    // Outside preview the result is a plain zero value, which callers can't take for a converted
    // mode.
    if (GetCurrentLongFromId(DB_ID_PREVIEWMODE) != kDbTrue) {
        OsLogSerious("GetCroppingForPreview must only be called in preview state");
        return EDBID_CROPPINGMODE{};
    }
    // Without a frame, which the user is yet to draw.
    switch (mode) {
    case DB_ID_CROPPINGMODE_ENUM_AUTOMATICBORDERDETECTION:
    case DB_ID_CROPPINGMODE_ENUM_DOCUMENT:
    case DB_ID_CROPPINGMODE_ENUM_PHOTOINROI: return DB_ID_CROPPINGMODE_ENUM_AUTOMATICBORDERDETECTION;
    case DB_ID_CROPPINGMODE_ENUM_TRANSPORT:
    case DB_ID_CROPPINGMODE_ENUM_CONTINUOUS:
    case DB_ID_CROPPINGMODE_ENUM_NONE: return DB_ID_CROPPINGMODE_ENUM_TRANSPORT;
    // These need no frame and so pass unchanged.
    case DB_ID_CROPPINGMODE_ENUM_AGGRESSIVEAUTOCROP:
    case DB_ID_CROPPINGMODE_ENUM_PHOTO: return mode;
    default: OsLogError("Unexpected DB_ID_CROPPINGMODE...%d", mode); return mode;
    }
}

// A folded sleeve gives one image of both halves: nothing may ask for more, or choose between images.
void CDatabase::ValidateSleeveDocument()
{
    // Falls back only after all conflicts have been looked at, so the log names more than one
    // cause where there are several.
    constexpr int kNone = DB_ID_SLEEVEDOCUMENT_ENUM_NONE;
    CDbDatum* const sleeve = Find(DB_ID_SLEEVEDOCUMENT);
    if (!sleeve || sleeve->GetCurrentLong() != DB_ID_SLEEVEDOCUMENT_ENUM_FOLDED)
        return;
    OsLogDebug("Validating SleeveDocument 'Folded' State...");

    bool conflict = false;
    CDbDatum* const patch = Find(DB_ID_TOGGLEPATCH);
    if (patch && patch->GetCurrentLong() != DB_ID_TOGGLEPATCH_ENUM_DISABLED) {
        conflict = true;
        OsLogDebug("Sleeve cannot be 'FOLDED' when Toggle Patch is on");
    }
    CDbDatum* const content = Find(DB_ID_AUTOCOLORCONTENT);
    if (content && content->GetCurrentLong() != DB_ID_AUTOCOLORCONTENT_ENUM_NONE) {
        conflict = true;
        OsLogDebug("Sleeve cannot be 'FOLDED' when Auto Color Content is on");
    }
    const bool front = GetCameraEnable(DB_BIN_BITONAL_FRONT) && GetCameraEnable(DB_BIN_COLOR_FRONT);
    // The rear images matter only for two-sided input; for any other input the front pair alone
    // decides.
    if (GetCurrentLongFromId(DB_ID_INPUTDOCUMENT) != DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED) {
        conflict = conflict || front;
    } else if (front || (GetCameraEnable(DB_BIN_BITONAL_REAR) && GetCameraEnable(DB_BIN_COLOR_REAR))) {
        conflict = true;
        OsLogDebug("Sleeve cannot be 'FOLDED' when there are multiple images per side");
    }
    // None is taken if the list offers it at present, otherwise the setting's default.
    if (conflict)
        SetCurrentLong(sleeve, EnumHasCurrentItem(sleeve, kNone) ? kNone : GetDefaultLong(sleeve), false);
}

// Goes from the strongest reason to the weakest, and the first that applies decides: firmware that
// exists for one source only, then learning, a model without flatbed, the preview, rear-only
// input, and last the paper source. Moving a test changes the answer where two apply. Passing
// hasflatbed as true spares the look into the configuration.
bool CDatabase::NeedScanFromFlatbed(bool hasflatbed)
{
    if (m_state->firmware == DB_ID_FIRMWARE_ENUM_FLATBED || m_state->firmware == DB_ID_FIRMWARE_ENUM_ADF)
        return m_state->firmware == DB_ID_FIRMWARE_ENUM_FLATBED;
    if (TestDbState(DB_STATE_SCANLEARN))
        return false;
    if (!hasflatbed && !ConfigExists("modeldirectoryflatbed", DB_CONFIGTARGET_MODEL))
        return false;
    // While previewing without acquiring an image, or when scanning the preview again, the source
    // noted earlier is used. A rear window in between answers false, so it can't reach the preview
    // rule further down.
    if (GetCurrentLongFromId(DB_ID_PREVIEWMODE) == kDbTrue) {
        if (GetCurrentLongFromId(DB_ID_PREVIEWIMAGEACQUIRE) == kDbFalse)
            return m_state->scansource == DB_SCANSOURCE_FLATBED;
        if (DbIsRearBin(GetBinFromWindowBin(GetWindowBin())))
            return false;
        if (TestDbState(DB_STATE_PREVIEWRESCAN))
            return m_state->scansource == DB_SCANSOURCE_FLATBED;
    }
    if (IsIdSupported(DB_ID_INPUTDOCUMENT) &&
        GetCurrentLongFromId(DB_ID_INPUTDOCUMENT) == DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR)
        return false;
    // In this state the flatbed is used even if the paper source isn't the platen.
    if (TestDbState(DB_STATE_PREVIEW))
        return true;
    // Only an explicit choice of the platen counts; any other source gives false.
    return IsIdSupported(DB_ID_PAPERSOURCE) && GetCurrentLongFromId(DB_ID_PAPERSOURCE) == DB_ID_PAPERSOURCE_ENUM_PLATEN;
}

EDBSTS CDatabase::SetBarcodeSearchRegion(EDBID_WINDOW window, EDBBIN bin, int x, int y, int w, int h)
{
    const struct {
        EDBID id;
        int value;
    } values[] = {{DB_ID_BARCODESEARCHREGIONOFFSETX, x},
                  {DB_ID_BARCODESEARCHREGIONOFFSETY, y},
                  {DB_ID_BARCODESEARCHREGIONWIDTH, w},
                  {DB_ID_BARCODESEARCHREGIONHEIGHT, h}};
    EDBSTS status = DB_STS_SUCCESS;
    // Runs a full cycle after each value, so the rules have already answered the offsets when the
    // width and height are set. A part the window doesn't have is passed over.
    for (const auto& [id, value] : values) {
        CDbDatum* const datum = FindInWindowBin(window, bin, id);
        status = DB_STS_SUCCESS;
        if (!datum)
            continue;
        datum->SetCurrentLong(value);
        status = FixCurrentAll(datum);
    }
    return status;
}

EDBSTS CDatabase::SetFrameAngle(EDBID_WINDOW window, EDBBIN bin, int x, int y, int w, int h, int angle)
{
    const struct {
        EDBID id;
        int value;
    } values[] = {{DB_ID_FRAMEXOFFSET, x},
                  {DB_ID_FRAMEYOFFSET, y},
                  {DB_ID_FRAMEWIDTH, w},
                  {DB_ID_FRAMEHEIGHT, h},
                  {DB_ID_IMAGESKEWANGLE, angle}};
    CDbDatum* datum = nullptr;
    // Sets the whole frame before the one cycle that follows, so no rule sees half of it. Going
    // from offset 0 and width 10200 to offset 5000 and width 2000, a cycle after the first step
    // would meet a frame ending at 15200.
    for (const auto& [id, value] : values) {
        datum = FindInWindowBin(window, bin, id);
        if (datum)
            datum->SetCurrentLong(value);
    }
    return FixCurrentAll(datum);
}
