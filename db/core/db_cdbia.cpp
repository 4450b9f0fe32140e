// Keeps the settings around the image address in step with each other: the address itself, its
// four field shapes, templates, levels, batch counting, patch codes and indexing formats. CDbIa
// hands its calls to CDbIaImpl, which has one path for defaults, one for access, one for follow-up
// changes, one for validation and one for the XML of patch settings. The follow-up path runs datum
// by datum and asks CDbDatum which setting was just modified, so its results depend on that shared
// state and on the order in which the datums are visited. An applied profile, or a configuration
// entry that skips the checks, suspends much of the validation and following.
#define OS_UNIT "db_cdbia"

#include "db/core/db_cdbia.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <string>

#include "db/core/database/db_cdatabase.h"
#include "db/core/db_cfg.h"
#include "db/core/settings/db_cdbenum.h"
#include "db/core/settings/db_cdbrange.h"
#include "db/core/settings/db_cdbstring.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"

namespace {

constexpr int kFields = 4;

// The shapes of an address that can be chosen: its counting fields behind the fixed field A. Each level follows level 1.
struct IaTemplate {
    const char* field[kFields];
    const char* starting;  // the address that the choice starts with; null leaves it
};
constexpr char kFixedField[] = "FFFFFFFFF";
// The row is picked by the number of the choice, so the order matters. The length of a shape is
// the room in that field, and its character tells what may stand there: the fourth row gives nine
// printable characters, then six digits each for levels 3, 2 and 1, and "A.1.0.0" fits it.
constexpr IaTemplate kIaTemplates[] = {
    {{kFixedField, "", "", ""}, nullptr},
    {{kFixedField, "", "", ""}, nullptr},
    {{kFixedField, "", "", ""}, "A"},
    {{kFixedField, "333333", "222222", "111111"}, "A.1.0.0"},
    {{kFixedField, "222222222", "111111111", ""}, "A.1.0"},
    {{kFixedField, "111111111", "", ""}, "A.1"},
    {{kFixedField, "333333333", "222222222", ""}, "A.1.0"},
    {{kFixedField, "222222222", "", ""}, "A.1"},
};
// The others are as the plain one, but leave the starting address.
constexpr int kLastTemplate = DB_ID_IMAGEADDRESSTEMPLATES_ENUM_16;

// The order is relied on: an id less DB_ID_IMAGEADDRESS_A, or a letter less 'A', serves as the
// index here and in a template's fields.
constexpr EDBID kIaFields[] = {DB_ID_IMAGEADDRESS_A, DB_ID_IMAGEADDRESS_B, DB_ID_IMAGEADDRESS_C, DB_ID_IMAGEADDRESS_D};

// Both ends count. The callers pass ids and enum values as ranges, so these depend on the order in
// which the values are declared; a new value declared inside a range is taken in with it.
bool IsBetween(int id, int first, int last)
{
    return id >= first && id <= last;
}

bool IsIaField(int id)
{
    return IsBetween(id, DB_ID_IMAGEADDRESS_A, DB_ID_IMAGEADDRESS_D);
}

bool IsLevelToFollow(int id)
{
    return IsBetween(id, DB_ID_LEVELTOFOLLOW1, DB_ID_LEVELTOFOLLOW3);
}

bool IsPatch(int id)
{
    return IsBetween(id, DB_ID_PATCHFEATURE1, DB_ID_PATCHTRANSFER);
}

// A change of one of these can turn addressing on or off for the others.
bool SteersAddressing(int id)
{
    return IsBetween(id, DB_ID_BATCHCOUNT, DB_ID_BATCHSTARTFUNCTION) || id == DB_ID_CHECKDIGIT ||
           id == DB_ID_IMAGEADDRESSTEMPLATES || IsIaField(id) || id == DB_ID_INDEXINGFORMAT || IsLevelToFollow(id) ||
           id == DB_ID_PATCHCODEDETECTIONENABLED || IsPatch(id) || id == DB_ID_PRINTERIMAGEADDRESSFORMAT ||
           id == DB_ID_PRINTERIMAGEADDRESSLEVEL;
}

int Letters(const std::string& text)
{
    return COsString::SUtf8Len(text.c_str());
}

}  // namespace

// Holds no settings itself. Each call reads them anew from the datums, so what one step writes is
// seen by the datums handled after it.
class CDbIaImpl {
public:
    explicit CDbIaImpl(CDatabase* database) : m_database(database) {}

    EDBSTS FixDefault(CDbDatum* datum);
    EDBSTS FixCurrent(CDbDatum* datum);
    EDBSTS FixAccess(CDbDatum* datum);
    EDBSTS Validate(CDbDatum* datum, EDBID_WINDOW window, const char* text);
    EDBSTS Validate(CDbDatum* datum, EDBID_WINDOW window, int value);
    void MakeXml(CDbDatum* datum, long value, EDBDEVICEDATA mask);

private:
    // In this state the address, the shapes and the levels don't follow a change, and their values
    // are taken without the checks below. Patch heads are still checked, and the batch count still
    // follows its counters.
    bool IsSuspended() const { return IsProfileApplied() || DbAreChecksSkipped(); }
    bool IsProfileApplied() const { return CDbDatum::TestDbState(DB_STATE_PROFILE); }
    bool NeedImageAddress(CDbDatum* datum) const;
    bool IsIndexingByAddress() const { return Value(DB_ID_INDEXINGFORMAT) == DB_ID_INDEXINGFORMAT_ENUM_IMAGEADDRESS; }
    EDBACCESS AddressAccess() const { return IsIndexingByAddress() ? DB_ACCESS_READWRITE : DB_ACCESS_DISABLEDRW; }
    // Reads window 0 and the machine bin, whatever window or bin the datum being handled belongs
    // to. The fallback matters where 0 could be taken for a real choice: FixAccess passes -1 for
    // the indexing format and tests for it.
    int Value(EDBID id, int otherwise = 0) const { return DbSupportedValue(0, id, DB_BIN_MACHINE, otherwise); }
    const char* Text(EDBID id) const;
    bool HasLevel(char level) const;  // whether a field counts at that level
    // Levels other than 2 and 3 are never reported as lacking, so level 1 is the value that the
    // settings can fall back to, even when no field counts at it.
    bool LacksLevel(int level) const { return (level == 2 && !HasLevel('2')) || (level == 3 && !HasLevel('3')); }
    const IaTemplate* GetDbImageAddressTemplate() const;
    // Zero stands for no change, so the comparisons with this value rely on no setting having the
    // id 0.
    static int ModifiedId() { return CDbDatum::GetModified() ? CDbDatum::GetModified()->GetId() : 0; }
    // The template that was just chosen, else null.
    const IaTemplate* ChosenTemplate() const
    {
        return ModifiedId() == DB_ID_IMAGEADDRESSTEMPLATES ? GetDbImageAddressTemplate() : nullptr;
    }

    EDBSTS Refuse(const char* key) const;
    EDBSTS ValidateAddress(const char* text);
    EDBSTS ValidateField(CDbDatum* datum, const char* text);
    EDBSTS ValidatePrinted(CDbDatum* field, const std::string& value);
    void FixIndexingFormat(CDbDatum* datum);
    void FollowInAddress(CDbDatum* datum);
    void FollowInLevel(CDbDatum* datum);
    void FollowInBatch(CDbDatum* datum);
    void TakeScannerAddress(CDbDatum* datum);
    void CheckForInvalidIa(CDbDatum* sequence, CDbDatum* modified);

    // Borrowed: it is used throughout but not deleted here.
    CDatabase* m_database;
};

// Takes both a command or GUI state and a configuration number other than zero. A value set in
// another state is still checked, whatever the configuration says.
bool DbAreChecksSkipped()
{
    return (CDbDatum::TestDbState(DB_STATE_COMMAND) || CDbDatum::TestDbState(DB_STATE_GUI)) &&
           DbCfgNumber(DB_CFGTAG_SKIPIAVALIDATION) != 0;
}

// The second condition matters when the indexing format has just been switched away from the image
// address. Indexing by address is then already false, but the other settings must still go through
// FixAccess to be disabled.
bool CDbIaImpl::NeedImageAddress(CDbDatum*) const
{
    const CDbDatum* const modified = CDbDatum::GetModified();
    return IsIndexingByAddress() || (modified && SteersAddressing(modified->GetId()));
}

// Gives an empty string for a missing datum or a null text, so callers may look at the first
// character without a test.
const char* CDbIaImpl::Text(EDBID id) const
{
    CDbDatum* const datum = CDbDatum::DbDatumFind(0, id, DB_BIN_MACHINE);
    const char* const text = datum ? datum->GetCurrentString() : nullptr;
    return text ? text : "";
}

// The first character is enough, since ValidateField refuses a shape that mixes characters:
// "222222" counts at level 2 throughout.
bool CDbIaImpl::HasLevel(char level) const
{
    return std::any_of(std::begin(kIaFields), std::end(kIaFields), [&](EDBID id) { return Text(id)[0] == level; });
}

// Null means that there is no shape to impose, as with the custom choice or a number past the last
// template. Choices within the range but beyond the table share row 0, which sets the plain shape
// and leaves the starting address alone.
const IaTemplate* CDbIaImpl::GetDbImageAddressTemplate() const
{
    const int choice = Value(DB_ID_IMAGEADDRESSTEMPLATES);
    if (choice <= DB_ID_IMAGEADDRESSTEMPLATES_ENUM_CUSTOM || choice > kLastTemplate)
        return nullptr;
    return &kIaTemplates[static_cast<size_t>(choice) < std::size(kIaTemplates) ? choice : 0];
}

// Leaves the key with the database as the last image address error and gives back the status, so
// that a check can refuse and return in one step.
EDBSTS CDbIaImpl::Refuse(const char* key) const
{
    m_database->SetLastImageAddressError(key);
    return DB_STS_BADVALUE;
}

// Defaults

void CDbIaImpl::FixIndexingFormat(CDbDatum* datum)
{
    CDbEnum* const formats = static_cast<CDbEnum*>(datum);
    // The index moves on only past a format that is kept, and the count is read anew each time,
    // because deleting shortens the list. With X, Y and Z of which the model has just Y, X goes at
    // index 0, Y is kept there, and Z goes at index 1. A last remaining format that the model
    // lacks isn't deleted; the whole setting becomes undefined instead.
    for (int i = 0; i < formats->GetDefaultItemCount();) {
        const int format = formats->GetDefaultItem(i);
        const DbLookup2Enum* const entry = m_database->LookupDbEnum(datum->GetLookup(), format);
        if (entry && m_database->ConfigEnumExists("indexingformat", entry->lexicon, DB_CONFIGTARGET_MODEL)) {
            ++i;
        } else if (formats->GetDefaultItemCount() == 1) {
            datum->SetAccess(DB_ACCESS_UNDEFINED);
            return;
        } else {
            formats->DeleteDefaultItem(format);
        }
    }
    formats->FixDefaultReset();
}

EDBSTS CDbIaImpl::FixDefault(CDbDatum* datum)
{
    // Containers other than enum, string and range keep this failure and get no defaults. The
    // calls below name the class, which bypasses any override in the datum's own class.
    EDBSTS status = DB_STS_FAIL;
    switch (datum->GetContainerType()) {
    case DB_CONTAINERTYPE_ENUM: status = static_cast<CDbEnum*>(datum)->CDbEnum::FixDefault(); break;
    case DB_CONTAINERTYPE_STRING: status = static_cast<CDbString*>(datum)->CDbString::FixDefault(); break;
    case DB_CONTAINERTYPE_RANGE: status = static_cast<CDbRange*>(datum)->CDbRange::FixDefault(); break;
    default: break;
    }
    if (status != DB_STS_SUCCESS)
        return status;

    CDbDatum* const format = m_database->FindDirect(DB_BIN_MACHINE, DB_ID_INDEXINGFORMAT);
    switch (datum->GetId()) {
    case DB_ID_CHECKDIGIT:
        if (!m_database->ConfigExists("iacheckdigit", DB_CONFIGTARGET_MODEL))
            datum->SetAccess(DB_ACCESS_HIDDEN);
        break;
    case DB_ID_INDEXINGDOCUMENT: {
        // The configuration is asked again for each format, so the answer doesn't depend on
        // whether FixIndexingFormat has already thinned out the list.
        bool counts = false;
        CDbEnum* const formats = static_cast<CDbEnum*>(format);
        for (int i = 0; formats && !counts && i < formats->GetDefaultItemCount(); ++i) {
            const int value = formats->GetDefaultItem(i);
            const DbLookup2Enum* const entry =
                m_database->LookupDbEnum(m_database->LookupEdbid(DB_ID_INDEXINGFORMAT), value);
            counts = IsBetween(value, DB_ID_INDEXINGFORMAT_ENUM_SINGLEPAGE, DB_ID_INDEXINGFORMAT_ENUM_BATESSTAMP) && entry &&
                     m_database->ConfigEnumExists("indexingformat", entry->lexicon, DB_CONFIGTARGET_MODEL);
        }
        if (!counts)
            datum->SetAccess(DB_ACCESS_UNDEFINED);
        break;
    }
    case DB_ID_INDEXINGFORMAT: FixIndexingFormat(datum); break;
    case DB_ID_INDEXINGPRINTONPATCH:
    case DB_ID_INDEXINGSHEET:
        // Unlike the document counter above, these two go by the state of the format datum itself,
        // including the undefined access that FixIndexingFormat gives it when no format is left.
        if (!format || format->GetAccess() == DB_ACCESS_UNDEFINED ||
            (!m_database->EnumHasCurrentItem(format, DB_ID_INDEXINGFORMAT_ENUM_MULTIPLEPAGE) &&
             !m_database->EnumHasCurrentItem(format, DB_ID_INDEXINGFORMAT_ENUM_BATESSTAMP)))
            datum->SetAccess(DB_ACCESS_UNDEFINED);
        break;
    default: break;
    }
    return DB_STS_SUCCESS;
}

// Access

EDBSTS CDbIaImpl::FixAccess(CDbDatum* datum)
{
    const CDbDatum* const modified = CDbDatum::GetModified();
    const bool counting = Value(DB_ID_BATCHCOUNTENABLED) == kDbTrue;
    const int format = Value(DB_ID_INDEXINGFORMAT, -1);
    const int id = datum->GetId();

    if (id == DB_ID_BATCHCOUNT) {
        // The batch count gives way to a page or transfer count above zero. When batch counting
        // itself was just changed, those counters are passed over: enabling it with a page count
        // of 5 still opens the batch count, provided that indexing is by address.
        const bool free = (modified && modified->GetId() == DB_ID_BATCHCOUNTENABLED) ||
                          (Value(DB_ID_PAGECOUNT) <= 0 && Value(DB_ID_XFERCOUNT) <= 0);
        datum->SetAccess(counting && free ? AddressAccess() : DB_ACCESS_DISABLED);
    } else if (id == DB_ID_BATCHCOUNTENABLED || IsBetween(id, DB_ID_IMAGEADDRESS, DB_ID_IMAGEADDRESSTEMPLATES) ||
               IsIaField(id) || IsLevelToFollow(id) || id == DB_ID_PRINTERIMAGEADDRESSFORMAT ||
               id == DB_ID_PRINTERIMAGEADDRESSLEVEL) {
        datum->SetAccess(AddressAccess());
    } else if (IsBetween(id, DB_ID_BATCHENDFUNCTION, DB_ID_BATCHSTARTFUNCTION)) {
        // Undefined is kept here and for the patch settings below; otherwise this pass would bring
        // back a setting that the device doesn't have.
        if (datum->GetAccess() != DB_ACCESS_UNDEFINED)
            datum->SetAccess(Value(DB_ID_BATCHCOUNTENABLED) == kDbFalse ? DB_ACCESS_DISABLED : AddressAccess());
    } else if (id == DB_ID_IMAGEADDRESSTEMPLATES_PREV || id == DB_ID_PRINTERWRITESEQUENCESTRING) {
        return DB_STS_SUCCESS;
    } else if (id == DB_ID_INDEXINGDOCUMENT || id == DB_ID_INDEXINGPRINTONPATCH || id == DB_ID_INDEXINGSHEET) {
        // The document counter applies from the single page format on, the other two from multiple
        // page on. With single page chosen, the document counter can thus be written while the
        // sheet counter is hidden.
        const int first =
            id == DB_ID_INDEXINGDOCUMENT ? DB_ID_INDEXINGFORMAT_ENUM_SINGLEPAGE : DB_ID_INDEXINGFORMAT_ENUM_MULTIPLEPAGE;
        const bool counts = IsBetween(format, first, DB_ID_INDEXINGFORMAT_ENUM_BATESSTAMP);
        datum->SetAccess(format < 0 ? DB_ACCESS_UNDEFINED : counts ? DB_ACCESS_READWRITE : DB_ACCESS_HIDDEN);
    } else if (id == DB_ID_PATCHCODEDETECTIONENABLED || IsPatch(id)) {
        if (datum->GetAccess() != DB_ACCESS_UNDEFINED)
            datum->SetAccess(!IsIndexingByAddress()                              ? DB_ACCESS_DISABLEDRW
                             : Value(DB_ID_PATCHCODEDETECTIONENABLED) == kDbTrue ? DB_ACCESS_READWRITE
                                                                                 : DB_ACCESS_DISABLED);
    } else {
        OsLogSerious("Unrecognized edbid...%d", id);
        return DB_STS_FAIL;
    }
    return DB_STS_SUCCESS;
}

// Consistency

EDBSTS CDbIaImpl::FixCurrent(CDbDatum* datum)
{
    // The setting that was just changed keeps its value; the others adapt to it.
    if (datum->WasModified())
        return DB_STS_SUCCESS;
    const int id = datum->GetId();
    const int changed = ModifiedId();
    // Must come before FixAccess, which reads this value to choose between a writable and a
    // disabled patch setting.
    if (id == DB_ID_PATCHCODEDETECTIONENABLED)
        datum->SetCurrentLong(IsIndexingByAddress() ? kDbTrue : kDbFalse);
    if (NeedImageAddress(datum))
        FixAccess(datum);

    // Set where access hangs on a change that NeedImageAddress may not cover, such as that of the
    // printer being enabled. FixAccess then runs after the value has been settled.
    bool recheck = false;
    if (IsBetween(id, DB_ID_IMAGEADDRESS, DB_ID_IMAGEADDRESS_D)) {
        FollowInAddress(datum);
    } else if (IsLevelToFollow(id)) {
        FollowInLevel(datum);
    } else if (IsBetween(id, DB_ID_BATCHCOUNT, DB_ID_BATCHSTARTFUNCTION)) {
        FollowInBatch(datum);
    } else if (id == DB_ID_PATCHCODEDETECTIONENABLED || IsPatch(id)) {
        recheck = changed == DB_ID_PATCHCODEDETECTIONENABLED;
    } else {
        switch (id) {
        case DB_ID_INDEXINGSHEET:
            // A new document starts its sheets at 0 again in the multiple page format. The case
            // then goes on to the access test that it shares with the other two counters.
            if (changed == DB_ID_INDEXINGDOCUMENT && Value(DB_ID_INDEXINGFORMAT) == DB_ID_INDEXINGFORMAT_ENUM_MULTIPLEPAGE &&
                datum->GetCurrentLong() != 0)
                datum->SetCurrentLong(0);
            [[fallthrough]];
        case DB_ID_INDEXINGDOCUMENT:
        case DB_ID_INDEXINGPRINTONPATCH: recheck = changed == DB_ID_INDEXINGFORMAT; break;
        case DB_ID_PRINTERIMAGEADDRESSFORMAT:
        case DB_ID_PRINTERIMAGEADDRESSLEVEL: recheck = changed == DB_ID_PRINTERENABLED; break;
        case DB_ID_PRINTERWRITESEQUENCESTRING:
            if (!IsProfileApplied() && (changed == DB_ID_IMAGEADDRESSTEMPLATES || changed == DB_ID_INDEXINGFORMAT))
                CheckForInvalidIa(datum, CDbDatum::GetModified());
            break;
        default: OsLogSerious("Unrecognized edbid...%d", id); return DB_STS_FAIL;
        }
    }
    if (recheck)
        FixAccess(datum);
    return DB_STS_SUCCESS;
}
void CDbIaImpl::FollowInAddress(CDbDatum* datum)
{
    CDbDatum* const modified = CDbDatum::GetModified();
    const int changed = ModifiedId();
    // Stands before the suspension test, so the choice is recorded even when the checks are
    // skipped, though not while a profile is applied.
    if (datum->GetId() == DB_ID_IMAGEADDRESSTEMPLATES_PREV && !IsProfileApplied() && changed == DB_ID_IMAGEADDRESSTEMPLATES)
        datum->SetCurrentLong(Value(DB_ID_IMAGEADDRESSTEMPLATES));
    if (IsSuspended())
        return;
    const IaTemplate* const chosen = ChosenTemplate();
    switch (datum->GetId()) {
    case DB_ID_IMAGEADDRESS:
        // The order decides: the scanner's address comes first, then the template's start, and a
        // changed field shape empties the address, since the old one was written for the old
        // shape. A template without a starting address changes nothing here.
        if (changed == DB_ID_IMAGEADDRESSSCANNER)
            TakeScannerAddress(datum);
        else if (chosen && chosen->starting)
            datum->SetCurrentString(chosen->starting);
        else if (IsIaField(changed))
            datum->SetCurrentString("");
        break;
    case DB_ID_IMAGEADDRESSTEMPLATES:
        // Compares the values and not just the ids, so writing the same shape or level again
        // doesn't turn a chosen template into a custom one.
        if ((IsIaField(changed) && strcmp(modified->GetPreviousString(), modified->GetCurrentStringNoCallback()) != 0) ||
            (IsLevelToFollow(changed) && modified->GetPreviousLong() != modified->GetCurrentLongNoCallback()))
            datum->SetCurrentLong(DB_ID_IMAGEADDRESSTEMPLATES_ENUM_CUSTOM);
        break;
    default:
        if (chosen && IsIaField(datum->GetId()))
            datum->SetCurrentString(chosen->field[datum->GetId() - DB_ID_IMAGEADDRESS_A]);
        break;
    }
}

void CDbIaImpl::FollowInLevel(CDbDatum* datum)
{
    if (IsSuspended())
        return;
    if (ChosenTemplate())
        datum->SetCurrentLong(1);
    // Every template sets the level to 1. After a change of a field, the level is reset only if
    // its field is gone: with level 3 followed and the "333333" shape emptied, HasLevel('3') is
    // false and the level becomes 1. The error key tells of the reset, though no call fails.
    if (IsIaField(ModifiedId()) && LacksLevel(datum->GetCurrentLong())) {
        m_database->SetLastImageAddressError("E_LEVELTOFOLLOWRESET");
        datum->SetCurrentLong(1);
    }
}

void CDbIaImpl::FollowInBatch(CDbDatum* datum)
{
    CDbDatum* const modified = CDbDatum::GetModified();
    const int changed = ModifiedId();
    const bool counter = changed == DB_ID_PAGECOUNT || changed == DB_ID_XFERCOUNT;
    const int value = datum->GetCurrentLong();
    switch (datum->GetId()) {
    case DB_ID_BATCHCOUNT:
        // Enabling with a count of 0 starts at 1; a count that is already there is kept.
        if (changed == DB_ID_BATCHCOUNTENABLED && modified->GetCurrentLong() == kDbTrue && value == 0)
            datum->SetCurrentLong(1);
        if (counter)
            FixAccess(datum);
        break;
    case DB_ID_BATCHCOUNTENABLED:
        // A page or transfer count above zero switches batch counting off, and setting one back to
        // 0 leaves it as it is.
        if (counter && modified->GetCurrentLong() > 0)
            datum->SetCurrentLong(kDbFalse);
        break;
    case DB_ID_BATCHLEVEL: {
        // The fields take a template's shape only later in this pass.
        const IaTemplate* const chosen = ChosenTemplate();
        // Looks in the chosen template because the field datums still hold the old shapes here.
        // With the shapes F and 1, a batch level of 2 finds no '2' and falls back to level 1; with
        // F, 2 and 1, it stays. The lambda reads through the template pointer, so it may be called
        // only after the test for null.
        const auto lacks = [&](int level, char shape) {
            return value == level && std::none_of(std::begin(chosen->field), std::end(chosen->field),
                                                  [=](const char* field) { return field[0] == shape; });
        };
        if (!IsSuspended() && ((IsIaField(changed) && LacksLevel(value)) || (chosen && (lacks(2, '2') || lacks(3, '3')))))
            datum->SetCurrentLong(DB_ID_BATCHLEVEL_ENUM_LEVEL1);
        break;
    }
    case DB_ID_BATCHSTARTFUNCTION:
        // The values of this setting lie one above their level: 3 stands for level 2, hence the
        // subtraction.
        if (!IsSuspended() && IsIaField(changed) && LacksLevel(value - 1))
            datum->SetCurrentLong(DB_ID_BATCHSTARTFUNCTION_ENUM_LEVEL1);
        break;
    default: break;
    }
}

// The scanner pads its counting fields; the starting address doesn't.
void CDbIaImpl::TakeScannerAddress(CDbDatum* datum)
{
    constexpr size_t kMaxAddress = 47;
    std::string address;
    const char* in = Text(DB_ID_IMAGEADDRESSSCANNER);
    // Behind the first field, the position rests on the dot that ended the field before, so the
    // dot is copied and stepped over. With the shapes F, 3, 2 and 1, "BOX.000012.000000.000001"
    // becomes "BOX.12.0.1".
    for (int field = 0; field < kFields && *in; ++field) {
        if (field > 0) {
            address += '.';
            ++in;
        }
        const char* const end = in + strcspn(in, ".");
        // Padding is taken off counting fields alone; in a fixed field, leading zeros and blanks
        // are part of the text.
        const char letter = Text(kIaFields[field])[0];
        if (letter != '\0' && letter != 'F') {
            const char* const begin = in;
            while (in < end && (*in == ' ' || *in == '0'))
                ++in;
            // A field of nothing but padding keeps one zero, or its value would be lost. A field
            // that was empty from the start stays empty.
            if (in == end && begin != end)
                address += '0';
        }
        address.append(in, end);
        in = end;
    }
    // Drops the dots of empty fields at the end: "BOX..." becomes "BOX". With nothing but dots,
    // the search gives npos, which wraps to 0 when 1 is added, and the address ends up empty.
    address.erase(address.find_last_not_of('.') + 1);
    if (address.size() > kMaxAddress) {
        OsLogError("The scanner's image address is too long...<%s>", address.c_str());
        return;
    }
    // Asked before the new address is set, to tell whether the address was still the default one.
    const bool untouched = strcmp(datum->GetPreviousString(), datum->GetDefaultString()) == 0;
    datum->SetCurrentString(address.c_str());
    OsLogDebug("Set DB_ID_IMAGEADDRESS based on scanner's IA: %s", address.c_str());
    if (untouched)
        static_cast<CDbString*>(datum)->Copy(reinterpret_cast<long>(address.c_str()));
}

// A print string must not name a field that the address no longer has.
void CDbIaImpl::CheckForInvalidIa(CDbDatum* sequence, CDbDatum* modified)
{
    constexpr size_t kMaxSequence = 191;
    // Once indexing is no longer by address, the print string is left as it is.
    if (modified->GetId() == DB_ID_INDEXINGFORMAT && modified->GetCurrentLong() != DB_ID_INDEXINGFORMAT_ENUM_IMAGEADDRESS)
        return;
    const size_t slots = sequence->GetSizetMaxString();
    const char* const letters = sequence->GetCurrentString();
    bool invalid = false;
    for (size_t i = 0; !invalid && i < slots && letters[i]; ++i) {
        if (!IsBetween(letters[i], 'A', 'D'))
            continue;
        CDbDatum* const field = m_database->Find(kIaFields[letters[i] - 'A']);
        const EDBACCESS access = field ? field->GetAccess() : DB_ACCESS_UNDEFINED;
        // A letter counts as invalid when its field is missing, has an empty shape or can't be
        // accessed. One such letter is enough to replace the whole string with 'Z' in every slot.
        invalid = !field || !field->GetCurrentString()[0] ||
                  (access != DB_ACCESS_READONLY && access != DB_ACCESS_READWRITE && access != DB_ACCESS_ENABLED);
    }
    if (!invalid)
        return;
    if (slots > kMaxSequence) {
        OsLogSerious("String buffer not big enough");
        return;
    }
    const std::string empty(slots, 'Z');
    sequence->SetCurrentString(empty.c_str());
    OsLogDebug("Wiped out DB_ID_PRINTERWRITESEQUENCESTRING: %s", empty.c_str());
}

// Validation

EDBSTS CDbIaImpl::ValidateAddress(const char* text)
{
    if (IsSuspended())
        return DB_STS_SUCCESS;
    std::string shape[kFields];
    int used = 0;
    for (int i = 0; i < kFields; ++i) {
        shape[i] = Text(kIaFields[i]);
        used += !shape[i].empty();
    }
    const std::string address = text ? text : "";
    const int dots = static_cast<int>(std::count(address.begin(), address.end(), '.'));
    if (used == 0 && address.empty())
        return DB_STS_SUCCESS;
    // Fields are separated by dots, so three shapes in use allow two dots. With no shape in use
    // the limit is -1, and any address that isn't empty is refused here. It also keeps the dots at
    // three or fewer, which the array of parts below depends on.
    if (dots > used - 1) {
        OsLogError("All available fields already in use");
        return Refuse("E_IA_TOOMANYDOTS");
    }

    // An empty field between dots stands for zeros.
    std::string part[kFields];
    size_t at = 0;
    for (int i = 0; i <= dots; ++i) {
        const size_t end = std::min(address.find('.', at), address.size());
        part[i] = address.substr(at, end - at);
        // A trailing empty field is left empty, as it may still be typed, unless it is the fourth.
        // With the shapes F, 3, 2 and 1, six digits to a counting field, "A..5" gives "A",
        // "000000" and "5", while "A." gives "A" and an empty part.
        if (part[i].empty() && (i < dots || i == kFields - 1))
            part[i].assign(Letters(shape[i]), '0');
        at = end + 1;
    }
    // Closes gaps between the shapes, because the address has no dot for an unused field: with
    // just A and C in use, the second part belongs to C. Stable, so that the fields keep their
    // order.
    std::stable_partition(std::begin(shape), std::end(shape), [](const std::string& field) { return !field.empty(); });

    for (int i = 0; i < kFields; ++i) {
        // Parts without a shape are caught here as well, since the length of an empty shape is 0.
        if (Letters(part[i]) > Letters(shape[i])) {
            OsLogError("Length would exceed maximum allowed by template.");
            return Refuse("E_IA_LENGTHTOOLONG");
        }
    }
    for (int i = 0; i < kFields; ++i) {
        const bool fixed = shape[i].starts_with('F');
        // Bytes outside ASCII fail both tests, whether char is signed or not. Empty parts pass.
        const auto allowed = [=](char c) { return fixed ? c >= 0x20 && c <= 0x7E : c >= '0' && c <= '9'; };
        if (std::all_of(part[i].begin(), part[i].end(), allowed))
            continue;
        OsLogError(fixed ? "Values for this field must be printable characters." : "Values for this field must be numeric.");
        return Refuse(fixed ? "E_IA_NOTALPHANUMERIC" : "E_IA_NOTDIGIT");
    }
    return DB_STS_SUCCESS;
}

EDBSTS CDbIaImpl::ValidateField(CDbDatum* datum, const char* text)
{
    // The order counts: with the checks skipped, even a null text is accepted, but during a
    // profile a null text or an unmodifiable field is still refused.
    if (DbAreChecksSkipped())
        return DB_STS_SUCCESS;
    if (!datum->IsModifiable())
        return DB_STS_NOTMODIFIABLE;
    if (!text)
        return DB_STS_BADVALUE;
    if (IsProfileApplied())
        return DB_STS_SUCCESS;

    const std::string value = text;
    const int own = datum->GetId() - DB_ID_IMAGEADDRESS_A;
    // Sums the proposed shape and the current shapes of the other three fields; the field's own
    // old shape must not count.
    int length = Letters(value);
    bool others[256] = {};  // which letters the other fields begin with
    for (int i = 0; i < kFields; ++i) {
        if (i == own)
            continue;
        const std::string other = Text(kIaFields[i]);
        length += Letters(other);
        // An empty shape marks entry 0, which the tests below don't read.
        others[static_cast<unsigned char>(other[0])] = true;
    }
    const int limit = static_cast<int>(datum->GetSizetMaxString());
    if (Letters(value) > limit) {
        OsLogError("The field limit is %d characters (%s)", limit, text);
        return Refuse("E_TOOLARGE9");
    }
    // The three dots take their share of the longest address. The widest templates use 9+6+6+6 or
    // 9+9+9, which is 27, so they need a maximum of at least 30.
    const int total = static_cast<int>(m_database->StringGetMaxLength(DB_ID_IMAGEADDRESS)) - (kFields - 1);
    if (length > total) {
        OsLogError("The total limit is %d characters", total);
        return Refuse("E_TOOLARGE27");
    }
    for (const char c : value) {
        if (!strchr("123F", c)) {
            OsLogError("1, 2, 3 or F are the only valid entries (%s)", text);
            return Refuse("E_ONLY123F");
        }
        if (c != value[0]) {
            OsLogError("1, 2, 3, F cannot be mixed in the same field (%s)", text);
            return Refuse("E_NOMIXING");
        }
    }
    const char level = value.empty() ? '\0' : value[0];
    // Emptying the field that holds level 2 is refused while another field still holds level 3. So
    // levels are built from 2 to 3, and taken away from 3 to 2.
    const bool takeslevel2 = level == '\0' && others['3'] && datum->GetCurrentStringNoCallback()[0] == '2';
    if ((level == '3' && !others['2']) || takeslevel2) {
        OsLogError("To have a level 3 there must be a level 2");
        return Refuse("E_MUSTHAVE3");
    }
    if (level != '\0' && level != 'F' && others[static_cast<unsigned char>(level)]) {
        OsLogError("Can only have one instance of a level in the Image Address");
        return Refuse("E_ONLYONE123");
    }
    return ValidatePrinted(datum, value);
}

// With that field the printed address must still fit its strings.
EDBSTS CDbIaImpl::ValidatePrinted(CDbDatum* field, const std::string& value)
{
    const char fieldletter = static_cast<char>('A' + field->GetId() - DB_ID_IMAGEADDRESS_A);
    CDbDatum* const sequence = m_database->FindDirect(DB_BIN_MACHINE, DB_ID_PRINTERWRITESEQUENCESTRING);
    if (!sequence || sequence->GetAccess() == DB_ACCESS_UNDEFINED)
        return DB_STS_SUCCESS;
    // The print sequence is one run of letters that holds four strings of equal length; kFields
    // serves as their number here. With 48 slots, each string has 12, and the test below falls due
    // at indexes 11, 23, 35 and 47.
    const size_t slots = sequence->GetSizetMaxString() / kFields;
    const int printed = static_cast<int>(m_database->StringGetMaxLength(sequence));
    const char* const letters = sequence->GetCurrentString();
    std::string line;
    for (size_t i = 0; slots > 0 && letters[i]; ++i) {
        char simulated[512] = "";
        // The new shape stands in for the field's own letter, since the datum still has the old
        // one. Other letters are expanded by the database; one that can't be expanded adds
        // nothing.
        if (letters[i] == fieldletter)
            line += value;
        else if (m_database->ConvertPrinterSequenceToSimulation(letters[i], simulated) == DB_STS_SUCCESS)
            line += simulated;
        if ((i + 1) % slots != 0)
            continue;
        if (Letters(line) > printed) {
            OsLogError("This would exceed the maximum allowed number of characters for printer string %d.", printed);
            return Refuse("E_EXCEEDSMAXIMUMPRINTER");
        }
        line.clear();
    }
    return DB_STS_SUCCESS;
}

EDBSTS CDbIaImpl::Validate(CDbDatum* datum, EDBID_WINDOW, const char* text)
{
    if (datum->GetId() == DB_ID_IMAGEADDRESS)
        return ValidateAddress(text);
    if (IsIaField(datum->GetId()))
        return ValidateField(datum, text);
    OsLogSerious("Unrecognized edbid...%d", datum->GetId());
    return DB_STS_FAIL;
}

// Patch heads go through the enum's own check even when the rest is suspended. The levels are then
// compared with the shapes as they are now, so a field must be given its level before a setting
// can refer to it.
EDBSTS CDbIaImpl::Validate(CDbDatum* datum, EDBID_WINDOW window, int value)
{
    const int id = datum->GetId();
    const bool patchhead = IsBetween(id, DB_ID_PATCHHEAD1, DB_ID_PATCHHEAD4);
    if (!patchhead && !IsBetween(id, DB_ID_BATCHENDFUNCTION, DB_ID_BATCHSTARTFUNCTION) && !IsLevelToFollow(id)) {
        OsLogSerious("Unrecognized edbid...%d", id);
        return DB_STS_FAIL;
    }
    if (!patchhead && IsSuspended())
        return DB_STS_SUCCESS;
    const EDBSTS status = static_cast<CDbEnum*>(datum)->CDbEnum::Validate(window, value);
    if (status != DB_STS_SUCCESS || id == DB_ID_BATCHENDFUNCTION)
        return status;

    if (patchhead) {
        if (value == kDbTrue)
            return DB_STS_SUCCESS;
        if (value != kDbFalse) {
            OsLogError("Unrecognized patchhead...%d", value);
            return DB_STS_BADVALUE;
        }
        // One head stays on.
        for (int head = DB_ID_PATCHHEAD1; head <= DB_ID_PATCHHEAD4; ++head) {
            // Looks in the same window and bin. Heads that don't exist there are passed over, so
            // switching off the last one that is on is refused.
            CDbDatum* const other = head == id ? nullptr : CDbDatum::DbDatumFind(window, head, datum->GetBin());
            if (other && other->GetCurrentLong() != kDbFalse)
                return DB_STS_SUCCESS;
        }
        return DB_STS_BADVALUE;
    }

    // Brings the start function down to the level it stands for: 4 asks for a field at level 3,
    // and 2 asks for level 1, which is accepted without one.
    const int level = id == DB_ID_BATCHSTARTFUNCTION ? value - 1 : value;
    if (!LacksLevel(level))
        return DB_STS_SUCCESS;
    if (id == DB_ID_BATCHSTARTFUNCTION) {
        OsLogError(
            "Fail validation to set BatchEndFunction/BatchStartFunction = %d but no defined fields in "
            "ImageAddress_A,B,C or D",
            value);
        return DB_STS_BADVALUE;
    }
    if (id == DB_ID_BATCHLEVEL)
        OsLogError("Fail validation to set BatchLevel = %d but no defined fields in ImageAddress_A,B,C or D", value);
    else
        OsLogError("Fail validation to set LevelToFollow%d = %d but no defined fields in ImageAddress_A,B,C or D",
                   id - DB_ID_LEVELTOFOLLOW1 + 1, value);
    return Refuse("E_LEVELTOFOLLOW");
}

// The patch settings are written as false unless indexing is by address and detection is on. Their
// stored values aren't changed, so they are written again once both conditions hold.
void CDbIaImpl::MakeXml(CDbDatum* datum, long value, EDBDEVICEDATA mask)
{
    if (!IsPatch(datum->GetId())) {
        OsLogSerious("Unrecognized edbid...%d", datum->GetId());
        return;
    }
    const bool detects = IsIndexingByAddress() && Value(DB_ID_PATCHCODEDETECTIONENABLED) == kDbTrue;
    datum->CDbDatum::MakeXml(detects ? value : kDbFalse, mask, nullptr);
}

// The public face

CDbIa::CDbIa(CDatabase* database) : m_pdbiaimpl(OsNew<CDbIaImpl>(database)) {}

// The implementation made in the constructor belongs to this object and ends with it.
CDbIa::~CDbIa()
{
    OsDelete(m_pdbiaimpl);
}

EDBSTS CDbIa::FixDefault(CDbDatum* datum)
{
    OS_FORWARD(m_pdbiaimpl, DB_STS_FAIL);
    return m_pdbiaimpl->FixDefault(datum);
}

EDBSTS CDbIa::FixCurrent(CDbDatum* datum)
{
    OS_FORWARD(m_pdbiaimpl, DB_STS_FAIL);
    return m_pdbiaimpl->FixCurrent(datum);
}

EDBSTS CDbIa::FixAccess(CDbDatum* datum)
{
    OS_FORWARD(m_pdbiaimpl, DB_STS_FAIL);
    return m_pdbiaimpl->FixAccess(datum);
}

EDBSTS CDbIa::Validate(CDbDatum* datum, EDBID_WINDOW window, const char* text)
{
    OS_FORWARD(m_pdbiaimpl, DB_STS_FAIL);
    return m_pdbiaimpl->Validate(datum, window, text);
}

EDBSTS CDbIa::Validate(CDbDatum* datum, EDBID_WINDOW window, long value)
{
    OS_FORWARD(m_pdbiaimpl, DB_STS_FAIL);
    return m_pdbiaimpl->Validate(datum, window, static_cast<int>(value));
}

void CDbIa::MakeXml(CDbDatum* datum, long value, EDBDEVICEDATA mask)
{
    OS_FORWARD(m_pdbiaimpl);
    m_pdbiaimpl->MakeXml(datum, value, mask);
}
