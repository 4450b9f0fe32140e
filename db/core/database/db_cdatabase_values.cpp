#define OS_UNIT "db_cdatabase"
// Reading and changing values. What is allowed always comes from the setting's item in window 0; the value is the
// handle's own.

#include <algorithm>
#include <cstring>
#include <string>

#include "db/core/database/db_cdatabase_state.h"
#include "db/core/settings/db_cdbenum.h"
#include "db/core/settings/db_cdbrange.h"
#include "db/core/settings/db_cdbstring.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"

namespace {

// The kinds' operations exist only on the items of window 0; the copies of the other windows are plain settings.
CDbEnum* EnumOf(CDbDatum* datum)
{
    return datum && datum->GetContainerType() == DB_CONTAINERTYPE_ENUM ? static_cast<CDbEnum*>(datum->Base()) : nullptr;
}

CDbRange* RangeOf(CDbDatum* datum)
{
    return datum && datum->GetContainerType() == DB_CONTAINERTYPE_RANGE ? static_cast<CDbRange*>(datum->Base()) : nullptr;
}

CDbString* StringOf(CDbDatum* datum)
{
    return datum && datum->GetContainerType() == DB_CONTAINERTYPE_STRING ? static_cast<CDbString*>(datum->Base()) : nullptr;
}

bool IsLongContainer(const CDbDatum* datum)
{
    return datum->GetContainerType() == DB_CONTAINERTYPE_ENUM || datum->GetContainerType() == DB_CONTAINERTYPE_RANGE;
}

EDBSTS ValidateLong(CDbDatum* datum, int value)
{
    return datum->GetContainerType() == DB_CONTAINERTYPE_ENUM ? EnumOf(datum)->Validate(datum->GetWindow(), value)
                                                              : RangeOf(datum)->Validate(datum->GetWindow(), value);
}

// Stores an allowed value also where the setting may not be changed; the caller still learns that.
EDBSTS SetWithoutAccess(CDatabase* database, CDbDatum* datum, int value)
{
    const EDBSTS verdict = ValidateLong(datum, value);
    if (verdict != DB_STS_SUCCESS && verdict != DB_STS_NOTMODIFIABLE)
        return verdict;
    datum->SetCurrentLong(value);
    database->FixCurrentAll(datum);
    return verdict;
}

void CheckLong(const CDbDatum* datum)
{
    if (datum->GetDataType() != DB_DATATYPE_LONG)
        OsLogError("%d is not a DB_DATATYPE_LONG...", datum->GetId());
}

// The sheet's write sequence keeps what fits; every other text that is too long is refused.
std::string FittingText(CDbDatum* datum, const char* text)
{
    std::string fitting = text ? text : "";
    if (datum->GetId() != DB_ID_PRINTERWRITESEQUENCESTRING)
        return fitting;
    size_t end = 0;
    for (size_t left = datum->GetSizetMaxString(); end < fitting.size(); ++end)
        if ((fitting[end] & 0xC0) != 0x80 && left-- == 0)
            break;
    fitting.resize(end);
    return fitting;
}

template <class T>
T MissingHandle(EOSLOGFLAG level, T answer)
{
    OsLogAt(level, "Bad a_hdbdatum...");
    return answer;
}

}  // namespace

// Readers

int CDatabase::GetCurrentLong(CDbDatum* datum)
{
    return datum ? datum->GetCurrentLong() : MissingHandle(OS_LOG_SERIOUS, 0);
}

int CDatabase::GetCurrentLongNoCallback(CDbDatum* datum)
{
    if (!datum)
        return MissingHandle(OS_LOG_ERROR, 0);
    CheckLong(datum);
    return datum->GetCurrentLongNoCallback();
}

int CDatabase::GetDefaultLong(CDbDatum* datum)
{
    if (!datum)
        return MissingHandle(OS_LOG_ERROR, 0);
    CheckLong(datum);
    return datum->Base()->GetOwnDefaultLong();
}

int CDatabase::GetPreviousLong(CDbDatum* datum)
{
    if (!datum)
        return MissingHandle(OS_LOG_ERROR, 0);
    CheckLong(datum);
    return datum->GetPreviousLong();
}

int CDatabase::GetProfileLong(CDbDatum* datum)
{
    if (!datum)
        return MissingHandle(OS_LOG_ERROR, 0);
    CheckLong(datum);
    return datum->GetProfileLong();
}

const char* CDatabase::GetCurrentString(CDbDatum* datum)
{
    return datum ? datum->GetCurrentString() : MissingHandle<const char*>(OS_LOG_ERROR, nullptr);
}

const char* CDatabase::GetDefaultString(CDbDatum* datum)
{
    return datum ? datum->GetDefaultString() : MissingHandle<const char*>(OS_LOG_ERROR, nullptr);
}

EDBACCESS CDatabase::GetAccess(CDbDatum* datum)
{
    return datum ? datum->GetAccess() : MissingHandle(OS_LOG_ERROR, DB_ACCESS_UNDEFINED);
}

int CDatabase::GetDeviceData(CDbDatum* datum)
{
    if (!datum)
        return MissingHandle(OS_LOG_ERROR, 0);
    return datum->GetAccess() == DB_ACCESS_UNDEFINED ? 0 : datum->GetDeviceData();
}

bool CDatabase::IsValueMatch(CDbDatum* a, CDbDatum* b)
{
    if (!a || !b)
        return MissingHandle(OS_LOG_ERROR, false);
    if (a->GetDataType() != b->GetDataType())
        return false;
    switch (a->GetDataType()) {
    case DB_DATATYPE_LONG: return a->GetCurrentLong() == b->GetCurrentLong();
    case DB_DATATYPE_STRING: return strcmp(a->GetCurrentString(), b->GetCurrentString()) == 0;
    default: OsLogError("Unrecognized datatype...%d", a->GetDataType()); return true;
    }
}

// Setters

EDBSTS CDatabase::SetCurrentLong(CDbDatum* datum, int value, bool force)
{
    if (!datum)
        return MissingHandle(OS_LOG_SERIOUS, DB_STS_FAIL);
    if (!IsLongContainer(datum)) {
        OsLogSerious("Bad container...");
        return DB_STS_BADCONTAINER;
    }
    if (value == datum->GetCurrentLong() && !force && !m_state->setalways && !EnumIsSelectionList(datum)) {
        OsLogDebug(">>> CDatabase::SetCurrentLong(%s)...%d (no change, skipping)", GetName(datum), value);
        return DB_STS_SUCCESS;
    }
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDatabase::SetCurrentLong(%s)...%d %d", GetName(datum), value, force);

    const EDBSTS verdict = ValidateLong(datum, value);
    if (verdict != DB_STS_SUCCESS) {
        // A time-out that the scanner tells is moved to the nearest limit.
        const bool timeout = datum->GetId() == DB_ID_ENERGYSTAR || datum->GetId() == DB_ID_POWEROFFTIMEOUT;
        if (!timeout || !TestDbState(DB_STATE_DEVICEEXCHANGE))
            return verdict;
        if (const int max = RangeGetCurrentMax(datum); value > max) {
            OsLogError("SetCurrentLong - '%s' - Snapped Range value down to Maximum: %ld...", GetName(datum), long{max});
            value = max;
        }
        if (const int min = RangeGetCurrentMin(datum); value < min) {
            OsLogError("SetCurrentLong - '%s' - Snapped Range value up to Minimum: %ld...", GetName(datum), long{min});
            value = min;
        }
    }
    // A counter that the settings window resets stays so, also after its Cancel: the part is new.
    const bool counter = datum->GetLookup() && datum->GetLookup()->groups == DB_GROUP_METER && TestDbState(DB_STATE_GUI);
    if (datum->IsToldByScanner() && datum->LivesInScanner() && !TestDbState(DB_STATE_DEVICEEXCHANGE) && !counter)
        m_state->told->push_back({datum, datum->GetCurrentLongNoCallback()});
    datum->SetCurrentLong(value);
    if (!force)
        FixCurrentAll(datum);
    else if (CDbEnum* const list = EnumOf(datum))
        list->FixCurrent();
    else
        RangeOf(datum)->FixCurrent();
    return verdict;
}

EDBSTS CDatabase::ForceCurrentLong(CDbDatum* datum, int value)
{
    if (!datum) {
        OsLogError("Invalid HDBDATUM...");
        return DB_STS_FAIL;
    }
    if (!IsLongContainer(datum)) {
        OsLogError("Bad container...");
        return DB_STS_BADCONTAINER;
    }
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDatabase::ForceCurrentLong(%s)", GetName(datum));
    return SetWithoutAccess(this, datum, value);
}

EDBSTS CDatabase::SetCurrentLongIgnoreAccess(CDbDatum* datum, int value)
{
    if (!datum)
        return MissingHandle(OS_LOG_ERROR, DB_STS_FAIL);
    if (!IsLongContainer(datum)) {
        OsLogError("Bad container...");
        return DB_STS_BADCONTAINER;
    }
    if (value == datum->GetCurrentLong() && !TestDbState(DB_STATE_COMMAND) && !TestDbState(DB_STATE_GUI))
        return DB_STS_SUCCESS;
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDatabase::SetCurrentLongIgnoreAccess(%s)", GetName(datum));
    return SetWithoutAccess(this, datum, value);
}

EDBSTS CDatabase::ResetCurrent(CDbDatum* datum)
{
    if (!datum) {
        OsLogError("Invalid hdbdatum...");
        return DB_STS_FAIL;
    }
    if (datum->GetWindow() != 0) {
        datum->SetCurrentLong(datum->Base()->GetOwnDefaultLong());
        FixCurrentAll(datum);
        return DB_STS_SUCCESS;
    }
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDatabase::ResetCurrent(%s)", GetName(datum));
    switch (datum->GetContainerType()) {
    case DB_CONTAINERTYPE_ENUM: EnumOf(datum)->Reset(); break;
    case DB_CONTAINERTYPE_RANGE: RangeOf(datum)->Reset(); break;
    case DB_CONTAINERTYPE_STRING: StringOf(datum)->Reset(); break;
    default: OsLogError("Bad container..."); return DB_STS_BADCONTAINER;
    }
    // A length may be the default of a longer sheet than there is now. Others follow it, so it is made to fit first.
    if (datum->GetId() == DB_ID_SUPPORTEDSIZES || datum->GetId() == DB_ID_WINDOWSIZE)
        FixImagePresetFromPhysicalHeightAdjust(datum);
    else if (datum->GetId() == DB_ID_FRAMEHEIGHT)
        FixRangeFromPhysicalHeightAdjust(datum, false, false);
    FixCurrentAll(datum);
    return DB_STS_SUCCESS;
}

EDBSTS CDatabase::SetCurrentString(CDbDatum* datum, const char* text)
{
    CDbString* const string = StringOf(datum);
    if (!string)
        return MissingHandle(OS_LOG_ERROR, datum ? DB_STS_BADCONTAINER : DB_STS_FAIL);
    std::string value = FittingText(datum, text);
    const EDBSTS verdict = string->Validate(datum->GetWindow(), text ? value.c_str() : nullptr);
    if (verdict == DB_STS_NOTMODIFIABLE) {
        const char* const current = datum->GetCurrentStringNoCallback();
        if (value != current) {
            OsLogDebug("Proposed string value ('%s') denied. Using original value ('%s')...", value.c_str(), current);
            value = current;
        }
    } else if (verdict != DB_STS_SUCCESS) {
        return verdict;
    }
    const EDBSTS status = datum->SetCurrentString(value.c_str());
    if (status == DB_STS_SUCCESS)
        FixCurrentAll(datum);
    return status;
}

EDBSTS CDatabase::ForceCurrentString(CDbDatum* datum, const char* text)
{
    CDbString* const string = StringOf(datum);
    if (!string)
        return MissingHandle(OS_LOG_ERROR, datum ? DB_STS_BADCONTAINER : DB_STS_FAIL);
    const std::string value = FittingText(datum, text);
    const EDBSTS verdict = string->Validate(datum->GetWindow(), text ? value.c_str() : nullptr);
    if (verdict != DB_STS_SUCCESS && verdict != DB_STS_NOTMODIFIABLE)
        return verdict;
    const EDBSTS status = datum->SetCurrentString(value.c_str());
    if (status == DB_STS_SUCCESS)
        FixCurrentAll(datum);
    return status;
}

EDBSTS CDatabase::SetAccess(CDbDatum* datum, EDBACCESS access)
{
    if (!datum)
        return MissingHandle(OS_LOG_ERROR, DB_STS_BADARG);
    datum->SetAccess(access);
    return DB_STS_SUCCESS;
}

EDBSTS CDatabase::SetAccessFromId(EDBID id, EDBACCESS access)
{
    if (id < 1 || id >= kDbLastId) {
        OsLogError("Bad a_edbid...%d", id);
        return DB_STS_FAIL;
    }
    const EDBID_WINDOW window = GetWindow();
    const EDBBIN bin = GetBinFromWindowBin(GetWindowBin());
    CDbDatum* datum = CDbDatum::DbDatumFind(window, id, DB_BIN_MACHINE);
    if (!datum)
        datum = CDbDatum::DbDatumFind(window, id, bin);
    if (!datum) {
        OsLogAt(OS_LOG_NOTFOUND, "edbid not found...%d camera:%d", id, bin);
        return DB_STS_FAIL;
    }
    return SetAccess(datum, access);
}

// Enumerations

namespace {

// The item of an enumeration that the model supports; else says why there is none.
CDbEnum* SupportedEnum(CDatabase* database, CDbDatum* datum, EOSLOGFLAG missing)
{
    if (!datum) {
        OsLogAt(missing, "a_hdbdatum is NULL...");
        return nullptr;
    }
    CDbEnum* const list = EnumOf(datum);
    if (!list)
        OsLogError("%s isn't a CENUM...", database->GetName(datum));
    else if (datum->GetAccess() == DB_ACCESS_UNDEFINED)
        OsLogError("%s isn't in this database...", database->GetName(datum));
    else
        return list;
    return nullptr;
}

// 0 with the item, or the status of a handle that is none.
EDBSTS ChangeableEnum(CDbDatum* datum, CDbEnum*& list)
{
    list = EnumOf(datum);
    if (list)
        return DB_STS_SUCCESS;
    if (datum)
        return DB_STS_BADCONTAINER;
    OsLogSerious("a_hdbdatum is NULL...");
    return DB_STS_FAIL;
}

}  // namespace

int CDatabase::EnumGetCurrentItemCount(CDbDatum* datum)
{
    CDbEnum* const list = EnumOf(datum);
    return list ? list->GetCurrentItemCount() : 0;
}

int CDatabase::EnumGetCurrentItemCount(EDBID id)
{
    CDbDatum* const datum = Find(id);
    if (!datum) {
        OsLogError("Unsupported id...%d", id);
        return 0;
    }
    return EnumGetItemCount(datum);
}

int CDatabase::EnumGetCurrentItem(CDbDatum* datum, int index)
{
    CDbEnum* const list = EnumOf(datum);
    return list ? list->GetCurrentItem(index) : 0;
}

int CDatabase::EnumGetItemCount(CDbDatum* datum)
{
    CDbEnum* const list = SupportedEnum(this, datum, OS_LOG_ERROR);
    return list ? list->GetCurrentItemCount() : 0;
}

int CDatabase::EnumGetItem(CDbDatum* datum, int index)
{
    return EnumGetCurrentItem(datum, index);
}

EDBSTS CDatabase::EnumAddItem(CDbDatum* datum, int value)
{
    CDbEnum* list;
    const EDBSTS status = ChangeableEnum(datum, list);
    return status == DB_STS_SUCCESS ? list->AddCurrentItem(value) : status;
}

EDBSTS CDatabase::EnumDeleteItem(CDbDatum* datum, int value)
{
    CDbEnum* list;
    const EDBSTS status = ChangeableEnum(datum, list);
    return status == DB_STS_SUCCESS ? list->DeleteCurrentItem(value) : status;
}

EDBSTS CDatabase::EnumDeleteAllItems(CDbDatum* datum)
{
    CDbEnum* list;
    const EDBSTS status = ChangeableEnum(datum, list);
    if (status == DB_STS_BADCONTAINER)
        OsLogError("a_hdbdatum is not an enumeration...");
    if (list)
        list->DeleteAllCurrentItems();
    return status;
}

int CDatabase::EnumHasCurrentItem(CDbDatum* datum, int value)
{
    CDbEnum* const list = SupportedEnum(this, datum, OS_LOG_SERIOUS);
    return list ? list->HasCurrentItem(value) : 0;
}

int CDatabase::EnumHasDefaultItem(CDbDatum* datum, int value)
{
    CDbEnum* const list = SupportedEnum(this, datum, OS_LOG_SERIOUS);
    return list ? list->HasDefaultItem(value) : 0;
}

int CDatabase::EnumGetDefaultItemCount(CDbDatum* datum)
{
    CDbEnum* const list = SupportedEnum(this, datum, OS_LOG_SERIOUS);
    return list ? list->GetDefaultItemCount() : 0;
}

int CDatabase::EnumGetDefaultItem(CDbDatum* datum, int index)
{
    if (!datum) {
        OsLogSerious("a_hdbdatum is NULL...");
        return 0;
    }
    CDbEnum* const list = EnumOf(datum);
    return list ? list->GetDefaultItem(index) : 0;
}

EDBSTS CDatabase::EnumAddDefaultItem(CDbDatum* datum, int value)
{
    CDbEnum* list;
    const EDBSTS status = ChangeableEnum(datum, list);
    return status == DB_STS_SUCCESS ? list->AddDefaultItem(value) : status;
}

EDBSTS CDatabase::EnumDeleteDefaultItem(CDbDatum* datum, int value)
{
    CDbEnum* list;
    const EDBSTS status = ChangeableEnum(datum, list);
    return status == DB_STS_SUCCESS ? list->DeleteDefaultItem(value) : status;
}

EDBSTS CDatabase::EnumDeleteAllDefaultItems(CDbDatum* datum)
{
    if (!datum) {
        OsLogError("a_hdbdatum is NULL...");
        return DB_STS_BADARG;
    }
    CDbEnum* const list = EnumOf(datum);
    if (!list) {
        OsLogError("a_hdbdatum is not an enumeration...");
        return DB_STS_BADCONTAINER;
    }
    list->DeleteAllDefaultItems();
    return DB_STS_SUCCESS;
}

bool CDatabase::EnumIsSelectionList(CDbDatum* datum)
{
    const CDbEnum* const list = EnumOf(datum);
    return list && list->IsSelectionList();
}

int CDatabase::EnumMatchAcrossBins(CDbDatum* datum)
{
    CDbEnum* const list = EnumOf(datum);
    return list ? list->MatchAcrossBins() : 1;
}

// Ranges and strings

namespace {

int RangeLimit(CDbDatum* datum, int (CDbRange::*limit)(), const char* missing = "a_hdbdatum is NULL...")
{
    if (CDbRange* const range = RangeOf(datum))
        return (range->*limit)();
    if (datum)
        OsLogError("a_hdbdatum not a range...%d", datum->GetId());
    else
        OsLogError("%s", missing);
    return 0;
}

}  // namespace

// clang-format off
int CDatabase::RangeGetCurrentMin(CDbDatum* datum) { return RangeLimit(datum, &CDbRange::GetMin, "Bad a_hdbdatum..."); }
int CDatabase::RangeGetCurrentMax(CDbDatum* datum) { return RangeLimit(datum, &CDbRange::GetMax); }
int CDatabase::RangeGetCurrentStep(CDbDatum* datum) { return RangeLimit(datum, &CDbRange::GetStep); }
int CDatabase::RangeGetDefaultMin(CDbDatum* datum) { return RangeLimit(datum, &CDbRange::GetDefaultMin); }
int CDatabase::RangeGetDefaultMax(CDbDatum* datum) { return RangeLimit(datum, &CDbRange::GetDefaultMax); }
int CDatabase::RangeGetDefaultStep(CDbDatum* datum) { return RangeLimit(datum, &CDbRange::GetDefaultStep); }
// clang-format on

EDBSTS CDatabase::RangeSetCurrent(CDbDatum* datum, int current, int min, int max, int step)
{
    CDbRange* const range = RangeOf(datum);
    if (!range) {
        RangeLimit(datum, nullptr);  // says why
        return DB_STS_BADARG;
    }
    // The limits belong to window 0; another window only has a value.
    if (datum->GetWindow() != 0)
        return SetCurrentLong(datum, current, false);
    const EDBSTS status = range->SetCurrent(current, min, max, step);
    if (status == DB_STS_SUCCESS)
        FixCurrentAll(datum);
    return status;
}

EDBSTS CDatabase::RangeSetDefault(CDbDatum* datum, int value, int min, int max, int step)
{
    CDbRange* const range = RangeOf(datum);
    if (!range) {
        RangeLimit(datum, nullptr);
        return DB_STS_BADARG;
    }
    return range->SetDefault(value, min, max, step);
}

int CDatabase::RangeMatchAcrossBins(CDbDatum* datum)
{
    CDbRange* const range = RangeOf(datum);
    return range ? range->MatchAcrossBins() : 1;
}

size_t CDatabase::StringGetMaxLength(CDbDatum* datum)
{
    if (!datum)
        OsLogError("a_hdbdatum is null...");
    else if (!StringOf(datum))
        OsLogError("%s isn't a CSTRING...", GetName(datum));
    else if (datum->GetAccess() == DB_ACCESS_UNDEFINED)
        OsLogError("%s isn't in this database...", GetName(datum));
    else
        return datum->GetSizetMaxString();
    return 0;
}

size_t CDatabase::StringGetMaxLength(EDBID id)
{
    CDbDatum* const datum = Find(id);
    if (!datum)
        OsLogError("Unsupported id...%d", id);
    else if (!StringOf(datum))
        OsLogError("a_edbid not a string...%d", id);
    else
        return datum->GetSizetMaxString();
    return 0;
}

int CDatabase::StringContains(const char* text, int count, char c)
{
    return static_cast<int>(std::count(text, text + count, c));
}

bool CDatabase::IsSameList(const long* a, long n, const long* b, long m)
{
    const auto covers = [](const long* list, long count, const long* of, long others) {
        return std::all_of(of, of + others,
                           [=](long value) { return std::find(list, list + count, value) != list + count; });
    };
    return n == m && covers(a, n, b, m) && covers(b, m, a, n);
}

// By id

namespace {

CDbDatum* FindById(CDatabase* database, EDBID id)
{
    CDbDatum* const datum = database->Find(id);
    if (!datum)
        OsLogError("Unsupported id...%d", id);
    return datum;
}

EDBSTS SetStringById(CDatabase* database, EDBID id, const char* text, EDBSTS (CDbDatum::*set)(const char*))
{
    CDbDatum* const datum = FindById(database, id);
    const EDBSTS status = datum ? (datum->*set)(text) : DB_STS_FAIL;
    if (status == DB_STS_SUCCESS)
        database->FixCurrentAll(datum);
    return status;
}

}  // namespace

// clang-format off
int CDatabase::GetCurrentLongFromId(EDBID id) { return GetCurrentLong(Find(id)); }
int CDatabase::GetDefaultLongFromId(EDBID id) { return GetDefaultLong(Find(id)); }
EDBSTS CDatabase::SetCurrentLongFromId(EDBID id, int value, bool force) { return SetCurrentLong(Find(id), value, force); }
EDBSTS CDatabase::ForceCurrentLongFromId(EDBID id, int value) { return ForceCurrentLong(Find(id), value); }
int CDatabase::GetCurrentLongFromIdBin(EDBID id, EDBBIN bin) { return GetCurrentLong(FindInBin(bin, id)); }
// clang-format on

EDBSTS CDatabase::SetCurrentLongFromIdBin(EDBID id, EDBBIN bin, int value)
{
    return SetCurrentLong(FindInBin(bin, id), value, false);
}

EDBSTS CDatabase::ResetCurrentFromId(EDBID id)
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDatabase::ResetCurrentFromId()");
    CDbDatum* const datum = FindById(this, id);
    return datum ? ResetCurrent(datum) : DB_STS_FAIL;
}

const char* CDatabase::GetCurrentStringFromId(EDBID id)
{
    CDbDatum* const datum = FindById(this, id);
    return datum ? datum->GetCurrentString() : nullptr;
}

const char* CDatabase::GetCurrentStringNoCallback(EDBID id)
{
    const CDbDatum* const datum = Find(id);
    return datum ? datum->GetCurrentStringNoCallback() : nullptr;
}

EDBSTS CDatabase::SetCurrentStringFromId(EDBID id, const char* text)
{
    return SetStringById(this, id, text, &CDbDatum::SetCurrentString);
}

EDBSTS CDatabase::ForceCurrentStringFromId(EDBID id, const char* text)
{
    return SetStringById(this, id, text, &CDbDatum::ForceCurrentString);
}

EDBSTS CDatabase::ValidateLongFromId(EDBID id, int value)
{
    CDbDatum* const datum = FindById(this, id);
    if (!datum)
        return DB_STS_FAIL;
    if (!IsLongContainer(datum)) {
        OsLogError("Bad container...");
        return DB_STS_BADCONTAINER;
    }
    return datum->GetCurrentLong() == value ? DB_STS_SUCCESS : ValidateLong(datum, value);
}

int CDatabase::GetContainerTypeFromId(EDBID id)
{
    const CDbDatum* const datum = id ? Find(id) : nullptr;
    return datum ? datum->GetContainerType() : 0;
}

EDBACCESS CDatabase::GetAccessFromId(EDBID id, EDBBIN bin)
{
    const CDbDatum* const datum = !id ? nullptr : bin == DB_BIN_LAST ? Find(id) : FindInBin(bin, id);
    return datum ? datum->GetAccess() : DB_ACCESS_UNDEFINED;
}

CDbDatum* CDatabase::IsAnyWasModified(EDBID id)
{
    for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin) {
        CDbDatum* const datum = FindInBin(static_cast<EDBBIN>(bin), id);
        if (datum && datum->WasModified())
            return datum;
    }
    return nullptr;
}
