#define OS_UNIT "db_cdbsortfeature"

#include "db/sorting/db_cdbsortfeature.h"

#include "db/core/database/db_cdatabase.h"
#include "os/core/os_habits.h"
#include "os/core/os_table.h"

namespace {

constexpr OsRow<int, const char*> kFeatureKinds[] = {
    {0, nullptr},
    {DB_SORTER_DATATYPE_INQUIRY, "Inquiry"},
    {DB_SORTER_DATATYPE_DEFAULT, "Default"},
    {DB_SORTER_DATATYPE_CURRENT, "Current"},
    {DB_SORTER_DATATYPE_BACKUP, "Profile"},
    {DB_SORTER_DATATYPE_IGNORED, "Ignored"},
};

// Null for a number that is no kind.
const char* FeatureKindName(EDB_SORTER_DATATYPE kind)
{
    const char* const name = OsValueOf(kFeatureKinds, kind, nullptr);
    if (!name)
        OsLogError("Unrecognized Sorter Datatype...%d", kind);
    return name;
}

EOSSTS FeatureRefuseKind(const char* verb, EDB_SORTER_DATATYPE kind)
{
    if (const char* const name = FeatureKindName(kind))
        OsLogError("Can't %s '%s' value...%d", verb, name, kind);
    return OS_STS_FAIL;
}

EOSSTS FeatureHasNoRules(const char* operation)
{
    OsLogError("%s() for MULTIFEED is not supported...", operation);
    return OS_STS_SUCCESS;
}

std::string FeatureWithoutLayout(std::string text)
{
    std::erase_if(text, [](char c) { return c == '\r' || c == '\n' || c == '\t'; });
    return text;
}

}  // namespace

CDbSortFeature::CDbSortFeature(CDbSorter* sorter, EDB_SORTER_FEATURE feature, const DbSortTemplate& form)
    : m_pDbSorter(sorter), m_names(DbSortNamesOf(feature)), m_template(form)
{
}

CDbSortFeature::~CDbSortFeature()
{
    OsDelete(m_dispatch);
}

void CDbSortFeature::Cleanup()
{
    m_enable.InitString(DB_ACCESS_ENABLED, "false");
    Initialize();
    m_default = ReconstructXML(/*report=*/false).value_or("");
    m_current = m_default;
}

// The texts

const char* CDbSortFeature::Get(EDB_SORTER_DATATYPE kind)
{
    CDatabase* const database = m_pDbSorter->GetDatabase();
    switch (kind) {
    case DB_SORTER_DATATYPE_INQUIRY:
        if (database->ConfigExists(m_names.inquiry, DB_CONFIGTARGET_MODEL))
            return database->ConfigGetString(m_names.inquiry, DB_CONFIGTARGET_MODEL);
        OsLogError("Get() - couldn't find <%s> inquiry value...", m_names.inquiry);
        return nullptr;
    case DB_SORTER_DATATYPE_DEFAULT: return m_default.c_str();
    case DB_SORTER_DATATYPE_CURRENT: return m_current ? m_current->c_str() : nullptr;
    case DB_SORTER_DATATYPE_BACKUP: return m_szProfile ? m_szProfile->c_str() : nullptr;
    default: FeatureKindName(kind); return nullptr;
    }
}

EOSSTS CDbSortFeature::Set(EDB_SORTER_DATATYPE kind, const char* text)
{
    switch (kind) {
    case DB_SORTER_DATATYPE_INQUIRY: ReadLimits(); return OS_STS_SUCCESS;
    case DB_SORTER_DATATYPE_IGNORED: return OS_STS_SUCCESS;
    case DB_SORTER_DATATYPE_CURRENT: break;
    case DB_SORTER_DATATYPE_BACKUP: m_szProfile.reset(); break;
    default: return FeatureRefuseKind("set", kind);
    }
    const EOSSTS status =
        CDbSorter::SetCommon(text, m_names.config, kind == DB_SORTER_DATATYPE_CURRENT ? m_current : m_szProfile);
    if (status != OS_STS_SUCCESS && status != OS_STS_NODATA)
        OsLogError("Sorter -> SetCommon() failed...%d", status);
    return status;
}

void CDbSortFeature::ReadLimits()
{
    OsLogDebug("Failed to set 'Inquiry' value...%d (this is just a note)", DB_SORTER_DATATYPE_INQUIRY);
}

int CDbSortFeature::GetLimit(const std::string& id)
{
    const char* const text = Get(DB_SORTER_DATATYPE_INQUIRY);
    const std::string_view inquiry = text ? text : "";
    const size_t begin = inquiry.find(">" + id + "<");
    const size_t end = inquiry.find("</range>", begin);
    if (end == inquiry.npos)
        return 0;
    return atoi(std::string(DbSortContent(inquiry.substr(begin, end - begin), "rangemax").value_or("")).c_str());
}

bool CDbSortFeature::IsProfileModified()
{
    const std::optional<std::string> current = ReconstructXML(/*report=*/false);
    if (!current)
        OsLogSerious("Could not find 'current' sort by %s data...", m_names.name);
    return current && FeatureWithoutLayout(*current) != FeatureWithoutLayout(m_szProfile.value_or(m_default));
}

EOSSTS CDbSortFeature::Dump(EDB_SORTER_DATATYPE kind)
{
    const char* const name = FeatureKindName(kind);
    if (!name)
        return OS_STS_FAIL;
    const bool profile = kind == DB_SORTER_DATATYPE_BACKUP;
    if (!OsLogIsDebug() || kind == DB_SORTER_DATATYPE_IGNORED || (profile && !IsBarcode()))
        return OS_STS_SUCCESS;
    const char* const text = Get(kind);
    OsLogDebug("Dumping Sort%s %s Data>>> %s", m_names.title, profile && !text ? "m_szProfile" : name, text ? text : "NULL");
    if (text && kind == DB_SORTER_DATATYPE_CURRENT)
        DumpCurrent();
    return OS_STS_SUCCESS;
}

// The saved copy is of the values themselves: the device form lacks the hidden ones, the selection and an open edit.

EOSSTS CDbSortFeature::SaveBackupCopy(EDB_SORTER_DATATYPE kind)
{
    if (kind == DB_SORTER_DATATYPE_IGNORED || (kind == DB_SORTER_DATATYPE_BACKUP && !IsBarcode()))
        return OS_STS_SUCCESS;
    if (kind != DB_SORTER_DATATYPE_CURRENT)
        return FeatureRefuseKind("backup", kind);
    m_saved = Keep();
    return OS_STS_SUCCESS;
}

EOSSTS CDbSortFeature::RestoreBackupCopy(EDB_SORTER_DATATYPE kind)
{
    if (kind == DB_SORTER_DATATYPE_IGNORED || kind == DB_SORTER_DATATYPE_BACKUP)
        return OS_STS_SUCCESS;
    if (kind != DB_SORTER_DATATYPE_CURRENT)
        return FeatureRefuseKind("restore", kind);
    if (!m_saved)
        return OS_STS_SUCCESS;
    std::exchange(m_saved, nullptr)();
    m_current = ReconstructXML(/*report=*/false);
    return OS_STS_SUCCESS;
}

std::function<void(bool withprofile)> CDbSortFeature::KeepAll()
{
    return [this, values = Keep(), current = m_current, profile = m_szProfile](bool withprofile) {
        values();
        m_current = current;
        if (withprofile)
            m_szProfile = profile;
    };
}

// Reading and writing

EOSSTS CDbSortFeature::ParseCurrent(const char* xml)
{
    if (!m_dispatch) {
        m_dispatch = OsNew<CSortDispatch>(dynamic_cast<void*>(this), m_template);
        if (!m_dispatch) {
            OsLogError("Dispatcher not created in %s::ParseCurrent()", m_names.title);
            return OS_STS_FAIL;
        }
        if (const EOSSTS status = m_dispatch->SetupDispatchTemplate()) {
            OsLogSerious("Failure returned from SetupDispatchTemplate()");
            return status;
        }
    }
    const EOSSTS status = m_dispatch->Process(xml);
    if (status != OS_STS_SUCCESS)
        OsLogError("Failure returned from Dispatcher's Process(xml)");
    return status;
}

EOSSTS CDbSortFeature::Validate(const char* xml, bool parsed)
{
    if (const EOSSTS status = parsed ? OS_STS_SUCCESS : ParseCurrent(xml)) {
        OsLogError("Error parsing 'current' Sort by %s XML string...%d", m_names.title, status);
        return IsBarcode() ? status : OS_STS_FAIL;
    }
    const EOSSTS status = CDbSorter::ValidateTrueFalse(m_names.enable, m_enable);
    return status == OS_STS_SUCCESS ? Check() : status;
}

EOSSTS CDbSortFeature::Revalidate()
{
    const EOSSTS status = Validate(nullptr, /*parsed=*/true);
    if (status != OS_STS_SUCCESS)
        OsLogError("Error validating updated Sort by %s Data structures...%d", m_names.title, status);
    return status;
}

EOSSTS CDbSortFeature::SetEnable(const char* text, CDbSortString* dependent)
{
    m_enable.SetCurrentString(text);
    if (dependent) {
        dependent->SetAccess(DbSortEnabled(IsEnabled()));
        dependent->SetModified();
    }
    return OS_STS_SUCCESS;
}

std::optional<std::string> CDbSortFeature::ReconstructXML(bool report)
{
    std::string out;
    DbSortOpen(out, 0, m_names.config);
    Write(out, report);
    DbSortClose(out, 0, m_names.config);
    if (out.size() < kDbSorterMaxBytes)
        return out;
    OsLogError("The rules of 'sort by %s' don't fit their form...%zu", m_names.name, out.size());
    return std::nullopt;
}

void CDbSortFeature::WriteValue(std::string& out, const DbSortSetting& setting, const CDbSortString& value, bool report)
{
    if (report)
        m_pDbSorter->ReportEnum(out, setting, value);
    else if (value != "")
        DbSortWrite(out, 1, setting.id, value.GetCurrentString());
}

bool CDbSortFeature::IsItemReport(bool report) const
{
    return report && m_pDbSorter->GetReportType() == SORTER_REPORTTYPE_COMPLETEITEM;
}

bool CDbSortFeature::IsChangesReport(bool report) const
{
    return report && m_pDbSorter->GetReportType() == SORTER_REPORTTYPE_CHANGES;
}

// Edits

// The item that the reply will show. A new one has the id of its place, whatever the request calls it.
EOSSTS CDbSortFeature::NoteId(std::string& noted, const char* id, const CDbSortItem& item) const
{
    if (m_pDbSorter->GetCmdAction() != SORTER_CMD_SET)
        noted = *id ? item.GetSortMgrId() : "";
    return OS_STS_SUCCESS;
}

EOSSTS CDbSortFeature::NoBackup(const char* item) const
{
    OsLogError("We don't have a Backup %s defined. This should not happen...", item);
    return OS_STS_FAIL;
}

void CDbSortFeature::LogStaleBackup(const char* item) const
{
    OsLogError("We already have a Backup %s defined. This should not happen...", item);
}

EOSSTS CDbSortFeature::BackupRule(const char*)
{
    return FeatureHasNoRules(__func__);
}

EOSSTS CDbSortFeature::RestoreBackupRule(const char*)
{
    return FeatureHasNoRules(__func__);
}

EOSSTS CDbSortFeature::ClearBackupRule(const char*)
{
    return FeatureHasNoRules(__func__);
}

EOSSTS CDbSortFeature::DeleteRuleOrGroup(const char*)
{
    OsLogError("Delete not available for 'sort by %s'...", m_names.name);
    return OS_STS_FAIL;
}

EOSSTS CDbSortFeature::MoveRuleGroup(const char*, E_SORTER_CMD_ACTION)
{
    OsLogError("Move Rule not available for 'sort by %s'...", m_names.name);
    return OS_STS_FAIL;
}
