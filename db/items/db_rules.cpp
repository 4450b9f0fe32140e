#define OS_UNIT "db_rules"

#include "db/items/db_rules.h"

#include <algorithm>
#include <cstdlib>
#include <string>

#include "db/core/db_cdbia.h"

int DbValue(EDBID id, int otherwise)
{
    CDbDatum* const datum = DbItems()->Find(id);
    return datum ? datum->GetCurrentLong() : otherwise;
}

int DbValueInBin(EDBID id, EDBBIN bin, int otherwise)
{
    CDbDatum* const datum = DbItems()->FindInBin(bin, id);
    return datum ? datum->GetCurrentLong() : otherwise;
}

int DbValueInWindow(int window, EDBID id, EDBBIN bin)
{
    CDbDatum* const datum = CDbDatum::DbDatumFind(window, id, bin);
    return datum ? datum->GetCurrentLong() : 0;
}

bool DbIsCameraOn(EDBBIN bin)
{
    for (int window = 0; window < DbItems()->GetWindowMax(); ++window)
        if (DbIsCameraOn(window, bin))
            return true;
    return false;
}

bool DbIsReadWrite(EDBID id)
{
    CDbDatum* const datum = CDbDatum::DbDatumFind(0, id, DB_BIN_MACHINE);
    return datum && datum->GetAccess() == DB_ACCESS_READWRITE;
}

void DbSetOtherWindows(CDbDatum* item, int value)
{
    for (int window = 1; window < DbItems()->GetWindowMax(); ++window)
        CDbDatum::DbDatumFindQuick(window, item->GetId(), item->GetBin())->SetCurrentLong(value);
}

// Supported or not

static EDBSTS SupportedIf(CDbDatum* item, bool supported)
{
    if (!supported)
        item->SetAccess(DB_ACCESS_UNDEFINED);
    return DB_STS_SUCCESS;
}

EDBSTS DbSupportedByKey(CDbDatum* item, const char* key)
{
    return SupportedIf(item, DbHasKey(key));
}

EDBSTS DbSupportedByKeys(CDbDatum* item, std::initializer_list<const char*> all)
{
    return SupportedIf(item, std::all_of(all.begin(), all.end(), DbHasKey));
}

EDBSTS DbSupportedByAnyKey(CDbDatum* item, std::initializer_list<const char*> any)
{
    return SupportedIf(item, std::any_of(any.begin(), any.end(), DbHasKey));
}

EDBSTS DbReadWriteByKey(CDbDatum* item, const char* key)
{
    return DbAccessIf(item, DbHasKey(key), DB_ACCESS_READWRITE, DB_ACCESS_UNDEFINED);
}

EDBSTS DbSupportedWith(CDbDatum* item, EDBID id)
{
    return SupportedIf(item, DbItems()->IsIdSupported(id));
}

// Lists and ranges of the model

EDBSTS DbOrderedList(CDbEnum* item, const char* key, int first, int last, DbListForm form)
{
    if (DbItems()->ConfigEnumGetFirst(key, DB_CONFIGTARGET_MODEL)) {
        DbItems()->BuildOrderedListFromDbConfig(item, first, last, key, DB_CONFIGTARGET_MODEL);
        if (item->GetDefaultItemCount() > 0) {
            if (form != DbListForm::WithKind)
                return DB_STS_SUCCESS;
            item->FixDefaultReset();
            return item->CDbEnum::FixDefault();
        }
    } else if (form == DbListForm::IfListed) {
        return DB_STS_SUCCESS;
    }
    item->SetAccess(DB_ACCESS_UNDEFINED);
    return DB_STS_SUCCESS;
}

EDBSTS DbFilteredList(CDbEnum* item, EDBCONFIGTARGET target, const char* prefix)
{
    DbItems()->FixDefaultEnumFromDbConfig(item, target, prefix);
    return DB_STS_SUCCESS;
}

EDBSTS DbFilteredChoice(CDbEnum* item)
{
    DbFilteredList(item);
    return SupportedIf(item, item->GetDefaultItemCount() >= 2);
}

void DbReadonlyIfSingle(CDbEnum* item)
{
    const int count = item->GetDefaultItemCount();
    if (count <= 1)
        item->SetAccess(count == 0 ? DB_ACCESS_UNDEFINED : DB_ACCESS_READONLY);
}

void DbSetRange(CDbRange* item, int min, int max)
{
    const int value = std::min(std::max(DbItems()->GetDefaultLong(item), min), max);
    item->SetDefault(value, min, max, item->GetDefaultStep());
    item->FixDefaultReset();
}

EDBSTS DbRangeOfKey(CDbRange* item, const char* key)
{
    if (!DbHasKey((std::string(key) + "_rangemax").c_str()) || !DbHasKey((std::string(key) + "_rangemin").c_str())) {
        item->SetAccess(DB_ACCESS_UNDEFINED);
        return DB_STS_SUCCESS;
    }
    DbSetRange(item, DbItems()->ConfigRangeGetMin(key, DB_CONFIGTARGET_MODEL),
               DbItems()->ConfigRangeGetMax(key, DB_CONFIGTARGET_MODEL));
    return DB_STS_SUCCESS;
}

void DbRangeFromMinimum(CDbRange* item, const char* key)
{
    if (!DbHasKey((std::string(key) + "_rangemax").c_str()))
        return;
    const int min = DbItems()->ConfigRangeGetMin(key, DB_CONFIGTARGET_MODEL);
    const int max = DbItems()->ConfigRangeGetMax(key, DB_CONFIGTARGET_MODEL);
    item->SetDefault(min, min, max, item->GetDefaultStep());
    item->FixDefaultReset();
}

// Following others

bool DbFollowSameSide(CDbDatum* item, EDBID id)
{
    CDbDatum* const modified = CDbDatum::GetModified();
    if (!modified || modified->GetId() != id || modified->GetBin() != DbItems()->GetBinSameSide(item->GetBin()))
        return false;
    item->SetCurrentLong(modified->GetCurrentLong());
    return true;
}

void DbSetListed(CDbEnum* item, int value)
{
    item->SetCurrentLong(item->HasCurrentItem(value) ? value : item->Base()->GetOwnDefaultLong());
}

void DbKeepNotAbove(CDbRange* item, EDBID other)
{
    if (!DbWasModified({other}))
        return;
    const int value = CDbDatum::GetModified()->GetCurrentLong();
    if (value < item->GetCurrentLong() && value >= item->GetMin())
        item->SetCurrentLong(value);
}

void DbKeepNotBelow(CDbRange* item, EDBID other)
{
    if (!DbWasModified({other}))
        return;
    const int value = CDbDatum::GetModified()->GetCurrentLong();
    if (value > item->GetCurrentLong() && value <= item->GetMax())
        item->SetCurrentLong(value);
}

// Access

EDBSTS DbAccessIf(CDbDatum* item, bool condition, EDBACCESS yes, EDBACCESS no)
{
    item->SetAccess(condition ? yes : no);
    return DB_STS_SUCCESS;
}

EDBSTS DbAccessIfListed(CDbDatum* item, const char* key)
{
    return DbAccessIf(item, DbItems()->ConfigEnumGetFirst(key, DB_CONFIGTARGET_MODEL) != nullptr);
}

EDBSTS DbPrinterAccess(CDbDatum* item)
{
    DbItems()->FixAccessPrinterDatum(item, EDBID{}, 0);
    return DB_STS_SUCCESS;
}

EDBSTS DbPrinterAccessAfterChange(CDbDatum* item)
{
    CDbDatum* const modified = CDbDatum::GetModified();
    const bool number = modified && modified->GetDataType() == DB_DATATYPE_LONG;
    DbItems()->FixAccessPrinterDatum(item, static_cast<EDBID>(DbModifiedId()), number ? modified->GetCurrentLong() : 0);
    return DB_STS_SUCCESS;
}

EDBSTS DbDiagnosticAccess(CDbEnum* item)
{
    return DbItems()->SetAccessDiag(item, item->GetLookup()->lexicon);
}

EDBSTS DbDiagnosticAccessAfterChange(CDbEnum* item)
{
    return DbWasModified({DB_ID_FIRMWARE}) ? DbDiagnosticAccess(item) : DB_STS_SUCCESS;
}

EDBSTS DbMeterAccess(CDbDatum* item, bool onlyfeeder)
{
    return DbItems()->SetAccessMeters(item, item->GetLookup()->lexicon, onlyfeeder);
}

// A flatbed has no rear.
EDBSTS DbMagnificationAccess(CDbRange* item, bool rear)
{
    DbItems()->SetAccessMetersAndCals(item, "magnification", false, "calibrationtypeenabled", "calibrationtype");
    if (rear && item->GetAccess() != DB_ACCESS_HIDDEN && DbMachineValue(DB_ID_FIRMWARE) == DB_ID_FIRMWARE_ENUM_FLATBED)
        item->SetAccess(DB_ACCESS_DISABLED);
    return DB_STS_SUCCESS;
}

// Delegation to the image-address rules

EDBSTS DbIaFixDefault(CDbDatum* item)
{
    if (CDbIa* const ia = DbItems()->GetDbIa())
        return ia->FixDefault(item);
    item->SetAccess(DB_ACCESS_UNDEFINED);
    return DB_STS_SUCCESS;
}

EDBSTS DbSupportedWithIa(CDbEnum* item)
{
    if (DbItems()->GetDbIa())
        return item->CDbEnum::FixDefault();
    item->SetAccess(DB_ACCESS_UNDEFINED);
    return DB_STS_SUCCESS;
}

EDBSTS DbIaFixCurrent(CDbDatum* item)
{
    CDbIa* const ia = DbItems()->GetDbIa();
    return ia ? ia->FixCurrent(item) : DB_STS_SUCCESS;
}

EDBSTS DbIaFixAccess(CDbDatum* item)
{
    CDbIa* const ia = DbItems()->GetDbIa();
    return ia ? ia->FixAccess(item) : DB_STS_SUCCESS;
}

EDBSTS DbIaValidate(CDbDatum* item, EDBID_WINDOW window, int value)
{
    CDbIa* const ia = DbItems()->GetDbIa();
    return ia ? ia->Validate(item, window, static_cast<long>(value)) : DB_STS_SUCCESS;
}

EDBSTS DbIaValidate(CDbDatum* item, EDBID_WINDOW window, const char* text)
{
    CDbIa* const ia = DbItems()->GetDbIa();
    return ia ? ia->Validate(item, window, text) : DB_STS_SUCCESS;
}

void DbIaMakeXml(CDbDatum* item, long value, EDBDEVICEDATA mask)
{
    if (CDbIa* const ia = DbItems()->GetDbIa())
        ia->MakeXml(item, value, mask);
}

void DbSend(CDbDatum* item, const char* name, int number, EDBDEVICEDATA mask)
{
    item->CDbDatum::MakeXml(reinterpret_cast<long>(std::to_string(number).c_str()), mask, name);
}
