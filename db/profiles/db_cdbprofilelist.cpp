// Passes each call on to the CDbProfileListImpl that the constructor creates and the destructor
// deletes. What this layer adds is the order of calls: the report of the list and the choices of a
// profile by name or as the first let the implementation follow first, and the methods that
// create, save, rename, delete or restore profiles hold a turn while they work. The other calls go
// straight through. OS_FORWARD opens each of them with the pointer and, where there is a result, a
// fallback for it.
#define OS_UNIT "db_cdbprofilelist"

#include "db/profiles/db_cdbprofilelist.h"

#include "db/core/db_snapshot.h"
#include "db/profiles/db_cdbprofilelistimpl.h"

CDbProfileList::CDbProfileList(CDatabase* database, unsigned capacity)
    : m_pdbprofilelistimpl(OsNew<CDbProfileListImpl>(database, capacity))
{
}

CDbProfileList::~CDbProfileList()
{
    // Pairs with OsNew in the constructor. Copying is deleted in the class, so no second object
    // can free the same pointer.
    OsDelete(m_pdbprofilelistimpl);
}

EOSSTS CDbProfileList::Load(const char* text)
{
    OS_FORWARD(m_pdbprofilelistimpl, OS_STS_FAIL);
    return m_pdbprofilelistimpl->Load(false, text);
}

void CDbProfileList::FilterProfilesByType(const char* type)
{
    OS_FORWARD(m_pdbprofilelistimpl);
    m_pdbprofilelistimpl->FilterProfilesByType(type);
}

const char* CDbProfileList::GetCurrentProfileDirectory()
{
    OS_FORWARD(m_pdbprofilelistimpl, nullptr);
    return m_pdbprofilelistimpl->GetCurrentProfileDirectory();
}

bool CDbProfileList::IsProfileReadOnly()
{
    OS_FORWARD(m_pdbprofilelistimpl, false);
    return m_pdbprofilelistimpl->IsProfileReadOnly();
}

bool CDbProfileList::GetSyncProfileFolder()
{
    OS_FORWARD(m_pdbprofilelistimpl, false);
    return m_pdbprofilelistimpl->GetSyncProfileFolder();
}

void CDbProfileList::ClearSyncProfileFolder()
{
    OS_FORWARD(m_pdbprofilelistimpl);
    m_pdbprofilelistimpl->ClearSyncProfileFolder();
}

const char* CDbProfileList::ReportProfileList()
{
    OS_FORWARD(m_pdbprofilelistimpl, nullptr);
    // Follow comes first, so that the report shows the list on which the next choice by name will
    // work.
    m_pdbprofilelistimpl->Follow();
    return m_pdbprofilelistimpl->ReportProfileList();
}

// Doesn't follow, unlike the report of the list, so walking through the depths doesn't itself
// change the list.
const char* CDbProfileList::ProfileItem(int depth)
{
    OS_FORWARD(m_pdbprofilelistimpl, nullptr);
    return m_pdbprofilelistimpl->ProfileItem(depth);
}

const char* CDbProfileList::ReportProfileItem(int depth)
{
    OS_FORWARD(m_pdbprofilelistimpl, nullptr);
    return m_pdbprofilelistimpl->ReportProfileItem(depth);
}

void CDbProfileList::Free()
{
    OS_FORWARD(m_pdbprofilelistimpl);
    m_pdbprofilelistimpl->Free();
}

void CDbProfileList::Dump()
{
    OS_FORWARD(m_pdbprofilelistimpl);
    m_pdbprofilelistimpl->Dump();
}

// Right after a load a name is refused, because that first call has to finish the load's own
// choice. The refusal also ends this state, so the next call is handled as usual.
EOSSTS CDbProfileList::SetCurrent(const char* name)
{
    OS_FORWARD(m_pdbprofilelistimpl, OS_STS_FAIL);
    m_pdbprofilelistimpl->Follow();
    return m_pdbprofilelistimpl->SetCurrent(name);
}

// A current profile that has gone may still be in its slot after Follow. The implementation then
// clears m_applied and follows once more before it chooses.
EOSSTS CDbProfileList::SetFirst()
{
    OS_FORWARD(m_pdbprofilelistimpl, OS_STS_FAIL);
    m_pdbprofilelistimpl->Follow();
    return m_pdbprofilelistimpl->SetFirst();
}

// The name is used only if it belongs to a profile that the driver didn't make; otherwise the
// first such profile is taken. It ends in SetCurrent with a name, so the choice after a load must
// have been made before.
EOSSTS CDbProfileList::SetCurrentNonScanner(const char* name)
{
    OS_FORWARD(m_pdbprofilelistimpl, OS_STS_FAIL);
    m_pdbprofilelistimpl->Follow();
    return m_pdbprofilelistimpl->SetCurrentNonScanner(name);
}

// Keeps the profile's id, revision and hidden mark and the applied revisions, but none of the
// database's values.
DbChosenProfile CDbProfileList::KeepChosen()
{
    OS_FORWARD(m_pdbprofilelistimpl, {});
    return m_pdbprofilelistimpl->KeepChosen();
}

// On true only the slot and the applied revisions were set back, and no values were loaded.
// Otherwise a visible profile with the kept id is made current and applied, unless it is current
// already.
bool CDbProfileList::PutBackChosen(const DbChosenProfile& kept)
{
    OS_FORWARD(m_pdbprofilelistimpl, true);
    return m_pdbprofilelistimpl->PutBackChosen(kept);
}

// False does the same as SetCurrent with null. True resets slot 0, and if another profile is
// current, that one's profile values are put back from a snapshot.
EOSSTS CDbProfileList::Reset(bool toresource)
{
    OS_FORWARD(m_pdbprofilelistimpl, OS_STS_FAIL);
    return m_pdbprofilelistimpl->Reset(toresource);
}

// Works on the current profile and leaves the choice of the slot as it is.
EOSSTS CDbProfileList::SetCurrent(const char* group, const char* filename, unsigned size)
{
    OS_FORWARD(m_pdbprofilelistimpl, OS_STS_FAIL);
    return m_pdbprofilelistimpl->SetCurrent(group, filename, size);
}

bool CDbProfileList::IsProfileModified()
{
    OS_FORWARD(m_pdbprofilelistimpl, false);
    return m_pdbprofilelistimpl->IsProfileModified();
}

// Choosing the current profile again can leave its values alone; numbers that have counted on are
// a reason to apply it anew.
void CDbProfileList::NoteCounted()
{
    OS_FORWARD(m_pdbprofilelistimpl);
    m_pdbprofilelistimpl->NoteCounted();
}

EOSSTS CDbProfileList::UpdateShare(EDBID id)
{
    OS_FORWARD(m_pdbprofilelistimpl, OS_STS_FAIL);
    return m_pdbprofilelistimpl->UpdateShare(id);
}

EOSSTS CDbProfileList::Create(const char* name, const char* graphicfilename)
{
    OS_FORWARD(m_pdbprofilelistimpl, OS_STS_FAIL);
    // Nothing reads this variable, but it needs its name: it lives until the work is done, while a
    // temporary would be gone before Create starts.
    const auto turn = m_pdbprofilelistimpl->TakeTurn();
    return m_pdbprofilelistimpl->Create(name, graphicfilename);
}

EOSSTS CDbProfileList::Save()
{
    OS_FORWARD(m_pdbprofilelistimpl, OS_STS_FAIL);
    const auto turn = m_pdbprofilelistimpl->TakeTurn();
    return m_pdbprofilelistimpl->Save();
}

EOSSTS CDbProfileList::Rename(const char* name, const char* graphicfilename)
{
    OS_FORWARD(m_pdbprofilelistimpl, OS_STS_FAIL);
    const auto turn = m_pdbprofilelistimpl->TakeTurn();
    return m_pdbprofilelistimpl->Rename(name, graphicfilename);
}

EOSSTS CDbProfileList::Delete(const char* next)
{
    OS_FORWARD(m_pdbprofilelistimpl, OS_STS_FAIL);
    // Held over the choice of the next profile too, as that is part of the same call.
    const auto turn = m_pdbprofilelistimpl->TakeTurn();
    return m_pdbprofilelistimpl->Delete(next);
}

EOSSTS CDbProfileList::RestoreInstalledProfiles(bool resetshare)
{
    OS_FORWARD(m_pdbprofilelistimpl, OS_STS_FAIL);
    const auto turn = m_pdbprofilelistimpl->TakeTurn();
    return m_pdbprofilelistimpl->RestoreInstalledProfiles(resetshare);
}

// A caller that needs the text beyond the next report has to copy it.
const char* CDbProfileList::ReportDataFile(const char* group)
{
    OS_FORWARD(m_pdbprofilelistimpl, nullptr);
    return m_pdbprofilelistimpl->ReportDataFile(group);
}

EOSSTS CDbProfileList::Export(const char* package, const char* user)
{
    OS_FORWARD(m_pdbprofilelistimpl, OS_STS_FAIL);
    return m_pdbprofilelistimpl->Export(package, user);
}

EOSSTS CDbProfileList::Import(const char* package, bool noreload, const char* user)
{
    OS_FORWARD(m_pdbprofilelistimpl, OS_STS_FAIL);
    return m_pdbprofilelistimpl->Import(package, noreload, user);
}
