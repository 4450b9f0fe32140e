#define OS_UNIT "db_cdatabase"
// Gives every capability the values, limits and access that the connected model supports, from its configuration.

#include <strings.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

#include "db/core/database/db_cdatabase_state.h"
#include "db/core/model/db_cdbconfig.h"
#include "db/core/settings/db_cdbdatum.h"
#include "db/core/settings/db_cdbenum.h"
#include "os/core/os_habits.h"

namespace {

// The enumeration behind a datum, which must have its lookup record; else null, and why is logged.
CDbEnum* ConfiguredEnum(CDbDatum* datum)
{
    if (!datum) {
        OsLogSerious("a_hdbdatum is NULL");
        return nullptr;
    }
    if (!datum->GetLookup()) {
        OsLogSerious("pdblookup2 is NULL (%d)", datum->GetId());
        return nullptr;
    }
    return datum->GetContainerType() == DB_CONTAINERTYPE_ENUM ? static_cast<CDbEnum*>(datum->Base()) : nullptr;
}

// Under which id the configuration lists a capability's values.
std::string ConfigStem(const CDbDatum* datum, const char* prefix)
{
    const DbLookup2* const lookup = datum->GetLookup();
    const char* const id = lookup->driverlexicon && lookup->driverlexicon[0] ? lookup->driverlexicon : lookup->lexicon;
    return prefix ? std::string(prefix) + "_" + id : std::string(id);
}

EDBCONFIGTARGET FirmwareConfigTarget(CDatabase* database)
{
    return database->GetFirmware() == DB_ID_FIRMWARE_ENUM_FLATBED ? DB_CONFIGTARGET_FLATBED : DB_CONFIGTARGET_ADF;
}

}  // namespace

void CDatabase::BuildDefaultEnumFromDbConfig(CDbDatum* datum, const char* prefix, bool skipnone)
{
    CDbEnum* const list = ConfiguredEnum(datum);
    if (!list)
        return;
    list->DeleteAllDefaultItems();
    const std::string stem = ConfigStem(datum, prefix);
    const bool hasflatbed = ConfigExists("modeldirectoryflatbed", DB_CONFIGTARGET_MODEL);
    for (const char* value = ConfigEnumGetFirst(stem.c_str(), DB_CONFIGTARGET_ADF); value;
         value = ConfigEnumGetNext(stem.c_str(), value, DB_CONFIGTARGET_ADF)) {
        if (skipnone && strcmp(value, "none") == 0)
            continue;
        if (hasflatbed && !ConfigEnumExists(stem.c_str(), value, DB_CONFIGTARGET_FLATBED))
            continue;
        if (const DbLookup2Enum* const entry = LookupLexiconEnum(datum->GetLookup(), value))
            list->AddDefaultItem(entry->value);
    }
    if (list->GetDefaultItemCount() == 0) {
        datum->SetAccess(DB_ACCESS_UNDEFINED);
        return;
    }
    FixDefaultReset(datum);
    datum->SetAccess(DB_ACCESS_READWRITE);
    const int first = list->GetCurrentItem(0);
    if (!list->HasCurrentItem(GetDefaultLong(datum)))
        datum->SetCurrentLong(first);
    if (!list->HasDefaultItem(GetDefaultLong(datum)))
        list->SetOwnDefaultLong(first);
}

void CDatabase::FixDefaultEnumFromDbConfig(CDbDatum* datum, EDBCONFIGTARGET target, const char* prefix)
{
    CDbEnum* const list = ConfiguredEnum(datum);
    if (!list)
        return;
    const bool rearbackground = datum->GetId() == DB_ID_BACKGROUND && DbIsRearBin(datum->GetBin());
    const std::string stem = rearbackground ? "backgroundrear" : ConfigStem(datum, prefix);
    std::vector<int> unlisted;
    for (int i = 0; i < list->GetDefaultItemCount(); ++i) {
        const int value = list->GetDefaultItem(i);
        const DbLookup2Enum* const entry = LookupDbEnum(datum->GetLookup(), value);
        if (!entry) {
            OsLogSerious("pdblookupenum is NULL for the Id = %d; Value = %d", datum->GetId(), value);
            return;
        }
        if (!ConfigEnumExists(stem.c_str(), entry->lexicon, target))
            unlisted.push_back(value);
    }
    for (const int value : unlisted)
        EnumDeleteDefaultItem(datum, value);
    FixDefaultReset(datum);
}

EDBSTS CDatabase::BuildOrderedListFromDbConfig(CDbDatum* datum, int first, int last, const char* id, EDBCONFIGTARGET target)
{
    CDbEnum* const list = ConfiguredEnum(datum);
    if (!list)
        return DB_STS_FAIL;
    const int current = datum->GetCurrentLong();
    list->DeleteAllDefaultItems();
    for (int value = first; value <= last; ++value) {
        const DbLookup2Enum* const entry = LookupDbEnum(datum->GetLookup(), value);
        if (entry && ConfigEnumExists(id, entry->lexicon, target))
            list->AddDefaultItem(value);
    }
    if (list->GetDefaultItemCount() > 0 && !list->HasDefaultItem(list->GetOwnDefaultLong()))
        list->SetOwnDefaultLong(list->GetDefaultItem(0));
    list->FixDefaultReset();
    datum->SetCurrentLong(list->HasCurrentItem(current) ? current : list->GetCurrentItem(0));
    return DB_STS_SUCCESS;
}

// A scanner that tells which meters (calibrations) it has shows just those.
EDBSTS CDatabase::SetAccessMetersAndCals(CDbDatum* datum, const char* value, bool flatbedonly, const char* existsid,
                                         const char* enumid)
{
    const EDBCONFIGTARGET target = FirmwareConfigTarget(this);
    const bool shown = ConfigExists(existsid, target) ? ConfigEnumExists(enumid, value, target)
                                                      : !flatbedonly || target != DB_CONFIGTARGET_FLATBED;
    return SetAccess(datum, shown ? DB_ACCESS_READWRITE : DB_ACCESS_HIDDEN);
}

EDBSTS CDatabase::SetAccessMeters(CDbDatum* datum, const char* value, bool flatbedonly)
{
    return SetAccessMetersAndCals(datum, value, flatbedonly, "metertypeenabled", "metertype");
}

EDBSTS CDatabase::SetAccessDiag(CDbDatum* datum, const char* value)
{
    const bool shown = ConfigEnumExists("diagnostictype", value, FirmwareConfigTarget(this));
    return SetAccess(datum, shown ? DB_ACCESS_READWRITE : DB_ACCESS_HIDDEN);
}

// The defaults that the model's own element of DBCONFIG overrides:
//     <db><enum id='DB_ID_...'><bin id='DB_BIN_...'><default>DB_ID_..._ENUM_...</default></bin>...</enum>...</db>

namespace {

// One setting's element; the text ends before its end tag.
struct ModelDefault {
    std::string kind;  // "enum", "range" or "string"
    std::string text;
};

// The text between two marks from a position on, which moves behind it. False when one of them is missing.
bool TakeBetween(const std::string& text, size_t& at, const char* begin, const char* end, std::string& found)
{
    const size_t from = text.find(begin, at);
    if (from == std::string::npos)
        return false;
    const size_t start = from + strlen(begin);
    const size_t stop = text.find(end, start);
    if (stop == std::string::npos)
        return false;
    found = text.substr(start, stop - start);
    at = stop + strlen(end);
    return true;
}

// The next setting's element from a position on, which moves behind it. False at the end, or when it has no end tag.
bool TakeModelDefault(const std::string& db, size_t& at, ModelDefault& element)
{
    constexpr size_t kMaxElement = 2048;
    size_t begin = std::string::npos;
    for (const char* kind : {"enum", "range", "string"}) {
        const size_t found = db.find(std::string("<") + kind + " ", at);
        if (found < begin) {
            begin = found;
            element.kind = kind;
        }
    }
    if (begin == std::string::npos)
        return false;
    const std::string endtag = "</" + element.kind + ">";
    const size_t end = db.find(endtag, begin);
    if (end == std::string::npos || end - begin + endtag.size() >= kMaxElement) {
        OsLogError("OsXmlGetContent failed...");
        return false;
    }
    element.text = db.substr(begin, end - begin);
    at = end + endtag.size();
    return true;
}

// A bin's own setting, whether the model supports it or not.
CDbDatum* FindModelSetting(CDatabase* database, const std::string& symbol, int bin)
{
    constexpr size_t kPrefix = 6;  // "DB_ID_"
    const char* const name = symbol.c_str() + std::min(kPrefix, symbol.size());
    for (int id = 1; id < kDbLastId; ++id) {
        CDbDatum* const datum = CDbDatum::ms_pdatumcommon->slot[0][id][bin];
        if (datum && strcasecmp(database->GetName(datum), name) == 0)
            return datum;
    }
    return nullptr;
}

void SetModelDefault(CDbDatum* datum, const std::string& kind, const std::string& text)
{
    // Numbers and texts share their place in a setting.
    const EDBDATATYPE type = kind == "string" ? DB_DATATYPE_STRING : DB_DATATYPE_LONG;
    if (datum->GetDataType() != type) {
        OsLogError("%d is not a %s...", datum->GetId(),
                   type == DB_DATATYPE_STRING ? "DB_DATATYPE_STRING" : "DB_DATATYPE_LONG");
        return;
    }
    if (type == DB_DATATYPE_STRING) {
        datum->SetDefaultString(text.c_str());
        datum->SetCurrentStringSimple(text.c_str());
        return;
    }
    int value = static_cast<int>(strtol(text.c_str(), nullptr, 10));
    if (kind == "enum") {
        const DbLookup2* const lookup = datum->GetLookup();
        const DbLookup2Enum* entry = nullptr;
        for (int i = 0; lookup && !entry && i < lookup->enumcount; ++i)
            if (text == lookup->enums[i].symbol)
                entry = &lookup->enums[i];
        if (!entry)
            return;
        value = entry->value;
    }
    datum->SetOwnDefaultLong(value);
    datum->SetCurrentLongSimple(value);
}

// What is wrong with the element; null when all of it was applied.
const char* ApplyModelDefault(CDatabase* database, const ModelDefault& element)
{
    constexpr size_t kMaxDefault = 511;
    size_t at = 0;
    std::string symbol;
    if (!TakeBetween(element.text, at, "id='", "'", symbol) || symbol.empty())
        return "badly constructed db";
    std::string binname;
    for (bool first = true; TakeBetween(element.text, at, "<bin id='", "'>", binname) && !binname.empty(); first = false) {
        int bin = DB_BIN_MACHINE;
        while (bin < DB_BIN_LAST && binname != kDbBinNames[bin])
            ++bin;
        if (bin == DB_BIN_LAST)
            return "badly constructed bin";
        std::string text;
        if (!TakeBetween(element.text, at, "<default>", "</default>", text) || text.empty() || text.size() > kMaxDefault)
            return "badly constructed db";
        CDbDatum* const datum = FindModelSetting(database, symbol, bin);
        if (!datum)
            return "edbid not found";

        // A front image speaks for all images when it comes first, and later on for its rear.
        const auto setimage = [&](int one) {
            if (CDbDatum* const image = DbFindSupported(0, datum->GetId(), one))
                SetModelDefault(image, element.kind, text);
        };
        if (DbIsFrontBin(bin) && first) {
            for (int one = DB_BIN_BITONAL_FRONT; one <= DB_BIN_COLOR_REAR; ++one)
                setimage(one);
        } else {
            SetModelDefault(datum, element.kind, text);
            if (DbIsFrontBin(bin))
                setimage(bin + 1);
        }
    }
    return nullptr;
}

}  // namespace

void CDatabase::FixDefaultUsingModelDb()
{
    const char* const modeldb = m_state->config->GetModelDb();
    if (!modeldb)
        return;
    OsLogDebug("db>>> override detected...<%s>", modeldb);
    const std::string db = modeldb;
    ModelDefault element;
    for (size_t at = 0; TakeModelDefault(db, at, element);) {
        if (const char* const problem = ApplyModelDefault(this, element)) {
            OsLogError("%s...<%s>", problem, modeldb);
            return;
        }
    }
}
