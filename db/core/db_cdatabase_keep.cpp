#define OS_UNIT "db_cdatabase"
// Keeping all settings, and going back to them.

#include "db/core/db_cdatabase_state.h"
#include "db/core/db_cdbstring.h"
#include "db/core/db_kept.h"
#include "db/profiles/db_cdbprofilelist.h"
#include "db/sorting/db_cdbsorter.h"
#include "os/core/os_habits.h"

namespace {

DbKept::Value KeptValueOf(CDatabase* database, CDbDatum* datum)
{
    if (datum->GetDataType() == DB_DATATYPE_STRING)
        return {datum, 0, datum->GetCurrentStringNoCallback(), {}};
    DbKept::Value value{datum, datum->GetCurrentLongNoCallback(), {}, {}};
    if (datum->GetContainerType() != DB_CONTAINERTYPE_ENUM)
        return value;
    if (const DbLookup2Enum* const entry = database->LookupDbEnum(datum->Base()->GetLookup(), value.number))
        value.text = entry->lexicon;
    if (datum == datum->Base() && database->EnumIsSelectionList(datum))
        for (int i = 0, count = database->EnumGetCurrentItemCount(datum); i < count; ++i)
            value.selection.push_back(database->EnumGetCurrentItem(datum, i));
    return value;
}

// Stamp graphics and dropout colours are numbered anew when one comes or goes. A file or a colour that is gone stays so.
void KeptPutBack(CDatabase* database, const DbKept::Value& value)
{
    CDbDatum* const datum = value.datum;
    if (datum->GetDataType() == DB_DATATYPE_STRING) {
        if (static_cast<CDbString*>(datum)->Validate(datum->GetWindow(), value.text.c_str()) != DB_STS_BADVALUE ||
            value.text.empty())
            datum->SetCurrentString(value.text.c_str());
        return;
    }
    if (!value.selection.empty())
        database->EnumDeleteAllItems(datum);
    for (const int item : value.selection)
        database->EnumAddItem(datum, item);
    const DbLookup2* const lookup = datum->Base()->GetLookup();
    const DbLookup2Enum* const same = value.text.empty() ? nullptr : database->LookupDbEnum(lookup, value.number);
    if (value.text.empty() || (same && value.text == same->lexicon))
        datum->SetCurrentLong(value.number);
    else if (const DbLookup2Enum* const moved = database->LookupLexiconEnum(lookup, value.text.c_str()))
        datum->SetCurrentLong(moved->value);
}

// Meters, and what the device itself tells, aren't the user's to take back.
bool KeptIsUsers(CDbDatum* datum)
{
    const DbLookup2* const lookup = datum->GetLookup();
    return lookup && lookup->groups != DB_GROUP_METER && lookup->groups != DB_GROUP_DEVICE;
}

// Going back applies the profile again, which knows nothing of the sorting rules that weren't saved.
char* KeptRulesOf(CDatabase* database)
{
    return database->SorterGetXml(DB_SORTER_FEATURES_ALL, /*report=*/false);
}

void KeptPutBackRules(CDatabase* database, const char* rules)
{
    if (rules && *rules)
        database->SorterSetXml(DB_SORTER_FEATURES_ALL, rules, /*backup=*/false);
}

}  // namespace

// For one command, in the settings themselves

void CDatabase::Remember(CDbDatum* datum)
{
    if (datum)
        datum->Remember();
}

void CDatabase::RememberAll()
{
    m_state->profiles->Remember();
    OsFree(m_state->sortrules);
    m_state->sortrules = KeptRulesOf(this);
    m_state->profilemodified = ProfileIsModified();
    for (CDbDatum* datum = CDbDatum::DbDatumFindFirst(); datum; datum = CDbDatum::DbDatumFindNext(datum))
        datum->Remember();
}

void CDatabase::RestoreAll()
{
    m_state->profiles->Restore();
    for (CDbDatum* datum = CDbDatum::DbDatumFindFirst(); datum; datum = CDbDatum::DbDatumFindNext(datum))
        if (KeptIsUsers(datum))
            datum->Restore();
    KeptPutBackRules(this, m_state->sortrules);  // their limits follow the sheet's length
    FixAccessAll();
    if (!m_state->profilemodified)
        NotifyResetProfiles();  // not all that was there need be what the profile makes of it
}

// For as long as a window is open, in the caller's hands

DbKept CDatabase::KeepAll()
{
    DbKept kept;
    kept.profile = m_state->profiles->GetCurrentName();
    kept.profilemodified = ProfileIsModified();
    for (CDbDatum* datum = CDbDatum::DbDatumFindFirst(); datum; datum = CDbDatum::DbDatumFindNext(datum)) {
        if (!KeptIsUsers(datum))
            continue;
        for (int window = 0; window < GetWindowMax(); ++window)
            if (CDbDatum* const one = CDbDatum::ms_pdatumcommon->slot[window][datum->GetId()][datum->GetBin()])
                kept.values.push_back(KeptValueOf(this, one));
    }
    if (const OsPtr<char> rules{KeptRulesOf(this)})
        kept.rules = rules.get();
    return kept;
}

void CDatabase::ReturnTo(const DbKept& kept)
{
    m_state->profiles->SetCurrent(kept.profile.c_str());
    for (const DbKept::Value& value : kept.values) {
        KeptPutBack(this, value);
        CDbDatum::ClearModified();
    }
    KeptPutBackRules(this, kept.rules.c_str());
    FixAccessAll();
    // Chosen again, the profile took the window's counters and stamp graphic for its own. One saved meanwhile does differ.
    if (!kept.profilemodified && !ProfileGetSyncProfileFolder())
        NotifyResetProfiles();
}
