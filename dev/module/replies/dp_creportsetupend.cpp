#define OS_UNIT "dp_creportsetupend"

#include <strings.h>

#include "db/core/database/db_cdatabase.h"
#include "dev/dev_configtext.h"
#include "dev/module/replies/dp_reports.h"
#include "os/core/os_habits.h"

// The whole report goes to the image processing when the scan begins.
EOSSTS CReportSetupEnd::EnterReportsetupend(OsXmlCallback* element)
{
    CDatabase* const database = DpDatabase(element);
    if (!database || database->SetData(element->szContent, false) == DB_STS_SUCCESS)
        return OS_STS_SUCCESS;
    OsLogError("Fail to set the <reportsetupend>");
    return OS_STS_FAIL;
}

// For this set-up alone: the next one's begin deletes it.
EOSSTS CReportSetupEnd::EnterReportsetupendSkipimageprocessing(OsXmlCallback* element)
{
    CDatabase* const database = DpDatabase(element);
    if (database && strcasecmp(element->szContent, "true") == 0)
        database->ConfigAdd("skipimageprocessing", DevTargetOf(DpFirmware(element)));
    return OS_STS_SUCCESS;
}
