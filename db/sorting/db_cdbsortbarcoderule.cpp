#define OS_UNIT "db_cdbsortbarcoderule"

#include "db/sorting/db_cdbsortbarcoderule.h"

#include <algorithm>

#include "db/core/db_cdatabase.h"
#include "db/core/db_cdbconfig.h"
#include "os/core/os_habits.h"

namespace {

constexpr const char* kCodeTypes[] = {"codabar", "code128", "code3of9", "ean13",  "ean8",  "interleaved2of5",
                                      "upca",    "upce",    "pdf417",   "qrcode", "any1d", "nonedetected"};
constexpr const char* kCodeSides[] = {"bothsides", "front", "rear"};
constexpr const char* kCodeCompareModes[] = {"none", "number", "string"};
constexpr const char* kCodeNumberModes[] = {"equal",       "notequal",      "lessthan",
                                            "greaterthan", "lessthanequal", "greaterthanequal"};
constexpr const char* kCodeStringModes[] = {"equal",        "notequal", "contains",  "startswith",
                                            "notstartwith", "endswith", "notendwith"};
constexpr const char* kCodeLengthModes[] = {"any", "equal", "notequal", "lessthan", "greaterthan", "between"};
constexpr const char* kCodeSearchModes[] = {"horizontal", "vertical", "horizontalandvertical"};
constexpr const char* kCodeSearchAreas[] = {"entiredocument", "partialdocument"};

constexpr DbSortChoice kCodeType = {"sortbarcodetype", kCodeTypes};
constexpr DbSortChoice kCodeSide = {"sortbarcodeside", kCodeSides};
constexpr DbSortChoice kCodeCompareMode = {"sortbarcodecomparemode", kCodeCompareModes};
constexpr DbSortChoice kCodeNumberMode = {"sortbarcodecomparemodenumber", kCodeNumberModes};
constexpr DbSortChoice kCodeStringMode = {"sortbarcodecomparemodestring", kCodeStringModes};
constexpr DbSortChoice kCodeLengthMode = {"sortbarcodelengthmode", kCodeLengthModes};
constexpr DbSortChoice kCodeSearchMode = {.id = "barcodesearchmode", .order = kCodeSearchModes, .model = true};
constexpr DbSortChoice kCodeSearchArea = {.id = "barcodesearcharea", .order = kCodeSearchAreas, .model = true};
constexpr char kCodeIndex[] = "sortbarcodeindex";
constexpr char kCodeNumber[] = "sortbarcodecomparenumber";
constexpr char kCodeString[] = "sortbarcodecomparestring";
constexpr char kCodeLength1[] = "sortbarcodelength1";
constexpr char kCodeLength2[] = "sortbarcodelength2";
constexpr const char* kCodeRegion[] = {"imageoffsetx", "imageoffsety", "imagewidth", "imageheight"};
constexpr size_t kCodeLongestString = 32;
constexpr int kCodeSmallestRegion = 1200;

EOSSTS CodeRefuse(const std::string& name, const std::string& text)
{
    OsLogError("Invalid Value for '%s'...<%s>", name.c_str(), text.c_str());
    return OS_STS_FAIL;
}

// An operand that the user types: the report sends the former one back.
EOSSTS CodeRevert(CDbSortValue& value, const std::string& name, const std::string& text)
{
    CodeRefuse(name, text);
    value.modified = true;
    return OS_STS_BADARG;
}

}  // namespace

CDbSortBarcodeRule::CDbSortBarcodeRule(CDbSorter* sorter)
    : m_sorter(sorter), m_number("1"), m_string("?"),
      m_length1(sorter->RangeMin("sortbarcodelength"), sorter->RangeMin("sortbarcodelength"),
                sorter->RangeMax("sortbarcodelength"), 1),
      m_length2(m_length1)
{
    CDatabase* const database = sorter->GetDatabase();
    CDbConfig* const model = database->GetDbConfig();
    const int height = database->Find(DB_ID_PHYSICALHEIGHTADJUST)
                           ? database->GetCurrentLongFromId(DB_ID_PHYSICALHEIGHTADJUST)
                           : model->RangeGetMax("sheetheight", DB_CONFIGTARGET_MODEL);
    const int width = std::max(height, model->RangeGetMax("sheetwidth", DB_CONFIGTARGET_MODEL));
    m_region = {{0, 0, width - kCodeSmallestRegion, 12},
                {0, 0, height - kCodeSmallestRegion, 12},
                {width, kCodeSmallestRegion, width, 12},
                {height, kCodeSmallestRegion, height, 12}};

    // A default that this scanner doesn't have leaves its value empty.
    SetSortBarcodeType("any1d");
    SetChoice(kCodeSide, m_side, "front");
    SetSortBarcodeIndex("0");
    SetSortBarcodeCompareMode("none");
    SetChoice(kCodeNumberMode, m_modenumber, "equal");
    SetChoice(kCodeStringMode, m_modestring, "equal");
    SetSortBarcodeLengthMode("any");
    SetChoice(kCodeSearchMode, m_searchmode, "horizontalandvertical");
    SetSortBarcodeSearchArea("entiredocument");
}

EOSSTS CDbSortBarcodeRule::Read(const DbSortElement& rule)
{
    for (const DbSortElement& child : rule.children)
        if (const EOSSTS status =
                child.name == "barcode" || child.name == "region" ? Read(child) : SetValue(child.name, child.text))
            return status;
    return OS_STS_SUCCESS;
}

EOSSTS CDbSortBarcodeRule::SetValue(const std::string& name, const std::string& text)
{
    // clang-format off
    if (name == kCodeType.id)        return SetSortBarcodeType(text);
    if (name == kCodeSide.id)        return SetChoice(kCodeSide, m_side, text);
    if (name == kCodeIndex)          return SetSortBarcodeIndex(text);
    if (name == kCodeCompareMode.id) return SetSortBarcodeCompareMode(text);
    if (name == kCodeNumberMode.id)  return SetChoice(kCodeNumberMode, m_modenumber, text);
    if (name == kCodeStringMode.id)  return SetChoice(kCodeStringMode, m_modestring, text);
    if (name == kCodeNumber)         return SetSortBarcodeCompareNumber(text);
    if (name == kCodeString)         return SetSortBarcodeCompareString(text);
    if (name == kCodeLengthMode.id)  return SetSortBarcodeLengthMode(text);
    if (name == kCodeLength1)        return SetLength(name, m_length1, text);
    if (name == kCodeLength2)        return SetLength(name, m_length2, text);
    if (name == kCodeSearchMode.id)  return SetChoice(kCodeSearchMode, m_searchmode, text);
    if (name == kCodeSearchArea.id)  return SetSortBarcodeSearchArea(text);
    // clang-format on
    for (size_t edge = 0; edge < m_region.size(); ++edge) {
        if (name != kCodeRegion[edge])
            continue;
        const std::optional<int> number = DbSortNumber(text);
        if (!number || !m_region[edge].Holds(*number))
            return CodeRefuse("sortbarcode" + name, text);
        m_region[edge].SetCurrent(*number);
    }
    return OS_STS_SUCCESS;
}

EOSSTS CDbSortBarcodeRule::SetChoice(const DbSortChoice& choice, CDbSortString& value, const std::string& text)
{
    if (!m_sorter->ValidateEnum(choice, text.c_str()))
        return CodeRefuse((choice.model ? "sort" : "") + std::string(choice.id), text);
    value.SetCurrentString(text);
    return OS_STS_SUCCESS;
}

// A mode marks the values whose access follows from it.

EOSSTS CDbSortBarcodeRule::SetSortBarcodeType(const std::string& text)
{
    if (const EOSSTS status = SetChoice(kCodeType, m_type, text))
        return status;
    if (m_type == "nonedetected") {
        SetSortBarcodeCompareMode("none");
        SetSortBarcodeLengthMode("any");
    }
    m_index.modified = m_comparemode.modified = m_lengthmode.modified = m_length1.modified = m_length2.modified = true;
    m_modenumber.modified = m_modestring.modified = m_number.modified = m_string.modified = true;
    return OS_STS_SUCCESS;
}

EOSSTS CDbSortBarcodeRule::SetSortBarcodeCompareMode(const std::string& text)
{
    if (const EOSSTS status = SetChoice(kCodeCompareMode, m_comparemode, text))
        return status;
    m_modenumber.modified = m_modestring.modified = m_number.modified = m_string.modified = true;
    return OS_STS_SUCCESS;
}

EOSSTS CDbSortBarcodeRule::SetSortBarcodeLengthMode(const std::string& text)
{
    if (const EOSSTS status = SetChoice(kCodeLengthMode, m_lengthmode, text))
        return status;
    if (m_lengthmode == "between" && m_length2.GetCurrent() < m_length1.GetCurrent())
        m_length2.SetCurrent(m_length1.GetCurrent());
    m_length1.modified = m_length2.modified = true;
    return OS_STS_SUCCESS;
}

EOSSTS CDbSortBarcodeRule::SetSortBarcodeSearchArea(const std::string& text)
{
    if (const EOSSTS status = SetChoice(kCodeSearchArea, m_searcharea, text))
        return status;
    m_index.modified = true;
    for (CDbSortRange& edge : m_region)
        edge.modified = true;
    return OS_STS_SUCCESS;
}

// Negative for a scanner that doesn't tell.
int CDbSortBarcodeRule::BarcodeCount() const
{
    CDbConfig* const model = m_sorter->GetDatabase()->GetDbConfig();
    if (model->Exists("barcodecount_adf_rangemax", DB_CONFIGTARGET_MODEL))
        return model->RangeGetMax("barcodecount", DB_CONFIGTARGET_ADF);
    OsLogError("ValidateSortBarcodeIndex() - couldn't find <barcodecount> inquiry value...");
    return -1;
}

EOSSTS CDbSortBarcodeRule::SetSortBarcodeIndex(const std::string& text)
{
    const std::optional<int> index = DbSortNumber(text);
    return index && m_index.SetCurrentConstraints(*index, 0, BarcodeCount()) ? OS_STS_SUCCESS : CodeRefuse(kCodeIndex, text);
}

EOSSTS CDbSortBarcodeRule::SetSortBarcodeCompareNumber(const std::string& text)
{
    if (text.empty()) {
        OsLogDebug("SetSortBarcodeCompareNumber() - number of digits in input value is zero...");
        return OS_STS_FAIL;
    }
    if (!DbSortNumber(text) || std::ssize(text) > m_sorter->RangeMax("sortbarcodecomparenumberdigits"))
        return CodeRevert(m_number, kCodeNumber, text);
    m_number.SetCurrentString(text);
    return OS_STS_SUCCESS;
}

EOSSTS CDbSortBarcodeRule::SetSortBarcodeCompareString(const std::string& text)
{
    if (text.empty()) {
        OsLogDebug("SetSortBarcodeCompareString() - number of characters in input value is zero...");
        return OS_STS_FAIL;
    }
    if (text.size() > kCodeLongestString || text.find("]]>") != text.npos)
        return CodeRevert(m_string, kCodeString, text);
    m_string.SetCurrentString(text);
    return OS_STS_SUCCESS;
}

EOSSTS CDbSortBarcodeRule::SetLength(const std::string& name, CDbSortRange& length, const std::string& text)
{
    const std::optional<int> number = DbSortNumber(text);
    if (!number || !length.SetCurrentConstraints(*number, length.GetMin(), length.GetMax()))
        return CodeRevert(length, name, text);
    if (m_lengthmode == "between" && m_length1.GetCurrent() > m_length2.GetCurrent())
        (&length == &m_length1 ? m_length2 : m_length1).SetCurrent(*number);
    return OS_STS_SUCCESS;
}

void CDbSortBarcodeRule::Validate()
{
    const bool code = m_type != "nonedetected";
    const bool partial = m_searcharea == "partialdocument";
    m_type.access = m_side.access = m_searchmode.access = m_searcharea.access = DB_ACCESS_ENABLED;
    m_index.access = DbSortShown(code && !partial);
    m_comparemode.access = m_lengthmode.access = DbSortShown(code);
    m_modenumber.access = m_number.access = DbSortShown(code && m_comparemode == "number");
    m_modestring.access = m_string.access = DbSortShown(code && m_comparemode == "string");
    m_length1.access = DbSortShown(code && m_lengthmode != "any");
    m_length2.access = DbSortShown(code && m_lengthmode == "between");
    for (CDbSortRange& edge : m_region)
        edge.access = DbSortShown(partial);
}

// In the order that reading needs: each mode before its operands.
void CDbSortBarcodeRule::Write(std::string& out) const
{
    DbSortWrite(out, 3, kCodeType.id, m_type);
    DbSortWrite(out, 3, kCodeSide.id, m_side);
    DbSortWrite(out, 3, kCodeIndex, m_index);
    DbSortWrite(out, 3, kCodeCompareMode.id, m_comparemode);
    if (m_comparemode == "number") {
        DbSortWrite(out, 3, kCodeNumberMode.id, m_modenumber);
        DbSortWrite(out, 3, kCodeNumber, m_number);
    } else if (m_comparemode == "string") {
        DbSortWrite(out, 3, kCodeStringMode.id, m_modestring);
        DbSortWrite(out, 3, kCodeString, m_string);
    }
    DbSortWrite(out, 3, kCodeLengthMode.id, m_lengthmode);
    if (m_lengthmode != "any")
        DbSortWrite(out, 3, kCodeLength1, m_length1);
    if (m_lengthmode == "between")
        DbSortWrite(out, 3, kCodeLength2, m_length2);
    DbSortOpen(out, 3, "barcode");
    DbSortWrite(out, 4, kCodeSearchMode.id, m_searchmode);
    DbSortWrite(out, 4, kCodeSearchArea.id, m_searcharea);
    if (m_searcharea == "partialdocument") {
        DbSortOpen(out, 4, "region");
        for (size_t edge = 0; edge < m_region.size(); ++edge)
            DbSortWrite(out, 5, kCodeRegion[edge], m_region[edge]);
        DbSortClose(out, 4, "region");
    }
    DbSortClose(out, 3, "barcode");
}

void CDbSortBarcodeRule::Report(std::string& out) const
{
    m_sorter->ReportEnum(out, kCodeType, m_type);
    m_sorter->ReportEnum(out, kCodeSide, m_side);
    m_sorter->ReportRange(out, kCodeIndex, m_index);
    m_sorter->ReportEnum(out, kCodeCompareMode, m_comparemode);
    m_sorter->ReportEnum(out, kCodeNumberMode, m_modenumber);
    m_sorter->ReportString(out, kCodeNumber, m_number);
    m_sorter->ReportEnum(out, kCodeStringMode, m_modestring);
    m_sorter->ReportString(out, kCodeString, m_string);
    m_sorter->ReportEnum(out, kCodeLengthMode, m_lengthmode);
    m_sorter->ReportRange(out, kCodeLength1, m_length1);
    m_sorter->ReportRange(out, kCodeLength2, m_length2);
    DbSortOpen(out, 3, "barcode");
    m_sorter->ReportEnum(out, kCodeSearchMode, m_searchmode);
    m_sorter->ReportEnum(out, kCodeSearchArea, m_searcharea);
    DbSortOpen(out, 4, "region");
    for (size_t edge = 0; edge < m_region.size(); ++edge)
        m_sorter->ReportRange(out, kCodeRegion[edge], m_region[edge]);
    DbSortClose(out, 4, "region");
    DbSortClose(out, 3, "barcode");
}

void CDbSortBarcodeRule::ClearModifiedFlags()
{
    for (CDbSortValue* const value : std::initializer_list<CDbSortValue*>{
             &m_type, &m_side, &m_index, &m_comparemode, &m_modenumber, &m_number, &m_modestring, &m_string, &m_lengthmode,
             &m_length1, &m_length2, &m_searchmode, &m_searcharea})
        value->modified = false;
    for (CDbSortRange& edge : m_region)
        edge.modified = false;
}
