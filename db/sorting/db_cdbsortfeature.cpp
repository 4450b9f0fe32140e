#define OS_UNIT "db_cdbsortfeature"

#include "db/sorting/db_cdbsortfeature.h"

#include "db/core/db_cdatabase.h"
#include "db/sorting/db_cdbsortbarcode.h"
#include "db/sorting/db_cdbsortmultifeed.h"
#include "db/sorting/db_cdbsortrules.h"
#include "os/core/os_habits.h"

namespace {

std::string SortWithoutLayout(std::string text)
{
    std::erase_if(text, [](char c) { return c == '\r' || c == '\n' || c == '\t'; });
    return text;
}

}  // namespace

std::unique_ptr<CDbSortFeature> CDbSortFeature::Create(CDbSorter* sorter, int feature)
{
    std::unique_ptr<CDbSortFeature> made;
    switch (feature) {
    case DB_SORTER_FEATURE_BARCODE: made = std::make_unique<CDbSortBarcode>(sorter); break;
    case DB_SORTER_FEATURE_MULTIFEED: made = std::make_unique<CDbSortMultifeed>(sorter); break;
    case DB_SORTER_FEATURE_PATCH: made = std::make_unique<CDbSortPatch>(sorter); break;
    default: made = std::make_unique<CDbSortSize>(sorter);
    }
    made->m_current = made->m_default = DbSortBlock(made->ReconstructXML(false).value_or(""), made->GetNames().config);
    return made;
}

std::unique_ptr<CDbSortFeature> CDbSortFeature::Cleanup() const
{
    std::unique_ptr<CDbSortFeature> made = Create(m_sorter, m_number);
    made->m_szProfile = m_szProfile;
    return made;
}

const char* CDbSortFeature::Get(EDB_SORTER_DATATYPE kind)
{
    CDatabase* const database = m_sorter->GetDatabase();
    switch (kind) {
    case DB_SORTER_DATATYPE_INQUIRY:
        if (database->ConfigExists(GetNames().inquiry, DB_CONFIGTARGET_MODEL))
            return database->ConfigGetString(GetNames().inquiry, DB_CONFIGTARGET_MODEL);
        OsLogError("Get() - couldn't find <%s> inquiry value...", GetNames().inquiry);
        return nullptr;
    case DB_SORTER_DATATYPE_DEFAULT: return m_default.c_str();
    case DB_SORTER_DATATYPE_CURRENT: return m_current.c_str();
    case DB_SORTER_DATATYPE_BACKUP: return m_szProfile ? m_szProfile->c_str() : nullptr;
    case DB_SORTER_DATATYPE_IGNORED: return nullptr;
    }
    OsLogError("Unrecognized Sorter Datatype...%d", kind);
    return nullptr;
}

EOSSTS CDbSortFeature::Set(EDB_SORTER_DATATYPE kind, const char* text)
{
    switch (kind) {
    case DB_SORTER_DATATYPE_INQUIRY:  // the limits are asked for where they are needed
    case DB_SORTER_DATATYPE_IGNORED: return OS_STS_SUCCESS;
    case DB_SORTER_DATATYPE_DEFAULT: OsLogError("Can't set 'Default' value...%d", kind); return OS_STS_FAIL;
    case DB_SORTER_DATATYPE_BACKUP: m_szProfile.reset(); break;
    case DB_SORTER_DATATYPE_CURRENT: break;
    default: OsLogError("Unrecognized Sorter Datatype...%d", kind); return OS_STS_FAIL;
    }
    if (!text)
        return OS_STS_SUCCESS;
    std::string block = DbSortBlock(text, GetNames().config);
    if (block.empty()) {
        OsLogError("Sub-string not found (<%s>)...%s", GetNames().config, text);
        return OS_STS_NODATA;
    }
    (kind == DB_SORTER_DATATYPE_CURRENT ? m_current : m_szProfile.emplace()) = std::move(block);
    return OS_STS_SUCCESS;
}

bool CDbSortFeature::IsProfileModified()
{
    const std::optional<std::string> current = ReconstructXML(false);
    if (!current)
        OsLogSerious("Could not find 'current' sort by %s data...", GetNames().name);
    return current && SortWithoutLayout(*current) != SortWithoutLayout(m_szProfile.value_or(m_default));
}

EOSSTS CDbSortFeature::Dump(EDB_SORTER_DATATYPE kind)
{
    constexpr const char* kKinds[] = {"Inquiry", "Default", "Current", "Profile"};
    if (kind == DB_SORTER_DATATYPE_IGNORED)
        return OS_STS_SUCCESS;
    const char* text = Get(kind);
    if (kind < DB_SORTER_DATATYPE_INQUIRY || kind > DB_SORTER_DATATYPE_BACKUP)
        return OS_STS_FAIL;
    const std::string edited = ReconstructXML(false).value_or("");
    if (kind == DB_SORTER_DATATYPE_CURRENT)
        text = edited.c_str();
    OsLogDebug("Dumping Sort%s %s Data>>> %s", GetNames().title, kKinds[kind - 1], text ? text : "NULL");
    return OS_STS_SUCCESS;
}

EOSSTS CDbSortFeature::Validate(const std::string& block)
{
    DbSortElement root;
    EOSSTS status = root.Parse(block);
    for (auto child = root.children.begin(); status == OS_STS_SUCCESS && child != root.children.end(); ++child) {
        if (child->name == GetNames().enable)
            m_enable.SetCurrentString(child->text);
        status = Read(*child);
    }
    if (status != OS_STS_SUCCESS)
        OsLogError("Error parsing 'current' Sort by %s XML string...%d", GetNames().title, status);
    if (status != OS_STS_SUCCESS && status != OS_STS_BADARG)
        return OS_STS_FAIL;
    return Validate() == OS_STS_SUCCESS ? status : OS_STS_FAIL;
}

EOSSTS CDbSortFeature::Validate()
{
    const EOSSTS status = m_sorter->ValidateTrueFalse(GetNames().enable, m_enable.GetCurrentString());
    return status == OS_STS_SUCCESS ? Check() : status;
}

std::optional<std::string> CDbSortFeature::ReconstructXML(bool report)
{
    std::string out;
    DbSortOpen(out, 0, GetNames().config);
    Write(out, report);
    DbSortClose(out, 0, GetNames().config);
    if (out.size() < kDbSorterMaxBytes)
        return out;
    OsLogError("The rules of 'sort by %s' don't fit their form...%zu", GetNames().name, out.size());
    return std::nullopt;
}

void CDbSortFeature::WriteSwitch(std::string& out, const char* id, const CDbSortString& value, bool report)
{
    if (!report)
        DbSortWrite(out, 1, id, value);
    else if (m_sorter->GetReportType() != SORTER_REPORTTYPE_COMPLETEITEM)
        m_sorter->ReportEnum(out, {id}, value);
}

EOSSTS CDbSortFeature::SetPlainText(CDbSortString& value, const DbSortElement& element)
{
    if (element.text.find('<') != std::string::npos) {
        OsLogError("Invalid Value for '%s'...<%s>", element.name.c_str(), element.text.c_str());
        return OS_STS_FAIL;
    }
    value.SetCurrentString(element.text);
    return OS_STS_SUCCESS;
}

EOSSTS CDbSortFeature::BackupRule(const DbSortElement&)
{
    OsLogError("BackupRule() for MULTIFEED is not supported...");
    return OS_STS_SUCCESS;
}

EOSSTS CDbSortFeature::DeleteRuleOrGroup(const DbSortElement&)
{
    OsLogError("Delete not available for 'sort by %s'...", GetNames().name);
    return OS_STS_FAIL;
}

EOSSTS CDbSortFeature::MoveRuleGroup(const DbSortElement&, E_SORTER_CMD_ACTION)
{
    OsLogError("Move Rule not available for 'sort by %s'...", GetNames().name);
    return OS_STS_FAIL;
}
