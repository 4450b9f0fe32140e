#define OS_UNIT "dp_creportscanend"
// Reports whose values wait in the model configuration for whoever asked for them.

#include "db/core/database/db_cdatabase.h"
#include "db/core/db_counting.h"
#include "dev/module/replies/dp_reports.h"

EOSSTS CReportScanEnd::EnterReportscanendMultifeedcount(OsXmlCallback* element)
{
    return DpStoreNumber(element);
}
EOSSTS CReportScanEnd::EnterReportscanendPatchcountfront(OsXmlCallback* element)
{
    return DpStoreNumber(element);
}
EOSSTS CReportScanEnd::EnterReportscanendPatchcountrear(OsXmlCallback* element)
{
    return DpStoreNumber(element);
}

EOSSTS CReportScanEnd::EnterReportscanendStampcount(OsXmlCallback* element)
{
    CDatabase* const database = DpDatabase(element);
    if (database && database->IsIdSupported(DB_ID_STAMPCOUNT))
        database->SetCurrentLongFromId(DB_ID_STAMPCOUNT, DpInteger(element), false);
    return OS_STS_SUCCESS;
}

// Where the next scan goes on counting, for models that ask for it.
EOSSTS CReportScanEnd::EnterReportscanendPrinterindex(OsXmlCallback* element)
{
    CDatabase* const database = DpDatabase(element);
    if (database && database->Find(DB_ID_PRINTERINDEX) &&
        database->ConfigExists("useprinterindexnext", DB_CONFIGTARGET_MODEL) &&
        database->ConfigExists("printerindexnextsupported", DB_CONFIGTARGET_MODEL)) {
        const DbCounting counting(database);
        database->SetCurrentLongFromId(DB_ID_PRINTERINDEX, DpInteger(element), false);
    }
    return OS_STS_SUCCESS;
}

EOSSTS CReportCalibrateEnd::EnterReportcalibrateendMagnificationtestresultfront(OsXmlCallback* element)
{
    return DpStoreText(element);
}

EOSSTS CReportCalibrateEnd::EnterReportcalibrateendMagnificationtestresultrear(OsXmlCallback* element)
{
    return DpStoreText(element);
}

EOSSTS CReportLampStatus::EnterReportlampstatusLampwarmuptime(OsXmlCallback* element)
{
    return DpStoreNumber(element);
}
EOSSTS CReportOcpButton::EnterReportOcpButtonOcpButton(OsXmlCallback* element)
{
    return DpStoreNumber(element);
}

EOSSTS CReportResource::EnterReportresourceFlatbed(OsXmlCallback* element)
{
    return DpStoreText(element, "modeldirectoryflatbed");
}

EOSSTS CReportResource::EnterReportresourceResourceDevicetype(OsXmlCallback* element)
{
    return DpStoreText(element, "devicetypeflatbed");
}

EOSSTS CReportResource::EnterReportresourceResourceDevicefilename(OsXmlCallback* element)
{
    return DpStoreText(element, "devicefilenameflatbed");
}
