#define OS_UNIT "dp_creportdiagnostic"

#include <cstring>

#include "db/core/database/db_cdatabase.h"
#include "db/core/db_lookup2.h"
#include "dev/module/replies/dp_reports.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"

EOSSTS CReportDiagnostic::EnterReportdiagnosticDiagendtime(OsXmlCallback* element)
{
    return DpStoreNumber(element);
}
EOSSTS CReportDiagnostic::EnterReportdiagnosticDiagruntimeout(OsXmlCallback* element)
{
    return DpStoreNumber(element);
}

EOSSTS CReportDiagnostic::EnterReportdiagnosticFilename(OsXmlCallback* element)
{
    if (DeviceLog* const log = DpLog(element)) {
        COsString::SStrCpy(log->filename, sizeof log->filename, element->szContent);
        log->datasize = 0;
    }
    return OS_STS_SUCCESS;
}

EOSSTS CReportDiagnostic::EnterReportdiagnosticDatafileFilename(OsXmlCallback* element)
{
    if (DeviceLog* const log = DpLog(element))
        COsString::SStrCpy(log->filename, sizeof log->filename, element->szContent);
    return OS_STS_SUCCESS;
}

EOSSTS CReportDiagnostic::EnterReportdiagnosticDatafileDatasize(OsXmlCallback* element)
{
    if (DeviceLog* const log = DpLog(element))
        log->datasize = DpInteger(element);
    return OS_STS_SUCCESS;
}

EOSSTS CReportDiagnostic::EnterReportdiagnosticDiagnostictype(OsXmlCallback* element)
{
    COsString::SStrCpy(m_type, sizeof m_type, element->szContent);
    return OS_STS_SUCCESS;
}

// The result belongs to the capability that the diagnostic is named after. One that stands on "cycle" goes on cycling.
EOSSTS CReportDiagnostic::EnterReportdiagnosticDiagnosticvalue(OsXmlCallback* element)
{
    CDatabase* const database = DpSettings(element);
    if (!database)
        return OS_STS_SUCCESS;
    const DbLookup2* const lookup = database->LookupLexicon(m_type);
    if (!lookup) {
        OsLogError("pdblookup2 is NULL %s", m_type);
        return OS_STS_FAIL;
    }
    CDbDatum* const datum = database->Find(static_cast<EDBID>(lookup->id));
    if (!datum) {
        OsLogError("hdbdatum is NULL %d", static_cast<int>(lookup->id));
        return OS_STS_FAIL;
    }
    const int current = database->GetCurrentLong(datum);
    const DbLookup2Enum* const now = database->LookupDbEnum(lookup, current);
    if (!now) {
        OsLogError("pdblookupenum is NULL %d", current);
        return OS_STS_FAIL;
    }
    if (strcmp(now->lexicon, "cycle") == 0)
        return OS_STS_SUCCESS;
    const DbLookup2Enum* const value = database->LookupLexiconEnum(lookup, element->szContent);
    if (!value) {
        OsLogError("pdblookupenum is NULL %s", element->szContent);
        return OS_STS_FAIL;
    }
    const DpDeviceExchange exchange(database);
    database->SetCurrentLong(datum, value->value, false);
    return OS_STS_SUCCESS;
}
