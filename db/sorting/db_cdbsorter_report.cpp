#define OS_UNIT "db_cdbsorter"
// What the scanner allows for the rules' values: to check them, and to tell it in the items of the report form.

#include <cstring>

#include "db/core/database/db_cdatabase.h"
#include "db/core/model/db_cdbconfig.h"
#include "db/sorting/db_cdbsorter.h"
#include "db/sorting/db_cdbsortvalue.h"
#include "db/sorting/db_sortsetting.h"
#include "db/sorting/db_sorttext.h"
#include "os/core/os_habits.h"

namespace {

constexpr size_t kSettingLongestDefault = 31;

EDBCONFIGTARGET SettingTarget(const DbSortSetting& setting)
{
    return setting.source == DbSortSetting::Model ? DB_CONFIGTARGET_ADF : DB_CONFIGTARGET_MODEL;
}

// In the configuration's order.
std::vector<const char*> SettingValues(CDbConfig* config, const DbSortSetting& setting)
{
    std::vector<const char*> values;
    for (const char* value = config ? config->EnumGetFirst(setting.list, SettingTarget(setting)) : nullptr; value && *value;
         value = config->EnumGetNext(setting.list, value, SettingTarget(setting)))
        values.push_back(value);
    return values;
}

void SettingOpenItem(CDbSorter* sorter, std::string& out, const char* item, const char* id, const CDbSortValue& value)
{
    DbSortOpen(out, 1, item);
    DbSortWrite(out, 2, "id", id);
    sorter->ReportAccess(out, 2, "access", value.GetAccess());
}

}  // namespace

// What the scanner says

CDbConfig* CDbSorter::ConfigOf(const DbSortSetting& setting)
{
    return setting.source == DbSortSetting::Model ? m_pDatabase->GetDbConfig() : m_pDbConfig;
}

int CDbSorter::RangeGetMin(const char* id)
{
    return m_pDbConfig ? m_pDbConfig->RangeGetMin(id, DB_CONFIGTARGET_MODEL) : 0;
}

int CDbSorter::RangeGetMax(const char* id)
{
    return m_pDbConfig ? m_pDbConfig->RangeGetMax(id, DB_CONFIGTARGET_MODEL) : 0;
}

std::string CDbSorter::GetDbConfigDefault(const char* name, const char* fallback, EDBCONFIGTARGET target)
{
    const char* const value = m_pDatabase->ConfigExists(name, target) ? m_pDatabase->ConfigGetString(name, target) : nullptr;
    return value && strlen(value) <= kSettingLongestDefault ? value : fallback;
}

std::string CDbSorter::FirstValue(const DbSortSetting& setting, const std::string& usual)
{
    if (ValidateEnum(setting, usual.c_str()))
        return usual;
    const std::vector<const char*> values = SettingValues(ConfigOf(setting), setting);
    return values.empty() ? "" : values.front();
}

std::string CDbSorter::GetDefaultDestination(const DbSortSetting& setting)
{
    return FirstValue(setting, GetDbConfigDefault("sorterpaperdestinationdefault", "uppertray", DB_CONFIGTARGET_MODEL));
}

const char* CDbSorter::FirstFree(const DbSortSetting& setting, const DbSortTaken& taken)
{
    for (const char* const value : SettingValues(ConfigOf(setting), setting))
        if (!taken(value))
            return value;
    return nullptr;
}

// Storing and checking

EOSSTS CDbSorter::SetCommon(const char* text, const char* name, std::optional<std::string>& slot)
{
    if (!text) {
        slot.reset();
        return OS_STS_SUCCESS;
    }
    if (const std::string_view block = DbSortBlock(text, name); !block.empty()) {
        slot = block;
        return OS_STS_SUCCESS;
    }
    const bool opened = DbSortHolds(text, name);
    OsLogError("Sub-string not found (<%s%s>)...%s", opened ? "/" : "", name, text);
    return opened ? OS_STS_FAIL : OS_STS_NODATA;
}

EOSSTS CDbSorter::SetSortString(CDbSortString& value, const char* text, const char* id)
{
    if (strpbrk(text, "<>&")) {
        OsLogError("'%s' contains an invalid value...%s", id, text);
        return OS_STS_FAIL;
    }
    value.SetCurrentString(text);
    return OS_STS_SUCCESS;
}

EOSSTS CDbSorter::SetSortRange(CDbSortRange& value, const char* text, int min, int max)
{
    const std::optional<int> number = DbSortNumber(text);
    if (!number)
        return OS_STS_FAIL;
    const EDBSTS status = value.SetCurrentConstraints(*number, min, max, /*step=*/1, /*clamp=*/false);
    if (status == DB_STS_SUCCESS)
        return OS_STS_SUCCESS;
    OsLogError("SetCurrentConstraints() failed...<%d>", status);
    return OS_STS_FAIL;
}

EOSSTS CDbSorter::ValidateTrueFalse(const char* name, const CDbSortString& value)
{
    if (value == "true" || value == "false")
        return OS_STS_SUCCESS;
    OsLogError("Validation failed: '%s' is neither 'true' nor 'false'...", name);
    return OS_STS_FAIL;
}

bool CDbSorter::ValidateRange(CDbSortRange& range, bool snap)
{
    return range.Holds(range.GetCurrent()) || (snap && range.SetCurrent(range.GetCurrent(), snap) == DB_STS_SUCCESS);
}

bool CDbSorter::ValidateEnum(const DbSortSetting& setting, const char* value)
{
    CDbConfig* const config = ConfigOf(setting);
    return config && *value && config->EnumExists(setting.list, value, SettingTarget(setting));
}

// The items of a report

void CDbSorter::ReportAccess(std::string& out, int depth, const char* name, EDBACCESS access)
{
    DbSortWrite(out, depth, name, m_pDatabase->GetAccessTag(access));
}

void CDbSorter::ReportRange(std::string& out, const char* id, const CDbSortRange& range, bool force)
{
    if (!IsReported(range.IsModified() || force))
        return;
    SettingOpenItem(this, out, "reportrange", id, range);
    DbSortWrite(out, 2, "valuecurrent", std::to_string(range.GetCurrent()));
    DbSortOpen(out, 2, "range");
    DbSortWrite(out, 3, "rangemin", std::to_string(range.GetMin()));
    DbSortWrite(out, 3, "rangemax", std::to_string(range.GetMax()));
    DbSortWrite(out, 3, "rangestep", std::to_string(range.GetStep()));
    DbSortClose(out, 2, "range");
    DbSortClose(out, 1, "reportrange");
}

void CDbSorter::ReportString(std::string& out, const char* id, const CDbSortString& value)
{
    if (!IsReported(value.IsModified()))
        return;
    SettingOpenItem(this, out, "reportstring", id, value);
    DbSortWriteCdata(out, 2, "valuecurrent", value.GetCurrentString());
    DbSortClose(out, 1, "reportstring");
}

void CDbSorter::ReportEnum(std::string& out, const DbSortSetting& setting, const CDbSortString& value,
                           const DbSortTaken& taken)
{
    if (!IsReported(value.IsModified()))
        return;
    SettingOpenItem(this, out, "reportenum", setting.id, value);
    DbSortWrite(out, 2, "valuecurrent", value.GetCurrentString());
    DbSortOpen(out, 2, "enumitemlist");
    const std::string label = std::string(setting.source == DbSortSetting::Model ? "enum_" : "") + setting.id + "_";
    const std::vector<const char*> items = setting.order.empty() ? SettingValues(ConfigOf(setting), setting)
                                                                 : std::vector(setting.order.begin(), setting.order.end());
    for (const char* const item : items) {
        if (!ValidateEnum(setting, item) || (taken && taken(item)))
            continue;
        DbSortOpen(out, 3, "enumitem");
        DbSortWrite(out, 4, "value", item);
        DbSortWriteCdata(out, 4, "text", m_pDatabase->LabelGet((label + item).c_str(), "???", -1));
        DbSortClose(out, 3, "enumitem");
    }
    DbSortClose(out, 2, "enumitemlist");
    DbSortClose(out, 1, "reportenum");
}
