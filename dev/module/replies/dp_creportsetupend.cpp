#define OS_UNIT "dp_creportsetupend"

#include <strings.h>

#include "db/core/db_cdatabase.h"
#include "dev/module/replies/dp_reports.h"
#include "os/core/os_habits.h"

static constexpr char kSetupEndSkip[] = "skipimageprocessing";

static EDBCONFIGTARGET SetupEndTarget(CDatabase* database)
{
    const int firmware = database->GetCurrentLongFromId(DB_ID_FIRMWARE);
    return firmware == DB_ID_FIRMWARE_ENUM_ADF       ? DB_CONFIGTARGET_ADF
           : firmware == DB_ID_FIRMWARE_ENUM_FLATBED ? DB_CONFIGTARGET_FLATBED
                                                     : DB_CONFIGTARGET_MODEL;
}

// The whole report goes to the image processing when the scan begins. What it says holds for this set-up alone.
EOSSTS CReportSetupEnd::EnterReportsetupend(OsXmlCallback* element)
{
    CDatabase* const database = DpDatabase(element);
    if (!database)
        return OS_STS_SUCCESS;
    database->ConfigDelete(kSetupEndSkip, SetupEndTarget(database));
    if (database->SetData(element->szContent, false) == DB_STS_SUCCESS)
        return OS_STS_SUCCESS;
    OsLogError("Fail to set the <reportsetupend>");
    return OS_STS_FAIL;
}

EOSSTS CReportSetupEnd::EnterReportsetupendSkipimageprocessing(OsXmlCallback* element)
{
    CDatabase* const database = DpDatabase(element);
    if (database && strcasecmp(element->szContent, "true") == 0)
        database->ConfigAdd(kSetupEndSkip, SetupEndTarget(database));
    return OS_STS_SUCCESS;
}
