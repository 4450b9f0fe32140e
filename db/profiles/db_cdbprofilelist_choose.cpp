#define OS_UNIT "db_cdbprofilelist"
// Which profile is the current one, and when its values go into the database.

#include <cstring>
#include <utility>

#include "db/core/db_flatbed.h"
#include "db/core/db_snapshot.h"
#include "db/core/settings/db_cdbenum.h"
#include "db/profiles/db_cdbprofilelistimpl.h"
#include "db/profiles/db_profiles.h"

// The default profile is the state in which a session starts. To work it out anew from where the user is gives another.
void CDbProfileListImpl::PutBackStart(bool all)
{
    DbStateCopy copy(m_start.state, /*withprofile=*/true);
    for (CDbDatum* const datum : m_start.settings) {
        const bool isback = DbIsReset(datum, all) && !datum->LivesInScanner() && !DbFindShared(datum->GetId());
        copy.SetWanted(isback);
        datum->CopyState(copy);
        if (isback)
            datum->MarkCopied();
    }
    m_database->GetFlatbed()->Forget();
}

// The current slot stays when its profile can't be applied.
EOSSTS CDbProfileListImpl::ApplyCurrent()
{
    const EOSSTS status = Current() ? Current()->SetCurrent(m_items[0], nullptr, nullptr, 0, false) : OS_STS_FAIL;
    if (status != OS_STS_SUCCESS) {
        OsLogSerious("SetCurrent failed...");
        return status;
    }
    m_applied = GetRevisions();
    m_counted = false;
    if (Current()->IsProfileDatabaseResource() && !Current()->IsProfileUser())
        PutBackStart(/*all=*/false);
    FollowLimits(/*whole=*/true);
    FixApplied();
    DbTakeAsProfile(m_database);
    return OS_STS_SUCCESS;
}

// Where the application's limits, or a scanner without a flatbed, leave out what the profile holds, all that depends on it
// follows the value in its place: the cameras follow the sides, for example. What a part of a profile doesn't say stays.
void CDbProfileListImpl::FollowLimits(bool whole)
{
    bool changed = false;
    for (CDbDatum* datum = CDbDatum::DbDatumFindFirst(); datum; datum = CDbDatum::DbDatumFindNext(datum)) {
        if (datum->GetContainerType() != DB_CONTAINERTYPE_ENUM)
            continue;
        CDbEnum* const list = static_cast<CDbEnum*>(datum);
        const bool isoutside = (list->IsLimited() || list->GetId() == DB_ID_PAPERSOURCE) &&
                               !list->HasDefaultItem(list->GetCurrentLongNoCallback());
        if (!isoutside && !(whole && Current()->IsOverruled(*list)))
            continue;
        // A flatbed's profile scans fronts in the feeder, too, until the user wants more.
        if (CDbDatum* const sides = m_database->Find(DB_ID_INPUTDOCUMENT); sides && list->GetId() == DB_ID_PAPERSOURCE)
            m_database->GetFlatbed()->NoteChoice(sides, /*changed=*/true);
        if (isoutside)
            list->SetCurrentLong(list->GetOwnDefaultLong());
        m_database->FixCurrentAll(list);
        changed = true;
    }
    if (changed)
        DbTakeAsProfile(m_database);
}

EOSSTS CDbProfileListImpl::FixApplied()
{
    m_database->SetCurrentWindowBin();
    m_database->FixImagesDifferent(true);
    FixSheetHeight();
    return OS_STS_SUCCESS;
}

// No length is longer than the sheet, and none is accepted.
void CDbProfileListImpl::FixSheetHeight()
{
    FixCurrentValueRange(DB_ID_PHYSICALHEIGHTADJUST);
    if (CDbDatum* const height = m_database->Find(DB_ID_PHYSICALHEIGHTADJUST))
        m_database->FixCurrentAll(height);
}

unsigned CDbProfileListImpl::FindNamed(const char* name) const
{
    unsigned slot =
        Find([&](const CDbProfileItem& item) { return !item.IsProfileHidden() && strcmp(item.GetName(), name) == 0; });
    if (slot == kSlots)
        slot = Find([&](const CDbProfileItem& item) { return !item.IsProfileHidden() && item.WasStoredAs(name); });
    return slot;
}

EOSSTS CDbProfileListImpl::SetCurrent(const char* name)
{
    if (m_loadedbutnotset) {
        m_loadedbutnotset = false;
        if (name) {
            OsLogSerious("m_blLoadedButNotSet error...");
            return OS_STS_FAIL;
        }
        // The load has put the default profile's values into the database already.
        const CDbProfileItem* const current = Current();
        const bool isdefault = current && current->IsProfileDatabaseResource() && !current->IsProfileHidden();
        const unsigned visible = FindVisible();
        FollowLimits(/*whole=*/true);
        FixApplied();
        m_database->FixAccessAll();
        m_start = m_database->Keep();
        m_applied = GetRevisions();
        if ((isdefault && !current->IsProfileUser()) || visible == kSlots)
            return OS_STS_SUCCESS;
        if (!isdefault)
            m_current = visible;
        return ApplyCurrent();
    }
    if (!name || !name[0])
        return ApplyCurrent();

    const unsigned slot = FindNamed(name);
    if (slot == kSlots) {
        OsLogError("name not found...<%s>", name);
        return OS_STS_FAIL;
    }
    return Choose(slot);
}

EOSSTS CDbProfileListImpl::SetFirst()
{
    if (Current() && IsGone(*Current())) {  // it has stayed until now
        m_applied = {};
        Follow();
    }
    return Choose(FindFirst());
}

EOSSTS CDbProfileListImpl::Choose(unsigned slot)
{
    if (slot == m_current && !IsProfileModified() && !m_counted && m_applied == GetRevisions()) {
        Current()->TakePlaced();  // the user may have chosen the values that were there
        return FixApplied();
    }
    const unsigned former = std::exchange(m_current, slot);
    const EOSSTS status = ApplyCurrent();
    if (status != OS_STS_SUCCESS)
        m_current = former;  // a save would give this one's settings to the other
    return status;
}

DbChosenProfile CDbProfileListImpl::KeepChosen() const
{
    const CDbProfileItem* const current = Current();
    return current ? DbChosenProfile{current->GetId(), current->GetRevision(), current->IsProfileHidden(), m_applied}
                   : DbChosenProfile();
}

bool CDbProfileListImpl::PutBackChosen(const DbChosenProfile& kept)
{
    const unsigned same = Find([&](const CDbProfileItem& item) {
        return item.GetRevision() == kept.revision && item.IsProfileHidden() == kept.hidden;
    });
    if (same < kSlots) {
        m_current = same;
        m_applied = kept.applied;
        return true;
    }
    const unsigned saved =
        Find([&](const CDbProfileItem& item) { return !item.IsProfileHidden() && item.GetId() == kept.id; });
    if (saved == kSlots || saved == m_current)
        return false;
    m_current = saved;
    if (ApplyCurrent() == OS_STS_SUCCESS)
        ResetAllProfileNotifications();
    return false;
}

EOSSTS CDbProfileListImpl::SetCurrentNonScanner(const char* name)
{
    const unsigned first = Find([](const CDbProfileItem& item) { return !item.IsProfileScanner(); });
    if (first == kSlots) {
        OsLogDebug("no non-scanner profile found");
        return OS_STS_BADARG;
    }
    if (name && name[0]) {
        const unsigned wanted = Find([&](const CDbProfileItem& item) {
            return !item.IsProfileScanner() && (strcmp(item.GetName(), name) == 0 || item.WasStoredAs(name));
        });
        if (wanted < kSlots) {
            OsLogDebug("given profile is a non-scanner one, so set to that: %s", name);
            return SetCurrent(name);
        }
    }
    OsLogDebug("found first non-scanner profile: %s", m_items[first]->GetName());
    return SetCurrent(m_items[first]->GetName());
}

EOSSTS CDbProfileListImpl::Reset(bool toresource)
{
    if (!toresource)
        return SetCurrent(nullptr);
    const DbSnapshot before = m_database->Keep();
    const EOSSTS status = m_items[0] ? m_items[0]->ResetToDatabaseResource(true) : OS_STS_FAIL;
    if (status != OS_STS_SUCCESS) {
        OsLogError("ResetToDatabaseResource failed...");
        return status;
    }
    PutBackStart(/*all=*/true);
    m_items[0]->ApplyShared();
    if (m_current == 0)
        m_database->NotifyResetProfiles();
    else
        m_database->PutBackProfile(before);  // another profile still says what it said
    m_folderchanged = true;
    return OS_STS_SUCCESS;
}

void CDbProfileListImpl::MakeCurrentNonHidden()
{
    const auto isshown = [](const CDbProfileItem& item) { return !item.IsProfileHidden() && !item.IsProfileFiltered(); };
    if (Current() && isshown(*Current())) {
        OsLogDebug("current profile is not a hidden profile, so keep it");
        return;
    }
    const unsigned shown = Find(isshown);
    if (shown == kSlots) {
        OsLogDebug("no non-hidden profile found");
        return;
    }
    OsLogDebug("current profile is hidden, so change to: %s", m_items[shown]->GetName());
    SetCurrent(m_items[shown]->GetName());
}
