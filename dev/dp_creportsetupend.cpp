#define OS_UNIT "dp_creportsetupend"

#include <strings.h>

#include "db/core/db_cdatabase.h"
#include "dev/dp_reports.h"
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

EOSSTS CReportSetupEnd::EnterReportsetupendSkipimageprocessing(OsXmlCallback* element)
{
    CDatabase* const database = DpDatabase(element);
    if (!database || strcasecmp(element->szContent, "true") != 0)
        return OS_STS_SUCCESS;
    const int firmware = database->GetCurrentLongFromId(DB_ID_FIRMWARE);
    database->ConfigAdd("skipimageprocessing", firmware == DB_ID_FIRMWARE_ENUM_ADF       ? DB_CONFIGTARGET_ADF
                                               : firmware == DB_ID_FIRMWARE_ENUM_FLATBED ? DB_CONFIGTARGET_FLATBED
                                                                                         : DB_CONFIGTARGET_MODEL);
    return OS_STS_SUCCESS;
}
