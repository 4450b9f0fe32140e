// Decides whether the elevator test is available and which positions it offers. The default only
// sets the access; the positions are filtered after a firmware change. Two kinds of elevator are
// told apart by which access check succeeds, and both use one filter with a different test.
#define OS_UNIT "db_id_diagelevator"

#include "db/items/db_rules.h"
#include "os/core/os_habits.h"

namespace {

// Takes the positions that don't fit out of the current list.
template <class Fits>
void KeepElevatorPositions(CDatabase* database, CDbDatum* datum, Fits fits)
{
    const DbLookup2* const lookup = database->LookupGet(datum);
    if (!lookup) {
        OsLogSerious("pdblookup2 is NULL (%d)", datum->GetId());
        return;
    }
    // Walks the default list while deleting from the current one, so a deletion doesn't shift the
    // index.
    for (int i = 0; i < database->EnumGetDefaultItemCount(datum); ++i) {
        const int position = database->EnumGetDefaultItem(datum, i);
        const DbLookup2Enum* const entry = database->LookupDbEnum(lookup, position);
        if (!entry) {
            OsLogSerious("pdblookupenum is NULL for the Id = %d; Value = %d", datum->GetId(), position);
            // Ends the whole pass: positions already taken out stay out, and the own default isn't
            // updated.
            return;
        }
        if (!fits(*entry))
            database->EnumDeleteItem(datum, position);
    }
    // The previous default may have been taken out, so the first position left takes its place.
    datum->Base()->SetOwnDefaultLong(database->EnumGetCurrentItem(datum, 0));
}

}  // namespace

// An elevator that moves down, up or both.
void SetDefaultElevatorPositions(CDatabase* database, CDbDatum* datum)
{
    KeepElevatorPositions(database, datum, [](const DbLookup2Enum& entry) {
        return entry.value == DB_ID_DIAGELEVATOR_ENUM_DOWN || entry.value == DB_ID_DIAGELEVATOR_ENUM_UP ||
               entry.value == DB_ID_DIAGELEVATOR_ENUM_CYCLE;
    });
}

// An elevator that goes to where the paper sources of the model are.
void SetPaperSourceElevatorPositions(CDatabase* database, CDbDatum* datum)
{
    // The cycle isn't a paper source, so it stays without a look at the configuration.
    KeepElevatorPositions(database, datum, [database](const DbLookup2Enum& entry) {
        return entry.value == DB_ID_DIAGELEVATOR_ENUM_CYCLE ||
               database->ConfigEnumExists("papersource", entry.lexicon, DB_CONFIGTARGET_MODEL);
    });
}

EDBSTS CDIAGELEVATOR::FixDefault()
{
    return DbDiagnosticAccess(this);
}

EDBSTS CDIAGELEVATOR::FixCurrent()
{
    if (!DbWasModified({DB_ID_FIRMWARE}))
        return DB_STS_SUCCESS;
    DbDiagnosticAccess(this);
    if (GetAccess() == DB_ACCESS_READWRITE) {
        SetDefaultElevatorPositions(DbItems(), this);
        return DB_STS_SUCCESS;
    }
    // Tried only when the general diagnostic access isn't read-write, so a model that has both
    // gets down, up and cycle.
    DbItems()->SetAccessDiag(this, "diagelevatorpos");
    if (GetAccess() == DB_ACCESS_READWRITE)
        SetPaperSourceElevatorPositions(DbItems(), this);
    return DB_STS_SUCCESS;
}
