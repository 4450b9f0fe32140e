// Compiles the capability database by reacting to its elements in document order and writing a
// compact form with short tags and hexadecimal numbers. Entering an enum, range or string resets
// m_container, the elements inside fill the bin selected last, and leaving it appends the whole
// capability to m_form. The root's start tag is added at the very end, because it states the total
// length and the counts gathered on the way.
#define OS_UNIT "drv_dbcentry"
// database.dez: what the built-in default profile holds for each capability.

#include <cstdlib>
#include <cstring>

#include "db/compiler/drv_dbcentry.h"
#include "os/core/os_habits.h"

namespace {

// The three kinds share one handler and one set of keys, so an enum in the source also displaces a
// range with the same id in an include.
constexpr char kDezDbMerge[] =
    "<db>"
    "<string enter='this.MergeDbEnterDbId'/>"
    "<enum enter='this.MergeDbEnterDbId'/>"
    "<range enter='this.MergeDbEnterDbId'/>"
    "</db>";

// The element default has a different handler in each kind: a symbol in an enum, a decimal number
// in a range and plain text in a string.
constexpr char kDezDbTemplate[] =
    "<db enter='this.DbEnterDb' exit='this.DbExitDb'>"
    "<header exit='this.DbExitHeader'/>"
    "<enum enter='this.DbEnterContainer' exit='this.DbExitEnum'>"
    "<bin enter='this.DbEnterBin'>"
    "<access enter='this.DbEnterAccess'/>"
    "<default enter='this.DbEnterDefault'/>"
    "<defaultenum enter='this.DbEnterDefaultenum'/>"
    "<currentenum enter='this.DbEnterCurrentenum'/>"
    "</bin>"
    "</enum>"
    "<range enter='this.DbEnterContainer' exit='this.DbExitRange'>"
    "<bin enter='this.DbEnterBin'>"
    "<access enter='this.DbEnterAccess'/>"
    "<default enter='this.DbEnterDefaultnum'/>"
    "<min enter='this.DbEnterMin'/>"
    "<max enter='this.DbEnterMax'/>"
    "<step enter='this.DbEnterStep'/>"
    "</bin>"
    "</range>"
    "<string enter='this.DbEnterContainer' exit='this.DbExitString'>"
    "<bin enter='this.DbEnterBin'>"
    "<access enter='this.DbEnterAccess'/>"
    "<maxstringsize enter='this.DbEnterMaxstringsize'/>"
    "<default enter='this.DbEnterDefaultString'/>"
    "</bin>"
    "</string>"
    "</db>";

// Bin values run from 0 to 15; DbEnterBin refuses 16 and above.
constexpr int kDezMostBins = 16;
constexpr size_t kDezMostText = 1023;

// Reads decimal digits up to the first character that doesn't fit: "12abc" gives 12, and text
// without a leading number gives 0.
int32_t DezNumber(const OsXmlCallback* callback)
{
    return static_cast<int32_t>(std::strtol(callback->szContent, nullptr, 10));
}

}  // namespace

EOSSTS CDez::CompileDatabase()
{
    const EOSSTS status = CompileSource("database.dez", kDezDbMerge, "db", kDezDbTemplate);
    return status != OS_STS_SUCCESS ? status : WriteForm("database.brant");
}

EOSSTS CDez::DbEnterDb(OsXmlCallback*)
{
    // DbEnterContainer counts the records and the two enumeration handlers count the values;
    // PutRoot reads both.
    m_records = m_values = 0;
    return OS_STS_SUCCESS;
}

EOSSTS CDez::DbExitDb(OsXmlCallback*)
{
    // The end tag must be in m_form before PutRoot measures it, or the stated length would be too
    // short.
    m_form += "</db>";
    PutRoot("db");
    return OS_STS_SUCCESS;
}

EOSSTS CDez::DbExitHeader(OsXmlCallback* callback)
{
    Append("H", callback->szContent);
    return OS_STS_SUCCESS;
}

EOSSTS CDez::DbEnterContainer(OsXmlCallback* callback)
{
    ++m_records;
    // Drops the id, the bins and the selected bin of the previous capability, so that nothing
    // carries over. The device attribute is optional, and without it devicedata keeps this 0.
    m_container = {};
    char symbol[256];
    if (callback->posxml->NodeGetProperty("id", symbol, sizeof(symbol)) != OS_STS_SUCCESS) {
        OsLogError("Missing id property in container...");
        return OS_STS_FAIL;
    }
    m_container.id = Resolve(symbol, "edbid");
    if (callback->posxml->NodeGetProperty("type", symbol, sizeof(symbol)) != OS_STS_SUCCESS) {
        OsLogError("Missing type property in container...");
        return OS_STS_FAIL;
    }
    m_container.datatype = Resolve(symbol, "edbdatatype");
    if (callback->posxml->NodeGetProperty("device", symbol, sizeof(symbol)) == OS_STS_SUCCESS)
        m_container.devicedata = Resolve(symbol, "edbdevicedata");
    return OS_STS_SUCCESS;
}

EOSSTS CDez::DbEnterBin(OsXmlCallback* callback)
{
    char symbol[256];
    if (callback->posxml->NodeGetProperty("id", symbol, sizeof(symbol)) != OS_STS_SUCCESS) {
        OsLogError("Missing id property in bin...");
        return OS_STS_FAIL;
    }
    // Find is used here because its null tells an unknown symbol from a known one, whatever its
    // value. Resolve is then called only for its complaint.
    const Symbol* const bin = Find(symbol);
    if (!bin) {
        Resolve(symbol, "edbbin");
        return OS_STS_SUCCESS;
    }
    if (bin->value < 0 || bin->value >= kDezMostBins) {
        OsLogError("bin out of range...%d", bin->value);
        return OS_STS_FAIL;
    }
    m_container.bin = bin->value;
    return OS_STS_SUCCESS;
}

EOSSTS CDez::DbEnterAccess(OsXmlCallback* callback)
{
    // CurrentBin creates the bin on first use, so one that is entered but has no content gets no
    // entry in the map.
    CurrentBin().access = Resolve(callback->szContent, "edbaccess", "access");
    return OS_STS_SUCCESS;
}

EOSSTS CDez::DbEnterDefault(OsXmlCallback* callback)
{
    CurrentBin().defaultenum = Resolve(callback->szContent, "default value", "default value");
    return OS_STS_SUCCESS;
}

EOSSTS CDez::DbEnterDefaultenum(OsXmlCallback* callback)
{
    // Values are counted as they are read, whether or not ExitContainer later writes their bin.
    ++m_values;
    CurrentBin().defaultlist.push_back(Resolve(callback->szContent, "enumeration", "enumeration"));
    return OS_STS_SUCCESS;
}

EOSSTS CDez::DbEnterCurrentenum(OsXmlCallback* callback)
{
    ++m_values;
    CurrentBin().currentlist.push_back(Resolve(callback->szContent, "enumeration"));
    return OS_STS_SUCCESS;
}

EOSSTS CDez::DbEnterDefaultnum(OsXmlCallback* callback)
{
    CurrentBin().defaultnum = DezNumber(callback);
    return OS_STS_SUCCESS;
}

EOSSTS CDez::DbEnterMin(OsXmlCallback* callback)
{
    CurrentBin().min = DezNumber(callback);
    return OS_STS_SUCCESS;
}

EOSSTS CDez::DbEnterMax(OsXmlCallback* callback)
{
    CurrentBin().max = DezNumber(callback);
    return OS_STS_SUCCESS;
}

EOSSTS CDez::DbEnterStep(OsXmlCallback* callback)
{
    CurrentBin().step = DezNumber(callback);
    return OS_STS_SUCCESS;
}

EOSSTS CDez::DbEnterMaxstringsize(OsXmlCallback* callback)
{
    CurrentBin().maxstringsize = DezNumber(callback);
    return OS_STS_SUCCESS;
}

EOSSTS CDez::DbEnterDefaultString(OsXmlCallback* callback)
{
    // Text beyond 1023 bytes is cut off.
    CurrentBin().defaultstring.assign(callback->szContent, strnlen(callback->szContent, kDezMostText));
    return OS_STS_SUCCESS;
}

// Writes the capability with its bins. A bin without access isn't there for the model.
EOSSTS CDez::ExitContainer(const char* tag, void (CDez::*content)(const Bin&))
{
    static constexpr struct {
        const char* symbol;
        const char* tag;
    } kBins[] = {
        {"DB_BIN_MACHINE", "M"},      {"DB_BIN_BITONAL_FRONT", "BF"}, {"DB_BIN_BITONAL_REAR", "BR"},
        {"DB_BIN_COLOR_FRONT", "CF"}, {"DB_BIN_COLOR_REAR", "CR"},
    };
    // The element order is fixed: a, b and c for the capability, then for each bin d with the
    // access, followed by whatever the content method appends. An enum with a front bitonal bin
    // looks like <E><a/><b/><c/><BF><d/><e/><f/></BF></E>, with a number in each of the small
    // elements.
    m_form.append("<").append(tag).append(">");
    Append("a", m_container.id);
    Append("b", m_container.datatype);
    Append("c", m_container.devicedata);
    // Bins come out by rising value, whatever their order in the source, and both limits are
    // excluded: with 0 and 6 as the limits, 1 to 5 would be visited.
    for (int32_t value = LookupString("DB_BIN_SEARCH") + 1; value < LookupString("DB_BIN_LAST"); ++value) {
        const auto bin = m_container.bins.find(value);
        if (bin == m_container.bins.end() || bin->second.access == 0)
            continue;
        // The short tag is found by comparing values, so kBins need not follow the numbering of
        // the symbols. A value that matches no entry writes nothing.
        for (const auto& name : kBins) {
            if (LookupString(name.symbol) != value)
                continue;
            m_form.append("<").append(name.tag).append(">");
            Append("d", bin->second.access);
            (this->*content)(bin->second);
            m_form.append("</").append(name.tag).append(">");
        }
    }
    m_form.append("</").append(tag).append(">");
    return OS_STS_SUCCESS;
}

void CDez::AppendEnum(const Bin& bin)
{
    // Both lists use the tag f, the default values before the current ones, so only the order sets
    // them apart.
    Append("e", bin.defaultenum);
    for (const auto* const list : {&bin.defaultlist, &bin.currentlist})
        for (const int32_t value : *list)
            Append("f", value);
}

void CDez::AppendRange(const Bin& bin)
{
    // The source's decimal numbers become hexadecimal here: a min of -10 is written fffffff6 and a
    // max of 100 is written 64.
    Append("e", bin.defaultnum);
    Append("f", bin.min);
    Append("g", bin.max);
    Append("h", bin.step);
}

void CDez::AppendString(const Bin& bin)
{
    Append("e", bin.maxstringsize);
    // The CDATA section lets characters such as & and < stand in the text, which Append doesn't
    // escape.
    Append("f", ("<![CDATA[" + bin.defaultstring + "]]>").c_str());
}

EOSSTS CDez::DbExitEnum(OsXmlCallback*)
{
    // The tag tells the kinds apart in the form, and the method passed along must write the fields
    // that belong to that kind.
    return ExitContainer("E", &CDez::AppendEnum);
}

EOSSTS CDez::DbExitRange(OsXmlCallback*)
{
    return ExitContainer("R", &CDez::AppendRange);
}

EOSSTS CDez::DbExitString(OsXmlCallback*)
{
    return ExitContainer("S", &CDez::AppendString);
}
