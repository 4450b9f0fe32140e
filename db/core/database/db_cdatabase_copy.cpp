// Copies settings between the images of a sheet and answers which of them are linked, which differ
// and what a scan will give. CopyImageToImage and CopySideToSide handle one pair of datums and
// first check that the two are twins; CopyFromSrcBinToDstBin walks the ids of a whole bin into
// another. CopyImagesDifferent and CopySidesDifferent choose the direction of that walk and then
// reset the notifications. FixImagesDifferent raises m_state->copyimages and an unforced
// CopyImagesDifferent uses it up, so the fix has to come first. The bulk copies work on slot[0] of
// the static ms_pdatumcommon, which is not held by a single database.
#define OS_UNIT "db_cdatabase"
// A sheet can give four images: bitonal and colour of each side. Unless the user wants them different, they share their
// settings: these operations copy them and answer what belongs together.

#include <cstring>

#include "db/core/database/db_cdatabase_state.h"
#include "db/core/db_papersource.h"
#include "db/core/settings/db_cdbenum.h"
#include "db/core/settings/db_cdbnotify.h"
#include "db/core/settings/db_cdbrange.h"
#include "db/core/settings/db_cdbstring.h"
#include "os/core/os_costime.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"

namespace {

// One bit for each access value, so that testing a set is a single shift. Values 1 and 3 would
// give binary 1010, that is 10. The values have to stay below 32, the width of the mask.
constexpr uint32_t Accesses(std::initializer_list<EDBACCESS> list)
{
    uint32_t mask = 0;
    for (const EDBACCESS access : list)
        mask |= 1u << access;
    return mask;
}
// What the source's access must be before its value goes to the other image of the same side.
constexpr uint32_t kImageSource =
    Accesses({DB_ACCESS_READWRITE, DB_ACCESS_DISABLEDRW, DB_ACCESS_HIDDENRW, DB_ACCESS_ENABLED});
// Between the sides, disabled settings and hidden read-only ones are passed on too. The bulk copy
// uses this mask for another question: whether the destination takes over the source's access.
constexpr uint32_t kSideSource = kImageSource | Accesses({DB_ACCESS_DISABLED, DB_ACCESS_HIDDENRO});

bool HasAccess(const CDbDatum* datum, uint32_t mask)
{
    // The shift binds tighter than the &, so this takes the bit that belongs to the access.
    return (mask >> datum->GetAccess() & 1) != 0;
}

bool IsDropout(EDBID id)
{
    return id == DB_ID_ECDO || id == DB_ID_ECDOCUSTOM;
}

// 0 when the source is the destination's twin, or there is nothing to copy (copy is false then).
EDBSTS CheckTwin(CDbDatum* destination, CDbDatum* source, EDBBIN (*twin)(EDBBIN), EOSLOGFLAG level, bool& copy)
{
    // Cleared first, so that every early return leaves the caller with nothing to copy. Success
    // alone doesn't mean that there is work: callers have to look at copy.
    copy = false;
    if (destination->GetId() != source->GetId()) {
        OsLogAt(level, "DB_ID's don't match...%d %d", destination->GetId(), source->GetId());
        return DB_STS_BADARG;
    }
    const EDBBIN bin = destination->GetBin();
    // A machine setting has no twin image; that is no error.
    if (bin == DB_BIN_MACHINE)
        return DB_STS_SUCCESS;
    // Comes before the twin is looked up, because the twin's bin also serves as an index into
    // kDbBinNames below.
    if (!DbIsImageBin(bin)) {
        OsLogAt(level, "Unrecognized edbbin...");
        return DB_STS_BADARG;
    }
    // The caller's function decides which twin is meant. With GetBinOtherSide, a destination in
    // the bitonal rear bin accepts a source from the bitonal front bin and nothing else.
    if (source->GetBin() != twin(bin)) {
        OsLogAt(level, "a_hdbdatumSrc isn't %s...", kDbBinNames[twin(bin)]);
        return DB_STS_BADARG;
    }
    copy = true;
    return DB_STS_SUCCESS;
}

EDBSTS CopyFailed(CDbDatum* destination, CDbDatum* source, EDBSTS status)
{
    // The status is handed through unchanged, so a setter call can be wrapped in this function.
    // The logged value is the source's, which can differ from the one that was tried, as after a
    // change to Group 4 or JPEG.
    if (status != DB_STS_SUCCESS)
        OsLogError("Failed to copy %s value %d from bin %d to bin %d ...", source->GetName(), source->GetCurrentLong(),
                   source->GetBin(), destination->GetBin());
    return status;
}

// A dropout of several colours that the other image doesn't know becomes none.
EDBSTS CopyDropout(CDatabase* database, CDbDatum* destination, CDbDatum* source)
{
    int value = source->GetCurrentLong();
    if (value == destination->GetCurrentLong())
        return DB_STS_SUCCESS;
    // A multicolour value that the destination does have in its current list is copied as it is,
    // and so is a value that isn't multicolour, without a look at the list.
    if (database->IsEcdoMultipleColor(static_cast<EDBID_ECDO>(value)) && !database->EnumHasCurrentItem(destination, value))
        value = DB_ID_ECDO_ENUM_NONE;
    // The status is kept before the fix below, which runs even when setting the value failed.
    const EDBSTS status = CopyFailed(destination, source, destination->SetCurrentLong(value));
    database->FixCurrentAll(destination);
    return status;
}

EDBSTS CopyText(CDatabase* database, CDbDatum* destination, CDbDatum* source)
{
    const char* const text = source->GetCurrentString();
    // Equal texts are not set again; that counts as success.
    return strcmp(destination->GetCurrentString(), text) != 0 ? database->SetCurrentString(destination, text)
                                                              : DB_STS_SUCCESS;
}

EDBSTS CopyRange(CDatabase* database, CDbDatum* destination, CDbDatum* source)
{
    // The value travels with the source's minimum, maximum and step, so it isn't judged by limits
    // that the destination had before. There is no test for equality here, as the limits can
    // differ while the values agree.
    return database->RangeSetCurrent(destination, source->GetCurrentLong(), database->RangeGetCurrentMin(source),
                                     database->RangeGetCurrentMax(source), database->RangeGetCurrentStep(source));
}

// List and value of an enumeration, whatever bins the two belong to.
EDBSTS CopyList(CDatabase* database, CDbDatum* destination, CDbDatum* source)
{
    // The list is replaced before the value is set, so that the value meets the list it came from.
    // The two datums have to be different ones: the items are deleted before the source's are
    // counted. An empty source leaves an empty list.
    database->EnumDeleteAllItems(destination);
    for (int i = 0, count = database->EnumGetItemCount(source); i < count; ++i)
        database->EnumAddItem(destination, database->EnumGetItem(source, i));
    const int value = source->GetCurrentLong();
    // In a selection list an equal current value doesn't prove an equal choice, so the value is
    // set all the same.
    if (value == destination->GetCurrentLong() && !database->EnumIsSelectionList(source))
        return DB_STS_SUCCESS;
    return CopyFailed(destination, source, database->SetCurrentLong(destination, value, false));
}

}  // namespace

EOSSTS CDatabase::CopyImageToImage(CDbDatum* destination, CDbDatum* source)
{
    if (!source) {
        OsLogSerious("a_hdbdatumSrc is NULL...");
        return static_cast<EOSSTS>(DB_STS_BADARG);
    }
    // A missing destination means that there is nothing to copy, whereas a missing source is an
    // error. CopySideToSide is stricter and refuses both.
    if (source->GetBin() == DB_BIN_MACHINE || !destination)
        return OS_STS_SUCCESS;
    bool copy;
    EDBSTS status = CheckTwin(destination, source, &CDbDatum::GetBinSameSide, OS_LOG_SERIOUS, copy);
    // After a passed check the status is success, so a copy that is left out because of the access
    // is reported as success too.
    if (!copy || !HasAccess(source, kImageSource) || destination->GetAccess() == DB_ACCESS_UNDEFINED)
        return static_cast<EOSSTS>(status);

    // The long value is read just for long data; texts go through CopyText and don't use it.
    const int value = destination->GetDataType() == DB_DATATYPE_LONG ? source->GetCurrentLong() : 0;
    // Compression and dropout are picked by id before the container type is asked, or the general
    // branch for enumerations would copy them unconverted.
    if (source->GetId() == DB_ID_COMPRESSION) {
        // Group 4 is for bitonal images, JPEG for the others.
        int fitting = value;
        // With Group 4 in the bitonal front image, the colour front image gets JPEG, and the other
        // way round. Other compressions pass unchanged.
        if (value == DB_ID_COMPRESSION_ENUM_GROUP4 && DbIsColorBin(destination->GetBin()))
            fitting = DB_ID_COMPRESSION_ENUM_JPEG;
        else if (value == DB_ID_COMPRESSION_ENUM_JPEG && DbIsBitonalBin(destination->GetBin()))
            fitting = DB_ID_COMPRESSION_ENUM_GROUP4;
        if (destination->GetCurrentLong() != fitting)
            status = CopyFailed(destination, source, SetCurrentLong(destination, fitting, false));
    } else if (IsDropout(source->GetId())) {
        status = CopyDropout(this, destination, source);
    } else if (destination->GetContainerType() == DB_CONTAINERTYPE_ENUM) {
        // Compare gives non-zero for different values. Just the value is copied, not the list:
        // CopySideToSide replaces the list as well.
        if (destination->Base()->Compare(destination->GetCurrentLong(), value))
            status = CopyFailed(destination, source, SetCurrentLong(destination, value, false));
    } else if (destination->GetContainerType() == DB_CONTAINERTYPE_STRING) {
        status = CopyText(this, destination, source);
    } else if (destination->GetContainerType() == DB_CONTAINERTYPE_RANGE) {
        status = CopyRange(this, destination, source);
    } else {
        OsLogError("Unrecognized containertype...");
        status = DB_STS_BADARG;
    }
    return static_cast<EOSSTS>(status);
}

EOSSTS CDatabase::CopySideToSide(CDbDatum* destination, CDbDatum* source)
{
    if (!destination || !source) {
        // When both are null, the destination is the one named.
        OsLogError("%s is NULL...", destination ? "a_hdbdatumSrc" : "a_hdbdatumDst");
        return static_cast<EOSSTS>(DB_STS_BADARG);
    }
    bool copy;
    EDBSTS status = CheckTwin(destination, source, &CDbDatum::GetBinOtherSide, OS_LOG_ERROR, copy);
    if (!copy || !HasAccess(source, kSideSource) || destination->GetAccess() == DB_ACCESS_UNDEFINED)
        return static_cast<EOSSTS>(status);

    // From here on the value follows the other side, so the mark goes before the copy and stays
    // cleared if the copy fails.
    destination->SetHasOwnValue(false);
    switch (destination->GetContainerType()) {
    case DB_CONTAINERTYPE_ENUM:
        // Dropouts keep the destination's own list. Compression needs no conversion here, since
        // both sides hold the same kind of image.
        status =
            IsDropout(destination->GetId()) ? CopyDropout(this, destination, source) : CopyList(this, destination, source);
        break;
    case DB_CONTAINERTYPE_STRING: status = CopyText(this, destination, source); break;
    case DB_CONTAINERTYPE_RANGE: status = CopyRange(this, destination, source); break;
    default:
        OsLogError("Unrecognized containertype...");
        status = DB_STS_BADARG;
        break;
    }
    return static_cast<EOSSTS>(status);
}

namespace {

// Copies one setting as far as the destination accepts it; false when it doesn't, or when nothing was to do.
bool CopySetting(CDatabase* database, CDbDatum* destination, CDbDatum* source)
{
    // The branches follow the source's container type and cast the destination to match. Both
    // therefore have to be datums of the same setting.
    const EDBID_WINDOW window{};
    if (source->GetContainerType() == DB_CONTAINERTYPE_STRING) {
        const char* const text = source->GetCurrentString();
        CDbString* const string = static_cast<CDbString*>(destination);
        // Validate is asked first because Copy is called without looking at a status: a refused
        // text must not get that far.
        if (strcmp(text, destination->GetCurrentString()) == 0 || string->Validate(window, text) != DB_STS_SUCCESS)
            return false;
        string->Copy(reinterpret_cast<long>(text));
        return true;
    }

    const int value = source->GetCurrentLong();
    // As in CopyList, a selection list is copied even when its current value agrees.
    if (value == destination->GetCurrentLong() && !database->EnumIsSelectionList(source))
        return false;
    if (source->GetContainerType() == DB_CONTAINERTYPE_RANGE) {
        CDbRange* const range = static_cast<CDbRange*>(destination);
        if (range->Validate(window, value) != DB_STS_SUCCESS)
            return false;
        range->Copy(value);
        return true;
    }
    if (source->GetContainerType() != DB_CONTAINERTYPE_ENUM) {
        OsLogError("Unrecognized container type...");
        return false;
    }
    CDbEnum* const list = static_cast<CDbEnum*>(destination);
    // These go over without being validated; the caller runs FixCurrentAll on the destination
    // after a copy.
    const bool always = source->GetId() == DB_ID_COMPRESSION || IsDropout(source->GetId());
    if (!always && list->Validate(window, value) != DB_STS_SUCCESS)
        return false;
    // One value can't carry a choice of several, so the whole list goes along.
    if (list->IsSelectionList())
        CopyList(database, destination, source);
    else
        list->Copy(value);
    return true;
}

}  // namespace

// Settings may depend on each other, hence the two passes. If id 10 is locked until id 40 has
// changed, the first pass refuses 10 and copies 40, and the second copies 10. A setting that
// copied well the first time is mostly found equal in the second and left alone.
void CDatabase::CopyFromSrcBinToDstBin(EDBBIN source, EDBBIN destination)
{
    // The machine bin, and whatever lies below it, holds no image to copy from.
    if (source == destination || source <= DB_BIN_MACHINE)
        return;
    // Copying to the other side needs a model with duplex; copying between the two images of one
    // side doesn't.
    const bool sameside = CDbDatum::GetBinSameSide(source) == destination;
    if (!sameside && !ConfigExists("duplex", DB_CONFIGTARGET_MODEL))
        return;

    // Which sides are scanned is a choice of its own.
    const int input = GetCurrentLongFromId(DB_ID_INPUTDOCUMENT);
    // Within a side the camera setting is never copied: CopyImagesDifferent comes here with one
    // image on and the other off, and copying would switch on both. In a one-sided scan the other
    // side's camera keeps its state.
    const bool cameras =
        !sameside && input != DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT && input != DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR;

    auto& settings = CDbDatum::ms_pdatumcommon->slot[0];
    const auto copy = [&](int id) {
        // Colours are inverted in one kind of image only.
        if (DbFindSupported(0, id, DB_BIN_MACHINE) || (id == DB_ID_PIXELFLAVOR && sameside) ||
            (id == DB_ID_CAMERAENABLE && !cameras))
            return;
        CDbDatum* const from = settings[id][source];
        CDbDatum* const to = settings[id][destination];
        if (!from || !to || from->GetAccess() == DB_ACCESS_UNDEFINED || to->GetAccess() == DB_ACCESS_UNDEFINED)
            return;
        // The mark goes even if CopySetting then does nothing, because an equal value is linked as
        // well.
        to->SetHasOwnValue(false);
        if (!CopySetting(this, to, from))
            return;
        // Reached just when a value has really been copied, so untouched settings are neither
        // marked nor fixed.
        to->MarkCopied();
        FixCurrentAll(to);
        // The access is asked again after the fix. One outside the mask stays as the fix left it.
        if (HasAccess(to, kSideSource))
            to->SetAccess(from->GetAccess());
    };
    // Twice: a setting can be locked until a later one, the mode that it belongs to, has been copied.
    for (int pass = 0; pass < 2; ++pass)
        for (int id = 1; id < kDbLastId; ++id)
            copy(id);
}

void CDatabase::CopyImagesDifferent(bool force)
{
    // Without force, a copy needs the request left by FixImagesDifferent and images that still
    // share their settings.
    if (!force) {
        if (!m_state->copyimages || GetCurrentLongFromId(DB_ID_IMAGESDIFFERENT) == kDbTrue)
            return;
        // The request is spent here, even if the camera states below lead to no copy. A forced
        // call leaves it standing.
        m_state->copyimages = 0;
    }

    auto& cameras = CDbDatum::ms_pdatumcommon->slot[0][DB_ID_CAMERAENABLE];
    const auto state = [&](EDBBIN bin) {  // -1 unsupported, 0 off, 1 on
        CDbDatum* const camera = cameras[bin];
        return !camera || camera->GetAccess() == DB_ACCESS_UNDEFINED ? -1 : camera->GetCurrentLong() == kDbTrue;
    };
    const bool rear = GetCurrentLongFromId(DB_ID_INPUTDOCUMENT) == DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR;
    const EDBBIN bitonal = rear ? DB_BIN_BITONAL_REAR : DB_BIN_BITONAL_FRONT;
    // Starts from the image that is on: the bitonal one if its camera is on, otherwise the colour
    // one.
    const EDBBIN one = state(bitonal) == 1 ? bitonal : CDbDatum::GetBinSameSide(bitonal);
    const EDBBIN twin = CDbDatum::GetBinSameSide(one);
    if (!cameras[one])
        return;

    // From the image that is on to the one that is off.
    EDBBIN destination;
    // Bitonal on and colour off makes colour the destination; bitonal off and colour on makes it
    // bitonal. When both are on, both are off or one is unsupported, there is no clear source and
    // nothing is copied.
    if (state(one) == 1 && state(twin) == 0)
        destination = twin;
    else if (state(one) == 0 && state(twin) == 1)
        destination = one;
    else
        return;
    CopyFromSrcBinToDstBin(CDbDatum::GetBinSameSide(destination), destination);
    // Has to follow the copy above: the other side receives the settings that have just arrived in
    // the destination.
    if (GetCurrentLongFromId(DB_ID_SIDESDIFFERENT) == kDbFalse)
        CopyFromSrcBinToDstBin(destination, CDbDatum::GetBinOtherSide(destination));
    m_state->notify->ResetAll(DB_NOTIFY_IMAGES);
}

namespace {

// Calls visit(front, rear) for each setting of which both sides have one.
template <class Visit>
void ForBothSides(Visit visit)
{
    // An id can be visited twice, once for the bitonal pair and once for the colour pair.
    for (int id = 1; id < kDbLastId; ++id)
        for (const EDBBIN bin : {DB_BIN_BITONAL_FRONT, DB_BIN_COLOR_FRONT}) {
            CDbDatum* const front = DbFindSupported(0, id, bin);
            CDbDatum* const rear = DbFindSupported(0, id, CDbDatum::GetBinOtherSide(bin));
            // If both lookups end at the same datum, there are no two values to compare or link.
            if (front && rear && front != rear)
                visit(front, rear);
        }
}

// Of some settings several values are chosen.
bool IsSameChoice(CDatabase* database, CDbDatum* a, CDbDatum* b)
{
    // A count of 0 stands for settings with a single value: the list tests drop out and
    // IsValueMatch alone decides.
    const int count = database->EnumIsSelectionList(a) ? database->EnumGetCurrentItemCount(a) : 0;
    if (!database->IsValueMatch(a, b) || (count > 0 && count != database->EnumGetCurrentItemCount(b)))
        return false;
    // The counts are equal by now, so looking from one list into the other is enough while no item
    // occurs twice. The order doesn't matter: 1, 2, 3 and 3, 1, 2 pass this loop.
    for (int i = 0; i < count; ++i)
        if (!database->EnumHasCurrentItem(b, database->EnumGetCurrentItem(a, i)))
            return false;
    return true;
}

}  // namespace

void CDatabase::EndOwnValues(bool onlyequal)
{
    // Just the marks change, never the values. With onlyequal, a pair that still differs keeps its
    // marks.
    ForBothSides([=, this](CDbDatum* front, CDbDatum* rear) {
        if (onlyequal && !IsSameChoice(this, front, rear))
            return;
        front->SetHasOwnValue(false);
        rear->SetHasOwnValue(false);
    });
}

bool CDatabase::HasOwnValues()
{
    bool own = false;
    ForBothSides([&](CDbDatum* front, CDbDatum* rear) {
        // A camera that was switched on while one side was scanned had no link to cut.
        const bool named = front->HasOwnValue() || rear->HasOwnValue() || front->GetId() == DB_ID_CAMERAENABLE;
        // A mark alone isn't enough: the sides must be linked at present and their values must
        // differ. After the first hit the remaining pairs skip these tests.
        own = own || (named && GetLinkedSide(front) && !IsSameChoice(this, front, rear));
    });
    return own;
}

void CDatabase::CopySidesDifferent()
{
    if (GetCurrentLongFromId(DB_ID_SIDESDIFFERENT) != kDbFalse)
        return;
    // This also clears marks of settings that the copies below leave alone, such as the cameras of
    // a one-sided scan.
    EndOwnValues(/*onlyequal=*/false);
    const int input = GetCurrentLongFromId(DB_ID_INPUTDOCUMENT);
    // The side that is scanned gives its settings to the other; for two-sided documents that is
    // the front. With another input value nothing is copied, but the notifications are still
    // reset.
    if (input == DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED || input == DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT) {
        CopyFromSrcBinToDstBin(DB_BIN_BITONAL_FRONT, DB_BIN_BITONAL_REAR);
        CopyFromSrcBinToDstBin(DB_BIN_COLOR_FRONT, DB_BIN_COLOR_REAR);
    } else if (input == DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR) {
        CopyFromSrcBinToDstBin(DB_BIN_BITONAL_REAR, DB_BIN_BITONAL_FRONT);
        CopyFromSrcBinToDstBin(DB_BIN_COLOR_REAR, DB_BIN_COLOR_FRONT);
    }
    // The bitonal camera can go off only now that the colour one is on.
    if (input == DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED && !GetCameraEnable(DB_BIN_BITONAL_FRONT) &&
        GetCameraEnable(DB_BIN_BITONAL_REAR))
        SetCurrentLongFromIdBin(DB_ID_CAMERAENABLE, DB_BIN_BITONAL_REAR, kDbFalse);
    m_state->notify->ResetAll(DB_NOTIFY_SIDES);
}

// The images of a side differ when both are wanted, or when the scanner chooses between them.
EDBSTS CDatabase::FixImagesDifferent(bool keepmark)
{
    CDbDatum* const different = Find(DB_ID_IMAGESDIFFERENT);
    if (!different)
        return DB_STS_SUCCESS;
    // Both cameras must be on for the same side. A bitonal front with a colour rear doesn't count.
    bool wanted = (GetCameraEnable(DB_BIN_BITONAL_FRONT) && GetCameraEnable(DB_BIN_COLOR_FRONT)) ||
                  (GetCameraEnable(DB_BIN_BITONAL_REAR) && GetCameraEnable(DB_BIN_COLOR_REAR));
    // Stops at the first bin that settles the answer. The loop needs the four image bins to have
    // consecutive numbers, from bitonal front to colour rear.
    for (int bin = DB_BIN_BITONAL_FRONT; !wanted && IsIdSupported(DB_ID_AUTOCOLORCONTENT) && bin <= DB_BIN_COLOR_REAR;
         ++bin) {
        CDbDatum* const content = FindInBin(static_cast<EDBBIN>(bin), DB_ID_AUTOCOLORCONTENT);
        wanted = content && content->GetCurrentLong() != DB_ID_AUTOCOLORCONTENT_ENUM_NONE;
    }
    if (!wanted) {
        CDbDatum* const patch = Find(DB_ID_TOGGLEPATCH);
        wanted = patch && patch->GetCurrentLong() != 0 && patch->GetCurrentLong() != DB_ID_TOGGLEPATCH_ENUM_DISABLED;
    }
    // Notes the change from different to shared, for CopyImagesDifferent to act on. It has to
    // stand before the assignment below, which overwrites the old value. With keepmark no request
    // is made.
    if (!wanted && !keepmark && different->GetCurrentLong() == kDbTrue)
        m_state->copyimages = 1;
    return SetCurrentLong(different, wanted ? kDbTrue : kDbFalse, false);
}

// Twins

CDbDatum* CDatabase::GetDatumOtherSide(CDbDatum* datum)
{
    if (!datum) {
        OsLogError("Bad a_hdbdatum...");
        return nullptr;
    }
    // The result can be null, and it can be the datum itself; GetLinkedSide sorts out both.
    return FindInBin(GetBinOtherSide(datum->GetBin()), datum->GetId());
}

CDbDatum* CDatabase::GetDatumSameSide(CDbDatum* datum)
{
    if (!datum) {
        OsLogError("Bad a_hdbdatum...");
        return nullptr;
    }
    return FindInBin(GetBinSameSide(datum->GetBin()), datum->GetId());
}

bool CDatabase::IsCurrentOtherSideMatch(CDbDatum* datum)
{
    return IsValueMatch(datum, GetDatumOtherSide(datum));
}
bool CDatabase::IsCurrentOtherStreamMatch(CDbDatum* datum)
{
    return IsValueMatch(datum, GetDatumSameSide(datum));
}

CDbDatum* CDatabase::GetLinkedImage(CDbDatum* datum)
{
    CDbDatum* const twin = GetDatumSameSide(datum);
    // An unsupported setting counts as no link, just like images that are set to differ.
    if (!datum || !IsIdSupported(DB_ID_IMAGESDIFFERENT) || GetCurrentLongFromId(DB_ID_IMAGESDIFFERENT) == kDbTrue)
        return nullptr;
    // A datum that is found as its own twin has no partner to keep in step.
    return twin != datum ? twin : nullptr;
}

CDbDatum* CDatabase::GetLinkedSide(CDbDatum* datum)
{
    CDbDatum* const twin = GetDatumOtherSide(datum);
    if (!datum || !twin || twin == datum)
        return nullptr;
    if (!IsIdSupported(DB_ID_SIDESDIFFERENT) || GetCurrentLongFromId(DB_ID_SIDESDIFFERENT) == kDbTrue)
        return nullptr;
    // Cameras and bar codes of one-sided documents stay as they are on the other side.
    const bool twosided = !IsIdSupported(DB_ID_INPUTDOCUMENT) ||
                          GetCurrentLongFromId(DB_ID_INPUTDOCUMENT) == DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED;
    // In a scan of the front alone, the front camera has no linked side, while a setting other
    // than these two still gives its twin. Where the input document isn't supported, the scan
    // counts as two-sided.
    const bool ownside = datum->GetId() == DB_ID_CAMERAENABLE || datum->GetId() == DB_ID_BARCODETYPE;
    return twosided || !ownside ? twin : nullptr;
}

bool CDatabase::IsFrontAndRearIdentical(EDBBIN bin)
{
    if (!DbIsImageBin(bin)) {
        OsLogError("Unrecognized edbbin...%d", bin);
        return false;
    }
    // The given bin just selects bitonal or colour. Asking with the front or with the rear gives
    // the same answer.
    const EDBBIN front = DbIsBitonalBin(bin) ? DB_BIN_BITONAL_FRONT : DB_BIN_COLOR_FRONT;
    const EDBBIN rear = CDbDatum::GetBinOtherSide(front);
    for (int id = 1; id < kDbLastId; ++id) {
        CDbDatum* const datum = FindInBin(front, static_cast<EDBID>(id));
        // Settings that the lookup finds in another bin are not the front's own and are passed
        // over. So are texts: sides that differ in a text alone still count as identical.
        if (!datum || datum->GetBin() != front || datum->GetDataType() != DB_DATATYPE_LONG)
            continue;
        const int frontvalue = datum->GetCurrentLong();
        const int rearvalue = GetCurrentLong(FindInBin(rear, static_cast<EDBID>(id)));
        if (frontvalue != rearvalue) {
            OsLogDebugAt(OS_LOG_DEVICEIO, "%s doesn't match: F=%d R=%d", GetName(datum), frontvalue, rearvalue);
            return false;
        }
    }
    return true;
}

// What a scan will give

bool CDatabase::GetCameraEnable(EDBBIN bin)
{
    CDbDatum* const camera = FindInBin(bin, DB_ID_CAMERAENABLE);
    // A camera that doesn't exist counts as off.
    return camera && camera->GetCurrentLong() == kDbTrue;
}

int CDatabase::GetNumCameraEnable()
{
    // A bool adds as 0 or 1, so a two-sided scan with both images of both sides gives 4.
    const int fronts = GetCameraEnable(DB_BIN_BITONAL_FRONT) + GetCameraEnable(DB_BIN_COLOR_FRONT);
    if (GetCurrentLongFromId(DB_ID_INPUTDOCUMENT) != DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED)
        return fronts;
    return fronts + GetCameraEnable(DB_BIN_BITONAL_REAR) + GetCameraEnable(DB_BIN_COLOR_REAR);
}

int CDatabase::GetOutputImageCountGivenPageCount(int pages)
{
    if (pages <= 0)
        return 0;
    CDbDatum* const merge = DbFindSupported(0, DB_ID_IMAGEMERGE, DB_BIN_MACHINE);
    // A merge setting that can't be written at present doesn't count as merging.
    const bool ismerged = merge && merge->GetAccess() == DB_ACCESS_READWRITE && merge->GetCurrentLong() != 0 &&
                          merge->GetCurrentLong() != DB_ID_IMAGEMERGE_ENUM_NONE;
    // Stands before the test for sheetcount, so a single merged page gives 1 even on a model where
    // other counts come out as 0.
    if (pages == 1 && ismerged)
        return 1;
    if (ConfigExists("sheetcount", DB_CONFIGTARGET_MODEL))
        return 0;
    // Merging leaves one image for each page, however many cameras are on.
    if (ismerged)
        return pages;
    int images = 0;
    for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin) {
        if (!GetCameraEnable(static_cast<EDBBIN>(bin)))
            continue;
        CDbDatum* const nondropped = FindInBin(static_cast<EDBBIN>(bin), DB_ID_ECDOINCLUDENONDROPPED);
        // An image that also includes its non-dropped version counts twice. With bitonal front on
        // and colour front doubled, a page gives 1 + 2 = 3 images and 5 pages give 15.
        images +=
            1 + (nondropped && nondropped->GetAccess() != DB_ACCESS_HIDDENRW && nondropped->GetCurrentLong() == kDbTrue);
    }
    return pages * images;
}

void CDatabase::GetPatchToggleState(EDBBIN bin, char* text, int size)
{
    const char* state = "off";
    constexpr int kNoPatch = DB_ID_TOGGLEPATCH_ENUM_DISABLED;
    // Without a toggle patch the answer is "off", even if the camera is on. With one, "on" means
    // that just this image of the side is on, and "alwayson" that both are.
    if (DbSupportedValue(0, DB_ID_TOGGLEPATCH, DB_BIN_MACHINE, kNoPatch) != kNoPatch && GetCameraEnable(bin))
        state = GetCameraEnable(CDbDatum::GetBinSameSide(bin)) ? "alwayson" : "on";
    COsString::SStrPrintf(text, size, "%s", state);
}

// Whether nothing comes from a flatbed.
bool CDatabase::IsPapersourceADFSpecific()
{
    const DbSheetsFrom from = DbSheetsFromSource(GetCurrentLongFromId(DB_ID_PAPERSOURCE));
    // An unknown source is logged and then answered with false, like one that isn't the feeder.
    if (from == DbSheetsFrom::Unknown)
        OsLogSerious("Unknown papersource...");
    return from == DbSheetsFrom::Feeder;
}

EDBID_FIRMWARE CDatabase::GetFirmware()
{
    const int firmware = GetCurrentLongFromId(DB_ID_FIRMWARE);
    // A value outside 1 to 3 is logged but still returned, so callers can receive one that they
    // don't know.
    if (firmware < 1 || firmware > 3)
        OsLogError("Unrecognized firmware...%d", firmware);
    return static_cast<EDBID_FIRMWARE>(firmware);
}

const char* CDatabase::GetCurrentDeviceType()
{
    if (GetFirmware() == DB_ID_FIRMWARE_ENUM_ADF)
        return "adf";
    if (ConfigExists("inquiryflatbed", DB_CONFIGTARGET_MODEL))
        return "flatbedviaadf";
    // The key can exist without giving a string; the result is then the empty text below, not
    // null.
    if (ConfigExists("devicetypeflatbed", DB_CONFIGTARGET_MODEL))
        if (const char* const type = ConfigGetString("devicetypeflatbed", DB_CONFIGTARGET_MODEL))
            return type;
    OsLogDebugAt(OS_LOG_ERROR, "Unrecognized devicetype");
    return "";
}

// Asking the scanner takes its time: the answer stands for two seconds, also for the next database.
int CDatabase::GetFeederLoaded()
{
    static long long s_asked = 0;
    static int s_loaded = 0;
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDatabase::GetFeederLoaded()");
    const long long now = COsTime::GetTimeStamp();
    // A stamp of 0 means never asked. After a question at 100, a call at 101 gets the stored
    // answer and one at 102 asks again.
    if (s_asked == 0 || now - s_asked >= 2) {
        s_asked = now;
        s_loaded = GetCurrentLongFromId(DB_ID_FEEDERLOADED);
    }
    return s_loaded;
}

// Colour dropout

bool CDatabase::IsEcdoMultipleColor(EDBID_ECDO value)
{
    for (const DbEcdo& ecdo : m_state->ecdo.ecdo) {
        // An entry without a name ends the table; what stands behind it is not searched.
        if (!ecdo.name[0])
            return false;
        // The first entry with this value decides, and no later one is looked at.
        if (ecdo.value == value)
            return strcmp(ecdo.algorithm, "pmcdo") == 0;
    }
    return false;
}

void CDatabase::ReloadEcdo()
{
    if (!IsIdSupported(DB_ID_ECDO) || !IsIdSupported(DB_ID_LANGUAGE))
        return;
    // As after a change of the language: the rule then reads the scanner's list anew.
    if (CDbDatum* const language = FindDirect(DB_BIN_MACHINE, DB_ID_LANGUAGE))
        language->SetModified();
    for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin)
        if (CDbDatum* const ecdo = CDbDatum::ms_pdatumcommon->slot[0][DB_ID_ECDO][bin])
            static_cast<CDbEnum*>(ecdo)->FixCurrent();
    // Must wait until the loop is through: the rule reads the list anew just while the language is
    // marked as modified.
    CDbDatum::ClearModified();
}

EDBACCESS CDatabase::FixAccessEdgeFill(CDbDatum* datum)
{
    if (!datum)
        return DB_ACCESS_UNDEFINED;
    // Without an edge fill list in the model's configuration, the access stays as it is.
    if (!ConfigEnumGetFirst("edgefill", DB_CONFIGTARGET_MODEL))
        return datum->GetAccess();
    CDbDatum* const fill = CDbDatum::DbDatumFind(datum->GetWindow(), DB_ID_IMAGEEDGEFILL, datum->GetBin());
    if (!fill)
        return DB_ACCESS_UNDEFINED;
    // The edges depend on the fill setting of their window and bin: once that is undefined, the
    // edge becomes undefined too.
    if (fill->GetAccess() == DB_ACCESS_UNDEFINED) {
        datum->SetAccess(DB_ACCESS_UNDEFINED);
        return DB_ACCESS_UNDEFINED;
    }
    // The bottom edge decides for the fill as well. If 1 is the single default item, both become
    // undefined. Other edges of that window and bin follow through the test above, provided that
    // they are handled after the bottom one.
    if (datum->GetId() == DB_ID_IMAGEEDGEBOTTOM) {
        FixDefaultEnumFromDbConfig(fill, DB_CONFIGTARGET_MODEL, nullptr);
        if (EnumGetDefaultItemCount(fill) == 1 && EnumGetDefaultItem(fill, 0) == 1) {
            fill->SetAccess(DB_ACCESS_UNDEFINED);
            datum->SetAccess(DB_ACCESS_UNDEFINED);
            return DB_ACCESS_UNDEFINED;
        }
    }
    return datum->GetAccess();
}
