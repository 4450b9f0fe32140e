#pragma once
// Rules that many capabilities share. An item's unit (db/items/<family>/db_id_<name>.cpp) defines the operations that the
// catalogue lists for it, mostly with one call of these. "Id" parameters are capabilities, keys are those of the model
// configuration.
//
// What holds for all items: FixDefault runs once when a model is opened, in ascending id, and sees the finished defaults of
// smaller ids. FixCurrent runs for every supported setting after every change; a change that a rule makes starts no further
// pass. When it was one that much depends on (the paper source, the sides, a format, what rules out what), FixAccess runs
// for all.
// Access 0 (unsupported) is sticky: such an item gets no further calls. Find and FindInBin answer null for an unsupported
// capability.

#include <initializer_list>

#include "db/built/db_items.h"
#include "db/core/database/db_cdatabase.h"
#include "db/core/db_cfg.h"

// The database that all items belong to.
inline CDatabase* DbItems()
{
    return CDbDatum::ms_pdatumcommon->database;
}

// The model's configuration has that key.
inline bool DbHasKey(const char* key)
{
    return DbItems()->ConfigExists(key, DB_CONFIGTARGET_MODEL);
}

// What started the running pass; 0 outside of one.
inline int DbModifiedId()
{
    const CDbDatum* const modified = CDbDatum::GetModified();
    return modified ? modified->GetId() : 0;
}
inline bool DbWasModified(std::initializer_list<int> ids)
{
    const int modified = DbModifiedId();
    for (const int id : ids)
        if (id == modified)
            return true;
    return false;
}
// The change concerns one of the capabilities in the item's own bin.
inline bool DbWasModifiedInBin(const CDbDatum* item, std::initializer_list<int> ids)
{
    return DbWasModified(ids) && CDbDatum::GetModified()->GetBin() == item->GetBin();
}

// The current value of a supported setting, else the given one.
int DbValue(EDBID id, int otherwise = 0);
int DbValueInBin(EDBID id, EDBBIN bin, int otherwise = 0);
// The same in window 0, whichever window is the current one.
inline int DbValueInWindow0(EDBID id, EDBBIN bin, int otherwise = 0)
{
    return DbSupportedValue(0, id, bin, otherwise);
}
// What a setting holds, supported or not.
int DbValueInWindow(int window, EDBID id, EDBBIN bin);
inline int DbMachineValue(EDBID id)
{
    return DbValueInWindow(0, id, DB_BIN_MACHINE);
}
inline bool DbIsFromFlatbed()  // and never from the feeder
{
    return DbMachineValue(DB_ID_PAPERSOURCE) == DB_ID_PAPERSOURCE_ENUM_PLATEN;
}
inline bool DbIsCameraOn(int window, EDBBIN bin)
{
    return DbSupportedValue(window, DB_ID_CAMERAENABLE, bin) == kDbTrue;
}
bool DbIsCameraOn(EDBBIN bin);  // in any window
// Whether a machine-level setting is the user's to change.
bool DbIsReadWrite(EDBID id);
inline int DbReadWriteValue(EDBID id)  // its value then, else 0
{
    return DbIsReadWrite(id) ? DbMachineValue(id) : 0;
}
// The same for a setting whose value 1 means none: whether it is in use.
inline bool DbIsInUse(EDBID id)
{
    return DbReadWriteValue(id) > 1;
}

// Sets the item's copies in the other windows in use.
void DbSetOtherWindows(CDbDatum* item, int value);

// While a profile is applied, values are stored without their consistency rules.
inline bool DbIsProfileApplied()
{
    return CDbDatum::TestDbState(DB_STATE_PROFILE);
}

// ---- Supported or not (FixDefault) ----

// Unsupported unless the configuration has the key (all keys, one of the keys). Nothing else happens: the kind's own
// FixDefault isn't run.
EDBSTS DbSupportedByKey(CDbDatum* item, const char* key);
EDBSTS DbSupportedByKeys(CDbDatum* item, std::initializer_list<const char*> all);
EDBSTS DbSupportedByAnyKey(CDbDatum* item, std::initializer_list<const char*> any);
EDBSTS DbReadWriteByKey(CDbDatum* item, const char* key);  // with the key readwrite, else unsupported
EDBSTS DbSupportedWith(CDbDatum* item, EDBID id);          // unsupported unless that capability is supported

// ---- Lists and ranges of the model (FixDefault) ----

enum class DbListForm {
    Plain,     // no key or an empty list: unsupported
    WithKind,  // the same; a list is followed by its reset and the kind's own FixDefault
    IfListed,  // no key: nothing happens at all
};
// The values first to last, in ascending order, whose keywords the key lists.
EDBSTS DbOrderedList(CDbEnum* item, const char* key, int first, int last, DbListForm form = DbListForm::Plain);
// Takes out of the default list what the configuration doesn't list.
EDBSTS DbFilteredList(CDbEnum* item, EDBCONFIGTARGET target = DB_CONFIGTARGET_MODEL, const char* prefix = nullptr);
EDBSTS DbFilteredChoice(CDbEnum* item);  // the same; fewer than two values are no choice: unsupported
// Afterwards: without an item unsupported, with a single one read-only.
void DbReadonlyIfSingle(CDbEnum* item);
// New default limits, which the default value is moved into; they become the current ones.
void DbSetRange(CDbRange* item, int min, int max);
// The limits under the key; without them unsupported.
EDBSTS DbRangeOfKey(CDbRange* item, const char* key);
// The limits under the key, starting with the smallest value. They stay without a largest one; without a smallest it is 0.
void DbRangeFromMinimum(CDbRange* item, const char* key);

// ---- Following others (FixCurrent) ----

// Runs the item's own FixAccess when one of these changed.
template <class Item>
EDBSTS DbRecheckAccess(Item* item, std::initializer_list<int> ids, bool samebin = false, bool notitself = false)
{
    if ((samebin ? DbWasModifiedInBin(item, ids) : DbWasModified(ids)) && !(notitself && item->WasModified()))
        item->FixAccess();
    return DB_STS_SUCCESS;
}
// Takes the value of the other image of the same side. True when it did.
bool DbFollowSameSide(CDbDatum* item, EDBID id);
inline bool DbFollowSameSide(CDbDatum* item)
{
    return DbFollowSameSide(item, item->GetId());
}

// Takes the value when the list offers it now, else the default one.
void DbSetListed(CDbEnum* item, int value);
// Two lengths that stay in order: when the other one was changed past this one, it takes this one along within its limits.
void DbKeepNotAbove(CDbRange* item, EDBID other);
void DbKeepNotBelow(CDbRange* item, EDBID other);

// ---- Access (FixAccess) ----

EDBSTS DbAccessIf(CDbDatum* item, bool condition, EDBACCESS yes = DB_ACCESS_READWRITE, EDBACCESS no = DB_ACCESS_DISABLED);
EDBSTS DbAccessIfListed(CDbDatum* item, const char* key);  // readwrite while the key lists a value, else disabled
EDBSTS DbPrinterAccess(CDbDatum* item);
EDBSTS DbPrinterAccessAfterChange(CDbDatum* item);

// Diagnostics and meters that the module in use (feeder or flatbed) has are shown, others hidden. Both follow the module.
EDBSTS DbDiagnosticAccess(CDbEnum* item);
EDBSTS DbDiagnosticAccessAfterChange(CDbEnum* item);
EDBSTS DbMeterAccess(CDbDatum* item, bool onlyfeeder = false);
EDBSTS DbMagnificationAccess(CDbRange* item, bool rear = false);

// ---- Delegation to the image-address rules ----

EDBSTS DbIaFixDefault(CDbDatum* item);    // unsupported without them
EDBSTS DbSupportedWithIa(CDbEnum* item);  // the kind's own FixDefault; unsupported without them
EDBSTS DbIaFixCurrent(CDbDatum* item);
EDBSTS DbIaFixAccess(CDbDatum* item);
EDBSTS DbIaValidate(CDbDatum* item, EDBID_WINDOW window, int value);
EDBSTS DbIaValidate(CDbDatum* item, EDBID_WINDOW window, const char* text);
void DbIaMakeXml(CDbDatum* item, long value, EDBDEVICEDATA mask);

// ---- Device settings (MakeXml) ----

// The value that a preview sends instead of the current one.
inline long DbPreviewValue(long value, long preview)
{
    return DbValue(DB_ID_PREVIEWMODE) == kDbTrue ? preview : value;
}

// Sends a number under a name of its own.
void DbSend(CDbDatum* item, const char* name, int number, EDBDEVICEDATA mask);
