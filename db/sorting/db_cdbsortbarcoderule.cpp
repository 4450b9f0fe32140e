#define OS_UNIT "db_cdbsortbarcoderule"

#include "db/sorting/db_cdbsortbarcoderule.h"

#include <algorithm>
#include <cstring>

#include "db/core/database/db_cdatabase.h"
#include "db/core/model/db_cdbconfig.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"

namespace {

constexpr int kCodeLongestString = 32;  // characters
constexpr int kCodeSmallestRegion = 1200;
constexpr int kCodeRegionStep = 12;  // reported, not enforced

}  // namespace

// clang-format off
constinit const DbSortField<CDbSortBarcodeRule> CDbSortBarcodeRule::kFields[] = {
    {&CDbSortBarcodeRule::m_type,        "         SortBarcodeType........................", {"sortbarcodetype", s_sortBarcodeTypeUI}},
    {&CDbSortBarcodeRule::m_side,        "         SortBarcodeSide........................", {"sortbarcodeside", s_sortBarcodeSideUI}},
    {&CDbSortBarcodeRule::m_index,       "         SortBarcodeIndex.......................", "sortbarcodeindex", DbSortSetting::Typed},
    {&CDbSortBarcodeRule::m_comparemode, "         SortBarcodeCompareMode.................", {"sortbarcodecomparemode", s_sortBarcodeCompareModeUI}},
    {&CDbSortBarcodeRule::m_modenumber,  "         SortBarcodeCompareModeNumber...........", {"sortbarcodecomparemodenumber", s_sortBarcodeCompareModeNumberUI}},
    {&CDbSortBarcodeRule::m_modestring,  "         SortBarcodeCompareModeString...........", {"sortbarcodecomparemodestring", s_sortBarcodeCompareModeStringUI}},
    {&CDbSortBarcodeRule::m_number,      "         SortBarcodeCompareNumber...............", {"sortbarcodecomparenumber", {}, DbSortSetting::Typed}},
    {&CDbSortBarcodeRule::m_string,      "         SortBarcodeCompareString...............", {"sortbarcodecomparestring", {}, DbSortSetting::Typed}},
    {&CDbSortBarcodeRule::m_lengthmode,  "         SortBarcodeLengthMode..................", {"sortbarcodelengthmode", s_sortBarcodeLengthModeUI}},
    {&CDbSortBarcodeRule::m_length1,     "         SortBarcodeLength1.....................", "sortbarcodelength1"},
    {&CDbSortBarcodeRule::m_length2,     "         SortBarcodeLength2.....................", "sortbarcodelength2"},
    {&CDbSortBarcodeRule::m_searchmode,  "         SortBarcodeSearchMode..................", {"barcodesearchmode", s_sortBarcodeSearchModeUI, DbSortSetting::Model}},
    {&CDbSortBarcodeRule::m_searcharea,  "         SortBarcodeSearchArea..................", {"barcodesearcharea", s_sortBarcodeSearchAreaUI, DbSortSetting::Model}},
    {&CDbSortBarcodeRule::m_offsetx,     "         SortBarcodeImageOffsetX................", "imageoffsetx"},
    {&CDbSortBarcodeRule::m_offsety,     "         SortBarcodeImageOffsetY................", "imageoffsety"},
    {&CDbSortBarcodeRule::m_width,       "         SortBarcodeImageWidth..................", "imagewidth"},
    {&CDbSortBarcodeRule::m_height,      "         SortBarcodeImageHeight.................", "imageheight"},
};
// clang-format on

CDbSortBarcodeRule::CDbSortBarcodeRule(CDbSorter* sorter) : CDbSortItem(sorter, 0)
{
    Initialize();
}

void CDbSortBarcodeRule::Initialize()
{
    const int shortest = m_pDbSorter->RangeGetMin("sortbarcodelength");
    m_length1 = m_length2 = {shortest, shortest, m_pDbSorter->RangeGetMax("sortbarcodelength"), 1};
    m_index = {0, 0, BarcodeCount(), 1};
    InitSortBarcodeImageOffsetX();
    InitSortBarcodeImageOffsetY();
    InitSortBarcodeImageWidth();
    InitSortBarcodeImageHeight();
    m_number.SetCurrentString("1");
    m_string.SetCurrentString("?");
    constexpr std::pair<Value, const char*> kUsual[] = {
        {Type, "any1d"},
        {Side, "front"},
        {CompareMode, "none"},
        {ModeNumber, "equal"},
        {ModeString, "equal"},
        {LengthMode, "any"},
        {SearchMode, "horizontalandvertical"},
        {SearchArea, "entiredocument"},
    };
    for (const auto& [value, usual] : kUsual)
        (this->*kFields[value].text).SetCurrentString(m_pDbSorter->FirstValue(kFields[value].setting, usual));
}

int CDbSortBarcodeRule::LongestSheet() const
{
    return m_pDbSorter->GetDatabase()->GetDbConfig()->RangeGetMax("sheetheight", DB_CONFIGTARGET_MODEL);
}

int CDbSortBarcodeRule::SheetHeight() const
{
    CDatabase* const database = m_pDbSorter->GetDatabase();
    return database->Find(DB_ID_PHYSICALHEIGHTADJUST) ? database->GetCurrentLongFromId(DB_ID_PHYSICALHEIGHTADJUST)
                                                      : LongestSheet();
}

// A sheet may lie on its side.
int CDbSortBarcodeRule::SheetWidth() const
{
    return std::max(SheetHeight(),
                    m_pDbSorter->GetDatabase()->GetDbConfig()->RangeGetMax("sheetwidth", DB_CONFIGTARGET_MODEL));
}

CDbSortRange CDbSortBarcodeRule::RegionOffset(int sheet)
{
    return {0, 0, sheet - kCodeSmallestRegion, kCodeRegionStep};
}

CDbSortRange CDbSortBarcodeRule::RegionSize(int sheet)
{
    return {sheet, kCodeSmallestRegion, sheet, kCodeRegionStep};
}

// What is accepted

int CDbSortBarcodeRule::BarcodeCount() const
{
    return m_pDbSorter->GetDatabase()->GetDbConfig()->RangeGetMax("barcodecount", DB_CONFIGTARGET_ADF);
}

bool CDbSortBarcodeRule::Lists(Value value, const char* text) const
{
    return m_pDbSorter->ValidateEnum(kFields[value].setting, text);
}

bool CDbSortBarcodeRule::Holds(const CDbSortRange& range, const char* text)
{
    const std::optional<int> number = DbSortNumber(text);
    return number && range.Holds(*number);
}

bool CDbSortBarcodeRule::ValidateSortBarcodeIndex(const char* text) const
{
    const std::optional<int> index = DbSortDigits(text);
    if (!index || *index == 0)  // 0: any
        return index.has_value();
    if (m_pDbSorter->GetDatabase()->ConfigExists("barcodecount_adf_rangemax", DB_CONFIGTARGET_MODEL))
        return *index <= BarcodeCount();
    OsLogError("ValidateSortBarcodeIndex() - couldn't find <barcodecount> inquiry value...");
    return false;
}

bool CDbSortBarcodeRule::ValidateSortBarcodeCompareNumber(const char* text) const
{
    const int fewest = m_pDbSorter->RangeGetMin("sortbarcodecomparenumberdigits");
    const int most = m_pDbSorter->RangeGetMax("sortbarcodecomparenumberdigits");
    if (most == 0) {
        OsLogError("ValidateSortBarcodeCompareNumber() - couldn't find <sortbarcodecomparenumberdigits> inquiry value...");
        return false;
    }
    if (!DbSortNumber(text))
        return false;
    if (const ptrdiff_t digits = std::ssize(std::string_view(text)); digits >= fewest && digits <= most)
        return true;
    OsLogError("ValidateSortBarcodeCompareNumber() - number of digits in input value <%s> is out of range: <%d>-<%d>...",
               text, fewest, most);
    return false;
}

// No CDATA section can hold the end of one.
bool CDbSortBarcodeRule::ValidateSortBarcodeCompareString(const char* text) const
{
    const int characters = COsString::SUtf8Len(text);
    return characters > 0 && characters <= kCodeLongestString && !strstr(text, "]]>");
}

// Storing

EOSSTS CDbSortBarcodeRule::RefuseValue(Value value, const char* text)
{
    const char* const prefix = value >= OffsetX ? "sortbarcode" : value >= SearchMode ? "sort" : "";
    OsLogError("Invalid Value for '%s%s'...<%s>", prefix, kFields[value].setting.id, text);
    return OS_STS_FAIL;
}

EOSSTS CDbSortBarcodeRule::Revert(Value value)
{
    Mark(value, value);
    return OS_STS_BADARG;
}

void CDbSortBarcodeRule::Mark(Value first, Value last)
{
    for (int value = first; value <= last; ++value)
        kFields[value].Of(*this).SetModified();
}

EOSSTS CDbSortBarcodeRule::SetText(Value value, const char* text, bool valid)
{
    if (!valid)
        return RefuseValue(value, text);
    (this->*kFields[value].text).SetCurrentString(text);
    return OS_STS_SUCCESS;
}

EOSSTS CDbSortBarcodeRule::SetLength(Value value, const char* text, bool valid)
{
    if (!valid) {
        RefuseValue(value, text);
        return Revert(value);
    }
    CDbSortRange& length = this->*kFields[value].range;
    if (const EOSSTS status = CDbSorter::SetSortRange(length, text, length.GetMin(), length.GetMax()))
        return status;
    if (m_lengthmode == "between" && m_length1.GetCurrent() > m_length2.GetCurrent())
        (value == Length1 ? m_length2 : m_length1).SetCurrent(length.GetCurrent(), /*clamp=*/true);
    return OS_STS_SUCCESS;
}

EOSSTS CDbSortBarcodeRule::SetRegion(Value value, const char* text, bool valid)
{
    const std::optional<int> number = DbSortDigits(text);
    if (!number)
        return OS_STS_FAIL;
    CDbSortRange& range = this->*kFields[value].range;
    // A stored region keeps its size although the sheets were made shorter since.
    if (m_pDbSorter->IsLoading() && *number > range.GetMax() && *number <= LongestSheet())
        range.SetMax(*number);
    else if (!valid)
        return RefuseValue(value, text);
    range.SetCurrent(*number, /*clamp=*/false);
    return OS_STS_SUCCESS;
}

EOSSTS CDbSortBarcodeRule::SetSortBarcodeIndex(const char* text)
{
    return ValidateSortBarcodeIndex(text) ? CDbSorter::SetSortRange(m_index, text, 0, BarcodeCount())
                                          : RefuseValue(Index, text);
}

EOSSTS CDbSortBarcodeRule::SetSortBarcodeCompareNumber(const char* text)
{
    if (ValidateSortBarcodeCompareNumber(text))
        return SetText(Number, text, /*valid=*/true);
    if (!*text) {
        OsLogDebug("SetSortBarcodeCompareNumber() - number of digits in input value is zero...");
        return OS_STS_FAIL;
    }
    OsLogError("Invalid Value for 'sortbarcodecomparenumber'...<%s>. Reverting to previous value...", text);
    return Revert(Number);
}

EOSSTS CDbSortBarcodeRule::SetSortBarcodeCompareString(const char* text)
{
    if (!*text) {
        OsLogDebug("SetSortBarcodeCompareString() - number of characters in input value is zero...");
        return OS_STS_FAIL;
    }
    return SetText(String, text, ValidateSortBarcodeCompareString(text)) == OS_STS_SUCCESS ? OS_STS_SUCCESS : Revert(String);
}

// A mode marks the values whose access follows from it.

EOSSTS CDbSortBarcodeRule::SetSortBarcodeType(const char* text)
{
    if (const EOSSTS status = SetText(Type, text, ValidateSortBarcodeType(text)))
        return status;
    if (m_type == "nonedetected") {
        SetSortBarcodeCompareMode("none");
        SetSortBarcodeLengthMode("any");
    }
    Mark(Index, Length2);
    return OS_STS_SUCCESS;
}

EOSSTS CDbSortBarcodeRule::SetSortBarcodeCompareMode(const char* text)
{
    if (const EOSSTS status = SetText(CompareMode, text, ValidateSortBarcodeCompareMode(text)))
        return status;
    Mark(ModeNumber, String);
    return OS_STS_SUCCESS;
}

EOSSTS CDbSortBarcodeRule::SetSortBarcodeLengthMode(const char* text)
{
    if (const EOSSTS status = SetText(LengthMode, text, ValidateSortBarcodeLengthMode(text)))
        return status;
    if (m_lengthmode == "between" && m_length2.GetCurrent() < m_length1.GetCurrent())
        m_length2.SetCurrent(m_length1.GetCurrent(), /*clamp=*/true);
    Mark(Length1, Length2);
    return OS_STS_SUCCESS;
}

EOSSTS CDbSortBarcodeRule::SetSortBarcodeSearchArea(const char* text)
{
    if (const EOSSTS status = SetText(SearchArea, text, ValidateSortBarcodeSearchArea(text)))
        return status;
    Mark(Index, Index);
    Mark(OffsetX, Height);
    return OS_STS_SUCCESS;
}

// Access and forms

// Whether the modes give a value a meaning; the device form has only these.
bool CDbSortBarcodeRule::Applies(Value value) const
{
    switch (value) {
    case ModeNumber:
    case Number: return m_comparemode == "number";
    case ModeString:
    case String: return m_comparemode == "string";
    case Length1: return m_lengthmode != "any";
    case Length2: return m_lengthmode == "between";
    default: return value < OffsetX || m_searcharea == "partialdocument";
    }
}

void CDbSortBarcodeRule::Validate()
{
    const bool absent = m_type == "nonedetected";
    for (int value = 0; value < Values; ++value) {
        const bool pointless = (absent && value >= Index && value <= Length2) || (value == Index && Applies(OffsetX));
        kFields[value].Of(*this).SetAccess(DbSortShown(Applies(static_cast<Value>(value)) && !pointless));
    }
}

void CDbSortBarcodeRule::ReconstructXML(std::string& out, bool report) const
{
    const auto write = [&](int depth, std::initializer_list<Value> values) {
        for (const Value value : values)
            if (report || Applies(value))
                WriteField(out, depth, kFields[value], report);
    };
    WriteHead(out, 2, kElement, report);
    write(3, {Type, Side, Index, CompareMode, ModeNumber, Number, ModeString, String, LengthMode, Length1, Length2});
    DbSortOpen(out, 3, "barcode");
    write(4, {SearchMode, SearchArea});
    if (report || Applies(OffsetX)) {
        DbSortOpen(out, 4, "region");
        write(5, {OffsetX, OffsetY, Width, Height});
        DbSortClose(out, 4, "region");
    }
    DbSortClose(out, 3, "barcode");
    DbSortClose(out, 2, kElement);
}

void CDbSortBarcodeRule::ClearModifiedFlags()
{
    ClearFields(kFields);
}

void CDbSortBarcodeRule::Dump() const
{
    DumpLine("      Rule......................................", GetSortMgrId());
    DumpFields(kFields);
}
