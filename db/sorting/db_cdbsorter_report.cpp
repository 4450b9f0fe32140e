#define OS_UNIT "db_cdbsorter"
// What the scanner allows for the rules' values: to check them, and to tell it in the items of the report form.

#include <cstring>

#include "db/core/db_cdatabase.h"
#include "db/core/db_cdbconfig.h"
#include "db/sorting/db_cdbsorter.h"
#include "db/sorting/db_cdbsortvalue.h"
#include "os/core/os_habits.h"

namespace {

constexpr size_t kChoiceLongestDefault = 31;

const char* ChoiceList(const DbSortChoice& choice)
{
    return choice.list ? choice.list : choice.id;
}

EDBCONFIGTARGET ChoiceTarget(const DbSortChoice& choice)
{
    return choice.model ? DB_CONFIGTARGET_ADF : DB_CONFIGTARGET_MODEL;
}

// In the scanner's order.
std::vector<const char*> ChoiceValues(CDbConfig* config, const DbSortChoice& choice)
{
    std::vector<const char*> values;
    for (const char* value = config ? config->EnumGetFirst(ChoiceList(choice), ChoiceTarget(choice)) : nullptr;
         value && *value; value = config->EnumGetNext(ChoiceList(choice), value, ChoiceTarget(choice)))
        values.push_back(value);
    return values;
}

}  // namespace

CDbConfig* CDbSorter::ConfigOf(const DbSortChoice& choice)
{
    return choice.model ? m_pDatabase->GetDbConfig() : m_pDbConfig;
}

int CDbSorter::RangeMin(const char* id)
{
    return m_pDbConfig ? m_pDbConfig->RangeGetMin(id, DB_CONFIGTARGET_MODEL) : 0;
}

int CDbSorter::RangeMax(const char* id)
{
    return m_pDbConfig ? m_pDbConfig->RangeGetMax(id, DB_CONFIGTARGET_MODEL) : 0;
}

std::string CDbSorter::GetDefaultDestination()
{
    constexpr char kKey[] = "sorterpaperdestinationdefault";
    const char* const tray = m_pDatabase->ConfigExists(kKey, DB_CONFIGTARGET_MODEL)
                                 ? m_pDatabase->ConfigGetString(kKey, DB_CONFIGTARGET_MODEL)
                                 : nullptr;
    return tray && strlen(tray) <= kChoiceLongestDefault ? tray : "uppertray";
}

std::string CDbSorter::FirstFree(const DbSortChoice& choice, const DbSortTaken& taken)
{
    for (const char* const value : ChoiceValues(ConfigOf(choice), choice))
        if (!taken(value))
            return value;
    return "";
}

EOSSTS CDbSorter::ValidateTrueFalse(const char* name, const std::string& value)
{
    if (value == "true" || value == "false")
        return OS_STS_SUCCESS;
    OsLogError("Validation failed: '%s' is neither 'true' nor 'false'...", name);
    return OS_STS_FAIL;
}

bool CDbSorter::ValidateEnum(const DbSortChoice& choice, const char* value)
{
    CDbConfig* const config = ConfigOf(choice);
    return config && *value && config->EnumExists(ChoiceList(choice), value, ChoiceTarget(choice));
}

bool CDbSorter::ValidateChoice(const DbSortChoice& choice, const CDbSortString& value)
{
    const bool valid = ValidateEnum(choice, value.GetCurrentString().c_str());
    if (!valid)
        OsLogError("'%s' contains an invalid value...%s", choice.id, value.GetCurrentString().c_str());
    return valid;
}

void CDbSorter::ReportAccess(std::string& out, int depth, const char* name, EDBACCESS access)
{
    DbSortWrite(out, depth, name, m_pDatabase->GetAccessTag(access));
}

void CDbSorter::ReportRange(std::string& out, const char* id, const CDbSortRange& range, bool force)
{
    if (!IsReported(range.modified || force))
        return;
    DbSortOpen(out, 1, "reportrange");
    DbSortWrite(out, 2, "id", id);
    ReportAccess(out, 2, "access", range.access);
    DbSortWrite(out, 2, "valuecurrent", range);
    DbSortOpen(out, 2, "range");
    DbSortWrite(out, 3, "rangemin", std::to_string(range.GetMin()));
    DbSortWrite(out, 3, "rangemax", std::to_string(range.GetMax()));
    DbSortWrite(out, 3, "rangestep", std::to_string(range.GetStep()));
    DbSortClose(out, 2, "range");
    DbSortClose(out, 1, "reportrange");
}

void CDbSorter::ReportString(std::string& out, const char* id, const CDbSortString& value)
{
    if (!IsReported(value.modified))
        return;
    DbSortOpen(out, 1, "reportstring");
    DbSortWrite(out, 2, "id", id);
    ReportAccess(out, 2, "access", value.access);
    DbSortWrite(out, 2, "valuecurrent", "<![CDATA[" + value.GetCurrentString() + "]]>");
    DbSortClose(out, 1, "reportstring");
}

std::string CDbSorter::ReportEnum(std::string& out, const DbSortChoice& choice, const CDbSortString& value,
                                  const DbSortTaken& taken)
{
    if (!IsReported(value.modified))
        return "";
    std::string current = value.GetCurrentString();
    if (taken && taken(current) && (current = FirstFree(choice, taken)).empty()) {
        OsLogSerious("Error finding current value of '%s'...", choice.id);
        return "";
    }
    DbSortOpen(out, 1, "reportenum");
    DbSortWrite(out, 2, "id", choice.id);
    ReportAccess(out, 2, "access", value.access);
    DbSortWrite(out, 2, "valuecurrent", current);
    DbSortOpen(out, 2, "enumitemlist");
    const std::string label = (choice.model ? "enum_" : "") + std::string(choice.id) + "_";
    const std::vector<const char*> stored =
        choice.order.empty() ? ChoiceValues(ConfigOf(choice), choice) : std::vector<const char*>();
    for (const char* const item : choice.order.empty() ? stored : choice.order) {
        if (!ValidateEnum(choice, item) || (taken && taken(item)))
            continue;
        DbSortOpen(out, 3, "enumitem");
        DbSortWrite(out, 4, "value", item);
        DbSortWrite(out, 4, "text",
                    "<![CDATA[" + std::string(m_pDatabase->LabelGet((label + item).c_str(), "???", -1)) + "]]>");
        DbSortClose(out, 3, "enumitem");
    }
    DbSortClose(out, 2, "enumitemlist");
    DbSortClose(out, 1, "reportenum");
    return current;
}
