#define OS_UNIT "dp_creportcartridgedetected"
// Which printer cartridges are in the scanner: the items of one capability.

#include "db/core/database/db_cdatabase.h"
#include "db/core/db_lookup2.h"
#include "dev/module/replies/dp_reports.h"
#include "os/core/os_habits.h"

namespace {

CDbDatum* CartridgeFind(CDatabase* database)
{
    CDbDatum* const datum = database->Find(DB_ID_CARTRIDGEDETECTED);
    if (!datum)
        OsLogError("hdbdatum is NULL: DB_ID_CARTRIDGEDETECTED");
    return datum;
}

EOSSTS CartridgeAdd(CDatabase* database, CDbDatum* datum, const char* word)
{
    const DbLookup2Enum* const value = database->LookupLexiconEnum(database->LookupEdbid(DB_ID_CARTRIDGEDETECTED), word);
    if (!value) {
        OsLogError("pdblookupenum is NULL %d", database->GetCurrentLong(datum));
        return OS_STS_FAIL;
    }
    database->EnumAddItem(datum, value->value);
    return OS_STS_SUCCESS;
}

}  // namespace

EOSSTS CReportCartridgeDetected::EnterReportcartridgedetected(OsXmlCallback* element)
{
    CDatabase* const database = DpDatabase(element);
    if (!database)
        return OS_STS_SUCCESS;
    CDbDatum* const datum = CartridgeFind(database);
    if (!datum)
        return OS_STS_FAIL;
    database->EnumDeleteAllItems(datum);
    return OS_STS_SUCCESS;
}

EOSSTS CReportCartridgeDetected::EnterReportcartridgedetectedPrinterValue(OsXmlCallback* element)
{
    CDatabase* const database = DpDatabase(element);
    if (!database)
        return OS_STS_SUCCESS;
    CDbDatum* const datum = CartridgeFind(database);
    return datum ? CartridgeAdd(database, datum, element->szContent) : OS_STS_FAIL;
}

EOSSTS CReportCartridgeDetected::ExitReportcartridgedetected(OsXmlCallback* element)
{
    CDatabase* const database = DpDatabase(element);
    if (!database)
        return OS_STS_SUCCESS;
    CDbDatum* const datum = CartridgeFind(database);
    if (!datum)
        return OS_STS_FAIL;
    return database->EnumGetItemCount(datum) ? OS_STS_SUCCESS : CartridgeAdd(database, datum, "none");
}
