#define OS_UNIT "db_cdbsorter"
// The sorter's features and their texts.

#include "db/sorting/db_cdbsorter.h"

#include <cstring>

#include "db/core/model/db_cdbconfig.h"
#include "db/sorting/db_cdbsortbarcode.h"
#include "db/sorting/db_cdbsortmultifeed.h"
#include "db/sorting/db_cdbsortpatch.h"
#include "db/sorting/db_cdbsortsize.h"
#include "os/core/os_habits.h"
#include "os/xml/os_cosxmltask.h"

namespace {

constexpr char s_szSorterStringList[] = "sortmgr\0";
constexpr char s_szSortGetAllCurrent[] = "<sortbarcodeconfig/><sortmultifeedconfig/><sortpatchconfig/><sortsizeconfig/>";

// What holds on every scanner that sorts.
constexpr char kSorterFixedItems[] =
    "<enum>\t<id>sortbarcodeside</id>\t<value>bothsides</value>\t<value>front</value>\t<value>rear</value></enum>\n"
    "<range>\t<id>sortbarcodecomparenumberdigits</id>\t<rangemin>1</rangemin>\t<rangemax>9</rangemax></range>\n"
    "<enum>\t<id>sortbarcodeenable</id>\t<value>false</value>\t<value>true</value></enum>\n"
    "<enum>\t<id>sortbarcodeuserotatedimage</id>\t<value>false</value>\t<value>true</value></enum>\n"
    "<enum>\t<id>sortmultifeedenable</id>\t<value>false</value>\t<value>true</value></enum>\n"
    "<enum>\t<id>sortsizeenable</id>\t<value>false</value>\t<value>true</value></enum>\n"
    "<enum>\t<id>sortpatchenable</id>\t<value>false</value>\t<value>true</value></enum>\n";

bool SorterIsFeature(int feature)
{
    const bool known = feature >= 1 && feature <= static_cast<int>(std::size(kDbSortNames));
    if (!known)
        OsLogError("Unrecognized Sorter Feature...%d", feature);
    return known;
}

CDbSortFeature* SorterCreate(CDbSorter* sorter, EDB_SORTER_FEATURE feature)
{
    switch (feature) {
    case DB_SORTER_FEATURE_BARCODE: return OsNew<CDbSortBarcode>(sorter);
    case DB_SORTER_FEATURE_MULTIFEED: return OsNew<CDbSortMultifeed>(sorter);
    case DB_SORTER_FEATURE_PATCH: return OsNew<CDbSortPatch>(sorter);
    case DB_SORTER_FEATURE_SIZE: return OsNew<CDbSortSize>(sorter);
    }
    return nullptr;
}

// A text without a feature's element is no fault.
EOSSTS SorterStore(CDbSortFeature* feature, EDB_SORTER_DATATYPE kind, const char* xml)
{
    const EOSSTS status = feature->Set(kind, xml);
    if (status == OS_STS_SUCCESS || status == OS_STS_NODATA)
        return OS_STS_SUCCESS;
    OsLogError("Sort%s -> Set() failed...%d", feature->GetNames().title, status);
    return status;
}

}  // namespace

CDbSorter::CDbSorter(CDatabase* database) : m_pDatabase(database), m_features(std::size(kDbSortNames)) {}

CDbSorter::~CDbSorter()
{
    for (CDbSortFeature*& feature : m_features)
        OsDelete(feature);
    OsDelete(m_pDbConfig);
}

CDbSortFeature* CDbSorter::Find(int feature)
{
    return SorterIsFeature(feature) ? m_features[feature - 1] : nullptr;
}

CDbSortFeature* CDbSorter::Need(int feature)
{
    if (!SorterIsFeature(feature))
        return nullptr;
    if (!Find(feature))
        OsLogError("Sorter %s class not initialized...", DbSortNamesOf(feature).title);
    return Find(feature);
}

std::vector<CDbSortFeature*> CDbSorter::Existing(int features)
{
    std::vector<CDbSortFeature*> found;
    for (const DbSortNames& names : DbSortSelection(features))
        if (CDbSortFeature* const feature = Find(names.feature))
            found.push_back(feature);
    return found;
}

char* CDbSorter::HandOut(const Reply& reply)
{
    if (!reply)
        return nullptr;
    if (reply->size() >= kDbSorterMaxBytes) {
        OsLogError("The reply doesn't fit...%zu", reply->size());
        return nullptr;
    }
    char* const text = static_cast<char*>(OsAlloc(reply->size() + 1));
    if (!text)
        OsLogSerious("OsMemAlloc failed...");
    return text ? strcpy(text, reply->c_str()) : nullptr;
}

// Features and their texts

bool CDbSorter::FeatureExists(int feature)
{
    return Find(feature) != nullptr;
}

const char* CDbSorter::GetFeatureName(int feature)
{
    return SorterIsFeature(feature) ? DbSortNamesOf(feature).name : nullptr;
}

const char* CDbSorter::GetStringList()
{
    return s_szSorterStringList;
}

const char* CDbSorter::Get(EDB_SORTER_FEATURE feature, EDB_SORTER_DATATYPE kind)
{
    CDbSortFeature* const found = Find(feature);
    return found ? found->Get(kind) : nullptr;
}

char* CDbSorter::Get(EDB_SORTER_FEATURE feature, EDB_SORTER_DATATYPE kind, bool report)
{
    if (kind == DB_SORTER_DATATYPE_CURRENT)
        return SorterIsFeature(feature) ? ProcessSortmgrGet(DbSortNamesOf(feature).config, report) : nullptr;
    OsLogError("Get() is only supported for 'current'. You asked for <%d>...", kind);
    return nullptr;
}

char* CDbSorter::GetAll(EDB_SORTER_DATATYPE kind, bool report)
{
    if (kind == DB_SORTER_DATATYPE_CURRENT)
        return ProcessSortmgrGet(s_szSortGetAllCurrent, report);
    OsLogError("GetAll() is only supported for 'current'. You asked for <%d>...", kind);
    return nullptr;
}

char* CDbSorter::ReconstructXML(int feature, bool report)
{
    CDbSortFeature* const found = Need(feature);
    return found ? HandOut(found->ReconstructXML(report)) : nullptr;
}

EOSSTS CDbSorter::Set(int features, EDB_SORTER_DATATYPE kind, const char* xml)
{
    if (kind == DB_SORTER_DATATYPE_CURRENT) {
        SetRules(features, xml);
        return OS_STS_SUCCESS;
    }
    for (const DbSortNames& names : DbSortSelection(features)) {
        CDbSortFeature*& feature = m_features[names.feature - 1];
        if (!feature && kind == DB_SORTER_DATATYPE_INQUIRY && xml && DbSortHolds(xml, names.inquiry))
            feature = SorterCreate(this, names.feature);
        if (!feature)
            OsLogDebug("No Sorter %s data is defined...", names.title);
        else if (const EOSSTS status = SorterStore(feature, kind, xml))
            return status;
    }
    return OS_STS_SUCCESS;
}

EOSSTS CDbSorter::Reset(int features)
{
    for (CDbSortFeature* const feature : Existing(features)) {
        if (!SetRules(features, feature->Get(DB_SORTER_DATATYPE_DEFAULT))) {
            OsLogError("Sort%s -> Reset() failed...", feature->GetNames().title);
            break;
        }
    }
    return OS_STS_SUCCESS;
}

EOSSTS CDbSorter::Clear(int features)
{
    Reset(features);
    return Set(features, DB_SORTER_DATATYPE_BACKUP, nullptr);
}

EOSSTS CDbSorter::SaveProfile(int features)
{
    for (CDbSortFeature* const feature : Existing(features))
        if (const Reply form = feature->ReconstructXML(/*report=*/false))
            if (const EOSSTS status = SorterStore(feature, DB_SORTER_DATATYPE_BACKUP, form->c_str()))
                return status;
    return OS_STS_SUCCESS;
}

bool CDbSorter::IsProfileModified()
{
    return std::ranges::any_of(Existing(), &CDbSortFeature::IsProfileModified);
}

std::function<void(bool withprofile)> CDbSorter::Keep()
{
    std::vector<std::function<void(bool)>> features;
    for (CDbSortFeature* const feature : Existing())
        features.push_back(feature->KeepAll());
    return [this, features = std::move(features), edit = m_edit](bool withprofile) {
        for (const auto& feature : features)
            feature(withprofile);
        m_edit = edit;
    };
}

EOSSTS CDbSorter::LoadSorterDbConfig()
{
    if (Existing().empty())
        return OS_STS_SUCCESS;
    std::string document = "<reportinquiry>\n";
    for (CDbSortFeature* const feature : Existing())
        if (const char* const inquiry = feature->Get(DB_SORTER_DATATYPE_INQUIRY))
            document.append(DbSortContent(inquiry, feature->GetNames().inquiry).value_or("")).append("\n");
    document.append(kSorterFixedItems).append("</reportinquiry>\n");

    const bool first = !m_pDbConfig;
    if (first && !(m_pDbConfig = OsNew<CDbConfig>(m_pDatabase))) {
        OsLogSerious("OsMemAlloc failed...");
        return OS_STS_LOWMEMORY;
    }
    if (!m_pDbConfig->LoadReportInquiry(document.c_str(), 0, /*interfaceopen=*/false, /*imageprocessing=*/false,
                                        DB_ID_FIRMWARE_ENUM_ADF)) {
        OsLogError("Sorter - LoadReportInquiry failed...");
        return OS_STS_FAIL;
    }
    if (!m_pDbConfig->ProcessReportInquiryXml("", document.c_str(), DB_ID_FIRMWARE_ENUM_ADF)) {
        OsLogSerious("Sorter - ConfigProcessReportInquiry failed...");
        return OS_STS_FAIL;
    }
    if (first)  // the features were made before anybody knew what the scanner lists
        std::ranges::for_each(Existing(), &CDbSortFeature::Cleanup);
    return OS_STS_SUCCESS;
}

EOSSTS CDbSorter::UpdateReportInquiry(COsXmlTask* task)
{
    for (CDbSortFeature* const feature : Existing())
        if (const char* const inquiry = feature->Get(DB_SORTER_DATATYPE_INQUIRY))
            task->AddPassThrough(inquiry);
    return OS_STS_SUCCESS;
}

EOSSTS CDbSorter::DumpAll(EDB_SORTER_DATATYPE kind)
{
    for (const DbSortNames& names : kDbSortNames)
        if (const EOSSTS status = Dump(names.feature, kind))
            return status;
    return OS_STS_SUCCESS;
}

void CDbSorter::ClearAllModifiedFlags()
{
    for (CDbSortFeature* const feature : Existing())
        feature->ClearModifiedFlags();
}

// What is handed on

template <class... Parameters, class... Arguments>
EOSSTS CDbSorter::Forward(EDB_SORTER_FEATURE feature, const char* name, EOSSTS (CDbSortFeature::*operation)(Parameters...),
                          Arguments... arguments)
{
    CDbSortFeature* const found = Need(feature);
    const EOSSTS status = found ? (found->*operation)(arguments...) : OS_STS_FAIL;
    if (found && status != OS_STS_SUCCESS)
        OsLogError("Sort%s -> %s() failed...%d", found->GetNames().title, name, status);
    return status;
}

EOSSTS CDbSorter::Dump(EDB_SORTER_FEATURE feature, EDB_SORTER_DATATYPE kind)
{
    if (!SorterIsFeature(feature))
        return OS_STS_FAIL;
    if (Find(feature))
        return Forward(feature, __func__, &CDbSortFeature::Dump, kind);
    OsLogDebug("No Sorter %s data is defined...", DbSortNamesOf(feature).title);
    return OS_STS_SUCCESS;
}

EOSSTS CDbSorter::Validate(EDB_SORTER_FEATURE feature, const char* xml, bool parsed)
{
    return Forward(feature, __func__, &CDbSortFeature::Validate, xml, parsed);
}

EOSSTS CDbSorter::SaveBackupCopy(EDB_SORTER_FEATURE feature, EDB_SORTER_DATATYPE kind)
{
    return Forward(feature, __func__, &CDbSortFeature::SaveBackupCopy, kind);
}

EOSSTS CDbSorter::RestoreBackupCopy(EDB_SORTER_FEATURE feature, EDB_SORTER_DATATYPE kind)
{
    return Forward(feature, __func__, &CDbSortFeature::RestoreBackupCopy, kind);
}

EOSSTS CDbSorter::BackupRule(EDB_SORTER_FEATURE feature, const char* request)
{
    return Forward(feature, __func__, &CDbSortFeature::BackupRule, request);
}

EOSSTS CDbSorter::RestoreBackupRule(EDB_SORTER_FEATURE feature, const char* request)
{
    return Forward(feature, __func__, &CDbSortFeature::RestoreBackupRule, request);
}

EOSSTS CDbSorter::ClearBackupRule(EDB_SORTER_FEATURE feature, const char* request)
{
    return Forward(feature, __func__, &CDbSortFeature::ClearBackupRule, request);
}

EOSSTS CDbSorter::DeleteRuleOrGroup(const char* request, EDB_SORTER_FEATURE feature)
{
    return Forward(feature, __func__, &CDbSortFeature::DeleteRuleOrGroup, request);
}

EOSSTS CDbSorter::MoveRuleGroup(const char* request, EDB_SORTER_FEATURE feature, E_SORTER_CMD_ACTION action)
{
    return Forward(feature, __func__, &CDbSortFeature::MoveRuleGroup, request, action);
}
