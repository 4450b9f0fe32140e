#define OS_UNIT "dp_creportmessage"

#include "db/core/database/db_cdatabase.h"
#include "dev/module/replies/dp_reports.h"
#include "os/core/os_habits.h"

// Kept for the image processing, to which the session relays it.
EOSSTS CReportMessage::EnterReportMessage(OsXmlCallback* element)
{
    CDatabase* const database = DpDatabase(element);
    if (!database || database->SetData(element->szContent, false) == DB_STS_SUCCESS)
        return OS_STS_SUCCESS;
    OsLogError("Fail to set the <reportmessage>");
    return OS_STS_FAIL;
}
