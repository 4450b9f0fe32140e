#define OS_UNIT "db_cdbprofilelist"
// Until packages and the conversion of former profiles are built: such a file is left out and stays untouched.

#include "db/profiles/db_cdbprofilelistimpl.h"

EOSSTS CDbProfileListImpl::Export(const char*, const char*, int, const char*)
{
    return OS_STS_FAIL;
}
EOSSTS CDbProfileListImpl::Import(const char*, bool, const char*)
{
    return OS_STS_FAIL;
}
EOSSTS CDbProfileItem::ConvertIni2Xml(const char*, bool, char*, unsigned)
{
    return OS_STS_FAIL;
}
