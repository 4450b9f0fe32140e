#define OS_UNIT "db_cdbprofilelist"
// Until packages and the conversion of former profiles are built: the file is left out and stays untouched.

#include "db/profiles/db_cdbprofilelistimpl.h"

EOSSTS CDbProfileListImpl::Export(const char*, const char*, int, const char*) { return OS_STS_FAIL; }
EOSSTS CDbProfileListImpl::Import(const char*, bool, const char*) { return OS_STS_FAIL; }
EOSSTS CDbProfileItem::ConvertIni2Xml(const char*, bool, char*, unsigned) { return OS_STS_FAIL; }

EOSSTS CDbProfileItem::Generate(const char*, COsXmlTask*) { return OS_STS_FAIL; }
EOSSTS CDbProfileItem::SetCurrent(CDbProfileItem*, const char*, const char*, unsigned, bool) { return OS_STS_SUCCESS; }
void CDbProfileItem::FixCurrentAccessAll() {}
bool CDbProfileItem::IsProfileModified() { return false; }
EOSSTS CDbProfileItem::LoadShare(bool) { return OS_STS_SUCCESS; }
EOSSTS CDbProfileListImpl::SetCurrent(const char*, const char*, unsigned) { return OS_STS_FAIL; }
void CDbProfileListImpl::FixCurrentValueRange(EDBID) {}
EOSSTS CDbProfileListImpl::UpdateShare(EDBID) { return OS_STS_SUCCESS; }
EOSSTS CDbProfileListImpl::Create(const char*, const char*, CDbProfileItem*, bool, bool, bool) { return OS_STS_FAIL; }
EOSSTS CDbProfileListImpl::Save() { return OS_STS_FAIL; }
EOSSTS CDbProfileListImpl::Rename(const char*, const char*) { return OS_STS_FAIL; }
EOSSTS CDbProfileListImpl::Delete(const char*) { return OS_STS_FAIL; }
EOSSTS CDbProfileListImpl::RestoreInstalledProfiles(bool) { return OS_STS_FAIL; }
const char* CDbProfileListImpl::ReportDataFile(const char*) { return nullptr; }
