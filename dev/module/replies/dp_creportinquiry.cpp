#define OS_UNIT "dp_creportinquiry"

#include "db/core/database/db_cdatabase.h"
#include "dev/module/replies/dp_reports.h"
#include "os/core/os_habits.h"

// The answer to the opening is kept apart from that to a later question.
EOSSTS CReportInquiry::EnterReportinquiry(OsXmlCallback* element)
{
    CDatabase* const database = DpDatabase(element);
    const bool interfaceopen = static_cast<const DpContext*>(element->pvArg)->interfaceopen;
    if (!database || database->ConfigLoadReportInquiry(element->szContent, 0, interfaceopen, /*imageprocessing=*/false,
                                                       DpFirmware(element)))
        return OS_STS_SUCCESS;
    OsLogSerious("ConfigLoadReportInquiry failed...");
    return OS_STS_FAIL;
}
