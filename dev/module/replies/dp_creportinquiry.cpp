#define OS_UNIT "dp_creportinquiry"

#include "db/core/db_cdatabase.h"
#include "dev/module/replies/dp_reports.h"
#include "os/core/os_habits.h"

EOSSTS CReportInquiry::EnterReportinquiry(OsXmlCallback* element)
{
    CDatabase* const database = DpDatabase(element);
    if (!database || database->ConfigLoadReportInquiry(element->szContent, 0, m_interfaceopen, false, m_firmware))
        return OS_STS_SUCCESS;
    OsLogSerious("ConfigLoadReportInquiry failed...");
    return OS_STS_FAIL;
}
