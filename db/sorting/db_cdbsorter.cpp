#define OS_UNIT "db_cdbsorter"
// The sorter's features and their texts.

#include "db/sorting/db_cdbsorter.h"

#include <cstring>

#include "db/core/db_cdatabase.h"
#include "db/core/db_cdbconfig.h"
#include "db/sorting/db_cdbsortfeature.h"
#include "os/core/os_habits.h"
#include "os/xml/os_cosxmltask.h"

namespace {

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
    const bool known = feature >= DB_SORTER_FEATURE_BARCODE && feature <= DB_SORTER_FEATURE_SIZE;
    if (!known)
        OsLogError("Unrecognized Sorter Feature...%d", feature);
    return known;
}

}  // namespace

CDbSorter::CDbSorter(CDatabase* database) : m_pDatabase(database) {}

CDbSorter::~CDbSorter()
{
    OsDelete(m_pDbConfig);
}

CDbSortFeature* CDbSorter::Find(int feature)
{
    return SorterIsFeature(feature) ? m_features[feature - 1].get() : nullptr;
}

std::vector<CDbSorter::Feature*> CDbSorter::Existing(int features)
{
    std::vector<Feature*> found;
    for (Feature& feature : m_features)
        if (feature && (features != DB_SORTER_FEATURES_BARCODE || feature->GetNumber() == DB_SORTER_FEATURE_BARCODE))
            found.push_back(&feature);
    return found;
}

char* CDbSorter::HandOut(const Reply& reply)
{
    if (reply && reply->size() >= kDbSorterMaxBytes)
        OsLogError("The reply doesn't fit...%zu", reply->size());
    char* const text = reply && reply->size() < kDbSorterMaxBytes ? static_cast<char*>(OsAlloc(reply->size() + 1)) : nullptr;
    return text ? strcpy(text, reply->c_str()) : nullptr;
}

bool CDbSorter::FeatureExists(int feature)
{
    return Find(feature) != nullptr;
}

const char* CDbSorter::GetFeatureName(int feature)
{
    return SorterIsFeature(feature) ? kDbSortNames[feature - 1].name : nullptr;
}

const char* CDbSorter::GetStringList()
{
    return "sortmgr\0";
}

const char* CDbSorter::Get(EDB_SORTER_FEATURE feature, EDB_SORTER_DATATYPE kind)
{
    CDbSortFeature* const found = Find(feature);
    return found ? found->Get(kind) : nullptr;
}

char* CDbSorter::Get(EDB_SORTER_FEATURE feature, EDB_SORTER_DATATYPE kind, bool report)
{
    if (kind == DB_SORTER_DATATYPE_CURRENT)
        return SorterIsFeature(feature) ? ProcessSortmgrGet(kDbSortNames[feature - 1].config, report) : nullptr;
    OsLogError("Get() is only supported for 'current'. You asked for <%d>...", kind);
    return nullptr;
}

char* CDbSorter::GetAll(EDB_SORTER_DATATYPE kind, bool report)
{
    if (kind == DB_SORTER_DATATYPE_CURRENT)
        return ProcessSortmgrGet("sortbarcodeconfig sortmultifeedconfig sortpatchconfig sortsizeconfig", report);
    OsLogError("GetAll() is only supported for 'current'. You asked for <%d>...", kind);
    return nullptr;
}

char* CDbSorter::ReconstructXML(int feature, bool report)
{
    if (CDbSortFeature* const found = Find(feature))
        return HandOut(found->ReconstructXML(report));
    if (SorterIsFeature(feature))
        OsLogError("Sorter %s class not initialized...", kDbSortNames[feature - 1].title);
    return nullptr;
}

EOSSTS CDbSorter::Set(int features, EDB_SORTER_DATATYPE kind, const char* xml)
{
    if (kind == DB_SORTER_DATATYPE_CURRENT) {
        SetRules(features, xml);
        return OS_STS_SUCCESS;
    }
    const int last = features == DB_SORTER_FEATURES_BARCODE ? DB_SORTER_FEATURE_BARCODE : DB_SORTER_FEATURE_SIZE;
    for (int feature = DB_SORTER_FEATURE_BARCODE; kind == DB_SORTER_DATATYPE_INQUIRY && xml && feature <= last; ++feature)
        if (!Find(feature) && strstr(xml, (std::string("<") + kDbSortNames[feature - 1].inquiry + ">").c_str()))
            m_features[feature - 1] = CDbSortFeature::Create(this, feature);
    for (Feature* const feature : Existing(features))
        if (const EOSSTS status = (*feature)->Set(kind, xml); status != OS_STS_SUCCESS && status != OS_STS_NODATA)
            return status;
    return OS_STS_SUCCESS;
}

EOSSTS CDbSorter::Reset(int features)
{
    std::string defaults;
    for (Feature* const feature : Existing(features))
        defaults += (*feature)->Get(DB_SORTER_DATATYPE_DEFAULT);
    SetRules(features, defaults.c_str());
    return OS_STS_SUCCESS;
}

EOSSTS CDbSorter::Clear(int features)
{
    Reset(features);
    return Set(features, DB_SORTER_DATATYPE_BACKUP, nullptr);
}

EOSSTS CDbSorter::SaveProfile(int features)
{
    for (Feature* const feature : Existing(features))
        if (const Reply form = (*feature)->ReconstructXML(false))
            (*feature)->Set(DB_SORTER_DATATYPE_BACKUP, form->c_str());
    return OS_STS_SUCCESS;
}

bool CDbSorter::IsProfileModified()
{
    for (const Feature& feature : m_features)
        if (feature && feature->IsProfileModified())
            return true;
    return false;
}

void CDbSorter::Remember()
{
    m_remembered.clear();
    for (Feature* const feature : Existing())
        m_remembered += (*feature)->ReconstructXML(false).value_or("");
}

void CDbSorter::Restore()
{
    SetRules(DB_SORTER_FEATURES_ALL, m_remembered.c_str());
}

EOSSTS CDbSorter::LoadSorterDbConfig()
{
    if (Existing().empty())
        return OS_STS_SUCCESS;
    std::string document = "<reportinquiry>\n";
    for (Feature* const feature : Existing())
        if (const char* const inquiry = (*feature)->Get(DB_SORTER_DATATYPE_INQUIRY))
            document += DbSortContent(inquiry, (*feature)->GetNames().inquiry) + "\n";
    document += std::string(kSorterFixedItems) + "</reportinquiry>\n";

    OsDelete(m_pDbConfig);
    m_pDbConfig = OsNew<CDbConfig>(m_pDatabase);
    if (!m_pDbConfig) {
        OsLogSerious("OsMemAlloc failed...");
        return OS_STS_LOWMEMORY;
    }
    if (!m_pDbConfig->LoadReportInquiry(document.c_str(), 0, false, false, DB_ID_FIRMWARE_ENUM_ADF)) {
        OsLogError("Sorter - LoadReportInquiry failed...");
        return OS_STS_FAIL;
    }
    if (!m_pDbConfig->ProcessReportInquiryXml("", document.c_str(), DB_ID_FIRMWARE_ENUM_ADF)) {
        OsLogSerious("Sorter - ConfigProcessReportInquiry failed...");
        return OS_STS_FAIL;
    }
    return OS_STS_SUCCESS;
}

EOSSTS CDbSorter::UpdateReportInquiry(COsXmlTask* task)
{
    for (Feature* const feature : Existing())
        if (const char* const inquiry = (*feature)->Get(DB_SORTER_DATATYPE_INQUIRY))
            task->AddPassThrough(inquiry);
    return OS_STS_SUCCESS;
}

EOSSTS CDbSorter::DumpAll(EDB_SORTER_DATATYPE kind)
{
    for (Feature* const feature : Existing())
        if (const EOSSTS status = (*feature)->Dump(kind))
            return status;
    return OS_STS_SUCCESS;
}
