// Takes a snapshot of the settings and puts it back, whole or only for the profile values. Most
// settings go into one unlabelled stream of numbers that must be read in the order it was written;
// those whose numbers may change meaning are kept with their names instead. Keep also notes the
// chosen profile, the sorting, the differences to be shown and how long the list of scanner-told
// values was. PutBack undoes these in a fixed order and at the end sends the scanner what has
// changed for it.
#define OS_UNIT "db_cdatabase"
// Keeping all settings, and putting them back exactly as they were.

#include <algorithm>
#include <cstring>

#include "db/core/database/db_cdatabase_state.h"
#include "db/core/db_snapshot.h"
#include "db/core/settings/db_cdbenum.h"
#include "db/core/settings/db_cdbnotify.h"
#include "db/profiles/db_cdbprofilelist.h"
#include "db/profiles/db_profiles.h"
#include "db/sorting/db_cdbsorter.h"
#include "os/core/os_habits.h"

// Writes the text into the stream or reads it back, depending on whether there is a target. The
// text takes whole numbers of four bytes: "ABCDE" has 6 bytes with its end and fills 2 numbers.
// When reading, the caller's buffer must have room for the kept text.
void DbStateCopy::Text(char* text, Part part)
{
    if (m_target) {
        const size_t bytes = strlen(text) + 1;
        // An index and not a pointer, because resize may move the buffer.
        const size_t begin = m_target->size();
        m_target->resize(begin + (bytes + sizeof(int32_t) - 1) / sizeof(int32_t));
        memcpy(m_target->data() + begin, text, bytes);
        return;
    }
    const char* const kept = reinterpret_cast<const char*>(m_source);
    const size_t bytes = strlen(kept) + 1;
    // Moves on even if this part isn't wanted, otherwise everything read after it would be out of
    // step.
    m_source += (bytes + sizeof(int32_t) - 1) / sizeof(int32_t);
    if (IsWanted(part) && strcmp(text, kept) != 0)
        memcpy(text, kept, bytes);
}

namespace {

constexpr size_t kKeptNumbers = 16384;  // enough for every scanner so far
// The position in this array is also the index into the snapshot's differences, in Keep as in
// PutBack.
constexpr EDBNOTIFY kKeptDifferences[] = {DB_NOTIFY_PROFILES, DB_NOTIFY_SIDES, DB_NOTIFY_IMAGES};

// Every setting that isn't the scanner's to tell.
template <class Visit>
void KeptForEach(Visit visit)
{
    const auto& slots = CDbDatum::ms_pdatumcommon->slot;
    // The windows of an id and bin end at the first empty slot, so they have to be filled without
    // gaps.
    for (int id = 1; id < kDbLastId; ++id)
        for (int bin = DB_BIN_MACHINE; bin < DB_BIN_LAST; ++bin)
            for (int window = 0; window < kDbWindows && slots[window][id][bin]; ++window)
                if (!slots[window][id][bin]->IsToldByScanner())
                    visit(slots[window][id][bin]);
}

// The values of these are numbers in a list that may be another one by then.
bool KeptByName(const CDbDatum* datum)
{
    const EDBID id = datum->GetId();
    return id == DB_ID_STAMPGRAPHICFILENAME || id == DB_ID_ECDO || id == DB_ID_ECDOCUSTOM;
}

DbSnapshot::Item KeptItemOf(CDatabase* database, const CDbDatum* datum, int value)
{
    // The custom entries come from the device's own table, the other names from the setting's
    // lookup. An unknown number gets an empty name and is later put back as a plain number.
    if (datum->GetId() == DB_ID_ECDOCUSTOM) {
        for (const DbEcdo& entry : database->DeviceGetEcdoCustomHeader()->ecdo)
            if (entry.name[0] && entry.value == value)
                return {value, entry.name};
        return {value, ""};
    }
    const DbLookup2Enum* const entry = database->LookupDbEnum(datum->GetLookup(), value);
    return {value, entry ? entry->lexicon : ""};
}

// What has gone leaves the value that stands there now.
int KeptValueOf(CDatabase* database, const CDbDatum* datum, const DbSnapshot::Item& item, int now)
{
    // The number is good as long as it still carries the kept name. If "Green" was kept as 3 and
    // now stands at 5, the result is 5; if it is no longer there, the present value stays.
    if (item.name.empty() || item.name == KeptItemOf(database, datum, item.value).name)
        return item.value;
    if (datum->GetId() == DB_ID_ECDOCUSTOM) {
        for (const DbEcdo& entry : database->DeviceGetEcdoCustomHeader()->ecdo)
            if (item.name == entry.name)
                return entry.value;
        return now;
    }
    const DbLookup2Enum* const entry = database->LookupLexiconEnum(datum->GetLookup(), item.name.c_str());
    return entry ? entry->value : now;
}

void KeptPutBackChoice(CDatabase* database, const DbSnapshot::Choice& kept, bool withprofile)
{
    CDbDatum* const datum = kept.datum;
    datum->SetAccess(kept.access);
    datum->SetCurrentLongSimple(KeptValueOf(database, datum, kept.current, datum->GetCurrentLongNoCallback()));
    if (withprofile)
        datum->SetProfileLong(KeptValueOf(database, datum, kept.profile, datum->GetProfileLong()));
}

void KeptPutBackSettings(CDatabase* database, const DbSnapshot& kept, bool withprofile)
{
    // The settings must be walked in the order they were kept, since the stream doesn't say which
    // number belongs to whom. The choices lie outside it and follow separately.
    DbStateCopy copy(kept.state, withprofile);
    for (CDbDatum* const datum : kept.settings)
        datum->CopyState(copy);
    for (const DbSnapshot::Choice& choice : kept.choices)
        KeptPutBackChoice(database, choice, withprofile);
}

std::string KeptCurrentOf(const CDbDatum* datum)
{
    return datum->GetDataType() == DB_DATATYPE_STRING ? datum->GetCurrentStringNoCallback()
                                                      : std::to_string(datum->GetCurrentLongNoCallback());
}

void KeptCompareWithProfile(CDatabase* database)
{
    KeptForEach([database](CDbDatum* datum) {
        const DbLookup2* const lookup = datum->GetLookup();
        if (!lookup || !(lookup->groups & kDbProfileGroups) || !DbIsProfileAccess(datum->GetAccess()))
            return;
        // Of some lists all that is chosen counts, and of the images only their order.
        const bool iswhole = database->EnumIsSelectionList(datum) || datum->GetId() == DB_ID_WINDOWBIN;
        // A plain difference of numbers doesn't settle it for selection lists and the image order;
        // those go on to CompareProfileContainer, as do settings whose values are equal.
        const bool differs = datum->GetDataType() == DB_DATATYPE_STRING
                                 ? strcmp(datum->GetCurrentStringNoCallback(), datum->GetProfilesString()) != 0
                                 : datum->GetCurrentLongNoCallback() != datum->GetProfileLong() && !iswhole;
        if (differs)
            database->NotifySet(DB_NOTIFY_PROFILES, datum);
        else
            database->CompareProfileContainer(datum);
    });
}

}  // namespace

DbSnapshot CDatabase::Keep()
{
    DbSnapshot kept;
    kept.state.reserve(kKeptNumbers);
    DbStateCopy copy(kept.state);
    KeptForEach([&](CDbDatum* datum) {
        if (KeptByName(datum)) {
            kept.choices.push_back({datum, datum->GetAccess(), KeptItemOf(this, datum, datum->GetCurrentLongNoCallback()),
                                    KeptItemOf(this, datum, datum->GetProfileLong())});
            return;
        }
        kept.settings.push_back(datum);
        datum->CopyState(copy);
    });
    for (size_t i = 0; i < std::size(kKeptDifferences); ++i)
        for (CDbDatum* datum = NotifyGetFirst(kKeptDifferences[i]); datum; datum = NotifyGetNext(kKeptDifferences[i], datum))
            kept.differences[i].push_back(datum);
    // These parts aren't settings in the stream, so each is kept by its own means.
    kept.profile = m_state->profiles->KeepChosen();
    kept.sorting = m_state->sorter->Keep();
    kept.language = GetCurrentLongNoCallback(FindDirect(DB_BIN_MACHINE, DB_ID_LANGUAGE));
    kept.copyimages = m_state->copyimages;
    kept.flatbed = *m_state->flatbed;
    // Only the length is kept: PutBack takes entries off the list until it is this long again.
    kept.told = m_state->told->size();
    return kept;
}

void CDatabase::PutBackProfile(const DbSnapshot& kept)
{
    // Restores the profile values alone by putting back everything and then laying the present
    // current values over it. With current 5 and profile 5 now, and 2 and 3 kept, the first step
    // gives 2 and 3, the second 5 and 3. The present state must be taken before anything is put
    // back.
    const DbSnapshot now = Keep();
    KeptPutBackSettings(this, kept, /*withprofile=*/true);
    KeptPutBackSettings(this, now, /*withprofile=*/false);
    kept.sorting(/*withprofile=*/true);
    now.sorting(/*withprofile=*/false);
    // The old marks belonged to the other profile values, so they are worked out anew.
    m_state->notify->ResetAll(DB_NOTIFY_PROFILES);
    KeptCompareWithProfile(this);
}

void CDatabase::PutBack(const DbSnapshot& kept)
{
    // A snapshot that holds no settings changes nothing.
    if (kept.settings.empty())
        return;
    // What lives in the scanner goes there again when it differs from what stands here now.
    std::vector<std::pair<CDbDatum*, std::string>> sent;
    for (CDbDatum* const datum : kept.settings)
        if (datum->LivesInScanner())
            sent.emplace_back(datum, KeptCurrentOf(datum));
    // Undone from the newest to the oldest, so a setting told twice ends at its first value: after
    // 1, 2, 3 it goes back to 2 and then 1. It enters the sent list once, with the value it had
    // before any of this.
    for (auto& told = *m_state->told; told.size() > kept.told; told.pop_back()) {
        CDbDatum* const datum = told.back().datum;
        if (std::ranges::find(sent, datum, [](const auto& one) { return one.first; }) == sent.end())
            sent.emplace_back(datum, KeptCurrentOf(datum));
        datum->SetCurrentLongSimple(told.back().former);
    }

    // Comes before the other settings, because the names of kept choices are looked up in lists
    // that the reload may renew.
    CDbDatum* const language = FindDirect(DB_BIN_MACHINE, DB_ID_LANGUAGE);
    if (language->GetCurrentLongNoCallback() != kept.language) {
        language->SetCurrentLongSimple(kept.language);
        language->SetModified();
        static_cast<CDbEnum*>(language)->FixCurrent();
        ReloadEcdo();
    }

    KeptPutBackSettings(this, kept, /*withprofile=*/false);  // for a profile that leaves counters as they are
    // The state is cleared only if it wasn't set on entry, so a caller that is itself in a device
    // exchange keeps it.
    const bool exchanging = TestDbState(DB_STATE_DEVICEEXCHANGE) != 0;
    SetDbState(DB_STATE_DEVICEEXCHANGE);
    const bool sameprofile = m_state->profiles->PutBackChosen(kept.profile);
    if (!exchanging)
        ClearDbState(DB_STATE_DEVICEEXCHANGE);
    // Done a second time because choosing the profile may have changed current values. The kept
    // profile values return only if the profile is the same one as before.
    KeptPutBackSettings(this, kept, sameprofile);
    kept.sorting(sameprofile);
    m_state->copyimages = kept.copyimages;
    *m_state->flatbed = kept.flatbed;

    NotifyResetAll();
    // The kept marks are set again as they were, except that another profile needs a new
    // comparison.
    for (size_t i = 0; i < std::size(kKeptDifferences); ++i) {
        m_state->notify->ResetAll(kKeptDifferences[i]);
        if (kKeptDifferences[i] == DB_NOTIFY_PROFILES && !sameprofile)
            KeptCompareWithProfile(this);
        else
            for (CDbDatum* const datum : kept.differences[i])
                NotifySet(kKeptDifferences[i], datum);
    }
    CDbDatum::ClearModified();
    // Compares with the value from before the restoring, so a setting that ends where it began
    // isn't sent. One without a defined access is left out.
    for (const auto& [datum, former] : sent)
        if (datum->GetAccess() != DB_ACCESS_UNDEFINED && KeptCurrentOf(datum) != former)
            datum->SendToScanner();
}
