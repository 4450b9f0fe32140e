#define OS_UNIT "db_cdbsorter"
// Until document sorting is built: as on a model without a sort feature.

#include "db/sorting/db_cdbsorter.h"

#include "os/core/os_habits.h"

CDbSorter::CDbSorter(CDatabase*) {}
CDbSorter::~CDbSorter() = default;
// clang-format off
EOSSTS CDbSorter::Set(int, EDB_SORTER_DATATYPE, const char*) { return OS_STS_SUCCESS; }
const char* CDbSorter::Get(EDB_SORTER_FEATURE, EDB_SORTER_DATATYPE, bool) { return static_cast<char*>(OsAlloc(1)); }
char* CDbSorter::GetAll(EDB_SORTER_DATATYPE, bool) { return static_cast<char*>(OsAlloc(1)); }
EOSSTS CDbSorter::Clear(int) { return OS_STS_SUCCESS; }
EOSSTS CDbSorter::SaveProfile() { return OS_STS_SUCCESS; }
bool CDbSorter::IsProfileModified() { return false; }
EOSSTS CDbSorter::LoadSorterDbConfig() { return OS_STS_SUCCESS; }
EOSSTS CDbSorter::UpdateReportInquiry(COsXmlTask*) { return OS_STS_SUCCESS; }
bool CDbSorter::FeatureExists(int) { return false; }
char* CDbSorter::ReconstructXML(int, bool) { return nullptr; }
const char* CDbSorter::GetFeatureName(int) { return ""; }
// clang-format on
