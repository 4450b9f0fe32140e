#define OS_UNIT "db_id_snaptosize"
// The standard sizes to which the scanner snaps the size that it detects: a selection list, sent as a command of its own.

#include "db/core/model/db_cdblookup.h"
#include "db/items/db_rules.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_coslocale.h"
#include "os/xml/os_cosxmltask.h"

namespace {

// The machine-level setting, when it is supported.
CDbEnum* SnapSetting(EDBID id)
{
    return static_cast<CDbEnum*>(DbFindSupported(0, id, DB_BIN_MACHINE));
}

const DbLookup2Enum* FindSize(const DbLookup2* lookup, int size)
{
    const DbLookup2Enum* const entry = DbItems()->LookupDbEnum(lookup, size);
    if (!entry)
        OsLogSerious("pdblookupenum is NULL for the Id = %d; Value = %d", static_cast<int>(lookup->id), size);
    return entry;
}

void DebugList(CDatabase* database, CDbDatum* datum, bool current, const char* tag)
{
    if (!datum->GetLookup()) {
        OsLogSerious("pdblookup2 is NULL (%d)", datum->GetId());
        return;
    }
    OsLogDebug(current ? "Current List for 'snaptosize' (%s):" : "Default List for 'snaptosize (%s)':", tag);
    for (int i = 0; i < (current ? database->EnumGetCurrentItemCount(datum) : database->EnumGetDefaultItemCount(datum));
         ++i) {
        const int size = current ? database->EnumGetCurrentItem(datum, i) : database->EnumGetDefaultItem(datum, i);
        const DbLookup2Enum* const entry = FindSize(datum->GetLookup(), size);
        if (!entry)
            return;
        OsLogDebug("\tValue = %d; Lexicon = %s", size, entry->lexicon);
    }
}

void DebugDefaultList(CDatabase* database, CDbDatum* datum, const char* tag)
{
    DebugList(database, datum, false, tag);
}

void DebugCurrentList(CDatabase* database, CDbDatum* datum, const char* tag)
{
    DebugList(database, datum, true, tag);
}

// The two sizes of paper that people here put into a scanner.
EDBSTS SetCurrentListToDefaultValues(CDbEnum* list)
{
    constexpr int kMetric = 1;
    constexpr int kMetricSizes[] = {DB_ID_SUPPORTEDSIZES_ENUM_A3, DB_ID_SUPPORTEDSIZES_ENUM_A4};
    constexpr int kUsSizes[] = {DB_ID_SUPPORTEDSIZES_ENUM_USLEDGER, DB_ID_SUPPORTEDSIZES_ENUM_USLETTER};
    list->DeleteAllCurrentItems();
    for (const int size : COsLocale::GetMeasurement() == kMetric ? kMetricSizes : kUsSizes)
        if (list->HasDefaultItem(size))
            list->AddCurrentItem(size);
    return DB_STS_SUCCESS;
}

// The user reads the same names here as for the size of a window.
EDBSTS TakeLabelsOfWindowSizes(CDbEnum* list)
{
    CDatabase* const db = DbItems();
    const CDbDatum* const windowsize = CDbDatum::DbDatumFind(0, DB_ID_WINDOWSIZE, DB_BIN_BITONAL_FRONT);
    const DbLookupUnlock unlock;
    for (int i = 0; i < list->GetDefaultItemCount(); ++i) {
        const int size = list->GetDefaultItem(i);
        DbLookup2Enum* const entry = list->GetLookup() ? db->LookupDbEnum(list->GetLookup(), size) : nullptr;
        if (!entry)
            continue;
        if (!windowsize || !windowsize->GetLookup()) {
            OsLogSerious("Failed to get DbLookup2 for 'windowsize' datum...");
            return DB_STS_FAIL;
        }
        const DbLookup2Enum* const named = db->LookupDbEnum(windowsize->GetLookup(), size);
        if (!named) {
            OsLogSerious("Failed to get the DB Enum for this 'windowsize' value...");
            return DB_STS_FAIL;
        }
        entry->label = named->label;
    }
    return DB_STS_SUCCESS;
}

}  // namespace

EDBSTS CSNAPTOSIZE::FixDefault()
{
    if (DbHasKey("snaptosize"))
        SetSelectionList(true);
    if (!DbHasKey("snaptosize") || GetDefaultItemCount() == 0) {
        SetAccess(DB_ACCESS_UNDEFINED);
        return DB_STS_SUCCESS;
    }
    if (const EDBSTS status = TakeLabelsOfWindowSizes(this); status != DB_STS_SUCCESS)
        return status;
    DbItems()->EnumSizeConstrainDefaultList(this);
    FixDefaultReset();
    SetCurrentListToDefaultValues(this);
    DebugDefaultList(DbItems(), this, "FixDefault");
    DebugCurrentList(DbItems(), this, "FixDefault");
    return CDbEnum::FixDefault();
}

EDBSTS CSNAPTOSIZE::FixAccess()
{
    if (!DbHasKey("snaptosize"))
        return DbAccessIf(this, false, DB_ACCESS_UNDEFINED, DB_ACCESS_UNDEFINED);
    return DbAccessIf(this, DbIsReadWrite(DB_ID_SNAPTOSIZEENABLED) && DbMachineValue(DB_ID_SNAPTOSIZEENABLED) == kDbTrue);
}

EDBSTS CSNAPTOSIZE::FixCurrent()
{
    if (DbIsProfileApplied())
        return DB_STS_SUCCESS;
    if (DbWasModified({DB_ID_SNAPTOSIZE}) && GetCurrentItemCount() == 0)
        return SetCurrentListToDefaultValues(this);
    return DbRecheckAccess(this, {DB_ID_SNAPTOSIZEENABLED});
}

void CSNAPTOSIZE::Reset()
{
    if (GetDefaultItemCount() == 0) {
        SetAccess(DB_ACCESS_UNDEFINED);
        return;
    }
    CDbEnum* const list = SnapSetting(DB_ID_SNAPTOSIZE);
    if (!list) {
        OsLogDebug("Snap To Size List is not enabled. No XML will be generated...");
        return;
    }
    CDbEnum::Reset();
    SetCurrentListToDefaultValues(list);
}

// Written even when it is empty, which it is while snapping is off.
void CSNAPTOSIZE::MakeXml(long, EDBDEVICEDATA)
{
    constexpr char kCommand[] = "snaptosizelist";
    CDbEnum* const enabled = SnapSetting(DB_ID_SNAPTOSIZEENABLED);
    CDbEnum* const list = SnapSetting(DB_ID_SNAPTOSIZE);
    if (!enabled) {
        OsLogDebug("Snap To Size is not defined. No XML sub-command will be generated...");
        return;
    }
    if (!list) {
        OsLogDebug("Snap To Size List is not enabled. No XML will be generated...");
        return;
    }
    COsXmlTask* const task = ms_pdatumcommon->makexml->task;
    task->StartCommand(kCommand, 2);
    if (!list->GetLookup())
        OsLogSerious("pdblookup2 is NULL (%d)", list->GetId());
    else if (enabled->GetCurrentLong() == kDbTrue)
        for (int i = 0; i < list->GetCurrentItemCount(); ++i) {
            const DbLookup2Enum* const size = FindSize(list->GetLookup(), list->GetCurrentItem(i));
            if (!size)
                break;
            task->AddArgument("snaptosize", size->lexicon, false, true);
        }
    task->FinalizeCommand(kCommand);
}
